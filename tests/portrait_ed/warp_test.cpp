// The warp of a picture by a mesh, on meshes and pictures that are easy to foresee.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "pixels/codes.h"
#include "pixels/view.h"
#include "platform/workers.h"
#include "portrait_ed/types.h"
#include "portrait_ed/warp/render.h"

namespace portrait_ed {
namespace {

// A smooth picture whose rows and columns all differ.
double Value(double x, double y) { return 128 + 60 * std::sin(x / 9) + 50 * std::cos(y / 7 + x / 31); }

pixels::View ViewOf(const tv::FourccBuffer& picture) {
  return pixels::ViewOf(&tv::formatLayout(picture.format), picture.width, picture.height, picture.plane, picture.pitch);
}

// Its chroma planes use every other row of theirs: each plane has a pitch of its own.
tv::FourccBuffer PictureOf(uint32_t format, int width = 200, int height = 160) {
  tv::FourccBuffer picture;
  picture.create((width + 1) & ~1, 2 * ((height + 1) & ~1), static_cast<int>(format));
  picture = picture.roi(0, 0, width, height);
  for (int i = 1; i < 4; ++i) picture.pitch[i] *= 2;
  const pixels::View view = ViewOf(picture);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const auto value = static_cast<uint32_t>(std::lround(Value(x, y)));
      pixels::WritePixel(view, x, y, value << 16 | value << 8 | value);
    }
  return picture;
}

int At(const tv::FourccBuffer& picture, int x, int y) {
  return static_cast<int>(pixels::ReadPixel(ViewOf(picture), x, y) >> 16);
}

// side x side vertices over a rectangle; `way` says where the inner ones go.
struct Mesh {
  int side;
  tv::Mat triangles, before, after;

  Mesh(int vertices, tv::Rect over, const std::function<Point2f(int, int)>& way) : side(vertices) {
    triangles.create(2 * (side - 1) * (side - 1), 3, tv::kU16);
    before.create(side * side, 2, tv::kF32);
    after.create(side * side, 2, tv::kF32);
    uint16_t* next = triangles.row<uint16_t>();
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x) {
        const int i = y * side + x;
        const Point2f at = {float(over.x + over.width * x / (side - 1)), float(over.y + over.height * y / (side - 1))};
        *before.row<Point2f>(i) = at;
        *after.row<Point2f>(i) = {at.x + way(x, y).x, at.y + way(x, y).y};
        if (x + 1 == side || y + 1 == side) continue;
        for (const int corner : {i, i + 1, i + side + 1, i, i + side + 1, i + side})
          *next++ = static_cast<uint16_t>(corner);
      }
  }

  int Draw(tv::FourccBuffer& dst, const tv::FourccBuffer& src, int level, bool sharpen = false,
           const tv::Mat& light = {}, bool shape = true) const {
    renderWarp(dst, src, light, triangles, after, before, before, false, shape, !light.empty(), sharpen, &level,
               nullptr);
    return level;
  }
};

Mesh Still(tv::Rect over) {
  return Mesh(5, over, [](int, int) { return Point2f{0, 0}; });
}
Mesh Bulge(tv::Rect over = {40, 30, 100, 90}, float size = 1) {
  return Mesh(3, over, [size](int x, int y) {
    return x == 1 && y == 1 ? Point2f{9 * size, -5 * size} : Point2f{0, 0};
  });
}

double Between(const tv::FourccBuffer& picture, double x, double y) {
  const int column = static_cast<int>(x), row = static_cast<int>(y);
  const double right = x - column, down = y - row;
  return (1 - down) * ((1 - right) * At(picture, column, row) + right * At(picture, column + 1, row)) +
         down * ((1 - right) * At(picture, column, row + 1) + right * At(picture, column + 1, row + 1));
}

// All its pixels, row after row.
std::vector<uint8_t> AllOf(const tv::FourccBuffer& picture) {
  std::vector<uint8_t> all(static_cast<size_t>(picture.width) * picture.height);
  for (int y = 0; y < picture.height; ++y)
    pixels::LoadRow(ViewOf(picture), 0, 0, y, 1, picture.width, &all[static_cast<size_t>(y) * picture.width]);
  return all;
}

int LargestDifference(const tv::FourccBuffer& a, const tv::FourccBuffer& b) {
  const std::vector<uint8_t> one = AllOf(a), other = AllOf(b);
  int largest = 0;
  for (size_t i = 0; i < one.size(); ++i) largest = std::max(largest, std::abs(one[i] - other[i]));
  return largest;
}

TEST(Warp, MeshThatStaysChangesNothing) {
  for (const bool harsh : {false, true}) {
    const tv::FourccBuffer source = PictureOf(BELVISTA_NV21);
    for (int i = 0; harsh && i < 200 * 160; ++i)
      source.planeMat(0).row<uint8_t>(i / 200)[i % 200] = (i % 200 * 7 + i / 200 * 13) % 5 < 2 ? 255 : 0;
    for (const int level : {0, 1, 3}) {
      tv::FourccBuffer drawn = source.clone();
      Still({-20, -10, 240, 190}).Draw(drawn, source, level, harsh);  // nothing is sharper than black on white
      EXPECT_EQ(LargestDifference(drawn, source), 0) << level;
    }
  }
}

// Up to its last columns and rows, which are no whole cell of a grid: on a wide, an upright and a large picture. What
// comes from beyond them is the last sample there is.
TEST(Warp, ShiftedMeshShiftsThePicture) {
  const platform::WorkerLease lease;  // keeps the workers from picture to picture
  for (const auto& [width, height] : {std::pair(198, 154), {154, 198}, {3002, 58}}) {
    const tv::FourccBuffer source = PictureOf(BELVISTA_BGR888, width, height);
    const std::vector<uint8_t> before = AllOf(source);
    for (const auto& [right, down] : {std::pair(4, 3), {-4, -3}}) {
      const Point2f way = {static_cast<float>(right), static_cast<float>(down)};
      const Mesh mesh(5, {20, 20, width + 42, height + 46}, [way](int, int) { return way; });
      for (const int level : {0, 1, 2, 4}) {
        tv::FourccBuffer drawn = source.clone();
        mesh.Draw(drawn, drawn, level);  // in place
        const std::vector<uint8_t> after = AllOf(drawn);
        for (int y = 40; y < height; ++y)
          for (int x = 48; x < width; ++x) {
            const int from = std::min(y - down, height - 1) * width + std::min(x - right, width - 1);
            ASSERT_NEAR(after[y * width + x], before[from], 1) << level << " " << x << " " << y;
          }
      }
    }
  }
}

// Each pixel of a bulged mesh by hand, in doubles.
TEST(Warp, BulgeEqualsItsTriangles) {
  for (const int level : {0, 1, 3}) {
    const int size = level < 2 ? 1 : 4;  // of a face with such a grid
    const Mesh mesh = Bulge({40 * size, 30 * size, 100 * size, 90 * size}, static_cast<float>(size));
    const tv::FourccBuffer source = PictureOf(BELVISTA_GREY, 200 * size, 160 * size);
    tv::FourccBuffer drawn = source.clone();
    mesh.Draw(drawn, source, level);
    double largest = 0, sum = 0;
    int count = 0;
    for (int i = 0; i < mesh.triangles.rows; ++i) {
      const auto* corner = mesh.triangles.row<uint16_t>(i);
      const Point2f a = *mesh.after.row<Point2f>(corner[0]), b = *mesh.after.row<Point2f>(corner[1]),
                    c = *mesh.after.row<Point2f>(corner[2]);
      const double area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
      for (int y = 30 * size; y < 120 * size; y += size)
        for (int x = 40 * size; x < 140 * size; x += size) {
          const double v = ((x - a.x) * (c.y - a.y) - (c.x - a.x) * (y - a.y)) / area;
          const double w = ((b.x - a.x) * (y - a.y) - (x - a.x) * (b.y - a.y)) / area;
          if (std::min({v, w, 1 - v - w}) < 0.08) continue;  // nodes beside an edge belong to both triangles
          const auto from = [&](int axis) {
            const auto at = [&](int k) { return mesh.before.row<float>(corner[k])[axis]; };
            return at(0) + v * (at(1) - at(0)) + w * (at(2) - at(0));
          };
          const double difference = std::abs(At(drawn, x, y) - Between(source, from(0), from(1)));
          largest = std::max(largest, difference);
          sum += difference;
          ++count;
        }
    }
    EXPECT_GT(count, 5000);
    EXPECT_LT(largest, 2.01) << level;
    EXPECT_LT(sum / count, 1) << level;
  }
}

TEST(Warp, AllFormatsLookAlike) {
  const platform::WorkerLease lease;
  tv::FourccBuffer grey = PictureOf(BELVISTA_GREY);
  Bulge().Draw(grey, grey, 1, true);
  for (const uint32_t format :
       {BELVISTA_I420, BELVISTA_YV12, BELVISTA_I422, BELVISTA_NV12, BELVISTA_NV21, BELVISTA_BGR888, BELVISTA_RGBA8888})
    for (const int level : {0, 1}) {
      tv::FourccBuffer drawn = PictureOf(format), expected = PictureOf(BELVISTA_GREY);
      Bulge().Draw(drawn, drawn, level, true);
      Bulge().Draw(expected, expected, level, true);
      EXPECT_EQ(LargestDifference(drawn, expected), 0) << std::hex << format;
    }
  for (const uint32_t format : {uint32_t{BELVISTA_YUYV}, kFormatUyvy}) {  // not sharpened
    tv::FourccBuffer drawn = PictureOf(format), expected = PictureOf(BELVISTA_GREY);
    Bulge().Draw(drawn, drawn, 1, true);
    Bulge().Draw(expected, expected, 1);
    EXPECT_EQ(LargestDifference(drawn, expected), 0) << std::hex << format;
  }
}

TEST(Warp, ChromaGoesWithItsPixels) {
  const platform::WorkerLease lease;
  for (const uint32_t format : {BELVISTA_I420, BELVISTA_NV21, BELVISTA_YUYV})
    for (const int level : {0, 1, 3})
      for (const bool down : {false, true}) {
        tv::FourccBuffer drawn = PictureOf(format);
        for (int y = 0; y < drawn.height; ++y)
          for (int x = 0; x < drawn.width; ++x)  // an edge of colour alone
            pixels::WritePixel(ViewOf(drawn), x, y, (down ? y : x) < 80 ? 0x804060 : 0x80A0C0);
        const Mesh mesh(5, {20, 20, 120, 100}, [down](int, int) { return down ? Point2f{0, 10} : Point2f{10, 0}; });
        mesh.Draw(drawn, drawn, level);
        const auto at = [&](int along, int across) {
          return pixels::ReadPixel(ViewOf(drawn), down ? across : along, down ? along : across);
        };
        for (const int across : {41, 90}) {
          EXPECT_EQ(at(88, across), 0x804060u) << std::hex << format << " " << level << down;
          EXPECT_EQ(at(91, across), 0x80A0C0u) << std::hex << format << " " << level << down;
        }
      }
}

TEST(Warp, ThreadsDontShow) {
  const tv::FourccBuffer source = PictureOf(BELVISTA_BGR888, 900, 700);
  for (const int level : {0, 2}) {
    std::vector<tv::FourccBuffer> drawn;
    for (const int threads : {0, 3}) {
      platform::SetWorkerThreads(threads);
      drawn.push_back(source.clone());
      Bulge({50, 40, 800, 600}).Draw(drawn.back(), source, level, true);
    }
    platform::SetWorkerThreads(-1);
    EXPECT_EQ(LargestDifference(drawn[0], drawn[1]), 0);

    if (level == 0) continue;  // not sharpened
    // The sharpening of one band, whatever the number of threads.
    tv::FourccBuffer plain = source.clone();
    Bulge({50, 40, 800, 600}).Draw(plain, source, level);
    const tv::Mat before = plain.planeMat(0);
    for (int y = 40; y < 638; ++y)
      for (int x = 50 * 3; x < 848 * 3; ++x) {
        const auto at = [&](int dx, int dy) { return int{before.row<uint8_t>(y + dy)[x + 3 * dx]}; };
        const int a = at(0, 0), r2 = at(2, 0), d2 = at(0, 2);
        int sharp = a;
        if ((std::abs(a - r2) | std::abs(a - d2)) >= 6)
          sharp = std::clamp(a + ((8 * a - r2 - d2 - 2 * (at(0, 1) + a + at(1, 0))) >> 5), 0, 255);
        ASSERT_EQ(drawn[0].planeMat(0).row<uint8_t>(y)[x], sharp) << x << " " << y;
      }
  }
}

TEST(Warp, ChoosesItsGridBySize) {
  const struct {
    double side;
    bool preview;
    int level;
  } cases[] = {{40, false, 1},
               {300 * std::pow(2, 2.4), false, 2},
               {300 * std::pow(2, 4.6), false, 4},
               {300, true, 0},
               {320, true, 1}};
  for (const auto& c : cases) {
    const int side = static_cast<int>(c.side) & ~1;
    tv::FourccBuffer picture;
    picture.create(side, side, BELVISTA_GREY);
    const Mesh mesh = Still({0, 0, side, side});
    int level = -1;
    renderWarp(picture, picture, {}, mesh.triangles, mesh.after, mesh.before, mesh.before, c.preview, true, false,
               false, &level, nullptr);
    EXPECT_EQ(level, c.level) << c.side;
  }
}

// Faces over each edge of a picture with odd sides, drawn in from there: what comes from beyond the right or the lower
// edge is the last sample there is, and before the first one nothing is drawn.
TEST(Warp, StaysInsideThePicture) {
  const platform::WorkerLease lease;
  for (const uint32_t format : {BELVISTA_NV21, BELVISTA_I420, BELVISTA_BGR888, BELVISTA_YUYV})
    for (const int level : {0, 1, 3})
      for (const auto& [x, y] : {std::pair(-50, 20), {130, 20}, {40, -50}, {40, 100}, {-50, -50}, {-20, -20}}) {
        tv::FourccBuffer drawn = PictureOf(format, 201, 161);
        const int size = x == y && x == -20 ? 250 : 110;
        const bool first = x < 0 || y < 0;
        const Point2f way = first ? Point2f{14, 11} : Point2f{-14, -11};
        const Mesh mesh(3, {x, y, size, size}, [way](int i, int j) { return i + j == 2 ? way : Point2f{}; });
        mesh.Draw(drawn, drawn, level, !first);
        const std::vector<uint8_t> after = AllOf(drawn);
        const auto [least, most] = std::minmax_element(after.begin(), after.end());
        ASSERT_TRUE(*least >= 10 && *most <= 246) << std::hex << format << " " << level << " " << x << " " << y;
      }
}

TEST(Warp, LeavesWhatCannotBeDrawn) {
  const tv::FourccBuffer source = PictureOf(BELVISTA_NV21);
  const struct {
    const char* name;
    Point2f vertex;
    tv::Rect over;
  } cases[] = {{"not a number", {NAN, 50}, {40, 30, 100, 90}},
               {"endless", {50, INFINITY}, {40, 30, 100, 90}},
               {"outside", {-80, -80}, {-200, -200, 100, 90}}};
  for (const auto& c : cases) {
    Mesh mesh = Bulge(c.over);
    *mesh.after.row<Point2f>(4) = c.vertex;
    tv::FourccBuffer drawn = source.clone();
    mesh.Draw(drawn, source, -1, true);
    EXPECT_EQ(LargestDifference(drawn, source), 0) << c.name;
  }
  tv::FourccBuffer other = PictureOf(BELVISTA_NV12);
  EXPECT_THROW(Bulge().Draw(other, source, -1), tv::ErrorCode);
}

TEST(Warp, LightFollowsItsCurves) {
  const LightCurves& curves = lightCurves();
  EXPECT_EQ(curves.dark[64], 16);
  EXPECT_EQ(curves.dark[128], 64);
  EXPECT_EQ(curves.bright[64], 72);
  EXPECT_EQ(curves.bright[192], 208);
  EXPECT_EQ(curves.dark[255] + curves.bright[255] + curves.dark[0] + curves.bright[0], 510);

  // Brightens the right half of a still mesh, by the same amount on both roads.
  const Mesh mesh = Still({20, 20, 120, 100});
  tv::Mat light(200, 200, tv::kU8x2);
  light.setTo(0);
  for (int y = 0; y < 200; ++y)
    for (int x = 80; x < 200; ++x) light.row<uint8_t>(y)[2 * x + 1] = 90;
  for (const uint32_t format : {BELVISTA_GREY, BELVISTA_YUYV, BELVISTA_BGR888})
    for (const int level : {0, 1, 3}) {
      const tv::FourccBuffer source = PictureOf(format);
      tv::FourccBuffer drawn = source.clone();
      mesh.Draw(drawn, source, level, true, light, false);
      for (int y = 56; y < 64; ++y)
        for (int x = 30; x < 130; ++x) {
          if (x > 71 && x < 89) continue;  // fades
          const int before = At(source, x, y);
          const int expected = x < 80 ? before : (90 * curves.bright[before] + 166 * before) >> 8;
          ASSERT_NEAR(At(drawn, x, y), expected, format == BELVISTA_GREY ? 0 : 1) << x << " " << y << " " << level;
        }
    }

  // Where the map fades from pixel to pixel, a coarse grid fades over a whole cell.
  tv::FourccBuffer grey = PictureOf(BELVISTA_GREY);
  grey.planeMat(0).setTo(128);
  mesh.Draw(grey, grey, 3, false, light, false);
  EXPECT_EQ(At(grey, 90, 60) - At(grey, 70, 60), 5);
  for (int x = 70; x < 90; ++x) EXPECT_LE(At(grey, x + 1, 60) - At(grey, x, 60), 1) << x;

  // A colour becomes lighter, and stays the same colour. Low on an upright picture, and far right on a wide one.
  for (const uint32_t format : {BELVISTA_BGR888, BELVISTA_RGBA8888})
    for (const uint32_t colour : {0x70503Cu, 0xFFF000u, 0xFF0000u, 0x00FFFFu, 0x0000FFu}) {
      const bool wide = format == BELVISTA_RGBA8888;
      tv::FourccBuffer drawn = wide ? PictureOf(format, 160, 110) : PictureOf(format, 110, 160);
      for (int y = 0; y < drawn.height; ++y)
        for (int x = 0; x < drawn.width; ++x) pixels::WritePixel(ViewOf(drawn), x, y, colour);
      mesh.Draw(drawn, drawn, 1, false, light, false);
      const uint32_t lit = pixels::ReadPixel(ViewOf(drawn), wide ? 130 : 100, wide ? 100 : 116);
      for (const int shift : {0, 8, 16})
        EXPECT_NEAR(lit >> shift & 255, std::min((colour >> shift & 255) + 3, 255u), 5) << colour << " " << shift;
      int most = 0;  // of all pixels, also where the light begins
      for (int i = 0; i < drawn.width * drawn.height * 3; ++i) {
        const uint32_t pixel = pixels::ReadPixel(ViewOf(drawn), i / 3 % drawn.width, i / 3 / drawn.width);
        most = std::max(
            most, std::abs(static_cast<int>(pixel >> i % 3 * 8 & 255) - static_cast<int>(colour >> i % 3 * 8 & 255)));
      }
      EXPECT_LE(most, 8) << colour;
    }
}

}  // namespace
}  // namespace portrait_ed
