// Faces to reshape, and how far their points move.
#pragma once

#include <cmath>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "portrait_ed/modifiers/modifiers.h"
#include "portrait_ed/points/dense_points.h"
#include "portrait_ed/points/sense_points.h"
#include "source_dir.h"

namespace portrait_ed {

// Rows "index,x,y" behind a heading.
inline std::vector<Point2f> readPoints(const std::string& path) {
  std::ifstream file(BELVISTA_SOURCE_DIR "/" + path);
  std::vector<Point2f> points;
  std::string line;
  std::getline(file, line);
  for (Point2f p; std::getline(file, line) && std::sscanf(line.c_str(), "%*d,%f,%f", &p.x, &p.y) == 2;) {
    points.push_back(p);
  }
  return points;
}

inline const std::vector<Point2f>& portrait() {
  static const std::vector<Point2f> points = readPoints("data/portrait/portrait-154.csv");
  return points;
}

// A face as the editor prepares it.
struct PreparedFace {
  int rotation, variant;
  FaceMeasures measures;
  std::vector<Point2f> dense = std::vector<Point2f>(kDenseCount);

  explicit PreparedFace(const std::vector<Point2f>& landmarks, int size = 512) {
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
