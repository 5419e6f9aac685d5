// Requests to the skin masks, built from the kit's records.
#pragma once

#include <array>
#include <vector>

#include "corvane/corvane.h"
#include "kit/layout.h"
#include "skinmask/skinmask.h"

struct Mask {
  Mask(int w, int h) : width(w), height(h), pixels(static_cast<size_t>(BK_Align4(w)) * h) {}
  SkinMaskPlane Plane() { return {pixels.data(), static_cast<int32_t>(BK_Align4(width)), width, height}; }
  uint8_t& At(int x, int y) { return pixels[static_cast<size_t>(y) * BK_Align4(width) + x]; }
  uint8_t At(int x, int y) const { return const_cast<Mask*>(this)->At(x, y); }
  int Count() const {
    int count = 0;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) count += At(x, y) >= 128;
    return count;
  }
  int width, height;
  std::vector<uint8_t> pixels;
};

struct SkinContext {
  explicit SkinContext(TMemHandle memory = nullptr) : result(SkinMask_Create(memory, &context)) {}
  ~SkinContext() { SkinMask_Destroy(context); }
  SkinContext(const SkinContext&) = delete;
  operator SkinMaskContext*() const { return context; }
  SkinMaskContext* context = nullptr;
  Result result;
};

inline int32_t ComponentFormat(uint32_t format) {
  switch (format) {
    case kKitYuyv:
      return kSkinMaskYuyv;
    case kKitNv21:
      return kSkinMaskNv21;
    case kKitNv12:
      return kSkinMaskNv12;
    case kKitI420:
      return kSkinMaskI420;
    case kKitNv16:
      return kSkinMaskNv16;
    case kKitI422:
      return kSkinMaskI422;
    default:
      return kSkinMaskYuv444;
  }
}

inline SkinMaskImage ImageOf(const BK_Image& frame) {
  const pixels::View pixels = kit::PixelsOf(frame);
  SkinMaskImage image = {ComponentFormat(frame.format), frame.width, frame.height, {}, {}};
  for (int i = 0; i < pixels.layout->planes; ++i) {
    image.plane[i] = pixels.plane[i];
    image.pitch[i] = static_cast<int32_t>(pixels.pitch[i]);
  }
  return image;
}

// One face after the other; landmarks are optional.
struct FaceRequest {
  template <typename Points>
  void Add(const std::array<int32_t, 4>& rect, int64_t roll, const Points* landmarks) {
    rects.push_back(rect);
    rolls.push_back(roll);
    BK_FacePoints95 set = {};
    if (landmarks != nullptr) {
      BK_ToFacePoints95(reinterpret_cast<const float(*)[2]>(landmarks->data()), &set);
      set.count = 95;
    }
    points.push_back(set);
  }
  const SkinMaskFaces* get() {
    sets.clear();
    for (const BK_FacePoints95& p : points) {
      sets.push_back({reinterpret_cast<const int32_t(*)[2]>(p.points), static_cast<int32_t>(p.count)});
    }
    faces = {reinterpret_cast<const int32_t(*)[4]>(rects.data()), rolls.data(), sets.data(),
             static_cast<int64_t>(rects.size())};
    return &faces;
  }
  std::vector<std::array<int32_t, 4>> rects;
  std::vector<int64_t> rolls;
  std::vector<BK_FacePoints95> points;
  std::vector<SkinMaskPointSet> sets;
  SkinMaskFaces faces = {};
};
