#include "api/video_pipeline.h"

#include <pthread.h>

#include <algorithm>
#include <system_error>

#include "api/face_analysis.h"
#include "engine/log.h"
#include "platform/result.h"

Belvista_Video_Pipeline::Belvista_Video_Pipeline(std::span<const VideoStage> stages)
    : stages_(stages.first(std::min<size_t>(stages.size(), kMostStages))) {}

int32_t Belvista_Video_Pipeline::Start() {
  if (running()) return kPublicNotInitialised;
  InstallDefaultCallbacks();
  int32_t result = kOk;
  try {
    for (size_t i = 0; i < stages_.size() && result == kOk; ++i) {
      engines_.push_back(nullptr);
      result = static_cast<int32_t>(Nimbrel_Create(nullptr, &engines_.back(), nullptr, 0));
    }
    slots_ = stages_.size() > 2 ? 3 : 2;
    for (size_t i = 0; i < stages_.size() && result == kOk; ++i) threads_.emplace_back([this, i] { WorkerMain(i); });
  } catch (const std::system_error&) {
    result = kPublicThreadFailed;
  } catch (const std::bad_alloc&) {
    result = kErrorNoMemory;
  }
  if (result != kOk) Stop();
  return result;
}

int32_t Belvista_Video_Pipeline::Stop() {
  if (engines_.empty() && !running()) return kPublicNotInitialised;
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  for (std::condition_variable& turn : turn_) turn.notify_all();
  for (std::thread& thread : threads_) thread.join();
  threads_.clear();
  for (EngineContext* engine : engines_) Nimbrel_Destroy(engine);
  engines_.clear();
  for (FrameSlot& slot : slot_) slot = {};
  bridge_.Release();
  slots_ = frames_ = unretouched_ = format_ = 0;
  stop_ = false;
  return kOk;
}

void Belvista_Video_Pipeline::Reset() {
  if (running()) unretouched_ = slots_ - 1;
}

// One stage's thread: takes the frames in their order.
void Belvista_Video_Pipeline::WorkerMain(size_t stage) {
  pthread_setname_np(pthread_self(), "Quillon_BS");
  for (uint32_t number = 0;; ++number) {
    FrameSlot& slot = slot_[number % slots_];
    {
      std::unique_lock lock(mutex_);
      turn_[stage].wait(lock, [&] { return stop_ || (slot.filled && slot.number == number && slot.stage == stage); });
      if (stop_) return;
    }
    Result result = kErrorGeneral;
    try {
      result = stages_[stage].run(engines_[stage], slot.frame);
    } catch (const std::bad_alloc&) {
      result = kErrorNoMemory;
    } catch (...) {
      Nimbrel_Log("%s: stopped by an exception", stages_[stage].name);
    }
    if (slot.frame.result == kOk) slot.frame.result = static_cast<int32_t>(result);
    {
      std::lock_guard lock(mutex_);
      slot.stage = stage + 1;
    }
    turn_[stage + 1].notify_one();
  }
}

// Brings the source into the slot's own picture, which is made for the slot's first frame.
int32_t Belvista_Video_Pipeline::Fill(FrameSlot* slot, const ImageDesc& source) {
  VideoFrame& frame = slot->frame;
  const ImageDesc part = CVT_EvenPart(source);
  const bool direct = RoadOf(source.format) == Road::kDirect;
  if (!frame.pixels) {
    if (direct && source.format == BELVISTA_YUYV) {
      frame.pixels = MemBlock<uint8_t>(nullptr, int64_t{2} * part.width * part.height);
      frame.picture = {source.format, part.width, part.height, 0, {frame.pixels.get()}, {2 * part.width}};
    } else {
      frame.pixels = imgconv::MakeWorkPicture(nullptr, part.width, part.height, &frame.picture);
      if (direct) frame.picture.format = source.format;
    }
    if (!frame.pixels) return kErrorNoMemory;
  }
  if (!direct) return bridge_.ToWork(part, frame.picture);
  imgconv::CopyRows(part, frame.picture);
  return kOk;
}

// Edges that no whole chroma sample covers come from the frame just handed in.
int32_t Belvista_Video_Pipeline::HandOut(const FrameSlot& slot, const ImageDesc& source, const ImageDesc& destination) {
  const ImageDesc part = CVT_EvenPart(destination);
  if (part.width != destination.width || part.height != destination.height) imgconv::CopyRows(source, destination);
  if (slot.frame.picture.format != destination.format) return bridge_.FromWork(slot.frame.picture, part);
  imgconv::CopyRows(slot.frame.picture, part);
  return kOk;
}

int32_t Belvista_Video_Pipeline::Submit(const ImageDesc& source, const ImageDesc& destination, FaceList* faces_in,
                                        FaceList* faces_out, FaceAttrList* attributes, const VideoRequest& request) {
  if (format_ == 0) {
    format_ = source.format;
    width_ = source.width;
    height_ = source.height;
  }
  if (source.format != format_ || source.width != width_ || source.height != height_) return kPublicInvalidArgument;
  FrameSlot& slot = slot_[frames_ % slots_];  // its last frame was handed out by the call before
  int32_t result = Fill(&slot, source);
  if (result != kOk) return result;
  VideoFrame& frame = slot.frame;

  frame.faces = {};
  Belvista_CopyFacesIn(faces_in, &frame.faces, 4);
  frame.request = request;
  frame.preset = {};
  frame.attributes = {};
  frame.result = kOk;
  const uint32_t number = frames_++;
  const bool first = number < slots_ - 1;  // nothing comes back yet
  if (first) Belvista_CopyFacesOut(&frame.faces, faces_out, 4);
  {
    std::lock_guard lock(mutex_);
    slot.number = number;
    slot.stage = 0;
    slot.filled = true;
  }
  turn_[0].notify_one();  // from here on the frame is the stages'

  if (first) {
    imgconv::CopyRows(source, destination);
    if (attributes != nullptr) *attributes = {};
    return kOk;
  }
  FrameSlot& done = slot_[(number + 1) % slots_];
  {
    std::unique_lock lock(mutex_);
    turn_[stages_.size()].wait(lock, [&] { return done.stage == stages_.size(); });
  }
  result = done.frame.result;
  if (unretouched_ > 0) {
    --unretouched_;
    imgconv::CopyRows(source, destination);
  } else if (const int32_t copied = HandOut(done, source, destination); result == kOk) {
    result = copied;
  }
  Belvista_CopyFacesOut(&done.frame.faces, faces_out, 4);
  Belvista_CopyFaceAttrs(&done.frame.attributes, attributes, 10);
  return result;
}
