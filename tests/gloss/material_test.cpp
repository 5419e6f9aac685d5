// Materials on a face, and the mesh that carries them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "data/embedded.h"

namespace {

TEST(GlossMesh, IsSound) {
  constexpr int kVertices = 1158, kControls = 38, kTriangles = 2197;
  const EmbeddedBytes file = EmbeddedFile("tables/gloss_mesh.bin");
  ASSERT_EQ(file.size, kVertices * (2 + kControls) * 4 + kTriangles * 3 * 2);
  const auto* vertices = reinterpret_cast<const float(*)[2]>(file.data);
  const auto* weights = reinterpret_cast<const float(*)[kControls]>(vertices + kVertices);
  const auto* triangles = reinterpret_cast<const uint16_t(*)[3]>(weights + kVertices);
  for (int v = 0; v < kVertices; ++v) {
    float sum = 0;
    for (const float weight : weights[v]) {
      ASSERT_TRUE(weight >= 0 && weight <= 1) << "vertex " << v;
      sum += weight;
    }
    ASSERT_NEAR(sum, 1, 1e-5) << "vertex " << v;
  }
  for (int t = 0; t < kTriangles; ++t) {
    const auto& [a, b, c] = triangles[t];
    ASSERT_TRUE(a < kVertices && b < kVertices && c < kVertices) << "triangle " << t;
    const float *p = vertices[a], *q = vertices[b], *r = vertices[c];
    ASSERT_GT((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]), 0) << "triangle " << t;
  }
}

}  // namespace

#ifdef BELVISTA_PHOTOS

#include "api/materials.h"
#include "features/gloss/warp.h"
#include "gloss/faces.h"
#include "support/same.h"

namespace {

using test::CameraPicture;

// A face that is the material's own points, moved, turned by quarters and twice as large: the layer is the material.
TEST(GlossWarp, ShowsTheMaterialOnItsOwnFace) {
  const GlossTemplate& material = *NoseGloss(1);
  const uint8_t* pixels = material.image.plane[0];
  const auto at = [&material](int i) {
    return gloss::Point{static_cast<float>(material.coordinates[2 * i]),
                        static_cast<float>(material.coordinates[2 * i + 1])};
  };
  for (const int quarters : {0, 1}) {
    for (const int scale : {1, 2}) {
      const auto place = [&](float x, float y) {
        const auto s = static_cast<float>(scale);
        return quarters == 0 ? gloss::Point{s * x, s * y} : gloss::Point{s * (447 - y), s * x};
      };
      gloss::KeyPoints face = {};
      for (int i = 0; i < gloss::kControls; ++i) {
        const gloss::Point p = at(i < 16 ? i : i + 14);
        face.begin()[i] = place(p.x, p.y);
      }
      gloss::Warp warp;
      ASSERT_EQ(warp.Fit(nullptr, material.coordinates, face), kOk);
      OwnedPlane layer(nullptr, 450 * scale, 450 * scale);
      warp.Draw({pixels, 384, 384, 448, 1}, layer.get());
      int worst = 0;
      for (int y = 0; y < 448; ++y) {
        for (int x = 0; x < 384; ++x) {
          const gloss::Point p = place(static_cast<float>(x), static_cast<float>(y));
          const int shown = layer->data[static_cast<int64_t>(p.y) * layer->pitch + static_cast<int64_t>(p.x)];
          worst = std::max(worst, std::abs(shown - pixels[y * 384 + x]));
        }
      }
      EXPECT_LE(worst, 2) << quarters << " quarters, scale " << scale;
    }
  }
}

// Luma's largest fall (slot 0) or rise (slot 1), and where it is, in pixels of the small portrait.
struct Peak {
  int change = 0, x = 0, y = 0;
};
Peak NoseAt(uint32_t slot, uint32_t level) {
  const CameraPicture before(test::PortraitStill().picture, BELVISTA_NV21);
  CameraPicture after(test::PortraitStill().picture, BELVISTA_NV21);
  const test::Context context;
  const SkinGlossFace face = test::FaceOf(test::PortraitStill());
  EXPECT_EQ(SkinGloss_SetFace(context, &face, NoseGloss(static_cast<int>(slot)), slot), kOk);
  test::SetLevel(context, slot, level);
  EXPECT_EQ(SkinGloss_Process(context, &after.desc), kOk);
  Peak peak;
  for (int i = 0; i < static_cast<int>(before.planes[0].size()); ++i) {
    const int change = (after.planes[0][i] - before.planes[0][i]) * (slot == 0 ? -1 : 1);
    if (change > peak.change) peak = {change, i % after.desc.pitch[0] / 4, i / after.desc.pitch[0] / 4};
  }
  return peak;
}

TEST(GlossNose, GetsShadeAlongItsSidesAndLightOnItsTip) {
  constexpr struct {
    uint32_t slot, level;
    int change, x, y;
  } kCases[] = {{0, 30, 9, 214, 118}, {0, 100, 27, 214, 118}, {1, 30, 5, 224, 124}, {1, 100, 15, 224, 124}};
  for (const auto& c : kCases) {
    const Peak peak = NoseAt(c.slot, c.level);
    EXPECT_NEAR(peak.change, c.change, 1) << "slot " << c.slot << ", level " << c.level;
    EXPECT_NEAR(peak.x, c.x, 2) << "slot " << c.slot << ", level " << c.level;
    EXPECT_NEAR(peak.y, c.y, 2) << "slot " << c.slot << ", level " << c.level;
  }
}

// Planes of one value, as an application's texture or sheen.
struct FlatMaterial {
  FlatMaterial(int planes, int width, int height, uint8_t value)
      : pixels(static_cast<size_t>(width) * static_cast<size_t>(height), value) {
    material.image.format = 19;
    material.image.width = width;
    material.image.height = height;
    for (int i = 0; i < planes; ++i) material.image.plane[i] = pixels.data(), material.image.pitch[i] = width;
  }
  std::vector<uint8_t> pixels;
  GlossTemplate material = {};
};

TEST(GlossTexture, OfMiddleGreyChangesNothing) {
  const struct {
    int planes, width, height;
    uint8_t value;
    uint32_t first_level;  // the others are 100
    int least, most;       // luma's change
  } kCases[] = {{3, 2448, 3264, 128, 100, 0, 1},
                {3, 300, 200, 128, 100, 0, 1},
                {2, 2448, 3264, 200, 100, 0, 0},
                {3, 300, 200, 160, 100, 9, 60},
                {3, 300, 200, 160, 0, 0, 0}};
  const CameraPicture before(test::PortraitStill().picture, BELVISTA_NV21);
  for (const auto& c : kCases) {
    CameraPicture after(test::PortraitStill().picture, BELVISTA_NV21);
    const FlatMaterial texture(c.planes, c.width, c.height, c.value);
    const test::Context context;
    const SkinGlossFace face = test::FaceOf(test::PortraitStill());
    ASSERT_EQ(SkinGloss_SetFace(context, &face, &texture.material, 3), kOk);
    const uint32_t levels[4] = {c.first_level, 100, 100, 100};
    ASSERT_EQ(SkinGloss_SetLevels(context, levels, 3), kOk);
    ASSERT_EQ(SkinGloss_Process(context, &after.desc), kOk);
    int most = 0;
    for (size_t i = 0; i < before.planes[0].size(); ++i)
      most = std::max(most, std::abs(after.planes[0][i] - before.planes[0][i]));
    EXPECT_TRUE(most >= c.least && most <= c.most) << most << " with " << c.planes << " planes of " << int{c.value};
    const auto change = [&](int x, int y) {  // in pixels of the small portrait
      const size_t i = static_cast<size_t>(4 * y * after.desc.pitch[0] + 4 * x);
      return after.planes[0][i] - before.planes[0][i];
    };
    if (c.least == 0) continue;
    for (const auto& [x, y] : {std::pair(203, 102), std::pair(246, 104), std::pair(223, 144)})  // eyes and mouth
      EXPECT_LT(change(x, y), change(251, 123) * 3 / 4) << x << ", " << y;
  }
}

// Sheen in the shape of a material shows on bright skin alone, in every format.
TEST(GlossSheen, FollowsTheMaterialAndTheSkin) {
  std::vector<uint8_t> spot(384 * 448);
  for (int y = 0; y < 448; ++y)
    for (int x = 0; x < 384; ++x) spot[y * 384 + x] = std::hypot(x - 110, y - 260) < 25 ? 255 : 0;
  GlossTemplate material = *NoseGloss(0);
  material.image.plane[0] = spot.data();
  for (const uint32_t format : {BELVISTA_NV21, BELVISTA_YUYV}) {
    const CameraPicture before(test::PortraitStill().picture, format);
    CameraPicture after(test::PortraitStill().picture, format);
    const test::Context context;
    const SkinGlossFace face = test::FaceOf(test::PortraitStill());
    ASSERT_EQ(SkinGloss_SetFace(context, &face, &material, 2), kOk);
    test::SetLevel(context, 2, 100);
    ASSERT_EQ(SkinGloss_Process(context, &after.desc), kOk);
    const int step = format == BELVISTA_YUYV ? 2 : 1;
    const auto lift = [&](int x, int y) {  // in pixels of the small portrait
      const size_t i = static_cast<size_t>(4 * y * after.desc.pitch[0] + 4 * x * step);
      return after.planes[0][i] - before.planes[0][i];
    };
    EXPECT_GE(lift(198, 122), 3) << "the left cheekbone, format " << format;
    EXPECT_EQ(lift(251, 123), 0) << "the right cheekbone, format " << format;
  }
}

// A spot of colour on the left cheek, bytes B, G, R and how much of it. Slot 0 shades towards the colour, slot 1 lets
// the skin shine in it.
TEST(GlossColour, TintsTheSkinUnderTheMaterial) {
  std::vector<uint8_t> spot(384 * 448 * 4);
  for (int y = 0; y < 448; ++y)
    for (int x = 0; x < 384; ++x)
      if (std::hypot(x - 110, y - 260) < 25)
        std::copy_n(std::array<uint8_t, 4>{0, 0, 200, 255}.data(), 4, &spot[(y * 384 + x) * 4]);
  GlossTemplate material = *NoseGloss(0);
  material.image.format = BELVISTA_ARGB8888;
  material.image.plane[0] = spot.data();
  material.image.pitch[0] = 384 * 4;
  const CameraPicture before(test::PortraitStill().picture, BELVISTA_NV21);
  for (const uint32_t slot : {0u, 1u}) {
    CameraPicture after(test::PortraitStill().picture, BELVISTA_NV21);
    const test::Context context;
    const SkinGlossFace face = test::FaceOf(test::PortraitStill());
    ASSERT_EQ(SkinGloss_SetFace(context, &face, &material, slot), kOk);
    test::SetLevel(context, slot, 50);
    ASSERT_EQ(SkinGloss_Process(context, &after.desc), kOk);
    const auto redder = [&](int x, int y) {  // by V, in pixels of the small portrait
      const size_t i = static_cast<size_t>(2 * y * after.desc.pitch[1] + 4 * x);
      return after.planes[1][i] - before.planes[1][i];
    };
    EXPECT_GE(redder(198, 122), 20) << "slot " << slot;
    EXPECT_EQ(redder(251, 123), 0) << "slot " << slot;
  }
}

// All four slots at once, with the n-th allocation refused.
TEST(GlossMemory, MayRunOut) {
  const test::Still still = test::PortraitAt(1).Cut(160, 50, 220, 320);
  const CameraPicture before(still.picture, BELVISTA_NV21);
  const FlatMaterial texture(3, 300, 200, 160);
  const SkinGlossFace face = test::FaceOf(still);
  const auto process = [&](CameraPicture* shot, int64_t n) -> Result {
    SkinGlossContext* context = nullptr;
    platform::FailAllocation(n);
    Result result = SkinGloss_Create(nullptr, &context);
    if (result == kOk) {
      const GlossTemplate* materials[4] = {NoseGloss(0), NoseGloss(1), nullptr, &texture.material};
      for (uint32_t slot = 0; slot < 4; ++slot) {
        EXPECT_EQ(SkinGloss_SetFace(context, &face, materials[slot], slot), kOk);
        test::SetLevel(context, slot, 50);
      }
      result = SkinGloss_Process(context, &shot->desc);
    }
    SkinGloss_Destroy(context);
    return result;
  };
  CameraPicture whole(still.picture, BELVISTA_NV21);
  ASSERT_EQ(process(&whole, 0), kOk);
  int64_t refused = 0;
  for (int64_t n = 1;; ++n) {
    CameraPicture shot(still.picture, BELVISTA_NV21);
    const int64_t blocks = platform::LiveHeapBlocks();
    const Result result = process(&shot, n);
    ASSERT_EQ(platform::LiveHeapBlocks(), blocks) << "allocation " << n;
    if (result == kOk) {
      ASSERT_TRUE(Same(shot.planes[0], whole.planes[0])) << "allocation " << n;
    }
    if (platform::FailAllocation(0) > 0) break;
    refused += result == kErrorNoMemory;
    ASSERT_TRUE(result == kOk || result == kErrorNoMemory) << "allocation " << n;
  }
  EXPECT_GT(refused, 50);
}

}  // namespace

#endif
