// A frame with its composite context, as the engine hands them to the skin features.
#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "corvane/corvane.h"
#include "kit/convert.h"
#include "kit/layout.h"
#include "kit/mask.h"
#include "kit/resize.h"
#include "tools/common/makeup.h"

// Stills find their skin by colour here: the network knows photos, not drawn faces.
inline constexpr uint64_t kStillMode = kCorvaneFaceless, kVideoMode = 0x110010;

struct SceneFace {
  std::array<int32_t, 4> rect;
  std::vector<std::array<float, 2>> points;  // 122, or another number
};

class Scene {
 public:
  static constexpr int32_t kGap = 32;  // pixels behind every row, at least: each plane has a pitch of its own

  Scene(uint32_t format, int32_t width, int32_t height, std::vector<SceneFace> faces = {}, uint64_t mode = kStillMode)
      : frame_(nullptr, format, width + 2 * kGap, height), faces_(std::move(faces)), mode_(mode) {
    frame_->width = width;
    for (int plane = 0; plane < 3; ++plane) {
      const pixels::View pixels = kit::PixelsOf(*frame_);
      if (plane < pixels.layout->planes)
        std::fill_n(pixels.plane[plane], pixels.pitch[plane] * pixels::Rows(*pixels.layout, plane, height),
                    uint8_t{128});
      if (plane > 0 && plane < pixels.layout->planes) frame_->pitch[plane] -= 4 * plane;
    }
  }
  ~Scene() { Corvane_Uninit(context_); }
  Scene(const Scene&) = delete;

  BK_Image& frame() { return *frame_; }
  int Luma(int64_t x, int64_t y) const { return static_cast<int>(BK_GetPixel(frame_.get(), x, y) >> 16); }
  uint32_t Pixel(int64_t x, int64_t y) const { return BK_GetPixel(frame_.get(), x, y); }
  // False when something was written behind the rows.
  bool GapsHold() const {
    BK_Image whole = *frame_;
    whole.width += kGap;
    for (int y = 0; y < whole.height; ++y)
      for (int x = frame_->width; x < whole.width; ++x)
        if (BK_GetPixel(&whole, x, y) != 0x808080) return false;
    return true;
  }
  void SetLuma(const std::function<int(int, int)>& luma) {
    for (int y = 0; y < frame_->height; ++y)
      for (int x = 0; x < frame_->width; ++x)
        BK_SetPixel(frame_.get(), x, y, (Pixel(x, y) & 0xFFFF) | static_cast<uint32_t>(luma(x, y)) << 16);
  }
  void SetBgr(const uint8_t* pixels, int32_t pitch) {
    BK_Image bgr = {};
    bgr.width = frame_->width;
    bgr.height = frame_->height;
    bgr.format = kKitBgr;
    bgr.pitch[0] = pitch;
    bgr.buffer = const_cast<uint8_t*>(pixels);
    EXPECT_EQ(BK_ConvertImage(&bgr, frame_.get()), 0);
  }
  std::vector<uint8_t> LumaCopy() const {
    std::vector<uint8_t> luma(static_cast<size_t>(frame_->width) * frame_->height);
    EXPECT_EQ(BK_ResampleLumaNearest(frame_.get(), luma.data(), frame_->width, frame_->width, frame_->height), 0);
    return luma;
  }
  // Y, U, V of every pixel of a part, whose left is even; by default of the whole frame.
  std::vector<uint8_t> YuvCopy(kit::Rect part = {}) const {
    if (part.right == 0) part = {0, 0, frame_->width, frame_->height};
    BK_Image view = *frame_, copy = {};
    BK_OffsetImage(&view, part.left, part.top);
    view.width = copy.width = part.right - part.left;
    view.height = copy.height = part.bottom - part.top;
    std::vector<uint8_t> yuv(static_cast<size_t>(copy.width) * copy.height * 3);
    copy.format = kKitYuv;
    copy.pitch[0] = 3 * copy.width;
    copy.buffer = yuv.data();
    BK_DownscaleImage(&view, &copy, 1, 1);
    return yuv;
  }

  // Built from the frame as it is at the first call.
  CorvaneContext* context() {
    if (context_ == nullptr) {
      for (SceneFace& face : faces_) {
        rects_.push_back(face.rect);
        sets_.push_back(
            {reinterpret_cast<const float(*)[2]>(face.points.data()), static_cast<int64_t>(face.points.size())});
        rolls_.push_back(0);
      }
      CorvaneFaceInput input = {};
      input.rects = reinterpret_cast<const int32_t(*)[4]>(rects_.data());
      input.roll = rolls_.data();
      input.landmarks = sets_.data();
      input.count = static_cast<int64_t>(faces_.size());
      EXPECT_EQ(Corvane_Init(nullptr, mode_, &context_), 0);
      EXPECT_EQ(Corvane_SetInput(context_, image(), &input, nullptr), 0);
      EXPECT_EQ(Corvane_PrepareMasks(context_, makeup_.get(), nullptr, nullptr, nullptr), 0);
    }
    return context_;
  }
  // Takes the whole frame for skin, or none of it.
  CorvaneContext* ContextWithSkin(uint8_t value) {
    for (BK_Plane* mask : {&context()->skin_mask, &context()->copy_mask})
      if (mask->data != nullptr) BK_PlaneFill(mask, value);
    return context_;
  }
  const EngineImage* image() {
    static_cast<BK_Image&>(engine_image_) = *frame_;
    engine_image_.format = static_cast<uint32_t>(kit::LayoutOf(frame_->format)->engine);
    return &engine_image_;
  }

 private:
  OwnedImage frame_;
  std::vector<SceneFace> faces_;
  uint64_t mode_;
  EngineImage engine_image_ = {};
  OwnedMakeup makeup_;
  CorvaneContext* context_ = nullptr;
  std::vector<std::array<int32_t, 4>> rects_;
  std::vector<kit::LandmarkSet> sets_;
  std::vector<int64_t> rolls_;
};
