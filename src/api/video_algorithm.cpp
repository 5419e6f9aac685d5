#include "api/video_algorithm.h"

#include <algorithm>
#include <new>

#include "api/face_analysis.h"
#include "platform/result.h"

namespace {

constexpr int32_t kSupported[] = {FEATURE_SKIN_SMOOTHING, FEATURE_SKIN_TONE_BRIGHTNESS};

// Shared, since frames on their way may still read an older one.
bool Keep(const uint8_t* buffer, int32_t size, std::shared_ptr<const MemBlock<uint8_t>>* kept) {
  MemBlock<uint8_t> copy(nullptr, size);
  if (!copy) return false;
  std::copy_n(buffer, size, copy.get());
  try {
    *kept = std::make_shared<const MemBlock<uint8_t>>(std::move(copy));
  } catch (const std::bad_alloc&) {
    return false;
  }
  return true;
}

}  // namespace

Belvista_Video_Algorithm_Imp::Belvista_Video_Algorithm_Imp(std::span<const VideoStage> stages)
    : AlgorithmObject("Belvista_Video_Algorithm_Imp_Ex", kSupported, 4), pipeline_(stages) {}

Belvista_Video_Algorithm_Imp::~Belvista_Video_Algorithm_Imp() { Uninit(); }

int32_t Belvista_Video_Algorithm_Imp::Init() {
  std::lock_guard lock(work_mutex_);
  return pipeline_.Start();
}

int32_t Belvista_Video_Algorithm_Imp::Uninit() {
  std::lock_guard lock(work_mutex_);
  const int32_t result = pipeline_.Stop();
  Nimbrel_Destroy(engine_);
  engine_ = nullptr;
  std::lock_guard settings_lock(settings_mutex_);
  configuration_.reset();
  return result;
}

int32_t Belvista_Video_Algorithm_Imp::SetModel(const uint8_t* buffer, int32_t size, int32_t) {
  std::lock_guard lock(work_mutex_);
  if (engine_ == nullptr) {
    const Result result = Nimbrel_Create(nullptr, &engine_, nullptr, 0);
    if (result != kOk) return static_cast<int32_t>(result);
  }
  std::shared_ptr<const MemBlock<uint8_t>> kept;
  if (buffer != nullptr && size > 0 && !Keep(buffer, size, &kept)) return kErrorNoMemory;
  FeatureSettings read;
  const int32_t result = Belvista_ParamStore::LoadConfig(engine_, &read, buffer, size);
  std::lock_guard settings_lock(settings_mutex_);
  configuration_ = std::move(kept);
  for (Belvista_ParamStore* store : {&asked_, &used_}) {
    store->Reset();
    store->ImportSupported(&read, supported_, 0);
  }
  return std::min(result, kOk);  // without a buffer the defaults are what was asked for
}

void Belvista_Video_Algorithm_Imp::SetDefaultLevelTable(const DefaultLevelTable* table) {
  if (table == nullptr) return;
  std::lock_guard lock(settings_mutex_);
  levels_ = *table;
}

int32_t Belvista_Video_Algorithm_Imp::SetReserved(int64_t) { return kPublicNotInitialised; }

int32_t Belvista_Video_Algorithm_Imp::ResetPipeline() {
  std::lock_guard lock(work_mutex_);
  pipeline_.Reset();
  return kOk;
}

int32_t Belvista_Video_Algorithm_Imp::Process(const ImageDesc* source, ImageDesc* destination, FaceList* faces_in,
                                              FaceList* faces_out, FaceAttrList* attributes, uint32_t orientation) {
  EngineFaceList faces = {};
  Belvista_CopyFacesIn(faces_in, &faces, 4);
  EmptyRecords(faces_out, attributes);
  const int32_t check = CheckPictures(source, destination, true);
  if (check != kOk && check != kPublicCannotProcess) return check;
  std::lock_guard lock(work_mutex_);
  const int32_t result = pipeline_.running() ? check : kPublicNotInitialised;
  if (result == kOk && HasEvenPart(*source)) {
    VideoRequest request;
    request.orientation = orientation;
    {
      std::lock_guard settings_lock(settings_mutex_);
      request.asked = *asked_.Settings();
      request.levels = levels_;
      request.configuration = configuration_;
    }
    return pipeline_.Submit(*source, *destination, faces, faces_out, attributes, request);
  }
  CopyIfAlike(*source, *destination);
  return result;
}
