#include "portrait_ed/points/points.h"

#include <algorithm>

#include "portrait_ed/geometry/point_matrix.h"
#include "portrait_ed/points/dense_points.h"
#include "portrait_ed/points/sense_points.h"

namespace portrait_ed {
namespace {

void writeEdges(tv::Mat& edges, const std::vector<SenseSegment>& segments) {
  int count = 0;
  for (const SenseSegment& segment : segments) count += segment.count - 1 + segment.closed;
  edges.create(count, 2, tv::kS32);
  auto* row = edges.row<int32_t>();
  auto join = [&row](int a, int b) {
    *row++ = a;
    *row++ = b;
  };
  for (const SenseSegment& segment : segments) {
    const int last = segment.start + segment.count - 1;
    for (int i = segment.start; i < last; ++i) join(i, i + 1);
    if (segment.closed) join(segment.start, last);
  }
}

}  // namespace

void buildDenseLandmarks(tv::Mat& out, const tv::Mat& landmarks, int rotation, int) {
  Point2f dense[kDenseCount];
  denseLandmarks(dense, pointsOf(landmarks, kLandmarks), rotation);
  out.create(kDenseCount, 2, tv::kF32);
  std::copy_n(dense, kDenseCount, pointsOf(out, kDenseCount));
}

void buildSensePoints(tv::Mat& points, const tv::Mat& dense, int rotation, int variant, bool create, tv::Mat& edges,
                      const tv::Mat&) {
  Point2f sense[kMaxSenseCount];
  std::vector<SenseSegment> segments;
  const bool with_edges = !edges.isNone();
  const int count =
      sensePoints(sense, pointsOf(dense, kDenseCount), rotation, variant, create, with_edges ? &segments : nullptr);
  if (with_edges) writeEdges(edges, segments);
  if (create) points.create(count, 2, tv::kF32);
  std::copy_n(sense, count, pointsOf(points, count));
}

}  // namespace portrait_ed
