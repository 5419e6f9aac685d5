// A camera frame with one face in it, the makeup context that knows the face, and templates for it.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "features/makeup/makeup.h"
#include "makeup/context.h"
#include "tools/common/config_writer.h"
#include "tools/common/frames.h"
#include "tools/common/makeup.h"

using FacePoints = std::array<std::array<float, 2>, 122>;

class MakeupStage {
 public:
  // `format` is a BK_PixelFormat.
  MakeupStage(const std::vector<uint8_t>& bgr, int width, int height, const FacePoints& points,
              uint32_t format = kKitNv21)
      : frame(FrameOf(bgr, width, height, format)), image(MakeupPictureOf(*frame)), points_(points) {
    EXPECT_EQ(MK_Create(nullptr, &context), kOk);
    EXPECT_EQ(MK_SetImage(context, &image), kOk);
    EXPECT_EQ(MK_SetFaceLandmarks(context, Landmarks(), 122), kOk);
  }
  ~MakeupStage() { MK_Destroy(context); }
  MakeupStage(const MakeupStage&) = delete;

  const float (*Landmarks() const)[2] { return reinterpret_cast<const float(*)[2]>(points_.data()); }
  uint32_t Yuv(int x, int y) const { return BK_GetPixel(frame.get(), x, y); }
  std::array<int, 3> Rgb(int x, int y) const {
    uint32_t rgb;
    BK_YuvToRgb(Yuv(x, y), &rgb);
    return {static_cast<int>(rgb >> 16), static_cast<int>(rgb >> 8 & 255), static_cast<int>(rgb & 255)};
  }

  OwnedImage frame;
  ImageDesc image;  // the same pixels, as the engine hands them to makeup
  MakeupContext* context = nullptr;

 private:
  FacePoints points_;
};

using Material = ConfigWriter::Material;

// A drawn template as the engine hands it over. Each plane has a gap of its own behind every row.
struct Shape {
  explicit Shape(Material drawn) : material(std::move(drawn)) {
    shape.image.format = material.format;
    shape.image.width = material.width, shape.image.height = material.height;
    const auto height = static_cast<size_t>(material.height);
    for (const std::vector<uint8_t>& plane : material.planes) {
      const size_t i = planes_.size(), row = plane.size() / height, pitch = row + 5 + 2 * i;
      std::vector<uint8_t>& gapped = planes_.emplace_back(pitch * height, uint8_t{100});
      for (size_t y = 0; y < height; ++y) std::copy_n(&plane[y * row], row, &gapped[y * pitch]);
      shape.image.plane[i] = gapped.data(), shape.image.pitch[i] = static_cast<int32_t>(pitch);
    }
    shape.points = reinterpret_cast<const int32_t(*)[2]>(material.points.data());
    shape.point_count = static_cast<int64_t>(material.points.size()) / 2;
  }
  Shape(const Shape&) = delete;

  Material material;
  MakeupTemplate shape = {};

 private:
  std::vector<std::vector<uint8_t>> planes_;
};

// Lets each allocation of `draw` fail once, on a stage of its own: it says so or does its work, and leaves nothing
// behind. `check(stage, failed)` looks at the stage afterwards.
inline constexpr auto kNoCheck = [](MakeupStage&, bool) {};
template <typename Make, typename Prepare, typename Draw, typename Check = decltype(kNoCheck)>
void SurviveEveryFailure(Make make, Prepare prepare, Draw draw, Check check = kNoCheck) {
  const int64_t live = platform::LiveHeapBlocks();
  bool failed = true;
  for (int64_t n = 1; failed; ++n) {
    ASSERT_LT(n, 1000);
    {
      MakeupStage stage = make();
      prepare(stage);
      platform::FailAllocation(n);
      const Result result = draw(stage);
      failed = platform::FailAllocation(0) == 0;
      ASSERT_EQ(result, failed ? kErrorNoMemory : kOk) << n;
      check(stage, failed);
    }
    ASSERT_EQ(platform::LiveHeapBlocks(), live) << n;
  }
}
inline constexpr auto kAsItIs = [](MakeupStage&) {};
