#include "features/skin/blemish/face_region.h"

#include <algorithm>
#include <initializer_list>

#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/shapes.h"
#include "platform/saturate.h"

namespace deblemish {
namespace {

constexpr uint8_t kOutlineKey = 128;

struct Vec {
  float x, y;
};
Vec operator+(Vec a, Vec b) { return {a.x + b.x, a.y + b.y}; }
Vec operator-(Vec a, Vec b) { return {a.x - b.x, a.y - b.y}; }
Vec operator*(Vec a, float f) { return {a.x * f, a.y * f}; }
BK_Point Truncated(Vec v) { return {SaturatingTruncate<int32_t>(v.x), SaturatingTruncate<int32_t>(v.y)}; }

// Moved away from `other` by a share of their distance.
Vec Beyond(Vec p, Vec other, float share) { return p + (p - other) * share; }
Vec Middle(Vec a, Vec b) { return (a + b) * 0.5f; }

// The landmarks in a plane's pixels, and polygons into that plane.
class Painter {
 public:
  Painter(const FaceRegion& region, const BK_Plane& plane) : region_(region), plane_(plane) {}

  Vec operator[](int i) const { return {region_.points[i][0], region_.points[i][1]}; }

  void Polygon(const BK_Point* points, int64_t count, uint8_t value) const {
    BK_Point inside[32];
    for (int64_t i = 0; i < count; ++i)
      inside[i] = {std::clamp(points[i].x, 0, static_cast<int32_t>(plane_.width - 1)),
                   std::clamp(points[i].y, 0, static_cast<int32_t>(plane_.height - 1))};
    BK_FillPolygon(plane_.data, plane_.pitch, plane_.width, plane_.height, inside, count, value, kOutlineKey);
  }
  void Polygon(std::initializer_list<Vec> corners, uint8_t value) const {
    BK_Point points[32];
    std::transform(corners.begin(), corners.end(), points, Truncated);
    Polygon(points, static_cast<int64_t>(corners.size()), value);
  }
  // A band along `start` to `end`, as high as `top` to `bottom` and slanted with it.
  void Band(Vec start, Vec end, Vec top, Vec bottom, uint8_t value) const {
    const BK_Point a = Truncated(start), b = Truncated(end), t = Truncated(top), u = Truncated(bottom);
    const int32_t hx = (u.x - t.x) / 2, hy = (u.y - t.y) / 2;
    const BK_Point corners[4] = {
        {a.x - hx, a.y - hy}, {b.x - hx, b.y - hy}, {b.x + hx, b.y + hy}, {a.x + hx, a.y + hy}};
    Polygon(corners, 4, value);
  }

 private:
  const FaceRegion& region_;
  const BK_Plane& plane_;
};

// Skin counts inside the contour and the forehead above it.
Result KeepFaceOutline(TMemHandle memory, const FaceRegion& region, bool cheeks_only, BK_Plane* mask) {
  OwnedPlane outline(memory, mask->width, mask->height);
  if (!outline) return kErrorNoMemory;
  BK_PlaneFill(outline.get(), 0);
  const Painter p(region, *outline);
  BK_Point contour[19];
  for (int i = 0; i < 19; ++i) contour[i] = Truncated(p[2 * i]);
  p.Polygon(contour, 19, 255);
  const Vec across = p[36] - p[0], middle = Middle(p[0], p[36]);
  const int64_t radius = SaturatingTruncate<int64_t>(BK_FastSqrt(across.x * across.x + across.y * across.y) / 2.0f);
  BK_FillDisc(outline->data, outline->pitch, outline->width, outline->height, Truncated(middle), radius, 255);
  if (cheeks_only) {
    const Vec nose = Middle(p[83], p[90]);
    p.Polygon(contour, 19, 0);
    p.Polygon({p[0], p[9], p[85], nose, middle}, 255);
    p.Polygon({middle, nose, p[88], p[27], p[36]}, 255);
  }
  marks::ClearWhereZero(*outline, mask);
  return kOk;
}

// The search stays off nostrils, eyes, brows and mouth.
void Deblemish_MaskFeatureRegions(const FaceRegion& region, bool wide_eyes, BK_Plane* mask) {
  const Painter p(region, *mask);
  const Vec tip = Middle(p[86], p[87]), root = Middle(p[83], p[90]);
  p.Polygon({Beyond(p[83], p[88], 0.25f), Beyond(p[85], p[90], 0.25f), Beyond(tip, root, 0.25f),
             Beyond(p[88], p[83], 0.25f), Beyond(p[90], p[85], 0.25f)},
            0);
  const float below = wide_eyes ? 1.0f : 0.25f;
  p.Band(Beyond(p[57], p[63], 0.25f), Beyond(p[63], p[57], 0.125f), Beyond(p[60], p[66], 0.125f),
         Beyond(p[66], p[60], below), 0);
  p.Band(Beyond(p[69], p[75], 0.125f), Beyond(p[75], p[69], 0.25f), Beyond(p[72], p[78], 0.125f),
         Beyond(p[78], p[72], below), 0);
  p.Band(Beyond(p[37], p[42], 1.0f / 8), Beyond(p[42], p[37], 1.0f / 12), Beyond(p[39], p[45], 0.25f),
         Beyond(p[45], p[39], 0.5f), 0);
  p.Band(Beyond(p[47], p[52], 1.0f / 12), Beyond(p[52], p[47], 1.0f / 8), Beyond(p[50], p[54], 0.25f),
         Beyond(p[54], p[50], 0.5f), 0);
  // Arched brows reach out of these straight bands.
  p.Polygon({p[37], p[38], p[39], p[40], p[41], p[42], p[43], p[44], p[45], p[46]}, 0);
  p.Polygon({p[47], p[48], p[49], p[50], p[51], p[52], p[53], p[54], p[55], p[56]}, 0);
  p.Polygon({Beyond(p[93], p[99], 0.125f), Middle(p[95], p[97]) - (p[102] - p[96]) * (1.0f / 6),
             Beyond(p[99], p[93], 0.125f), Beyond(p[102], p[96], 0.125f)},
            0);
}

}  // namespace

Result Deblemish_PrepareRegion(TMemHandle memory, const BK_Image& image, const BK_Plane& skin_mask,
                               const int32_t face[4], const float (*landmarks)[2], const FaceRegionOptions& options,
                               FaceRegion* out) {
  const int64_t scale = image.width / std::max<int64_t>(skin_mask.width, 1);
  const marks::Area& area = out->area = marks::AreaOf(face, image.width, image.height, scale);
  const int64_t width = area.width, height = area.height;
  if (width < 1 || height < 1) return kOk;
  for (OwnedPlane* plane : {&out->candidate, &out->skin, &out->not_nose}) {
    *plane = OwnedPlane(memory, width, height);
    if (!*plane) return kErrorNoMemory;
  }

  const float ratio = static_cast<float>(width) / static_cast<float>(area.box.right - area.box.left);
  for (int64_t i = 0; i < kLandmarks; ++i) {  // both axes by the width's ratio
    const float x = (landmarks[i][0] - static_cast<float>(area.box.left)) * ratio;
    const float y = (landmarks[i][1] - static_cast<float>(area.box.top)) * ratio;
    out->points[i][0] = std::clamp(x, 0.0f, static_cast<float>(width - 1));
    out->points[i][1] = std::clamp(y, 0.0f, static_cast<float>(height - 1));
  }

  BK_Plane *candidate = out->candidate.get(), *skin = out->skin.get(), *not_nose = out->not_nose.get();
  Result result = marks::SampleSkin(memory, skin_mask, area, scale, candidate);
  if (result == kOk) result = KeepFaceOutline(memory, *out, options.cheeks_only, candidate);
  if (result == kOk) result = BK_PlaneCopy(candidate, skin);
  if (result != kOk) return result;
  Deblemish_MaskFeatureRegions(*out, options.wide_eyes, candidate);
  result = BK_GrowMaskValue(memory, candidate->data, candidate->pitch, width, height, 5, 5, 0);
  if (result == kOk) result = BK_GrowMaskValue(memory, skin->data, skin->pitch, width, height, 3, 3, 0);

  BK_PlaneFill(not_nose, 255);
  const Painter p(*out, *not_nose);
  const float inwards = 1.0f / 6;
  p.Polygon({p[81] + (p[92] - p[81]) * inwards, p[85] + (p[88] - p[85]) * inwards, p[88] + (p[85] - p[88]) * inwards,
             p[92] + (p[81] - p[92]) * inwards},
            0);
  return result;
}

}  // namespace deblemish
