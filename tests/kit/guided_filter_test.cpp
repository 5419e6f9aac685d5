/*
 * Compares the kit's guided filters and its recursive edge filter with slow reference versions
 * written out here, and checks broader properties such as kept edges, scratch memory and refused
 * arguments. The reference tests draw sizes and settings, work out the expected plane first, and
 * then run the filter. The guided ones run it once into a separate plane and once over its own
 * input; that second run destroys the input, so it has to come last. Box means, resizers and the
 * exponential are borrowed from the kit, so a change to those moves the expected bytes as well.
 */
#include "kit/guided_filter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kit/box_mean.h"
#include "kit/fast_math.h"
#include "kit/resize.h"
#include "kit/support.h"

using namespace kit_test;

namespace {

// Slope and offset together can carry a filtered value past either end of a byte, so it is pinned
// before blending: -3 becomes 0 and 300 becomes 255.
int32_t Clamp(int64_t v) { return static_cast<int32_t>(std::clamp<int64_t>(v, 0, 255)); }

// Rows follow each other without padding, because BK_BoxMean32 is given a width but no pitch. The
// byte planes beside it are padded and need their pitch for indexing.
struct Map {
  int64_t width, height;
  std::vector<int32_t> values;
  int32_t& At(int64_t x, int64_t y) { return values[static_cast<size_t>(y * width + x)]; }
};

// Sum over the window with repeated edges.
template <typename At>
int64_t Sum(At at, int64_t x, int64_t y, int64_t radius, int64_t width, int64_t height) {
  // Coordinates are clamped, not skipped, so the window has (2 * radius + 1) squared samples even
  // in a corner. That is what lets the caller divide by one fixed area. With radius 1 at x = 0,
  // column 0 is read twice and column 1 once.
  int64_t sum = 0;
  for (int64_t j = y - radius; j <= y + radius; ++j)
    for (int64_t i = x - radius; i <= x + radius; ++i)
      sum += at(std::clamp<int64_t>(i, 0, width - 1), std::clamp<int64_t>(j, 0, height - 1));
  return sum;
}

// Step by step as it is defined, with the box means that the kit has.
VECTOR_TEST(KitGuidedFilter, ForMasks) {
  for (int run = 0; run < 80; ++run) {
    const int64_t width = Pick(6, 70), height = Pick(6, 70);
    const auto s = static_cast<int32_t>(Pick(1, 4)), radius = static_cast<int32_t>(Pick(1, 12)),
               level = static_cast<int32_t>(Pick(1, 110));
    const float eps = static_cast<float>(Pick(1, 200));
    // The expected plane starts as a copy of the output. In runs that skip the branch below, the
    // filter must therefore return 0 and leave its output as it was.
    Bytes guide(width, height), in(width, height), out(width, height), expected = out;
    // The filter only acts when the reduced radius is at least 1 and the shorter side exceeds the
    // whole window: radius 12 needs a side of 26 or more.
    if (radius >= s && std::min(width, height) > 2 * radius + 1) {
      const auto sw = static_cast<int32_t>(width / s), sh = static_cast<int32_t>(height / s),
                 pitch = static_cast<int32_t>(BK_Align4(sw));
      // The step is worked out again from the rounded size and can exceed s. Width 11 with s = 4
      // gives sw = 2 and a step of 5, so columns 0 and 5 are sampled. As sw * step_x never passes
      // the width, the last sample stays on the plane.
      const int64_t step_x = width / sw, step_y = height / sh;
      std::vector<uint8_t> i(static_cast<size_t>(pitch * sh)), p = i;
      // Both maps serve twice: first for the products guide * input and guide * guide, later for
      // the slope and the offset of the local line.
      Map a = {sw, sh, std::vector<int32_t>(static_cast<size_t>(sw * sh))}, b = a;
      for (int64_t y = 0; y < sh; ++y)
        for (int64_t x = 0; x < sw; ++x) {
          const int32_t g = guide.At(x * step_x, y * step_y), q = in.At(x * step_x, y * step_y);
          i[static_cast<size_t>(y * pitch + x)] = static_cast<uint8_t>(g);
          p[static_cast<size_t>(y * pitch + x)] = static_cast<uint8_t>(q);
          a.At(x, y) = g * q;
          b.At(x, y) = g * g;
        }
      const int32_t r = radius / s;
      // Once averaged in place, i and p hold the local means and the reduced samples are gone. The
      // products therefore had to be formed in the loop before.
      EXPECT_EQ(BK_BoxMean8(nullptr, i.data(), pitch, sw, sh, i.data(), r), 0);
      EXPECT_EQ(BK_BoxMean8(nullptr, p.data(), pitch, sw, sh, p.data(), r), 0);
      for (Map* map : {&a, &b}) EXPECT_EQ(BK_BoxMean32(nullptr, map->values.data(), sw, sh, map->values.data(), r), 0);
      for (int64_t y = 0; y < sh; ++y)
        for (int64_t x = 0; x < sw; ++x) {
          const int32_t mi = i[static_cast<size_t>(y * pitch + x)], mp = p[static_cast<size_t>(y * pitch + x)];
          // Mean of products minus product of means. Both are read here, before the next
          // statements overwrite a and b.
          const int32_t variance = b.At(x, y) - mi * mi, covariance = a.At(x, y) - mi * mp;
          // The slope is kept in 1/256 units. Covariance 300, variance 500 and eps 100 give 300 *
          // 256 / 600 = 128, a slope of one half. A larger eps flattens the slope and so smooths
          // more.
          a.At(x, y) =
              static_cast<int32_t>(static_cast<float>(covariance * 256) / (static_cast<float>(variance) + eps));
          // Uses the slope just stored, so it has to follow that assignment. With slope 128, mi =
          // 100 and mp = 90 the offset is 90 - 50 = 40.
          b.At(x, y) = mp - ((a.At(x, y) * mi) >> 8);
        }
      // The coefficients are averaged once more, so that neighbouring pixels get lines that change
      // gradually.
      for (Map* map : {&a, &b}) EXPECT_EQ(BK_BoxMean32(nullptr, map->values.data(), sw, sh, map->values.data(), r), 0);
      // Levels above 100 count as 100. Level 50 gives 128 and level 101 gives 256, so the input's
      // share, 256 - weight, never turns negative.
      const int32_t weight = level * 256 <= 25699 ? level * 256 / 100 : 256;
      expected.Fill([&](int64_t x, int64_t y) {
        // Finds the coefficient by a scale rounded down to 1/256 units, without interpolation. For
        // width 10 and sw = 2 the scale is 51: x = 5 gives 255 >> 8 = 0 and x = 6 gives 1.
        // Rounding down also keeps cx below sw.
        const int64_t cx = x * (256 * sw / width) >> 8, cy = y * (256 * sh / height) >> 8;
        const int32_t q = Clamp(b.At(cx, cy) + ((guide.At(x, y) * a.At(cx, cy)) >> 8));
        return (q * weight + in.At(x, y) * (256 - weight)) >> 8;
      });
    }
    const BK_Image grey_guide = guide.Grey();
    BK_Image grey_in = in.Grey(), grey_out = out.Grey();
    ASSERT_EQ(BK_GuidedFilterBlend(nullptr, &grey_guide, &grey_in, &grey_out, radius, s, eps, level), 0);
    out.Expect(expected, "guided");
    // Where the filter does nothing, expected holds the old output and not the input, so the
    // comparison in place would make no sense.
    if (radius < s || std::min(width, height) <= 2 * radius + 1) continue;
    ASSERT_EQ(BK_GuidedFilterBlend(nullptr, &grey_guide, &grey_in, &grey_in, radius, s, eps, level), 0);
    in.Expect(expected, "guided in place");
  }
}

// A soft mask, two pixels off, comes to follow the guide's edge.
TEST(KitGuidedFilter, FollowsTheGuidesEdge) {
  Bytes guide(64, 64), mask(64, 64);
  guide.Fill([](int64_t x, int64_t) { return x < 32 ? 40 : 200; });
  mask.Fill([](int64_t x, int64_t) { return std::clamp<int64_t>((x - 26) * 25, 0, 255); });
  const BK_Image grey_guide = guide.Grey();
  BK_Image grey = mask.Grey();
  ASSERT_EQ(BK_GuidedFilter(nullptr, &grey_guide, &grey, &grey, 8, 1, 100), 0);
  // The ramp starts with 125 at column 31 and 150 at column 32, a step of 25. A step above 100 has
  // to come from the guide, which jumps from 40 to 200 there.
  EXPECT_GT(mask.At(32, 30) - mask.At(31, 30), 100);
}

// Here the reduced planes come from the resizer and the slope stays a float until it is stored.
// Odd runs add a weight plane.
VECTOR_TEST(KitGuidedFilter, ForSkin) {
  for (int run = 0; run < 60; ++run) {
    // The reduction k falls back when the radius is smaller than s: s = 4 with radius 3 reduces by
    // 2, and with radius 1 not at all.
    const int64_t s = std::array{1, 2, 4}[static_cast<size_t>(Pick(0, 2))], radius = Pick(1, 20), level = Pick(1, 100),
                  k = radius < s ? std::min<int64_t>(radius, 2) : s;
    // Sides of at least 4 * k leave four or more reduced pixels each way; thinner planes have
    // their own test, NarrowPlanes.
    const int64_t width = Pick(4 * k, 60), height = Pick(4 * k, 60), sw = width / k, sh = height / k,
                  r = std::max<int64_t>(1, radius / k);
    const float eps = static_cast<float>(Pick(1, 4000)) / 10;
    Bytes guide(width, height), in(width, height), out(width, height), weights(width, height), expected = out;
    const bool masked = run % 2 == 1;
    // Reduced planes and enlarged coefficients come from the resizers.
    OwnedBuffer g(nullptr, kit::kU8, static_cast<int32_t>(sw), static_cast<int32_t>(sh)),
        x(nullptr, kit::kU8, static_cast<int32_t>(sw), static_cast<int32_t>(sh));
    BK_Buffer guide_buffer = guide.Buffer(), in_buffer = in.Buffer(), out_buffer = out.Buffer();
    ASSERT_EQ(BK_ResizeBuffer(nullptr, &guide_buffer, g.get(), 0), 0);
    ASSERT_EQ(BK_ResizeBuffer(nullptr, &in_buffer, x.get(), 0), 0);
    OwnedBuffer small[2], full[2];
    for (int i = 0; i < 2; ++i) {
      small[i] = OwnedBuffer(nullptr, kit::kS16, static_cast<int32_t>(sw), static_cast<int32_t>(sh));
      full[i] = OwnedBuffer(nullptr, kit::kS16, static_cast<int32_t>(width), static_cast<int32_t>(height));
    }
    const auto shorts = [](const OwnedBuffer& buffer, int64_t i, int64_t j) -> int16_t& {
      // The stride counts elements, not bytes, so the cast to 16 bits comes before the indexing.
      return reinterpret_cast<int16_t*>(buffer->data)[j * buffer->stride + i];
    };
    const int64_t area = (2 * r + 1) * (2 * r + 1);
    for (int64_t j = 0; j < sh; ++j)
      for (int64_t i = 0; i < sw; ++i) {
        const auto gs = [&](int64_t a, int64_t b) { return int64_t{g->data[b * g->stride + a]}; };
        const auto xs = [&](int64_t a, int64_t b) { return int64_t{x->data[b * x->stride + a]}; };
        const int64_t mg = Sum(gs, i, j, r, sw, sh) / area, mx = Sum(xs, i, j, r, sw, sh) / area;
        const int64_t vg = std::max<int64_t>(
            Sum([&](int64_t a, int64_t b) { return gs(a, b) * gs(a, b); }, i, j, r, sw, sh) / area - mg * mg, 0);
        // The covariance may be negative, where input and guide run against each other, and is
        // left so.
        const int64_t cov =
            Sum([&](int64_t a, int64_t b) { return gs(a, b) * xs(a, b); }, i, j, r, sw, sh) / area - mg * mx;
        const float slope = static_cast<float>(cov) / (eps + static_cast<float>(vg));
        // Stored in 1/256 units in 16 bits, so a slope of 0.5 becomes 128. The clamp comes before
        // the cast because converting a float that does not fit is undefined.
        shorts(small[0], i, j) = static_cast<int16_t>(std::clamp(slope * 256, -32768.0f, 32767.0f));
        // The offset is stored in whole grey levels and uses the unrounded slope, not the stored
        // one.
        shorts(small[1], i, j) = static_cast<int16_t>(
            std::clamp(static_cast<float>(mx) - slope * static_cast<float>(mg), -32768.0f, 32767.0f));
      }
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(BK_BoxMeanBuffer(nullptr, nullptr, small[i].get(), small[i].get(), r), 0);
      // Without reduction the small map already has full size and is moved instead of resized;
      // small[i] is not used after that.
      if (k == 1)
        full[i] = std::move(small[i]);
      else
        ASSERT_EQ(BK_ResizeBuffer(nullptr, small[i].get(), full[i].get(), 2), 0);
    }
    const auto strength = static_cast<int32_t>(level * 256 / 100);
    expected.Fill([&](int64_t i, int64_t j) {
      const int32_t q = Clamp(((shorts(full[0], i, j) * guide.At(i, j)) >> 8) + shorts(full[1], i, j));
      const int32_t by = masked ? strength * weights.At(i, j) >> 8 : strength;
      // The change is weighted, not the two values, and the shift rounds down. With by = 255, a
      // rise of 10 adds 2550 >> 8 = 9, while a fall of 10 takes away the full 10.
      return in.At(i, j) + (by * (q - in.At(i, j)) >> 8);
    });
    const BK_Plane mask = weights.Plane();
    ASSERT_EQ(BK_FastGuidedFilterB(nullptr, &guide_buffer, masked ? &mask : nullptr, &in_buffer, &out_buffer, radius, s,
                                   level, eps),
              0);
    out.Expect(expected, "skin");
    ASSERT_EQ(BK_FastGuidedFilterB(nullptr, &guide_buffer, masked ? &mask : nullptr, &in_buffer, &in_buffer, radius, s,
                                   level, eps),
              0);
    in.Expect(expected, "skin in place");
  }
}

// Callers size their memory by these figures.
TEST(KitGuidedFilter, ScratchStaysSmall) {
  Bytes guide(400, 300), in(400, 300);
  const BK_Image grey_guide = guide.Grey();
  BK_Image grey = in.Grey();
  BK_Buffer guide_buffer = guide.Buffer(), buffer = in.Buffer();
  constexpr int64_t kPixels = 400 * 300, kRows = 40 * 400;
  // One block serves both rounds, so it has the larger size: 14 bytes for each pixel plus 40 rows,
  // 1696000 bytes. The second round is handed only 736000 of them, and the first manager is
  // destroyed before the next is made over the same memory.
  std::vector<uint8_t> block(14 * kPixels + kRows);
  for (const bool masks : {true, false}) {
    const TMemHandle memory = TMemMgrCreate(block.data(), (masks ? 14 : 6) * kPixels + kRows);
    EXPECT_EQ(masks ? BK_GuidedFilter(memory, &grey_guide, &grey, &grey, 16, 1, 100)
                    : BK_FastGuidedFilterB(memory, &guide_buffer, nullptr, &buffer, &buffer, 16, 1, 100, 100),
              0);
    TMemMgrDestroy(memory);
  }
}

TEST(KitGuidedFilter, RefusesBadArguments) {
  Bytes plane(20, 20), before = plane;
  BK_Buffer buffer = plane.Buffer();
  // Each set spoils one argument: radius 0, radius 128, a reduction of 3, and eps 0.
  for (const auto& [radius, s, eps] : {std::tuple{0, 1, 1.0f}, {128, 1, 1.0f}, {4, 3, 1.0f}, {4, 1, 0.0f}})
    EXPECT_EQ(BK_FastGuidedFilterB(nullptr, &buffer, nullptr, &buffer, &buffer, radius, s, 100, eps),
              kErrorInvalidArgument);
  // Level 0 is a valid request for no effect: it succeeds, and the comparison below shows the
  // plane unchanged.
  EXPECT_EQ(BK_FastGuidedFilterB(nullptr, &buffer, nullptr, &buffer, &buffer, 4, 1, 0, 1), 0);
  plane.Expect(before, "refused");
}

// Too narrow to be reduced: filtered at full size.
TEST(KitGuidedFilter, NarrowPlanes) {
  // With a reduction of 4, these widths would leave fewer than four reduced columns.
  for (const int64_t width : {1, 3, 7, 15}) {
    Bytes plane(width, 40);
    plane.Fill([](int64_t, int64_t) { return 90; });
    BK_Plane view = plane.Plane();
    BK_Buffer buffer = BK_PlaneToBuffer(&view);
    ASSERT_EQ(BK_FastGuidedFilterB(nullptr, &buffer, nullptr, &buffer, &buffer, 8, 4, 100, 50), 0);
    ASSERT_EQ(BK_FastGuidedFilterA(nullptr, &view, &view, &view, &view, 8, 4, 100, 50), 0);
    // Both filters have run over the same bytes by now, so the tolerance of one level covers the
    // rounding of the two together.
    for (int64_t y = 0; y < 40; ++y)
      for (int64_t x = 0; x < width; ++x) ASSERT_NEAR(plane.At(x, y), 90, 1) << width;
  }
}

// Flat areas stay, noise goes, edges remain: for each filter of the family.
TEST(KitGuidedFilter, SmoothsAndKeepsEdges) {
  for (int which = 0; which < 3; ++which) {
    Bytes plane(96, 96);
    plane.Fill([](int64_t x, int64_t) { return (x < 48 ? 60 : 200) + Pick(-6, 6); });
    const Bytes before = plane;
    Bytes flat(96, 96), ones(96, 96);
    flat.Fill([](int64_t, int64_t) { return 128; });
    ones.Fill([](int64_t, int64_t) { return 255; });
    BK_Buffer buffer = plane.Buffer();
    BK_Plane mask = plane.Plane(), p = flat.Plane(), w = ones.Plane();
    // Starts as a failure, so a value of which that matches no call cannot pass.
    Result result = -1;
    if (which == 0) result = BK_FastGuidedFilterB(nullptr, &buffer, nullptr, &buffer, &buffer, 8, 2, 100, 400);
    if (which == 1) result = BK_FastGuidedFilterA(nullptr, &mask, &p, &w, &mask, 8, 2, 100, 40);
    if (which == 2) result = BK_RecursiveEdgeFilter(nullptr, nullptr, &buffer, 0.6f, 0.1f);
    ASSERT_EQ(result, 0);
    // Adds up the differences between horizontal neighbours in columns 10 to 30, well away from
    // the edge at 48 and from the border, so it measures noise alone.
    const auto roughness = [](const Bytes& bytes) {
      int64_t sum = 0;
      for (int64_t y = 20; y < 76; ++y)
        for (int64_t x = 10; x < 30; ++x) sum += std::abs(bytes.At(x, y) - bytes.At(x + 1, y));
      return sum;
    };
    EXPECT_LT(roughness(plane), roughness(before) / 2) << which;
    // Columns 46 and 49 lie on either side of the edge. The step between the two levels is 140,
    // and more than 110 of it must survive.
    for (int64_t y = 20; y < 76; ++y) EXPECT_GT(plane.At(49, y) - plane.At(46, y), 110) << which;
  }
}

TEST(KitGuidedFilter, RecursiveStepByStep) {
  BK_ThreadPool* pool = nullptr;
  ASSERT_EQ(BK_ThreadsInit(nullptr, &pool), 0);
  for (int run = 0; run < 40; ++run) {
    const int64_t width = PickSide(), height = PickSide();
    const float lambda = run % 2 ? 0.6f : 0.5f, sigma = run % 2 ? 0.92f : 0.6f;
    Bytes plane(width, height), expected = plane, with_pool = plane;
    float weights[256];
    for (int i = 0; i < 256; ++i) {
      const float u = static_cast<float>(i) / 255;
      // The weight is largest, about lambda, between equal neighbours and falls as they differ.
      // With lambda 0.5 and sigma 0.6 a difference of 255 leaves about 0.12, so little is carried
      // across an edge.
      weights[i] = lambda * BK_FastExp(u * (u * (-0.5f / (sigma * sigma))));
    }
    std::vector<float> a(static_cast<size_t>(width * height));
    for (int64_t i = 0; i < width * height; ++i)
      a[static_cast<size_t>(i)] = static_cast<float>(plane.At(i % width, i / width) / 255.0);
    std::vector<float> b = a, c = a;
    // Runs along lines in either direction: line_step leads from one line to the next and step
    // from one sample to the next, so the same code does rows and columns. The first sample of a
    // line stays as it is.
    const auto pass = [&](std::vector<float>& map, int64_t lines, int64_t line_step, int64_t length, int64_t step,
                          bool forwards) {
      for (int64_t line = 0; line < lines; ++line)
        for (int64_t i = 1; i < length; ++i) {
          const int64_t at = line * line_step + (forwards ? i : length - 1 - i) * step;
          const float last = map[static_cast<size_t>(forwards ? at - step : at + step)];
          float& x = map[static_cast<size_t>(at)];
          // The neighbour has already been filtered, which makes the pass recursive. The
          // difference is cut towards zero: 0.5 against 1.0 gives -127.5 and so entry 127.
          const float w = weights[std::min(std::abs(static_cast<int>((x - last) * 255)), 255)];
          // A fused multiply and add rounds once; separate steps could differ in the last bit.
          x = std::fma(1 - w, x, last * w);
        }
    };
    // Weights depend on the values met so far, so the order counts: b goes along rows and then
    // columns, c backwards along columns and then rows.
    pass(b, height, width, width, 1, true);
    pass(b, width, 1, height, width, true);
    pass(c, width, 1, height, width, false);
    pass(c, height, width, width, 1, false);
    expected.Fill([&](int64_t x, int64_t y) {
      const auto i = static_cast<size_t>(y * width + x);
      // Both passes contain the pixel itself, so part of the original is taken out again. On a
      // flat area a = b = c, and (2a - a(1 - lambda)) / (1 + lambda) gives a back.
      const float v = std::fma(-a[i], 1 - lambda, b[i] + c[i]) / (1 + lambda);
      return static_cast<uint32_t>(v * 255.0f + 0.5);
    });
    BK_Buffer buffer = plane.Buffer(), pooled = with_pool.Buffer();
    ASSERT_EQ(BK_RecursiveEdgeFilter(nullptr, nullptr, &buffer, lambda, sigma), 0);
    plane.Expect(expected, "recursive");
    // Sharing the work among threads must not change the result, so the same expected plane is
    // used.
    ASSERT_EQ(BK_RecursiveEdgeFilter(nullptr, pool, &pooled, lambda, sigma), 0);
    with_pool.Expect(expected, "recursive with a pool");
  }
  BK_ThreadsUninit(pool);
}

}  // namespace
