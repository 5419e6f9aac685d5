// The shipped portrait as a camera still, and what gloss makes of it.
#pragma once

#ifdef BELVISTA_PHOTOS

#include <array>
#include <cstdio>
#include <fstream>
#include <string>

#include "face/photo.h"
#include "features/gloss/gloss.h"
#include "tools/common/picture.h"

namespace test {

struct Still {
  Picture picture;
  std::array<std::array<float, 2>, 122> points;

  // Without so many columns and rows at each side.
  Still Cut(int left, int top, int right = 0, int bottom = 0) const {
    Still out = {Crop(picture, left, top, picture.width - left - right, picture.height - top - bottom), points};
    for (auto& p : out.points) p = {p[0] - static_cast<float>(left), p[1] - static_cast<float>(top)};
    return out;
  }
  Still Lit(double factor) const {
    Still out = *this;
    for (uint8_t& byte : out.picture.bgr) byte = static_cast<uint8_t>(std::min(byte * factor, 255.0));
    return out;
  }
};

// The portrait, enlarged.
inline Still PortraitAt(int factor) {
  Still out = {factor > 1 ? Enlarge(Portrait(), factor) : Portrait(), {}};
  std::ifstream file(BELVISTA_SOURCE_DIR "/data/portrait/portrait-154.csv");
  std::string line;
  std::getline(file, line);
  const auto size = static_cast<float>(factor);
  for (auto& p : out.points) {
    std::getline(file, line);
    if (std::sscanf(line.c_str(), "%*d,%f,%f", &p[0], &p[1]) != 2) std::abort();
    for (float& v : p) v = v * size + (size - 1) / 2;
  }
  return out;
}
// Four times as large, like a face in a camera still.
inline const Still& PortraitStill() {
  static const Still still = PortraitAt(4);
  return still;
}

struct Context {
  Context() { result = SkinGloss_Create(nullptr, &gloss); }
  ~Context() { SkinGloss_Destroy(gloss); }
  Context(const Context&) = delete;
  operator SkinGlossContext*() const { return gloss; }
  SkinGlossContext* gloss = nullptr;
  Result result;
};

// Sets every level of a slot.
inline void SetLevel(SkinGlossContext* context, uint32_t slot, uint32_t level) {
  const uint32_t levels[4] = {level, level, level, level};
  EXPECT_EQ(SkinGloss_SetLevels(context, levels, slot), kOk);
}

inline SkinGlossFace FaceOf(const Still& still) {
  return {reinterpret_cast<const float(*)[2]>(still.points.data()), 122};
}

}  // namespace test

#endif
