#include "corvane/corvane.h"

#include <algorithm>

#include "corvane/store.h"

namespace {

using corvane::Store;

// Context and store live and die together.
struct Whole {
  CorvaneContext context;
  Store store;
};

constexpr VersionInfo kVersion = {
    1, 4, 2, 6, "Belvista composite beauty context 4.2.1.6", "12/22/2026", "Part of the Belvista face beauty library",
};

int64_t RollBucket(int64_t degrees) { return degrees < 16 || degrees > 345 ? 0 : (degrees + 14) / 30 * 30; }

template <typename T>
bool CopyArray(TMemHandle memory, const T* from, int64_t count, MemBlock<T>* block, T** view) {
  if (from == nullptr) return true;
  *block = MemBlock<T>(memory, count);
  if (!*block) return false;
  TMemCpy(block->get(), from, count * static_cast<int64_t>(sizeof(T)));
  *view = block->get();
  return true;
}

bool CopyLandmarks(const kit::LandmarkSet* from, int64_t count, CorvaneContext* context) {
  if (from == nullptr) return true;
  Store& store = *context->store;
  int64_t total = 0;
  for (int64_t i = 0; i < count; ++i) total += from[i].points != nullptr ? std::max<int64_t>(from[i].count, 0) : 0;
  store.landmarks = MemBlock<kit::LandmarkSet>::Zeroed(context->mem_mgr, count);
  store.points = MemBlock<float[2]>(context->mem_mgr, std::max<int64_t>(total, 1));
  if (!store.landmarks || !store.points) return false;
  float(*next)[2] = store.points.get();
  for (int64_t i = 0; i < count; ++i) {
    if (from[i].points == nullptr || from[i].count < 1) continue;
    TMemCpy(next, from[i].points, from[i].count * static_cast<int64_t>(sizeof *next));
    store.landmarks[i] = {next, from[i].count};
    next += from[i].count;
  }
  context->face_landmarks = store.landmarks.get();
  return true;
}

bool CopyFaces(const CorvaneFaceInput& faces, int64_t count, CorvaneContext* context) {
  if (count < 1) return true;
  Store& store = *context->store;
  const TMemHandle memory = context->mem_mgr;
  if (!CopyArray(memory, faces.rects, count, &store.rects, &context->face_rects) ||
      !CopyArray(memory, faces.roll, count, &store.roll, &context->face_roll) ||
      !CopyArray(memory, faces.eye_records, count, &store.eye_records, &context->eye_records) ||
      !CopyLandmarks(faces.landmarks, count, context)) {
    return false;
  }
  if (context->face_roll != nullptr) {
    for (int64_t& degrees : store.roll) degrees = RollBucket(degrees);
  }
  store.values = MemBlock<int64_t>::Zeroed(memory, count);
  if (!store.values) return false;
  if (faces.values != nullptr) std::copy_n(faces.values, count, store.values.get());
  context->face_values = store.values.get();
  return true;
}

void ForgetFaces(CorvaneContext* context) {
  context->face_count = 0;
  context->face_roll = context->face_values = nullptr;
  context->face_rects = nullptr;
  context->face_landmarks = nullptr;
  context->eye_records = nullptr;
  Store& store = *context->store;
  store.roll.reset();
  store.values.reset();
  store.rects.reset();
  store.landmarks.reset();
  store.points.reset();
  store.eye_records.reset();
}

void ForgetMasks(CorvaneContext* context) {
  context->skin_mask = context->net_mask = context->copy_mask = context->body_mask = {};
  std::fill_n(context->face_planes, corvane::kMaxFaces, BK_Plane{});
  context->face_planes_valid = 0;
  context->dark_level = -1;
  Store& store = *context->store;
  store.masks_result = 0;
  for (corvane::FaceRegions& regions : store.regions) regions = {};
}

}  // namespace

int64_t corvane::LargestFace(const int32_t (*rects)[4], int64_t count) {
  if (rects == nullptr || count < 1) return -1;
  const auto area = [&](int64_t i) {
    return (int64_t{rects[i][2]} - rects[i][0]) * (int64_t{rects[i][3]} - rects[i][1]);
  };
  int64_t largest = 0;
  for (int64_t i = 1; i < count; ++i) {
    if (area(i) > area(largest)) largest = i;
  }
  return largest;
}

Result Corvane_Init(TMemHandle memory, uint64_t mode, CorvaneContext** out) {
  if (out == nullptr) return kErrorInvalidArgument;
  *out = nullptr;
  Whole* whole = Make<Whole>(memory).release();
  if (whole == nullptr) return kErrorNoMemory;
  CorvaneContext* context = &whole->context;
  context->mem_mgr = memory;
  context->mode = mode;
  context->store = &whole->store;
  *out = context;
  if (mode & kCorvaneVideo) {
    TRY(SkinMask_Create(memory, &context->skin_mask_ctx));
  }
  return BK_ThreadsInit(memory, &context->pool);
}

void Corvane_Uninit(CorvaneContext* context) {
  if (context == nullptr) return;
  if (context->segmentation != nullptr) SkinMask_SegRelease(context->segmentation);
  if (context->skin_mask_ctx != nullptr) SkinMask_Destroy(context->skin_mask_ctx);
  if (context->pool != nullptr) BK_ThreadsUninit(context->pool);
  Unmake(context->mem_mgr, reinterpret_cast<Whole*>(context));
}

const VersionInfo* Corvane_GetVersion() { return &kVersion; }
const VersionInfo* Corvane_GetSkinMaskVersion() { return SkinMask_GetVersion(); }

Result Corvane_SetInput(CorvaneContext* context, const EngineImage* image, const CorvaneFaceInput* faces,
                        const void* engine_data) {
  if (context == nullptr || image == nullptr || faces == nullptr) return kErrorInvalidArgument;
  ForgetMasks(context);
  ForgetFaces(context);
  context->image = BK_ImageFromEngineDesc(image);
  context->engine_data = engine_data;
  const int64_t count = std::clamp<int64_t>(faces->count, 0, corvane::kMaxFaces);
  if (!CopyFaces(*faces, count, context)) {
    ForgetFaces(context);
    return kErrorNoMemory;
  }
  context->face_count = count;
  context->makeup = faces->makeup;
  return kOk;
}

Result Corvane_SetGlobalParam(CorvaneContext* context, int64_t value) {
  if (context == nullptr) return kErrorInvalidArgument;
  context->global_param = value;
  return kOk;
}
