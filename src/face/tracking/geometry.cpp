#include "face/tracking/geometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "face/tracking/points.h"
#include "platform/saturate.h"

face::Similarity LT_FitSimilarity(const face::Point* targets, const face::Point* templates, const float* weights,
                                  const uint32_t* mask, int32_t first, int32_t last) {
  using Wide = __int128;  // products of three sums of coordinates
  const bool rounded = (weights == nullptr) == (mask == nullptr);
  const auto whole = [rounded](float value) -> Wide {
    return SaturatingTruncate<int32_t>(rounded ? value + 0.5f : value);
  };
  Wide n = 0, sx = 0, sy = 0, su = 0, sv = 0, p = 0, q = 0, r = 0;
  for (int32_t i = first; i <= last; ++i) {
    if (mask != nullptr && mask[i] == 0) continue;
    const Wide w = weights != nullptr ? SaturatingTruncate<int32_t>(weights[i]) : 1;
    const Wide x = whole(targets[i].x), y = whole(targets[i].y), u = whole(templates[i].x), v = whole(templates[i].y);
    n += w;
    sx += w * x, sy += w * y, su += w * u, sv += w * v;
    p += w * (u * x + v * y);
    q += w * (u * y - v * x);
    r += w * (u * u + v * v);
  }
  const Wide d = n * r - su * su - sv * sv;
  if (d == 0) return {};
  const auto part = [d](Wide value) { return static_cast<float>(value) / static_cast<float>(d); };
  return {part(n * p - su * sx - sv * sy), part(sv * sx - sy * su + n * q), part(q * sv - p * su + r * sx),
          part(r * sy - (p * sv + q * su))};
}

face::Map face::MapOf(const face::Similarity& s) { return {{s.a, -s.b, s.tx, s.b, s.a, s.ty}}; }

face::Map LT_RotationAboutCentre(int32_t width, int32_t height, double angle) {
  const double c = std::cos(angle), s = std::sin(angle), x = width / 2.0, y = height / 2.0;
  return {{c, -s, x - c * x + s * y, s, c, y - s * x - c * y}};
}

face::Map face::QuarterTurn(int32_t width, int32_t height, uint32_t code) {
  const double right = width - 1.0, bottom = height - 1.0;
  switch (code) {
    case 2:
      return {{0, 1, 0, -1, 0, right}};
    case 3:
      return {{0, -1, bottom, 1, 0, 0}};
    case 4:
      return {{-1, 0, right, 0, -1, bottom}};
    default:
      return {{1, 0, 0, 0, 1, 0}};
  }
}

face::Map LT_ScaleMap(const face::Box& box, int32_t crop_width, int32_t crop_height) {
  return {{static_cast<double>(box.width) / crop_width, 0, static_cast<double>(box.left), 0,
           static_cast<double>(box.height) / crop_height, static_cast<double>(box.top)}};
}

face::Map LT_ComposeAffine(const face::Map& a, const face::Map& b) {
  const double *p = a.m, *q = b.m;
  return {{p[0] * q[0] + p[1] * q[3], p[0] * q[1] + p[1] * q[4], p[0] * q[2] + p[1] * q[5] + p[2],
           p[3] * q[0] + p[4] * q[3], p[3] * q[1] + p[4] * q[4], p[3] * q[2] + p[4] * q[5] + p[5]}};
}

face::Map LT_InvertAffine(const face::Map& map) {
  const double* m = map.m;
  const double det = m[0] * m[4] - m[1] * m[3];
  return {{m[4] / det, -m[1] / det, (m[1] * m[5] - m[2] * m[4]) / det, -m[3] / det, m[0] / det,
           (m[2] * m[3] - m[0] * m[5]) / det}};
}

face::Point face::Apply(const face::Map& map, face::Point p) {
  const double* m = map.m;
  return {static_cast<float>(m[0] * p.x + m[1] * p.y + m[2]), static_cast<float>(m[3] * p.x + m[4] * p.y + m[5])};
}

void LT_ApplyAffine(face::Point* out, const face::Point* in, int32_t count, const face::Map& map) {
  for (int32_t i = 0; i < count; ++i) out[i] = face::Apply(map, in[i]);
}

void LT_RotatePointsByCode(face::Point* out, const face::Point* in, int32_t count, int32_t width, int32_t height,
                           uint32_t code) {
  LT_ApplyAffine(out, in, count, face::QuarterTurn(width, height, code));
}

bool face::AllFinite(const face::Point* points, int32_t count) {
  return std::all_of(points, points + count, [](face::Point p) { return std::isfinite(p.x) && std::isfinite(p.y); });
}

face::Point face::Mean(const face::Point* points, int32_t count) {
  face::Point sum{};
  for (int32_t i = 0; i < count; ++i) sum.x += points[i].x, sum.y += points[i].y;
  return {sum.x / static_cast<float>(count), sum.y / static_cast<float>(count)};
}

float face::Distance(face::Point a, face::Point b) { return std::hypot(b.x - a.x, b.y - a.y); }

face::Box LT_BoxAroundPoints(const face::Point* points, int32_t count, float factor) {
  float left = 1e7f, top = 1e7f, right = -1e7f, bottom = -1e7f;
  for (int32_t i = 0; i < count; ++i) {
    left = std::min(left, points[i].x), right = std::max(right, points[i].x);
    top = std::min(top, points[i].y), bottom = std::max(bottom, points[i].y);
  }
  const float side = factor * std::max(right - left, bottom - top);
  const auto whole = [](float value) { return SaturatingTruncate<int32_t>(value); };
  return {whole((left + right) / 2 - side / 2), whole((top + bottom) / 2 - side / 2), whole(side), whole(side)};
}

float face::AngleOf(face::Point from, face::Point to) { return std::atan2(to.y - from.y, to.x - from.x); }

float LT_RollFromEyes(const face::Point points[226]) {
  return face::AngleOf(face::Mean(points + kLtLeftEye, 24), face::Mean(points + kLtRightEye, 24));
}

float LT_AxisAngle(face::Point nose_root, face::Point chin) {
  return face::AngleOf(nose_root, chin) - std::numbers::pi_v<float> / 2;
}

void LT_MirrorPoints(face::Point* points, int32_t count, int32_t width, const face::Swap* swaps, int32_t swap_count) {
  for (int32_t i = 0; i < count; ++i) points[i].x = static_cast<float>(width - 1) - points[i].x;
  for (int32_t i = 0; i < swap_count; ++i) std::swap(points[swaps[i].a], points[swaps[i].b]);
}
