// Work contexts: how they are made, which face goes to which, and all faces of a list measured side by side.
#include <algorithm>

#include "face/box.h"
#include "face/tracking/context.h"
#include "platform/saturate.h"

using face::Net;

namespace {

Made<LT_WorkContext> LT_CreateWorkContext(TMemHandle memory, const LT_WorkContext* twin) {
  Made<LT_WorkContext> made = Make<LT_WorkContext>(memory);
  if (made == nullptr) return made;
  made->data = face::LoadModelData();
  bool complete = static_cast<bool>(made->data);
  for (int i = 0; i < kLtNetworks && complete; ++i) {
    const Net net = static_cast<Net>(static_cast<int>(Net::kInitial) + i);
    const bool needed = net == Net::kInitial || net == Net::kMain;
    if (needed || face::Exists(net))
      complete = made->nets[i].Create(memory, net, twin != nullptr ? &twin->nets[i] : nullptr) == kOk;
  }
  if (!complete) made.reset();
  return made;
}

int32_t Whole(float value) { return SaturatingTruncate<int32_t>(value); }

// Where a context's face was on the last frame.
void BoxOfHistory(const LT_WorkContext* context, int32_t box[4]) {
  std::fill_n(box, 4, 0);
  if (context == nullptr || !context->tracking) return;
  int32_t left = INT32_MAX, top = INT32_MAX, right = INT32_MIN, bottom = INT32_MIN;
  for (const face::Point& p : context->history[0]) {
    left = std::min(left, Whole(p.x)), right = std::max(right, Whole(p.x));
    top = std::min(top, Whole(p.y)), bottom = std::max(bottom, Whole(p.y));
  }
  const int64_t w = static_cast<int64_t>(right) - left, h = static_cast<int64_t>(bottom) - top, s = w + h;
  const auto clamp = [](int64_t value) {
    return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
  };
  box[0] = clamp(left + w / 2 - s / 4);
  box[1] = clamp(top + h / 2 - s / 4);
  box[2] = clamp(box[0] + s / 2);
  box[3] = clamp(box[1] + s / 2);
}

// A face of a video stays with the context that followed it; the others get free ones. -1: no context is left.
void LT_AssignWorkContexts(LT_Context* tracker, const LT_FaceList& faces, int32_t slot[kLtContexts]) {
  bool taken[kLtContexts] = {};
  const int32_t count = std::min(faces.count, kLtContexts);
  std::fill_n(slot, kLtContexts, -1);
  for (int32_t i = 0; i < count; ++i) {
    for (int32_t k = 0; k < kLtContexts && slot[i] < 0; ++k) {
      int32_t box[4];
      BoxOfHistory(tracker->contexts[k].get(), box);
      if (taken[k] || !(face::OverlapOf(box, faces.box[i]).joined > 0.4f)) continue;
      slot[i] = k;
      taken[k] = true;
    }
  }
  for (int32_t k = 0; k < kLtContexts; ++k) {
    if (tracker->contexts[k] == nullptr || taken[k]) continue;
    tracker->contexts[k]->tracking = false;
    tracker->contexts[k]->good_frames = 0;
  }
  for (int32_t i = 0; i < count; ++i) {
    for (int32_t k = 0; k < kLtContexts && slot[i] < 0; ++k) {
      if (taken[k] || tracker->contexts[k] == nullptr) continue;
      slot[i] = k;
      taken[k] = true;
    }
  }
}

// The faces that one context measures, one after the other.
struct LT_RegressJob {
  LT_Context* tracker;
  const pixels::View* picture;
  const LT_FaceList* faces;
  face::RunKind kind;
  int32_t context, first, step;  // every `step`-th face from the first on
};

int32_t Regress(void* argument) {
  const LT_RegressJob& job = *static_cast<const LT_RegressJob*>(argument);
  LT_WorkContext& context = *job.tracker->contexts[job.context];
  for (int32_t i = job.first; i < job.faces->count; i += job.step) {
    const int32_t* box = job.faces->box[i];
    LT_FaceResult& result = job.tracker->results[i];
    constexpr int64_t kLeast = 5;
    const int64_t width = static_cast<int64_t>(box[2]) - box[0], height = static_cast<int64_t>(box[3]) - box[1];
    if (width < kLeast || height < kLeast || width > INT32_MAX || height > INT32_MAX) {
      result.status = 2;
      continue;
    }
    const face::Box place = {box[0], box[1], static_cast<int32_t>(width), static_cast<int32_t>(height)};
    result.status = LT_RegressFace(context, *job.picture, place, job.faces->code[i], job.kind);
    result.roll = context.roll;
    result.yaw = context.yaw;
    result.pitch = context.pitch;
    std::copy_n(context.hidden, 226, result.hidden);
    std::copy_n(context.points, 226, result.points);
  }
  return 0;
}

// The caller does the first job, and those that the pool has no room for.
void RunJobs(TaskPool* pool, LT_RegressJob* jobs, int32_t count) {
  int32_t task[kLtContexts] = {-1};
  for (int32_t i = 1; i < count; ++i) task[i] = TaskPool_Submit(pool, Regress, &jobs[i]);
  for (int32_t i = 0; i < count; ++i) {
    if (task[i] < 0)
      Regress(&jobs[i]);
    else
      TaskPool_Wait(pool, task[i]);
  }
}

}  // namespace

int32_t face::NeedContexts(LT_Context* tracker, int32_t count) {
  for (int32_t i = 0; i < count; ++i) {
    Made<LT_WorkContext>& context = tracker->contexts[i];
    if (context == nullptr)
      context = LT_CreateWorkContext(tracker->memory, i > 0 ? tracker->contexts[0].get() : nullptr);
    if (context == nullptr) return i;
    context->mode = tracker->mode;
  }
  if (count > 1 && tracker->pool == nullptr) tracker->pool = TaskPool_Create(tracker->memory, kLtContexts);
  return count;
}

void LT_RegressFaces(LT_Context* tracker, const ImageDesc& picture, const LT_FaceList& faces, face::RunKind kind) {
  for (LT_FaceResult& result : tracker->results) result.status = kLtFaceLost;
  const pixels::View view = face::LookAt(picture);
  LT_RegressJob jobs[kLtContexts];
  int32_t count = 0;
  if (kind == face::kVideo) {
    face::NeedContexts(tracker, kLtContexts);
    int32_t slot[kLtContexts];
    LT_AssignWorkContexts(tracker, faces, slot);
    for (int32_t i = 0; i < kLtContexts; ++i)
      if (slot[i] >= 0) jobs[count++] = {tracker, &view, &faces, kind, slot[i], i, kLtMaxFaces};
  } else {
    const int32_t contexts = face::NeedContexts(tracker, faces.count > 2 ? std::min(faces.count, kLtContexts) : 1);
    for (; count < contexts; ++count) jobs[count] = {tracker, &view, &faces, kind, count, count, contexts};
  }
  RunJobs(tracker->pool, jobs, count);
}
