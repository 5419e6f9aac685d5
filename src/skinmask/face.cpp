#include "skinmask/face.h"

#include <algorithm>
#include <cmath>

#include "face/landmarks.h"
#include "kit/geometry.h"

namespace skinmask {
namespace {

using namespace face::landmarks;

constexpr float kRadians = 3.1415927f / 180;

// From the line through the middles of both eyes; `count` tells how the landmarks are ordered.
int64_t RollFrom(const kit::Point* points, int64_t count) {
  kit::Point a = {}, b = {};
  if (count == 95) {
    a = Middle(points[In95(kEye1Outer)], points[In95(kEye1Inner)]);
    b = Middle(points[In95(kEye2Inner)], points[In95(kEye2Outer)]);
  } else if (count == 16) {
    a = Middle(points[0], points[3]), b = Middle(points[4], points[7]);
  } else if (count == 4) {
    a = points[0], b = points[1];
  }
  const int32_t dx = b.x - a.x, dy = a.y - b.y;
  if (dx == 0) return dy > 0 ? 90 : 270;
  if (dy == 0) return dx > 0 ? 0 : 180;
  const float slope = static_cast<float>(dy) / static_cast<float>(dx);
  const int32_t degrees = Truncate(BK_FastAtan(slope) / kRadians);
  return dx < 0 ? degrees + 180 : dy < 0 ? degrees + 360 : degrees;
}

// Of a box turned by the angle.
float TurnedArea(int64_t width, int64_t height, int64_t degrees) {
  const float angle = static_cast<float>(degrees) * kRadians;
  const float s = std::fabs(BK_FastSin(angle)), c = std::fabs(BK_FastCos(angle));
  const auto w = static_cast<float>(width - 1), h = static_cast<float>(height - 1);
  return std::trunc(w * c + h * s + 0.5f) * std::trunc(w * s + h * c + 0.5f);
}

}  // namespace

int64_t RollOf(const SkinMaskFaces& faces, int64_t index) {
  constexpr int64_t kFar = 3600;  // keeps nonsense harmless
  return faces.rolls != nullptr ? std::clamp(faces.rolls[index], -kFar, kFar) : 0;
}

SkinMaskFace TakeFace(const SkinMaskFaces& faces, int64_t index, int64_t width, int64_t height) {
  const int32_t* r = faces.rects[index];
  SkinMaskFace face = {};
  face.rect = {ClampInto(r[0], width), ClampInto(r[1], height), ClampInto(r[2], width), ClampInto(r[3], height)};
  face.roll = RollOf(faces, index);
  const SkinMaskPointSet none = {}, &set = faces.points != nullptr ? faces.points[index] : none;
  if (set.points == nullptr || set.count < 1) return face;
  face.has_points = true;
  face.count = set.count;
  for (int64_t i = 0; i < std::min<int64_t>(face.count, 95); ++i) {
    face.points[i] = {ClampInto(set.points[i][0], width), ClampInto(set.points[i][1], height)};
  }
  face.roll = RollFrom(face.points, face.count);
  return face;
}

int64_t FaceSize(const SkinMaskFace& face) {
  if (face.width() < 1 || face.height() < 1) return 0;
  return kRegionTurns.Of(face.roll) % 2 != 0 ? face.height() : face.width();
}

kit::Rect SkinMask_FaceRegion(const kit::Rect& face, int64_t roll, int64_t width, int64_t height, int64_t tolerance) {
  const int64_t w = int64_t{face.right} - face.left, h = int64_t{face.bottom} - face.top;
  const auto clip = [&](auto left, auto top, auto right, auto bottom) -> kit::Rect {
    return {std::max(Truncate(left), 0) & ~1, std::max(Truncate(top), 0) & ~1,
            std::min(Truncate(right), static_cast<int32_t>(width - 1)),
            std::min(Truncate(bottom), static_cast<int32_t>(height - 1))};
  };
  bool near_axis = false;
  for (const int64_t quarter : {0, 90, 180, 270, 360}) near_axis |= std::abs(roll - quarter) < tolerance;
  if (near_axis) {
    const int turn = kRegionTurns.Of(roll);
    const bool sideways = turn % 2 != 0, turned = turn >= 2;
    // The neck's side is wider than the hair's.
    const double before = turned ? 0.6 : 0.4, after = turned ? 0.4 : 0.6;
    const auto length = static_cast<double>(sideways ? w : h);
    const auto hair = static_cast<int64_t>(before * length), neck = static_cast<int64_t>(after * length);
    if (sideways) {
      return clip(static_cast<double>(face.left - hair), static_cast<double>(face.top - h / 6),
                  static_cast<double>(face.right + neck), static_cast<double>(face.bottom + h / 6));
    }
    return clip(static_cast<double>(face.left - w / 6), static_cast<double>(face.top - hair),
                static_cast<double>(face.right + w / 6), static_cast<double>(face.bottom + neck));
  }
  constexpr float kPi = 3.1415927f;
  const float angle = static_cast<float>(roll) * kRadians;
  const float s = BK_FastSin(angle), c = BK_FastCos(angle);
  const float diagonal = BK_FastAtan(static_cast<float>(w) / static_cast<float>(h));
  const bool wide =
      (angle > diagonal && angle < kPi - diagonal) || (angle > kPi + diagonal && angle < 2 * kPi - diagonal);
  // The face's length along its own axis: the region reaches that far to the neck, and a third of it to the hair.
  const float down = wide ? static_cast<float>(w) / std::fabs(s) : static_cast<float>(h) / std::fabs(c), up = -down / 3;
  const auto edge = [](int32_t at, float by) { return static_cast<float>(at) + by; };
  return clip(edge(face.left, std::min(up * s, down * s)), edge(face.top, std::min(up * c, down * c)),
              edge(face.right, std::max(up * s, down * s)), edge(face.bottom, std::max(up * c, down * c)));
}

float SkinMask_SampleScale(const kit::Rect& region, int64_t face_size, int64_t roll, float minimum) {
  const int64_t width = int64_t{region.right} - region.left, height = int64_t{region.bottom} - region.top;
  const float area = roll >= 20 && roll <= 340 ? TurnedArea(width, height, roll)
                                               : static_cast<float>(width) * static_cast<float>(height);
  const auto size = static_cast<float>(face_size);
  const float scale = std::max({BK_FastSqrt(area / 90000), size / 65, minimum});
  return std::max(std::min(scale, size / 45), 1.0f);
}

SkinMaskFace MapFace(const SkinMaskFace& face, kit::Point origin, float scale, int64_t width, int64_t height) {
  SkinMaskFace out = face;
  const auto map = [scale](int32_t value, int32_t from, float round) {
    return Truncate(static_cast<float>(int64_t{value} - from) / scale + round);
  };
  out.rect = {map(face.rect.left, origin.x, 0), map(face.rect.top, origin.y, 0), map(face.rect.right, origin.x, 0),
              map(face.rect.bottom, origin.y, 0)};
  if (!face.has_points) return out;
  out.rect = {ClampInto(out.rect.left, width), ClampInto(out.rect.top, height), ClampInto(out.rect.right, width),
              ClampInto(out.rect.bottom, height)};
  for (kit::Point& p : out.points) {
    p = {ClampInto(map(p.x, origin.x, 0.5f), width), ClampInto(map(p.y, origin.y, 0.5f), height)};
  }
  return out;
}

SkinMaskAnchors AnchorsOf(const SkinMaskFace& face, int64_t width, int64_t height) {
  constexpr int kPicked[15] = {kEye1Outer,  kBrow1Outer,     kBrow1Inner, kEye1Inner, kEye2Inner,
                               kBrow2Inner, kBrow2Outer,     kEye2Outer,  kMouthLeft, kUpperLipTop,
                               kMouthRight, kLowerLipBottom, kJaw1 + 6,   kJaw2 - 6,  kChin};
  SkinMaskAnchors anchors;
  if (face.count == 16) {
    std::copy_n(face.points, 16, anchors.points);
    return anchors;
  }
  for (int i = 0; i < 15; ++i) anchors.points[i] = face.points[In95(kPicked[i])];
  anchors.points[15] = Middle(face.points[In95(kNoseFoot1)], face.points[In95(kNoseFoot2)]);
  for (kit::Point& p : anchors.points) p = {ClampInto(p.x, width), ClampInto(p.y, height)};
  return anchors;
}

Disc SkinMask_ChinDisc(const SkinMaskAnchors& anchors) {
  constexpr int64_t kRadius = 128;
  const auto mean = [&anchors](int a, int b, int c, int d) -> kit::Point {
    const kit::Point* p = anchors.points;
    return {(p[a].x + p[b].x + p[c].x + p[d].x) / 4, (p[a].y + p[b].y + p[c].y + p[d].y) / 4};
  };
  const kit::Point eyes = mean(0, 3, 4, 7), mouth = mean(8, 9, 10, 11);
  const int64_t dx = mouth.x - eyes.x, dy = mouth.y - eyes.y, length = SkinMask_ISqrt(dx * dx + dy * dy) + 1;
  return {mouth.x + kRadius * dx / length, mouth.y + kRadius * dy / length, kRadius};
}

bool SkinMask_FaceEllipse(const SkinMaskAnchors& anchors, Ellipse* ellipse) {
  const kit::Point first = anchors[SkinMaskAnchors::kCheek1], second = anchors[SkinMaskAnchors::kCheek2],
                   chin = anchors[SkinMaskAnchors::kChin];
  const kit::Point eye1 = anchors[SkinMaskAnchors::kEye1Inner], eye2 = anchors[SkinMaskAnchors::kEye2Inner],
                   nose = anchors[SkinMaskAnchors::kNose];
  const int64_t dx = int64_t{second.x} - first.x, dy = int64_t{second.y} - first.y;
  const int64_t across = SkinMask_ISqrt(dx * dx + dy * dy);
  if (across == 0) return false;
  // The middle of eyes and nose, moved between the cheeks.
  const kit::Point middle = {(eye1.x + eye2.x + nose.x) / 3, (eye1.y + eye2.y + nose.y) / 3};
  const kit::Point cheeks = Middle(first, second);
  const int64_t off = (dy * (middle.y - cheeks.y) + dx * (middle.x - cheeks.x)) / across;
  const int64_t x = middle.x - off * dx / across, y = middle.y - off * dy / across;
  const int64_t length = SkinMask_ISqrt((x - chin.x) * (x - chin.x) + (y - chin.y) * (y - chin.y));
  const auto cx = static_cast<float>(x), cy = static_cast<float>(y);
  const float half_x = 0.5f * 1.2f * static_cast<float>(dx), half_y = 0.5f * 1.2f * static_cast<float>(dy);
  const float down = static_cast<float>(length) * 1.2f / static_cast<float>(across);
  ellipse->p0 = {Truncate(cx + half_x), Truncate(cy + half_y)};
  ellipse->p2 = {Truncate(cx - half_x), Truncate(cy - half_y)};
  ellipse->p1 = {Truncate(cx - static_cast<float>(dy) * down), Truncate(cy + static_cast<float>(dx) * down)};
  return true;
}

int64_t SkinMask_ISqrt(int64_t value) { return static_cast<int64_t>(std::sqrt(static_cast<double>(value))); }

// ---- Drawing ----

namespace {

// What lies on p1's side of the line p0 to p2. On the line itself and exactly as far off as p1 the answer is a matter
// of signs, which the masks are used to.
class Side {
 public:
  explicit Side(const Ellipse& e)
      : x_(e.p0.x), y_(e.p0.y), dx_(int64_t{e.p2.x} - x_), dy_(int64_t{e.p2.y} - y_), own_(At(e.p1.x, e.p1.y)) {}
  bool Has(int64_t x, int64_t y) const { return (At(x, y) ^ own_) > 0; }

 private:
  int64_t At(int64_t x, int64_t y) const { return (x - x_) * dy_ - (y - y_) * dx_; }
  int64_t x_, y_, dx_, dy_, own_;
};

template <typename Inside>
void FillWhere(BK_Plane* plane, const Disc& box, uint8_t value, Inside&& inside) {
  const int64_t left = std::max<int64_t>(box.x - box.radius, 0), right = std::min(box.x + box.radius + 1, plane->width);
  const int64_t top = std::max<int64_t>(box.y - box.radius, 0),
                bottom = std::min(box.y + box.radius + 1, plane->height);
  for (int64_t y = top; y < bottom; ++y) {
    uint8_t* row = plane->data + y * plane->pitch;
    for (int64_t x = left; x < right; ++x) {
      if (inside(x, y)) row[x] = value;
    }
  }
}

int64_t Squared(int64_t x, int64_t y) { return x * x + y * y; }

// Both kinds of ellipse; `chosen` picks pixels. Half ellipses leave out the smaller circle's own edge.
template <typename Chosen>
void FillEllipseWhere(BK_Plane* plane, const Ellipse& e, uint8_t value, bool whole, Chosen&& chosen) {
  const kit::Point centre = Middle(e.p0, e.p2);
  const auto half = [centre](kit::Point p) { return SkinMask_ISqrt(Squared(p.x - centre.x, p.y - centre.y)); };
  const int64_t a = half(e.p0), b = half(e.p1);
  if (a == 0 || b == 0) return;
  const int64_t longer = std::max(a, b), shorter = std::min(a, b);
  const Disc box = {centre.x, centre.y, longer};
  const kit::Point end = b > a ? e.p1 : e.p0;
  const int64_t focus = SkinMask_ISqrt(longer * longer - shorter * shorter);
  const int64_t fx = (end.x - centre.x) * focus / longer, fy = (end.y - centre.y) * focus / longer;
  FillWhere(plane, box, value, [&](int64_t x, int64_t y) {
    const int64_t dx = x - centre.x, dy = y - centre.y, square = Squared(dx, dy);
    if (square > longer * longer || !chosen(x, y)) return false;
    if (a == b || square < shorter * shorter || (whole && square == shorter * shorter)) return true;
    return SkinMask_ISqrt(Squared(dx - fx, dy - fy)) + SkinMask_ISqrt(Squared(dx + fx, dy + fy)) <= 2 * longer;
  });
}

}  // namespace

void SkinMask_FillDisc(BK_Plane* plane, const Disc& disc, uint8_t value) {
  FillWhere(plane, disc, value,
            [&disc](int64_t x, int64_t y) { return Squared(x - disc.x, y - disc.y) <= disc.radius * disc.radius; });
}

void SkinMask_FillEllipse3(BK_Plane* plane, const Ellipse& ellipse, uint8_t value) {
  FillEllipseWhere(plane, ellipse, value, true, [](int64_t, int64_t) { return true; });
}

void SkinMask_FillHalfEllipse3(BK_Plane* plane, const Ellipse& ellipse, uint8_t value) {
  const Side side(ellipse);
  FillEllipseWhere(plane, ellipse, value, false, [&side](int64_t x, int64_t y) { return side.Has(x, y); });
}

}  // namespace skinmask
