#include "features/skin/blemish/face_region.h"

#include <algorithm>
#include <initializer_list>

#include "features/skin/regions.h"
#include "kit/fast_math.h"
#include "kit/resize.h"
#include "kit/shapes.h"
#include "platform/saturate.h"

namespace deblemish {
namespace {

constexpr int64_t kSmallest = 150;   // a face up to this size has no spots to see
constexpr int64_t kWorkWidth = 300;  // larger faces are brought to this width
constexpr int64_t kNarrow = 200;     // a face cut by the picture's edge, not to be enlarged
constexpr uint8_t kSkinFrom = 100;   // of the skin mask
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

BK_Rect Expanded(const int32_t face[4], const BK_Image& image, int64_t scale) {
  const int64_t width = face[2] - face[0], margin = (((width * 92668) >> 16) / 2 - width / 2) / 2, step = 4 * scale;
  const auto down = [&](int64_t v) { return static_cast<int32_t>(std::max<int64_t>(v - margin, 0) / step * step); };
  const auto up = [&](int64_t v, int64_t limit) {
    return static_cast<int32_t>(std::min((std::min(v + margin, limit) + step - 1) / step * step, limit));
  };
  return {down(face[0]), down(face[1]), up(face[2], image.width), up(face[3], image.height)};
}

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
  ForPixels(*mask, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (At(*outline, x, y) == 0) pixel = 0;
  });
  return kOk;
}

// The search stays off nostrils, eyes, brows and mouth.
void SpareFeatures(const FaceRegion& region, bool wide_eyes, BK_Plane* mask) {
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

bool PrepareRegion(TMemHandle memory, const BK_Image& image, const BK_Plane& skin_mask, const int32_t face[4],
                   const float (*landmarks)[2], const FaceRegionOptions& options, FaceRegion* out, Result* result) {
  *result = kOk;
  const int64_t face_width = face[2] - face[0], face_height = face[3] - face[1];
  if (face_width <= 0 || face_height <= 0 || (face_width <= kSmallest && face_height <= kSmallest)) return false;
  const int64_t scale = std::max<int64_t>(image.width / std::max<int64_t>(skin_mask.width, 1), 1);
  const BK_Rect& rect = out->rect = Expanded(face, image, scale);
  if (BK_RectIsEmpty(rect)) return false;

  const bool reduced = (face_width > kWorkWidth || face_height > kWorkWidth) && face_width >= kNarrow;
  const int64_t step = reduced ? face_width * 65536 / kWorkWidth : 65536;
  const int64_t rect_width = rect.right - rect.left, rect_height = rect.bottom - rect.top;
  const int64_t width = (rect_width << 16) / step, height = (rect_height << 16) / step;
  const BK_Plane window =
      BK_PlaneSubView(&skin_mask, rect.left / scale, rect.top / scale, std::min(rect.right / scale, skin_mask.width),
                      std::min(rect.bottom / scale, skin_mask.height));
  if (window.width < 1 || window.height < 1 || width < 1 || height < 1) return false;

  OwnedPlane skin(memory, window.width, window.height);
  for (OwnedPlane* plane : {&out->candidate, &out->skin, &out->not_nose}) *plane = OwnedPlane(memory, width, height);
  if (!skin || !out->candidate || !out->skin || !out->not_nose) {
    *result = kErrorNoMemory;
    return false;
  }
  ForPixels(*skin, [&](uint8_t& pixel, int32_t x, int32_t y) { pixel = At(window, x, y) > kSkinFrom ? 255 : 0; });
  BK_Plane* candidate = out->candidate.get();
  BK_ResizePlaneDouble(skin->data, skin->pitch, skin->width, skin->height, candidate->data, candidate->pitch, width,
                       height, 0);

  const float ratio = static_cast<float>(width) / static_cast<float>(rect_width);
  for (int64_t i = 0; i < kLandmarks; ++i) {
    const float x = (landmarks[i][0] - static_cast<float>(rect.left)) * ratio;
    const float y = (landmarks[i][1] - static_cast<float>(rect.top)) * ratio;
    out->points[i][0] = std::clamp(x, 0.0f, static_cast<float>(width - 1));
    out->points[i][1] = std::clamp(y, 0.0f, static_cast<float>(height - 1));
  }

  *result = KeepFaceOutline(memory, *out, options.cheeks_only, candidate);
  if (*result == kOk) *result = BK_PlaneCopy(candidate, out->skin.get());
  SpareFeatures(*out, options.wide_eyes, candidate);
  if (*result == kOk) *result = BK_GrowMaskValue(memory, candidate->data, candidate->pitch, width, height, 5, 5, 0);
  if (*result == kOk) *result = BK_GrowMaskValue(memory, out->skin->data, out->skin->pitch, width, height, 3, 3, 0);

  BK_PlaneFill(out->not_nose.get(), 255);
  const Painter p(*out, *out->not_nose);
  const float inwards = 1.0f / 6;
  p.Polygon({p[81] + (p[92] - p[81]) * inwards, p[85] + (p[88] - p[85]) * inwards, p[88] + (p[85] - p[88]) * inwards,
             p[92] + (p[81] - p[92]) * inwards},
            0);
  return *result == kOk;
}

}  // namespace deblemish
