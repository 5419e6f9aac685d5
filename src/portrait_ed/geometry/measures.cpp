#include "portrait_ed/geometry/measures.h"

#include <algorithm>

namespace portrait_ed {

using namespace face::landmarks;
namespace {

// A run of landmarks whose first and last parts are made three times as long.
Polyline extendedRun(const Point2f* p, int first, int last) {
  Polyline line{lerpPoint(p[first + 1], p[first], 3)};
  for (int i = first; i <= last; ++i) line.add(p[i]);
  line.add(lerpPoint(p[last - 1], p[last], 3));
  return line;
}

Polyline lowerEdge(const Point2f* p, Run brow) { return extendedRun(p, brow[6], brow[9]); }

float weightBetween(double ratio, double none, double full) {
  return float(smoothStep((ratio - none) / (full - none)));
}

float roomWeight(const Point2f* p, const Polyline& line, const Polyline& points, double none, double full) {
  return weightBetween(ratioTo(meanBridgeSegmentLength(p), smallestDistance(line, points)), none, full);
}

float lidBelowBrow(const Point2f* p, Run eye, Run brow) {
  return roomWeight(p, lowerEdge(p, brow), gatherRun(p, eye[2], eye[4]), 0.3, 0.45);
}

float openEye(const Point2f* p, Run eye) {
  const double width = distance(p[eye[0]], p[eye[6]]);
  return weightBetween(ratioTo(width, distanceToPolyline(gatherRun(p, eye[10], eye[8]), p[eye[3]])), 0.02, 0.17);
}

}  // namespace

double meanBridgeSegmentLength(const Point2f* p) { return runLength(p, kNoseRoot, kNoseTip) / 3; }

double yawRatio(const Point2f* p) {
  const Polyline left = gatherRun(p, kJaw1, kJaw[6]), right = gatherRun(p, kJaw[30], kJaw2);
  double to_left = 0, to_right = 0;
  for (int i = kNoseRoot; i <= kNoseTip; ++i) {
    to_left += std::max(distanceToPolyline(left, p[i]), 0.0);
    to_right += std::max(distanceToPolyline(right, p[i]), 0.0);
  }
  const double sum = to_left + to_right;
  return sum > 0 ? (to_right - to_left) / sum : 0;
}

double positiveYawRatio(const Point2f* p) { return std::max(yawRatio(p), 0.0); }

double gapRatio63(const Point2f* p) {
  return ratioTo(meanBridgeSegmentLength(p), distanceToPolyline(gatherRun(p, kNoseSide1, kNoseRoot1), p[kEye1Inner]));
}

double gapRatio85(const Point2f* p) {
  return ratioTo(meanBridgeSegmentLength(p), distanceToPolyline(gatherRun(p, kJaw[4], kJaw[10]), p[kNoseFoot1]));
}

bool browTooClose(const Point2f* p) {
  const double closest = 0.1 * meanBridgeSegmentLength(p);
  return smallestDistance(lowerEdge(p, kBrow1), gatherRun(p, kEye1[1], kEye1[4])) < closest ||
         smallestDistance(lowerEdge(p, kBrow2), gatherRun(p, kEye2[2], kEye2[5])) < closest;
}

float clearanceWeight59(const Point2f* p) { return lidBelowBrow(p, kEye1, kBrow1); }
float clearanceWeight71(const Point2f* p) { return lidBelowBrow(p, kEye2, kBrow2); }
float gapWeight60(const Point2f* p) { return openEye(p, kEye1); }
float gapWeight72(const Point2f* p) { return openEye(p, kEye2); }

float clearanceWeight95(const Point2f* p) {
  const Polyline inner = extendedRun(p, kUpperLipBottom - 1, kUpperLipBottom + 1);
  return roomWeight(p, inner, gatherRun(p, kLipPeak1, kLipPeak2), 0.17, 0.3);
}
float clearanceWeight101(const Point2f* p) {
  const Polyline inner = extendedRun(p, kLowerLipTop - 1, kLowerLipTop + 1);
  return roomWeight(p, inner, gatherRun(p, kLowerLipBottom - 1, kLowerLipBottom + 1), 0.15, 0.3);
}
float minClearanceWeight(const Point2f* p) { return std::min(clearanceWeight95(p), clearanceWeight101(p)); }

}  // namespace portrait_ed
