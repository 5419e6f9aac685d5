// The shipped tables run through the values that the rest of the library was tuned with.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "data/embedded.h"

namespace {

TEST(SkinColourTable, HoldsItsTunedValuesAndAFewOthers) {
  const EmbeddedBytes table = EmbeddedFile("tables/skin_color_lut.bin");
  ASSERT_EQ(size_t{16} * 128 * 128, table.size);
  constexpr int kTuned[4][14] = {{60, 0, 0, 0, 0, 3, 49, 255, 255, 255, 255, 135, 0, 0},
                                 {80, 0, 0, 8, 97, 255, 255, 255, 255, 255, 62, 0, 0, 0},
                                 {100, 0, 5, 255, 255, 255, 255, 255, 255, 5, 0, 0, 0, 0},
                                 {120, 2, 65, 255, 255, 255, 41, 4, 10, 1, 0, 0, 0, 0}};
  for (const auto& row : kTuned)
    for (int i = 0; i < 13; ++i)
      EXPECT_EQ(row[i + 1], table.data[8 * 16384 + row[0] / 2 * 128 + 60 + 5 * i])
          << "U " << row[0] << " V " << 120 + 10 * i;
  const double some = 1 - static_cast<double>(std::count(table.data, table.data + table.size, 0)) / table.size;
  EXPECT_GT(some, 0.15);
  EXPECT_LT(some, 0.20);
}

TEST(SoftenWeights, FallWithTheNeighbourhoodAndRiseWithThePixel) {
  const EmbeddedBytes table = EmbeddedFile("tables/skin_soften_weights.bin");
  ASSERT_EQ(size_t{65536}, table.size);
  const auto at = [&](int p, int n) { return static_cast<int>(table.data[p * 256 + std::min(n, 255)]); };
  constexpr int kTuned[][5] = {{0, 0, 0, 0, 0},          {16, 25, 18, 1, 0},   {50, 74, 40, 4, 0},
                               {100, 131, 66, 6, 0},     {128, 157, 78, 7, 0}, {200, 215, 107, 15, 15},
                               {255, 255, 127, 127, 127}};
  for (const auto& [p, plateau, same, brighter, brightest] : kTuned) {
    EXPECT_EQ(plateau, at(p, 0));
    EXPECT_EQ(same, at(p, p));
    EXPECT_EQ(brighter, at(p, p + 32));
    EXPECT_EQ(brightest, at(p, 255));
  }
  for (int p = 1; p < 256; ++p)
    for (int n = 1; n < 256; ++n) {
      ASSERT_LE(at(p, n), at(p, n - 1));
      ASSERT_GE(at(p, n), at(p - 1, n));
    }
}

TEST(MeanShapes, RunThroughTheirTunedPoints) {
  const EmbeddedBytes shapes = EmbeddedFile("tables/mean_shapes.bin");
  ASSERT_EQ(size_t{226 + 29 + 41 + 40 + 27 + 20} * 8, shapes.size);
  constexpr float kTuned[][3] = {
      {18, 63.72f, 107.87f},      {190, 63.93f, 34.05f},
      {0, 22.02f, 35.57f},        {36, 106.05f, 35.56f},       // main
      {226 + 3, 63.79f, 106.81f}, {226 + 27, 63.86f, 31.23f},  // initial
      {255, 9.26f, 34.18f},       {261, 31.77f, 24.92f},
      {267, 54.75f, 34.18f},      {279, 32.55f, 31.39f},  // eye
      {296, 19.207f, 60.1238f},   {336, 23.9f, 13.1f},
      {347, 32.07f, 53.55f},      {363, 9.20832f, 37.2205f}  // mouth, nose, brow
  };
  for (const auto& [point, x, y] : kTuned) {
    float found[2];
    std::memcpy(found, shapes.data + static_cast<size_t>(point) * 8, sizeof found);
    EXPECT_NEAR(x, found[0], 1e-3) << point;
    EXPECT_NEAR(y, found[1], 1e-3) << point;
  }
}

}  // namespace
