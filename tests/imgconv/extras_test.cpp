// Hue, saturation and lightness; turned pictures; the further resizers and reductions.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "imgconv/extras/bicubic.h"
#include "imgconv/extras/downscale.h"
#include "imgconv/extras/hls.h"
#include "imgconv/extras/layouts.h"
#include "imgconv/extras/tight.h"
#include "imgconv/extras/turn.h"
#include "imgconv/formats.h"
#include "imgconv/pictures.h"
#include "platform/memory.h"

namespace {

using test::Picture;
using Bytes = std::vector<uint8_t>;

TEST(Hls, ColoursAndPictures) {
  struct {
    Bytes rgb, hls;
  } const cases[] = {{{0, 0, 0}, {170, 0, 0}},      {{99, 99, 99}, {170, 0, 99}},   {{255, 0, 0}, {0, 255, 128}},
                     {{0, 255, 0}, {85, 255, 128}}, {{0, 0, 255}, {170, 255, 128}}, {{255, 0, 128}, {0, 255, 128}}};
  for (const auto& c : cases) {
    Bytes out(3);
    CVT_BgrToHls(c.rgb[2], c.rgb[1], c.rgb[0], out.data());
    EXPECT_EQ(c.hls, out);
  }
  const uint16_t white[9] = {0xFFFF, 0xF800, 0x001F, 0, 0, 0, 0, 0, 0};  // white, upper five bits, lower five bits
  Bytes out(27), first(3);
  EXPECT_EQ(0, CVT_Rgb565ToHls(white, out.data(), 3, 3, 6, 9));
  CVT_BgrToHls(248, 252, 248, first.data());
  EXPECT_EQ(first, Bytes(out.begin(), out.begin() + 3));
  EXPECT_EQ(0, out[3]);
  EXPECT_EQ(170, out[6]);
  EXPECT_EQ(0, CVT_Bgr565ToHls(white, out.data(), 3, 3, 6, 9));
  EXPECT_EQ(170, out[3]);
  const Bytes luma(9, 128), neutral(1, 128);
  EXPECT_EQ(0, CVT_Yuv420ToHls(luma.data(), neutral.data(), neutral.data(), 3, 3, out.data(), 3, 1, 9));
  EXPECT_EQ(Bytes({170, 0, 128}), Bytes(out.end() - 3, out.end()));
  EXPECT_EQ(-2, CVT_BgrImageToHls(luma.data(), out.data(), 3, 2, 6, 6));
  EXPECT_EQ(-1, CVT_BgrImageToHls(nullptr, out.data(), 3, 3, 9, 9));
}

TEST(Formats, BuffersAndCopiesOfRows) {
  ImageDesc planar = {BELVISTA_I420, 101, 101, 0, {}, {}};
  EXPECT_EQ(112 * 101 + 2 * 64 * 50, Belvista_AllocImage(&planar, 16));
  EXPECT_EQ(planar.plane[0] + 112 * 101 + 64 * 50, planar.plane[2]);
  TMemFree(nullptr, planar.plane[0]);

  const uint8_t luma[] = {1, 2, 3, 4, 0, 0, 5, 6, 7, 8, 0, 0}, chroma[] = {1, 2, 3, 4, 0, 0};
  Bytes y(12, 9), vu(6, 9);
  const ImageDesc from = {BELVISTA_NV21, 4, 2, 0, {const_cast<uint8_t*>(luma), const_cast<uint8_t*>(chroma)}, {6, 6}};
  ImageDesc to = {BELVISTA_NV21, 4, 2, 0, {y.data(), vu.data()}, {}};
  EXPECT_EQ(0, Belvista_CopyImage(&from, &to, 0));
  EXPECT_EQ(6, to.pitch[1]);
  EXPECT_EQ(Bytes({1, 2, 3, 4, 9, 9, 5, 6, 7, 8, 9, 9}), y);  // what lies between the rows stays
  EXPECT_EQ(Bytes({1, 2, 3, 4, 9, 9}), vu);
}

TEST(Tight, OneBufferToAnother) {
  const Bytes rgb = {1, 2, 3, 4, 5, 6};
  Bytes bgr(6);
  EXPECT_EQ(0, imgconv::SwapTightRgb(rgb.data(), bgr.data(), 1, 2));
  EXPECT_EQ(Bytes({3, 2, 1, 6, 5, 4}), bgr);
  const Bytes packed = {10, 50, 11, 60, 12, 51, 13, 61, 20, 99, 21, 99, 22, 99, 23, 99};  // two rows of four pixels
  const Bytes planes = {10, 11, 12, 13, 20, 21, 22, 23, 50, 51, 60, 61};
  Bytes i420(12), nv12(12);
  EXPECT_EQ(0, imgconv::TightYuyvToI420(packed.data(), i420.data(), 4, 2));
  EXPECT_EQ(planes, i420);
  EXPECT_EQ(0, imgconv::TightI420ToNv12(planes.data(), nv12.data(), 4, 2));
  EXPECT_EQ(Bytes({10, 11, 12, 13, 20, 21, 22, 23, 50, 60, 51, 61}), nv12);
  EXPECT_EQ(-1, imgconv::TightI420ToNv12(nullptr, nv12.data(), 4, 2));
  EXPECT_EQ(-2, imgconv::TightI420ToNv12(planes.data(), nv12.data(), 4, 1));
}

TEST(Turn, EveryPixelAndPairGoesToItsPlace) {
  for (const std::pair<int, int>& size : {std::pair{24, 16}, std::pair{13, 7}}) {
    const int w = size.first, h = size.second;
    Picture from(0x802, w, h, 1), clockwise(0x802, h, w, 2), back(0x802, w, h, 3), half(0x802, w, h, 4);
    ASSERT_EQ(0, CVT_RotateSemiPlanar(from.desc(), clockwise.desc(), 1));
    ASSERT_EQ(0, CVT_RotateSemiPlanar(clockwise.desc(), back.desc(), 3));
    EXPECT_EQ(from.At('Y', 2, 1), clockwise.At('Y', h - 2, 2));
    EXPECT_EQ(from.At('U', 2, 0), clockwise.At('U', h / 2 * 2 - 1, 2));
    const auto expect_same = [&](Picture& a, Picture& b) {
      for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x) {
          ASSERT_EQ(a.At('Y', x, y), b.At('Y', x, y));
          const int column = std::min(x, w / 2 * 2 - 1), row = std::min(y, h / 2 * 2 - 1);
          ASSERT_EQ(a.At('V', column, row), b.At('V', column, row));
        }
    };
    expect_same(from, back);
    Picture mirrored(from), flipped(from);
    ASSERT_EQ(0, CVT_MirrorNv21(from.desc(), mirrored.desc()));
    ASSERT_EQ(0, CVT_FlipNv21(mirrored.desc(), flipped.desc()));
    ASSERT_EQ(0, CVT_RotateSemiPlanar(from.desc(), half.desc(), 2));
    expect_same(half, flipped);
  }
  Picture other(0x801, 8, 8, 1);
  EXPECT_EQ(-2, CVT_MirrorNv21(other.desc(), other.desc()));
  EXPECT_EQ(-1, CVT_FlipNv21(nullptr, other.desc()));
}

TEST(ToneLut, FollowsTheMask) {
  Bytes data(20 * 2 + 20, 200), mask(40, 0);
  std::vector<uint32_t> table(256, 100);
  for (int x = 0; x < 20; x += 2) data[40 + x + 1] = 90;  // V 200, U 90
  const Bytes before = data;
  const ToneImage image = {20, 2, 20, 20, data.data()};
  EXPECT_EQ(0, CVT_ApplyToneLut(&image, mask.data(), 20, table.data(), 256));
  EXPECT_EQ(before, data);
  std::fill(mask.begin(), mask.end(), 255);
  EXPECT_EQ(0, CVT_ApplyToneLut(&image, mask.data(), 20, table.data(), 256));
  EXPECT_EQ((200 + 255 * 100) >> 8, data[0]);
  EXPECT_EQ(209, data[40]);  // nine levels at most; in the last columns V stays
  EXPECT_EQ(99, data[41]);
  EXPECT_EQ(200, data[56]);
  EXPECT_EQ(99, data[57]);
}

// An equal size is a copy in every layout, and a flat picture stays flat at any size.
TEST(ResizeLayouts, EqualSizesCopyAndFlatStaysFlat) {
  Bytes work(64 * 32);
  const auto size = static_cast<int32_t>(work.size());
  Picture nv21(0x802, 16, 12, 1), packed(0x501, 16, 12, 2), nv16(0x803, 16, 12, 3), planar(0x601, 16, 12, 4);
  ASSERT_EQ(0, RSZ_ResizeSemiPlanarToPacked422(nv21.desc(), packed.desc(), work.data(), size));
  ASSERT_EQ(0, RSZ_ResizeSemiPlanarTo422(work.data(), size, nv21.desc(), nv16.desc()));
  const ImageDesc &p = *planar.desc(), &s = *nv21.desc(), &k = *packed.desc();
  ASSERT_EQ(0, RSZ_ResizeSemiPlanarToPlanarVU(work.data(), size, s.plane[0], s.pitch[0], s.plane[1], s.pitch[1], 16, 12,
                                              p.plane[0], p.pitch[0], p.plane[1], p.pitch[1], p.plane[2], p.pitch[2],
                                              16, 12));
  Picture again(0x601, 16, 12, 5), same(0x601, 16, 12, 6), from_packed(0x803, 16, 12, 7),
      packed_again(0x501, 16, 12, 8);
  const ImageDesc& a = *again.desc();
  ASSERT_EQ(0, RSZ_ResizePacked422ToPlanar420(work.data(), size, k.plane[0], 16, 12, k.pitch[0], a.plane[0], a.plane[1],
                                              a.plane[2], 16, 12, a.pitch[0], a.pitch[1], a.pitch[2]));
  ASSERT_EQ(0, RSZ_ResizePlanar420(work.data(), size, planar.desc(), same.desc()));
  ASSERT_EQ(0, RSZ_ResizePacked422ToSemiPlanar(work.data(), size, packed.desc(), from_packed.desc()));
  ASSERT_EQ(0, RSZ_ResizePacked422(work.data(), size, k.plane[0], 16, 12, k.pitch[0], packed_again.desc()->plane[0], 16,
                                   12, packed_again.desc()->pitch[0]));
  for (Picture* other : {&packed, &nv16, &planar, &again, &same, &from_packed, &packed_again})
    for (const char what : {'Y', 'U', 'V'})
      for (int y = 0; y < 12; ++y)
        for (int x = 0; x < 16; ++x) ASSERT_EQ(nv21.At(what, x, y), other->At(what, x, y)) << what << x << ", " << y;

  const Bytes flat(7 * 5 * 4, 77);
  Bytes out(11 * 9 * 4);
  EXPECT_EQ(0, RSZ_Resize32Bilinear(work.data(), size, flat.data(), 7, 5, 28, out.data(), 11, 9, 44));
  EXPECT_EQ(Bytes(out.size(), 77), out);
}

TEST(ResizeLayouts, PositionsStartAtTheFirstSample) {
  Bytes work(256), out(12);
  const Bytes row = {0, 100, 200, 1, 2, 3};  // two pixels of 3 bytes
  EXPECT_EQ(0, RSZ_Resize24Bilinear(work.data(), 256, row.data(), 2, 1, 6, out.data(), 4, 1, 12));
  EXPECT_EQ(Bytes({0, 100, 200, 0, 51, 101, 1, 2, 3, 1, 2, 3}), out);

  Bytes pixels(4 * 4 * 4);
  for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i / 4);
  const auto nearest = [&](int x, int y, int w, int h) {
    return RSZ_Resize32RectNearest(work.data(), 256, pixels.data(), 4, 4, 16, out.data(), 3, 1, 12, x, y, w, h);
  };
  EXPECT_EQ(0, nearest(1, 2, 3, 2));
  EXPECT_EQ(Bytes({9, 9, 9, 9, 10, 10, 10, 10, 11, 11, 11, 11}), out);
  for (const int bad : {-1, 2, 2147483647}) EXPECT_EQ(-2, nearest(bad, 0, 3, 1));
  EXPECT_EQ(-2, nearest(0, 3, 1, 2));

  const Bytes packed = {1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 0, 0, 0, 0, 0, 0};
  Bytes y(2), u(1), v(1);
  EXPECT_EQ(0, RSZ_DecimatePacked422(packed.data(), 8, 4, 2, y.data(), 1, u.data(), 1, v.data(), 1, nullptr));
  EXPECT_EQ(Bytes({1, 2, 4}), Bytes({y[0], u[0], v[0]}));
  EXPECT_EQ(0, RSZ_DecimatePacked422Half(packed.data(), 8, 4, 2, y.data(), u.data(), v.data(), 4));
  EXPECT_EQ(Bytes({1, 5, 2, 4}), Bytes({y[0], y[1], u[0], v[0]}));

  Picture argb(0x304, 5, 3, 1), rgb(0x204, 5, 3, 2);
  EXPECT_EQ(0, RSZ_Pack32To24(argb.desc(), rgb.desc()));
  for (const char what : {'R', 'G', 'B'}) EXPECT_EQ(argb.At(what, 4, 2), rgb.At(what, 4, 2));
  EXPECT_EQ(-2, RSZ_Pack32To24(rgb.desc(), argb.desc()));
}

TEST(Bicubic, WeightsEdgesAndCopies) {
  struct {
    int d, near, far;
  } const printed[] = {{0, 1024, 0},    {100, 1001, -40}, {256, 888, -71}, {300, 843, -74}, {512, 576, -63},
                       {600, 454, -50}, {768, 232, -23},  {900, 89, -6},   {1000, 13, 0},   {1024, 0, 0}};
  for (const auto& pair : printed) {
    EXPECT_EQ(pair.near, imgconv::CubicWeightsAt(pair.d).near) << pair.d;
    EXPECT_EQ(pair.far, imgconv::CubicWeightsAt(pair.d).far) << pair.d;
  }
  std::vector<int64_t> work(4 * 40);
  const auto resize = [&](const Bytes& from, int w, int h, Bytes* to, int to_w, int to_h, int room) {
    to->assign(static_cast<size_t>(to_w * to_h), 9);
    return RSZ_ResizePlaneBicubic(work.data(), room, from.data(), w, h, w, to->data(), to_w, to_h, to_w);
  };
  Bytes edge(25), out;
  for (int i = 0; i < 25; ++i) edge[i] = i % 5 < 2 ? 0 : 255;
  EXPECT_EQ(0, resize(edge, 5, 5, &out, 40, 8, 1280));
  EXPECT_EQ(0, out[4]);  // the kernel's negative lobes are cut off
  EXPECT_EQ(255, out[20]);
  EXPECT_EQ(0, resize(Bytes(25, 100), 5, 5, &out, 7, 9, 1280));
  for (const uint8_t value : out) EXPECT_TRUE(value == 100 || value == 101);
  EXPECT_EQ(-2, resize(edge, 5, 5, &out, 40, 8, 1279));
  EXPECT_EQ(-2, resize(edge, 4, 5, &out, 40, 8, 1280));
  EXPECT_EQ(0, resize({1, 2, 3, 4}, 2, 2, &out, 2, 2, 0));
  EXPECT_EQ(Bytes({1, 2, 3, 4}), out);

  Picture from(0x802, 12, 10, 1), to(0x802, 6, 5, 2);
  const ImageDesc &f = *from.desc(), &t = *to.desc();
  EXPECT_EQ(0, RSZ_ResizeSemiPlanarBicubic(work.data(), 1280, f.plane[0], f.pitch[0], f.plane[1], f.pitch[1], 12, 10,
                                           t.plane[0], t.pitch[0], t.plane[1], t.pitch[1], 6, 5));
  EXPECT_EQ(from.At('V', 8, 4), to.At('V', 4, 2));
  EXPECT_EQ(from.At('Y', 8, 4), to.At('Y', 4, 2));  // exactly on a sample
}

TEST(Downscale, MeansOfBoxes) {
  const auto grey = [](Bytes* bytes, int w, int h) { return ImageDesc{0x701, w, h, 0, {bytes->data()}, {w}}; };
  Bytes flat(96 * 12, 200), out(8);
  ImageDesc source = grey(&flat, 96, 12), destination = grey(&out, 8, 1);
  EXPECT_EQ(0, RSZ_DownscaleAreaPlane(&source, &destination));
  EXPECT_EQ(Bytes({200, 200, 200, 200, 200, 200, 200, 199}), out);
  EXPECT_EQ(-2, RSZ_DownscaleAreaPlane(&source, &source));
  platform::FailAllocation(1);
  EXPECT_EQ(-201, RSZ_DownscaleAreaPlane(&source, &destination));

  Picture from(0x802, 1700, 64, 1), to(0x802, 100, 4, 2);  // a reduction by 17: whole numbers only
  EXPECT_EQ(0, RSZ_DownscaleAreaSemiPlanar(from.desc(), to.desc()));
  int luma = 0, red = 0;
  for (int y = 17; y < 33; ++y)
    for (int x = 18; x < 35; ++x) luma += from.At('Y', x, y);
  EXPECT_EQ(luma / 17 / 16, to.At('Y', 1, 1));
  for (int y = 16; y < 24; ++y)  // the rows under the upper luma row of the pair
    for (int x = 17; x < 34; ++x) red += from.At('V', 2 * x, 2 * y);
  EXPECT_EQ(red / 17 / 8, to.At('V', 2, 2));
  Picture slight(0x802, 1000, 40, 3);
  EXPECT_EQ(0, RSZ_DownscaleAreaSemiPlanar(from.desc(), slight.desc()));

  Picture blocks(0x802, 64, 64, 1), small(0x802, 4, 4, 2);
  for (int y = 0; y < 64; ++y)
    for (int x = 0; x < 64; ++x) blocks.At('Y', x, y) = static_cast<uint8_t>(x);
  EXPECT_EQ(0, RSZ_Decimate16SemiPlanar(blocks.desc(), small.desc(), 1));
  EXPECT_EQ(7, small.At('Y', 0, 0));
  EXPECT_EQ(23, small.At('Y', 1, 3));
  int blue = 0;
  for (int y : {4, 8})
    for (int x = 4; x < 12; x += 2) blue += blocks.At('U', x, y);
  EXPECT_EQ(blue / 8, small.At('U', 0, 0));
  EXPECT_EQ(-2, RSZ_Decimate16SemiPlanar(blocks.desc(), small.desc(), 0));
}

}  // namespace
