// A drawn picture as a camera frame, in a context that is ready to use.
#pragma once

#include <algorithm>
#include <vector>

#include "corvane/corvane.h"
#include "kit/mask.h"
#include "tools/common/drawn_face.h"
#include "tools/common/frames.h"
#include "tools/common/makeup.h"

struct Stage {
  explicit Stage(const DrawnPicture& picture, uint32_t format = kKitNv21, uint64_t mode = 0x100010)
      : drawn(picture), frame(FrameOf(picture.bgr, picture.width, picture.height, format)) {
    // Where a face leaves the picture, the engine moves its landmarks and its rectangle to the edge.
    const int last[2] = {frame->width - 1, frame->height - 1};
    for (auto& points : drawn.points) {
      for (auto& point : points)
        for (int axis = 0; axis < 2; ++axis)
          point[axis] = std::clamp(point[axis], 0.0f, static_cast<float>(last[axis]));
      landmarks.push_back({reinterpret_cast<const float(*)[2]>(points.data()), 122});
    }
    for (auto& rect : drawn.rects)
      for (int side = 0; side < 4; ++side) rect[side] = std::clamp(rect[side], 0, last[side % 2]);
    rolls.resize(landmarks.size());
    EXPECT_EQ(Corvane_Init(nullptr, mode, &context), 0);
  }
  ~Stage() { Corvane_Uninit(context); }
  Stage(const Stage&) = delete;

  CorvaneFaceInput Faces() const {
    CorvaneFaceInput faces = {};
    faces.rects = reinterpret_cast<const int32_t(*)[4]>(drawn.rects.data());
    faces.roll = rolls.data();
    faces.landmarks = landmarks.data();
    faces.count = static_cast<int64_t>(landmarks.size());
    faces.makeup = makeup.get();
    return faces;
  }
  Result Set() {
    const EngineImage image = EngineViewOf(*frame);
    const CorvaneFaceInput faces = Faces();
    return Corvane_SetInput(context, &image, &faces, nullptr);
  }
  Result Prepare() {
    const Result result = Set();
    return result != 0 ? result : Corvane_PrepareMasks(context, nullptr, nullptr, nullptr, nullptr);
  }
  // A mask of the frame's size divided by k, all 255.
  OwnedPlane FullMask(int64_t k) const {
    OwnedPlane mask(nullptr, frame->width / k, frame->height / k);
    BK_PlaneFill(mask.get(), 255);
    mask->rect = kit::WholeOf(*mask);
    return mask;
  }

  DrawnPicture drawn;
  OwnedImage frame;
  std::vector<kit::LandmarkSet> landmarks;
  std::vector<int64_t> rolls;
  OwnedMakeup makeup;
  CorvaneContext* context = nullptr;
};

// The mask's value at a landmark of a face.
inline int ValueAt(const BK_Plane& mask, const Stage& stage, size_t face, int landmark, int64_t k) {
  const auto& point = stage.drawn.points[face][static_cast<size_t>(landmark)];
  return mask.data[static_cast<int64_t>(point[1]) / k * mask.pitch + static_cast<int64_t>(point[0]) / k];
}

inline std::vector<uint8_t> BytesOf(const BK_Plane& plane) {
  std::vector<uint8_t> bytes;
  for (int64_t y = 0; y < plane.height; ++y) {
    bytes.insert(bytes.end(), plane.data + y * plane.pitch, plane.data + y * plane.pitch + plane.width);
  }
  return bytes;
}

inline DrawnPicture OneFace(double scale = 1) {
  DrawnPicture picture(static_cast<int>(512 * scale), static_cast<int>(512 * scale));
  picture.AddFace(0, 0, scale);
  return picture;
}
