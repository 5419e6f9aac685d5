// What a CorvaneContext owns, and the helpers that its files share.
#pragma once

#include "corvane/corvane.h"
#include "corvane/face_tools.h"
#include "face/landmarks.h"
#include "platform/memory.h"

namespace corvane {

inline constexpr int64_t kMaxFaces = 10;
using face::landmarks::kLandmarks;
inline constexpr uint64_t kFacelessModes = kCorvaneFaceless | kCorvaneVideo | kCorvaneGuidedMask;

// A region with pixels of its own. An empty one has no data.
struct OwnedRegion {
  MemBlock<uint8_t> pixels;
  MkMask mask = {};
};

struct EyeRegion {
  OwnedRegion drawn;  // as the makeup engine made it
  OwnedRegion soft;   // padded and smoothed, for a frame of the size below
  int64_t soft_width = -1, soft_height = -1;
};

// The makeup engine's regions of one face, kept for all scales that a frame is worked at.
struct FaceRegions {
  bool eyes_known = false, mouth_known[2] = {};
  EyeRegion eyes[2];
  OwnedRegion mouth[2];  // at full and at half size
};

struct Store {
  MemBlock<int64_t> roll, values;
  MemBlock<int32_t[4]> rects;
  MemBlock<kit::LandmarkSet> landmarks;
  MemBlock<float[2]> points;  // of all landmark sets
  MemBlock<CorvaneEyeRecord> eye_records;

  MemBlock<uint8_t> masks;  // the pixels of all masks
  Result masks_result = 0;  // what building them gave

  FaceRegions regions[kMaxFaces];
};

// The face's 122 landmarks; null when it has another number.
inline const float (*FullLandmarks(const CorvaneContext& context, int64_t face))[2] {
  if (context.face_landmarks == nullptr) return nullptr;
  const kit::LandmarkSet& set = context.face_landmarks[face];
  return set.count == kLandmarks ? set.points : nullptr;
}

inline int64_t LevelOrFull(const int64_t* levels, int64_t face) { return levels != nullptr ? levels[face] : 100; }

// min(level * unit / 100, unit), and 0 for negative levels.
inline int64_t LevelWeight(int64_t level, int64_t unit) {
  return level <= 0 ? 0 : level >= 100 ? unit : level * unit / 100;
}

// A set for each face. Faces without 122 landmarks get the chin and the ends of the mouth line from their rectangle.
void FillFacePoints(const CorvaneContext& context, BK_FacePoints95 sets[kMaxFaces]);

}  // namespace corvane
