#include "portrait_ed/geometry/lines.h"

#include <algorithm>

#include "tv/check.h"

namespace portrait_ed {
namespace {

constexpr double kQuarterTurn = 1.5707963267948966;
// Shorter than this, a vector has no direction.
constexpr double kShortest = 1e-12;

void checkThresholds(double high, double low) { tv::check(high != low, tv::kReshape, "thr_max != thr_min"); }

}  // namespace

Point2f unitVector(Point2f a) {
  const double size = length(a);
  if (!(size > kShortest)) return {0, 0};
  const double scale = 1 / size;
  return {float(a.x * scale), float(a.y * scale)};
}

Point2f lerpPoint(Point2f a, Point2f b, float t) { return a + (b - a) * t; }

double cross2D(Point2f a, Point2f b, Point2f c) {
  const Point2f way = b - a, other = c - a;
  return double(way.y) * other.x - double(way.x) * other.y;
}

float distanceToLine(Point2f p, Point2f a, Point2f b) {
  const double size = distance(a, b);
  return float(size > kShortest ? std::abs(cross2D(a, b, p)) / size : distance(p, a));
}

Polyline gatherPoints(const Point2f* points, std::initializer_list<int> indices) {
  Polyline line;
  for (int index : indices) line.add(points[index]);
  return line;
}

Polyline gatherRun(const Point2f* points, int first, int last) {
  Polyline line;
  const int step = first <= last ? 1 : -1;
  for (int i = first; i != last + step; i += step) line.add(points[i]);
  return line;
}

double runLength(const Point2f* points, int first, int last) {
  double sum = 0;
  for (int i = first; i < last; ++i) sum += distance(points[i], points[i + 1]);
  return sum;
}

double distanceToPolyline(std::span<const Point2f> line, Point2f p) {
  if (line.empty()) return 0;
  if (line.size() == 1) return distance(line[0], p);
  double best = std::numeric_limits<double>::max();
  for (size_t i = 0; i + 1 < line.size(); ++i) {
    const Point2f a = line[i], way = line[i + 1] - a, to_p = p - a;
    const double square = double(way.x) * way.x + double(way.y) * way.y;
    if (square == 0) continue;
    const double t = (double(way.x) * to_p.x + double(way.y) * to_p.y) / square;
    const double to_foot = distance(a + way * float(std::clamp(t, 0.0, 1.0)), p);
    double side = 1;  // beyond an end
    if (t >= 0 && t <= 1) {
      const double cross = cross2D(a, line[i + 1], p);
      side = (cross > 0) - (cross < 0);
    }
    best = std::min(best, to_foot * side);
  }
  return best;
}

double smallestDistance(std::span<const Point2f> line, std::span<const Point2f> points) {
  double smallest = std::numeric_limits<double>::max();
  for (Point2f point : points) smallest = std::min(smallest, distanceToPolyline(line, point));
  return smallest;
}

double distanceToNearestPart(std::span<const Point2f> line, Point2f p) {
  if (line.empty()) return 0;
  double nearest = distance(line[0], p);
  for (size_t i = 0; i + 1 < line.size(); ++i) {
    const Point2f a = line[i], way = line[i + 1] - a, to_p = p - a;
    const double square = double(way.x) * way.x + double(way.y) * way.y;
    const double t = square > 0 ? (double(way.x) * to_p.x + double(way.y) * to_p.y) / square : 0;
    nearest = std::min(nearest, distance(a + way * float(std::clamp(t, 0.0, 1.0)), p));
  }
  return nearest;
}

void cosineFalloff(double& value, double high, double low) {
  checkThresholds(high, low);
  value = value < low ? 1 : value < high ? std::cos(kQuarterTurn / (high - low) * (value - low)) : 0;
}

void cosineRise(double& value, double high, double low) {
  checkThresholds(high, low);
  value = value > high ? 1 : value > low ? std::cos(kQuarterTurn / (high - low) * (high - value)) : 0;
}

}  // namespace portrait_ed
