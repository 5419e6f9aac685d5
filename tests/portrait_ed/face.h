// Faces to reshape, and how far their points move.
#pragma once

#include <cmath>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "portrait_ed/modifiers/modifiers.h"
#include "portrait_ed/points/dense_points.h"
#include "portrait_ed/points/sense_points.h"
#include "source_dir.h"
#include "tools/common/drawn_face.h"

namespace portrait_ed {

using namespace face::landmarks;

// The points of a table "index,x,y,x,y ..." with a heading; `face` counts the pairs.
inline std::vector<Point2f> readPoints(const std::string& path, int face = 0) {
  std::ifstream file(BELVISTA_SOURCE_DIR "/" + path);
  std::vector<Point2f> points;
  std::string line;
  for (std::getline(file, line); std::getline(file, line);) {
    std::istringstream values(line);
    for (int i = 0; i <= 2 * face; ++i) std::getline(values, line, ',');
    Point2f point;
    char comma;
    values >> point.x >> comma >> point.y;
    points.push_back(point);
  }
  return points;
}

inline const std::vector<Point2f>& portrait() {
  static const std::vector<Point2f> points = readPoints("data/portrait/portrait-154.csv");
  return points;
}

// A head drawn from the side, turned by -15, -25, -35 and 20 degrees.
inline std::vector<Point2f> turnedFace(int which) { return readPoints("tests/portrait_ed/turned_faces.csv", which); }

// The drawn face of tools/common: both halves alike.
inline std::vector<Point2f> symmetricFace() {
  std::vector<Point2f> points;
  for (const auto& point : kCanonicalFace) points.push_back({point[0], point[1]});
  return points;
}

// Left for right, as a mirror shows it.
inline std::vector<Point2f> mirrored(std::vector<Point2f> points, float width) {
  mirrorRows(points.data(), int(points.size()));
  for (Point2f& point : points) point.x = width - point.x;
  return points;
}

// A face as the editor prepares it.
struct PreparedFace {
  int rotation, variant;
  FaceMeasures measures;
  std::vector<Point2f> dense = std::vector<Point2f>(kDenseCount);

  explicit PreparedFace(const std::vector<Point2f>& landmarks, float size = 512) {
    const float pose[3] = {};
    rotation = classifyRotation(landmarks.data(), &variant, pose);
    contourClearanceRatio(landmarks.data(), measures);
    denseLandmarks(dense.data(), landmarks.data(), rotation);
    computeImageBorderWeights(dense.data(), size, size, measures);
  }

  std::vector<Point2f> reshaped(const ParamMap& levels) const {
    static const ShapeModifierSet all = [] {
      ShapeModifierSet set;
      set.reset();
      return set;
    }();
    std::vector<Point2f> points = dense;
    all.applyAll(points.data(), levels, measures);
    return points;
  }
  std::vector<Point2f> reshaped(const std::string& feature, float strength) const {
    constexpr const char* kSuffixes[4] = {"rot0", "rot45", "rot80", "rot90"};
    return reshaped({{feature + "_shape_" + kSuffixes[rotation] + "_capture", strength}});
  }
};

struct Movement {
  int rows = 0, farthest = 0;
  double largest = 0, sum = 0;

  Movement(const std::vector<Point2f>& before, const std::vector<Point2f>& after) {
    for (size_t i = 0; i < before.size(); ++i) {
      const double way = distance(before[i], after[i]);
      if (way < 1e-4) continue;
      ++rows;
      sum += way;
      if (way > largest) {
        largest = way;
        farthest = int(i);
      }
    }
  }
};

}  // namespace portrait_ed
