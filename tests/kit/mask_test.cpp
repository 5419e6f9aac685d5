/*
 * Checks the operations on byte masks: arithmetic, bounding rects, dilating and eroding, flood
 * fill and polygons. Most tests draw planes and rects, work out the expected bytes with a direct
 * formula or a simple search, and run the kit's version into a separate plane or in place. A plane
 * carries a rect beside its pixels; many operations read it as the area that matters, and some
 * write it back, so the rects are compared too.
 */
#include "kit/mask.h"

#include <algorithm>
#include <queue>
#include <vector>

#include "kit/support.h"

using namespace kit_test;

namespace {

void ExpectRect(const kit::Rect& rect, const kit::Rect& expected) {
  EXPECT_EQ(rect.left, expected.left);
  EXPECT_EQ(rect.top, expected.top);
  EXPECT_EQ(rect.right, expected.right);
  EXPECT_EQ(rect.bottom, expected.bottom);
}

// Right and bottom are exclusive and may equal left and top, so empty rects turn up among the
// cases on purpose.
kit::Rect RandomRect(int64_t width, int64_t height) {
  const auto left = static_cast<int32_t>(Pick(0, width - 1)), top = static_cast<int32_t>(Pick(0, height - 1));
  return {left, top, static_cast<int32_t>(Pick(left, width)), static_cast<int32_t>(Pick(top, height))};
}

// Half-open on both axes, so an empty rect contains no point.
bool Inside(const kit::Rect& rect, int64_t x, int64_t y) {
  return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

TEST(KitMask, Arithmetic) {
  for (int run = 0; run < 300; ++run) {
    const int64_t width = PickSide(), height = PickSide();
    Bytes a(width, height), b(width, height), separate(width, height);
    BK_Plane plane_a = a.Plane(), plane_b = b.Plane();
    plane_a.rect = RandomRect(width, height);
    plane_b.rect = RandomRect(width, height);
    // Works out the expected bytes from the untouched a and b before anything runs. The operation
    // then writes to a third plane, and after that over each operand in turn.
    const auto check = [&](const char* what, auto operation, auto formula) {
      Bytes expected(width, height);
      expected.Fill([&](int64_t x, int64_t y) { return formula(int{a.At(x, y)}, int{b.At(x, y)}, x, y); });
      BK_Plane out = separate.Plane();
      operation(&plane_a, &plane_b, &out);
      separate.Expect(expected, what);
      // In place, over either operand.
      for (int which = 0; which < 2; ++which) {
        // Fresh copies for each round, since the operation overwrites one of them. The drawn rects
        // have to be set again, because they belong to the plane views and not to the bytes.
        Bytes copies[2] = {a, b};
        BK_Plane in[2] = {copies[0].Plane(), copies[1].Plane()};
        in[0].rect = plane_a.rect;
        in[1].rect = plane_b.rect;
        operation(&in[0], &in[1], &in[which]);
        copies[which].Expect(expected, what);
      }
    };
    check(
        "multiply", [](auto... planes) { EXPECT_EQ(BK_MaskMultiply(planes...), 0); },
        [](int p, int q, int64_t, int64_t) { return (p * q + 128) >> 8; });
    check(
        "subtract", [](auto... planes) { BK_MaskSubtract(planes...); },
        [&](int p, int q, int64_t x, int64_t y) { return Inside(plane_a.rect, x, y) ? std::max(p - q, 0) : p; });
    const int64_t level = Pick(1, 130);
    // The level is a percentage, capped at full scale: 50 gives 127, while 100 and 130 both give
    // 255. With 127, a value of 200 counts as 25528 >> 8 = 99.
    const auto scale = static_cast<int>(std::min<int64_t>(level * 255 / 100, 255));
    check(
        "scaled maximum", [level](auto... planes) { EXPECT_EQ(BK_MaskMaxScaled(planes..., level), 0); },
        [scale](int p, int q, int64_t, int64_t) { return std::max(p, (q * scale + 128) >> 8); });
  }
}

// Three planes: the result starts as a copy of b; what matters of a comes in.
TEST(KitMask, LargerAndSmaller) {
  for (int run = 0; run < 300; ++run) {
    const int64_t width = PickSide(), height = PickSide();
    Bytes a(width, height), b(width, height), out(width, height), expected(width, height);
    BK_Plane plane_a = a.Plane(), plane_b = b.Plane(), plane = out.Plane();
    plane_a.rect = RandomRect(width, height);
    plane_b.rect = RandomRect(width, height);
    const bool none_a = kit::RectIsEmpty(plane_a.rect), none_b = kit::RectIsEmpty(plane_b.rect);
    BK_MaskMax(&plane_a, &plane_b, &plane);
    expected.Fill([&](int64_t x, int64_t y) {
      // When only b's rect is empty the result is a throughout, even outside a's own rect.
      if (none_b && !none_a) return a.At(x, y);
      return !none_a && Inside(plane_a.rect, x, y) ? std::max(a.At(x, y), b.At(x, y)) : b.At(x, y);
    });
    out.Expect(expected, "larger");
    if (!none_a && !none_b) ExpectRect(plane.rect, BK_RectUnion(&plane_a.rect, &plane_b.rect));
    // A new view drops the rect that the maximum has left in the old one.
    plane = out.Plane();
    BK_MaskMin(&plane_a, &plane_b, &plane);
    const kit::Rect both = BK_RectIntersect(&plane_a.rect, &plane_b.rect);
    expected.Fill([&](int64_t x, int64_t y) {
      // The order of these tests matters: if both rects are empty, b is kept. Only a's rect being
      // empty clears the result to 0.
      if (none_b) return b.At(x, y);
      if (none_a) return uint8_t{0};
      return Inside(both, x, y) ? std::min(a.At(x, y), b.At(x, y)) : b.At(x, y);
    });
    out.Expect(expected, "smaller");
  }
}

TEST(KitMask, CurveKeepsTheEnds) {
  Bytes mask(256, 1);
  // One row holds each level from 0 to 255 once, so column x shows afterwards what level x has
  // become.
  mask.Fill([](int64_t x, int64_t) { return x; });
  BK_Plane plane = mask.Plane();
  BK_MaskCurveUp(&plane);
  EXPECT_EQ(mask.At(0, 0), 0);
  EXPECT_EQ(mask.At(128, 0), 191);
  EXPECT_EQ(mask.At(255, 0), 255);
}

TEST(KitMask, BoundingRects) {
  for (int run = 0; run < 200; ++run) {
    const int64_t width = PickSide(40), height = PickSide(40);
    Bytes mask(width, height);
    mask.Fill([](int64_t, int64_t) { return 0; });
    // Starts inside out, so the first point sets all four sides. Several points may fall on the
    // same pixel.
    kit::Rect around = {INT32_MAX, INT32_MAX, 0, 0};
    for (int64_t i = Pick(1, 4); i > 0; --i) {
      const auto x = static_cast<int32_t>(Pick(0, width - 1)), y = static_cast<int32_t>(Pick(0, height - 1));
      mask.At(x, y) = 7;
      around = {std::min(around.left, x), std::min(around.top, y), std::max(around.right, x + 1),
                std::max(around.bottom, y + 1)};
    }
    BK_Plane plane = mask.Plane();
    // Here the rect only shifts the answer by its left and top, 3 and 4; its size of 2 x 2 does
    // not limit the search.
    plane.rect = {3, 4, 5, 6};
    ExpectRect(BK_BoundingRectNotValue(&plane, 0),
               {around.left + 3, around.top + 4, around.right + 3, around.bottom + 4});
    BK_MaskBoundingRect(&plane);
    // BK_MaskBoundingRect ignores the old rect and stores a new one. A side that touches the right
    // or bottom border is one less than the exclusive end: in a plane 40 wide, a point in column
    // 39 gives 39 and not 40.
    if (around.right == width) --around.right;
    if (around.bottom == height) --around.bottom;
    ExpectRect(plane.rect, around);
    BK_PlaneFill(&plane, 0);
    BK_MaskBoundingRect(&plane);
    ExpectRect(plane.rect, {0, 0, 0, 0});
    plane.rect = {};
    EXPECT_TRUE(kit::RectIsEmpty(BK_BoundingRectNotValue(&plane, 0)));
  }
}

VECTOR_TEST(KitMask, SquaresAndCrosses) {
  for (int run = 0; run < 400; ++run) {
    // The radius is half the size rounded down, so sizes 4 and 5 act alike, and sizes 0 and 1
    // change nothing.
    const int64_t width = PickSide(), height = PickSide(), size = Pick(0, 24), radius = size / 2;
    Bytes in(width, height), out(width, height), expected(width, height);
    // Builds the formula for one pixel. Pixels closer than r to the border keep their input. The
    // returned function outlives this call, so choose, cross and r are captured by value.
    const auto filtered = [&](auto choose, bool cross, int64_t r) {
      return [&, choose, cross, r](int64_t x, int64_t y) {
        uint8_t value = in.At(x, y);
        if (x < r || y < r || x >= width - r || y >= height - r) return value;
        for (int64_t j = -r; j <= r; ++j)
          for (int64_t i = -r; i <= r; ++i)
            if (!cross || i == 0 || j == 0) value = choose(value, in.At(x + i, y + j));
        return value;
      };
    };
    const auto larger = [](uint8_t p, uint8_t q) { return std::max(p, q); };
    const auto smaller = [](uint8_t p, uint8_t q) { return std::min(p, q); };
    // Compares with the plane expected from the enclosing loop, which therefore has to be filled
    // anew before each call.
    const auto check = [&](const char* what, auto operation) {
      BK_Plane from = in.Plane(), to = out.Plane();
      ASSERT_EQ(operation(&from, &to), 0);
      out.Expect(expected, what);
      Bytes same = in;
      BK_Plane plane = same.Plane();
      ASSERT_EQ(operation(&plane, &plane), 0);
      same.Expect(expected, what);
    };
    expected.Fill(filtered(larger, false, radius));
    check("dilated", [size](BK_Plane* from, BK_Plane* to) { return BK_DilateSquare(nullptr, from, to, size); });
    expected.Fill(filtered(smaller, false, radius));
    check("eroded", [size](BK_Plane* from, BK_Plane* to) { return BK_ErodeSquare(nullptr, from, to, size); });
    // The variant that works up to the border cuts the window off instead of skipping the pixel:
    // at x = 0 with radius 2 it looks at columns 0 to 2.
    const auto to_border = [&](auto choose) {
      return [&, choose](int64_t x, int64_t y) {
        uint8_t value = in.At(x, y);
        for (int64_t j = std::max<int64_t>(y - radius, 0); j <= std::min(y + radius, height - 1); ++j)
          for (int64_t i = std::max<int64_t>(x - radius, 0); i <= std::min(x + radius, width - 1); ++i)
            value = choose(value, in.At(i, j));
        return value;
      };
    };
    expected.Fill(to_border(larger));
    check("dilated to the border",
          [size](BK_Plane* from, BK_Plane* to) { return BK_DilateSquare(nullptr, from, to, size, true); });
    expected.Fill(to_border(smaller));
    check("eroded to the border",
          [size](BK_Plane* from, BK_Plane* to) { return BK_ErodeSquare(nullptr, from, to, size, true); });
    expected.Fill(filtered(larger, true, radius));
    // The border of the destination is given the input's values, so that one expected plane fits
    // both the separate run and the run in place. Drawn values inside show that every inner pixel
    // gets written.
    out.Fill([&](int64_t x, int64_t y) {  // the border keeps what the destination holds
      const bool inside = x >= radius && y >= radius && x < width - radius && y < height - radius;
      return inside ? Pick(0, 255) : int64_t{in.At(x, y)};
    });
    check("cross", [radius](BK_Plane* from, BK_Plane* to) { return BK_DilateCross(nullptr, from, to, radius); });
  }
}

TEST(KitMask, FloodFillsTheConnectedRegion) {
  for (int run = 0; run < 400; ++run) {
    const int64_t width = PickSide(40), height = PickSide(40);
    Bytes mask(width, height);
    const int64_t dense = Pick(40, 95);
    mask.Fill([dense](int64_t, int64_t) { return Pick(0, 99) < dense ? 1 : 0; });
    BK_Plane plane = mask.Plane();
    plane.rect = RandomRect(width, height);
    // An empty rect is an error for the fill, covered by FloodFillRefuses.
    if (kit::RectIsEmpty(plane.rect)) continue;
    const int64_t x = Pick(plane.rect.left, plane.rect.right - 1), y = Pick(plane.rect.top, plane.rect.bottom - 1);
    Bytes expected = mask;
    int64_t count = 0;
    // If the seed does not hold 1, nothing is filled, the count is 0 and the rect has to stay as
    // it was.
    kit::Rect around = plane.rect;
    if (mask.At(x, y) == 1) {
      std::queue<std::pair<int64_t, int64_t>> open;
      const auto visit = [&](int64_t i, int64_t j) {
        if (!Inside(plane.rect, i, j) || expected.At(i, j) != 1) return;
        // Marked when queued, not when taken out, so no pixel enters the queue twice and count is
        // exact.
        expected.At(i, j) = 9;
        open.emplace(i, j);
        const auto left = static_cast<int32_t>(i), top = static_cast<int32_t>(j);
        // The first pixel replaces the starting rect; later ones only widen it.
        around = count++ == 0 ? kit::Rect{left, top, left + 1, top + 1}
                              : kit::Rect{std::min(around.left, left), std::min(around.top, top),
                                          std::max(around.right, left + 1), std::max(around.bottom, top + 1)};
      };
      for (visit(x, y); !open.empty(); open.pop()) {
        // Copies the front pair, because visit adds to the queue while i and j are still in use.
        const auto [i, j] = open.front();
        visit(i - 1, j), visit(i + 1, j), visit(i, j - 1), visit(i, j + 1);
      }
    }
    std::vector<uint64_t> stack(6000);
    EXPECT_EQ(BK_FloodFill(&plane, x, y, 1, 9, stack.data(), 6000), count);
    mask.Expect(expected, "flood");
    // The fill narrows the plane's rect to the region that it has filled.
    ExpectRect(plane.rect, around);
  }
}

TEST(KitMask, FloodFillRefuses) {
  Bytes mask(8, 8);
  mask.Fill([](int64_t, int64_t) { return 1; });
  BK_Plane plane = mask.Plane();
  uint64_t stack[6];
  // A seed off the plane, or a new value equal to the old, fills nothing and returns 0. The mask
  // is thus still all ones for the call with the full stack.
  EXPECT_EQ(BK_FloodFill(&plane, 9, 2, 1, 9, stack, 6), 0);
  EXPECT_EQ(BK_FloodFill(&plane, -1, 2, 1, 9, stack, 6), 0);
  EXPECT_EQ(BK_FloodFill(&plane, 2, 2, 1, 1, stack, 6), 0);
  EXPECT_GT(BK_FloodFill(&plane, 2, 2, 1, 9, stack, 6), 0);  // a full stack leaves it incomplete
  plane.rect = {};
  EXPECT_EQ(BK_FloodFill(&plane, 2, 2, 1, 9, stack, 6), kErrorInvalidArgument);
}

TEST(KitMask, Polygons) {
  Bytes mask(10, 10);
  mask.Fill([](int64_t, int64_t) { return 0; });
  BK_Plane plane = mask.Plane();
  const kit::Point triangle[] = {{0, 0}, {4, 0}, {0, 4}};
  ASSERT_EQ(BK_FillPolygonMask(nullptr, &plane, triangle, 3, 255), 0);
  // The stored rect is wider than the shape: the largest corner is 4, the exclusive end 6.
  ExpectRect(plane.rect, {0, 0, 6, 6});
  Bytes expected(10, 10);
  // The top row stays empty and the slanted side is left out: row 1 has columns 0 to 2, row 3 only
  // column 0.
  expected.Fill([](int64_t x, int64_t y) { return y > 0 && x < 4 - y ? 255 : 0; });
  mask.Expect(expected, "triangle");
  EXPECT_EQ(BK_FillPolygonMask(nullptr, &plane, triangle, 2, 255), kErrorInvalidArgument);
  // Wild corners stay on the plane.
  for (int run = 0; run < 300; ++run) {
    Bytes any(PickSide(), PickSide());
    BK_Plane target = any.Plane();
    kit::Point corners[9];
    const auto count = static_cast<int32_t>(Pick(3, 9));
    // Corners from -50 to 150 often lie off the plane, so edges have to be cut on every side. The
    // bytes around the plane are checked after each fill.
    for (kit::Point& corner : corners)
      corner = {static_cast<int32_t>(Pick(-50, 150)), static_cast<int32_t>(Pick(-50, 150))};
    ASSERT_EQ(BK_FillPolygonMask(nullptr, &target, corners, count, 1), 0);
    any.ExpectSurroundings("polygon");
  }
}

}  // namespace
