// Drawn people of different age, size and skin, as the image object finds them, and networks that know them by colour.
#pragma once

#include <cmath>

#include "api/face_analysis.h"
#include "api/test_picture.h"
#include "support/network_double.h"
#include "tools/common/drawn_face.h"

// The one for skin sees a square. The other, of the whole-portrait retouch, makes everything darker.
inline Result SeeSkin(int32_t width, int32_t height, const uint8_t* const* pictures, float* out) {
  const int64_t pixels = int64_t{width} * height;
  for (int64_t i = 0; i < pixels; ++i) {
    const uint8_t* bgr = pictures[0] + 3 * i;
    if (width == height)
      out[pixels + i] = bgr[2] > bgr[0] + 20 ? 1.0f : -1.0f;
    else
      for (int c = 0; c < 4; ++c) out[c * pixels + i] = c == 3 ? 1.0f : static_cast<float>(bgr[2 - c]) / 160 - 1;
  }
  return 0;
}

// The drawing as a camera would bring it, with a gap after each row.
inline TestPicture ShotOf(const DrawnPicture& drawn, uint32_t format, int32_t gap = 5) {
  const ImageDesc bgr = {BELVISTA_BGR888,  drawn.width, drawn.height, 0, {const_cast<uint8_t*>(drawn.bgr.data())},
                         {3 * drawn.width}};
  TestPicture shot(format, drawn.width, drawn.height, gap, 1);
  if (OnlyOrderDiffers(BELVISTA_BGR888, format)) {
    Reorder(bgr, shot.desc);
  } else if (RoadOf(format) >= Road::kDirect) {
    EXPECT_EQ(imgconv::ConvertAny(nullptr, &bgr, &shot.desc), 0);
  }
  return shot;
}

struct People {
  // `light` as the analysis measures it. Of the people 1 and 4 are children, and 0 is a man.
  People(int width, int height, int32_t light, std::initializer_list<int> who) : drawn(width, height) {
    constexpr struct {
      double x, y, size;  // parts of the picture
      uint32_t skin, age, gender;
    } kPeople[] = {{0, 0, 0.6, 0xC08868, 45, 0},
                   {0.3, 0.55, 0.4, 0xE0B090, 8, 0},
                   {0.55, 0.1, 0.5, 0xD8A080, 30, 1},
                   {0.5, 0.5, 0.45, 0xD19A61, 50, 1},
                   {0.75, 0.4, 0.55, 0x805040, 3, 1}};
    for (const int i : who) {
      const auto& person = kPeople[i];
      const int face = static_cast<int>(found.faces.count++);
      drawn.AddFace(person.x * width, person.y * height, person.size * height / 420, person.skin);
      const auto& [left, top, right, bottom] = drawn.rects.back();
      found.faces.rect[face] = {left, top, right, bottom};
      found.age[face] = person.age;
      found.gender[face] = person.gender;
      found.skin[face] = person.skin;
      const float radius = static_cast<float>(person.size * height / 420 * 10);
      for (int k = 0; k < 154; ++k) {  // the last are rings around the irises
        const auto& [x, y] = drawn.points.back()[k < 122 ? k : k < 138 ? 120 : 121];
        const float angle = static_cast<float>(k) * 0.392699f;
        found.points[face][k][0] = x + (k < 122 ? 0 : radius * std::cos(angle));
        found.points[face][k][1] = y + (k < 122 ? 0 : radius * std::sin(angle));
      }
    }
    found.brightness = found.light = light;
    for (size_t i = 0; i < drawn.bgr.size(); ++i)  // pores
      drawn.bgr[i] = static_cast<uint8_t>(drawn.bgr[i] + i * i % 11);
  }

  TestPicture Shot(uint32_t format) const { return ShotOf(drawn, format); }

  DrawnPicture drawn;
  FaceFindings found;
};
