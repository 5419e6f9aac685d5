// The ways to bring a template onto a face that no feature uses yet.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "features/makeup/layers.h"
#include "makeup/templates.h"
#include "tests/makeup/stage.h"

namespace {

// A template whose value grows by 2 a column and 1 a row.
struct Ramp {
  explicit Ramp(const MkRect& rect) : mask(nullptr, &rect) {
    for (int32_t y = rect.top; y < rect.bottom; ++y)
      for (int32_t x = rect.left; x < rect.right; ++x)
        mask->data[(y - rect.top) * mask->pitch + x - rect.left] = Value(x, y);
  }
  static uint8_t Value(double x, double y) { return static_cast<uint8_t>(2 * x + y); }
  OwnedMask mask;
};
int At(const OwnedMask& mask, int x, int y) {
  const MkRect& rect = mask->rect;
  if (!mask || x < rect.left || y < rect.top || x >= rect.right || y >= rect.bottom) return -1;
  return mask->data[(y - rect.top) * mask->pitch + x - rect.left];
}

// The face has the template's shape, `scale` times as large and moved.
TEST(TemplateModes, LayTheTemplateOntoItsPoints) {
  const struct {
    int mode;
    float scale;
    double off;  // at most
  } cases[] = {{1, 1, 0}, {1, 2, 2}, {5, 0.5f, 2}, {5, 0.04f, 32}, {5, 2, 2}};
  const Ramp ramp({0, 0, 80, 60});
  const MkPoint from[3] = {{10, 40}, {40, 20}, {70, 40}};
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << row.mode << ", " << row.scale);
    MkPoint to[3];
    for (int i = 0; i < 3; ++i) to[i] = row.scale * from[i] + MkPoint{100, 50};
    OwnedMask out;
    ASSERT_EQ(MK_BuildTemplateMask(nullptr, ramp.mask.get(), from, to, &out, row.mode, 255, 1), kOk);
    const int width = static_cast<int>(80 * row.scale), height = static_cast<int>(60 * row.scale);
    for (int y = height / 4; y < height * 3 / 4; ++y)
      for (int x = width / 4; x < width * 3 / 4; ++x)
        ASSERT_NEAR(At(out, 100 + x, 50 + y), Ramp::Value(x / row.scale, y / row.scale), row.off) << x << ", " << y;
  }
}

// Every kind of lid map puts the template's corners and lid onto the eye's, on both sides.
TEST(TemplateModes, MapsFollowTheLidsForEveryKind) {
  const Material drawn = {17, 240, 160, {std::vector<uint8_t>(240 * 160, 100)}, {20, 100, 120, 60, 220, 100, 120, 120}};
  Material ends = drawn;
  ends.points = {20, 100, 220, 100};
  const Shape four(drawn), two(ends);
  const struct {
    const char* name;
    bool between;  // both lids' curves
    int kind;
    const Shape& shape;
    float top;  // where the lid reads in the template
  } cases[] = {{"shadow", false, 0, four, 60},
               {"shadow by its ends", false, 0, two, 50},
               {"highlight", false, 1, four, 60},
               {"liner between lids", true, 2, four, 60},
               {"lashes between lids", true, 3, four, 60}};
  MkImage frame = {};
  frame.width = 800, frame.height = 400;
  for (const auto& row : cases) {
    OwnedMakeup makeup;
    MakeupContext* const context = makeup.get();
    context->frame = frame;
    const MkPoint eyes[2][4] = {{{100, 200}, {200, 160}, {300, 200}, {200, 220}},
                                {{500, 200}, {600, 160}, {700, 200}, {600, 220}}};
    std::copy_n(&eyes[0][0], 8, &context->eyeQuads[0][0]);
    context->eyeliner.lowerEnabled = 1;
    MkTemplate shape;
    ASSERT_EQ(MK_SetTemplate(&shape, &row.shape.shape), kOk);
    (row.kind == 0 ? context->eyeShadow.shape : context->eyeShadow.highlight) = shape;
    ASSERT_EQ(row.between ? MK_PrepareEyeShadowMaps(context, row.kind, &shape, &frame)
                          : MK_PrepareEyeTemplateMasks(context, row.kind, 0),
              kOk);
    auto& maps = context->templateMaps;
    EXPECT_EQ(maps.lowerDone, row.between && row.kind == kLinerRegion) << row.name;
    for (int eye = 0; eye < 2; ++eye) {
      const MkCoordMap& map = maps.upper[eye];
      ASSERT_TRUE(map.positions) << row.name;
      EXPECT_EQ(map.mirrored, eye == 1) << row.name;
      const int64_t i = (160 - map.rect.top) * int64_t{kit::Width(map.rect)} + 200 + 400 * eye - map.rect.left;
      EXPECT_NEAR(map.positions[2 * i] / 65536.0, eye == 0 ? 120 : 119, 2) << row.name;
      EXPECT_NEAR(map.positions[2 * i + 1] / 65536.0, row.top, 2) << row.name;
    }
  }
}

}  // namespace
