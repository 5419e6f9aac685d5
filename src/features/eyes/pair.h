// The faces of a frame, and the two eyes or brows of each.
#pragma once

#include "corvane/corvane.h"
#include "corvane/open_pictures.h"
#include "face/landmarks.h"
#include "kit/mask.h"
#include "kit/thread_pool.h"

namespace eyes {

// The frame to change. Both pictures have one size and one format, and are normally the same.
inline Result OpenFrame(const EngineImage* source, const EngineImage* destination, BK_Image* frame) {
  const bool other_height = source->width == destination->width && source->height != destination->height;
  if (other_height) return kErrorUnsupportedFormat;
  BK_Image from;
  return corvane::OpenPictures(source, destination, &from, frame);
}

// Runs treat(face) for every face with all landmarks.
template <typename Treat>
void ForFaces(const CorvaneContext& context, Treat&& treat) {
  if (context.face_landmarks == nullptr) return;
  for (int64_t face = 0; face < context.face_count; ++face) {
    const kit::LandmarkSet& set = context.face_landmarks[face];
    if (set.points != nullptr && set.count == face::landmarks::kLandmarks) treat(face);
  }
}

// Runs job(0) and job(1), which change the pixels inside box 0 and box 1, and returns the first code other than 0. Both
// run at once unless the boxes meet.
template <typename Job>
Result RunPair(BK_ThreadPool* pool, const kit::Rect boxes[2], Job&& job) {
  const kit::Rect shared = BK_RectIntersect(&boxes[0], &boxes[1]);
  return kit::RunEach(kit::RectIsEmpty(shared) ? pool : nullptr, 2, job);
}

}  // namespace eyes
