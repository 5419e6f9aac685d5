// Face reshaping against OpenCV and Eigen, one thread.
#include <benchmark/benchmark.h>

#include <Eigen/Cholesky>
#include <opencv2/imgproc.hpp>

#include "measure.h"
#include "portrait_ed/geometry/solver.h"
#include "tests/portrait_ed/face.h"

namespace {

using namespace portrait_ed;

// Times three jobs of face reshaping: computing a face's points, computing them and applying all
// features, and solving for a mixture of 50 faces. Each has a peer row, mesh insertion in OpenCV
// for the first two and a plain linear solve in Eigen for the last. The lambdas in main() hold
// references to its locals, which therefore have to live until the benchmarks have run.
const PreparedFace& theFace() {
  static const PreparedFace face(portrait());
  return face;
}

struct Points {
  std::vector<Point2f> dense = std::vector<Point2f>(kDenseCount), sense = std::vector<Point2f>(kMaxSenseCount);
  FaceMeasures measures = theFace().measures;

  void build() {
    // The dense points come first, as both calls below read them.
    denseLandmarks(dense.data(), portrait().data(), 0);
    sensePoints(sense.data(), dense.data(), 0, -1, true, nullptr);
    computeImageBorderWeights(dense.data(), 512, 512, measures);
    benchmark::DoNotOptimize(sense.data());
  }
};

// What a mesh over the same points costs at least.
void insertPoints() {
  // Built once, by the first call; later calls time the insertion alone.
  static const Points points = [] {
    Points built;
    built.build();
    return built;
  }();
  // A fresh mesh each time, so each call inserts into an empty one. OpenCV throws on a point
  // outside the rectangle, which reaches from -512 up to 1024 on both axes and leaves room around
  // the 512 x 512 picture.
  cv::Subdiv2D mesh(cv::Rect(-512, -512, 1536, 1536));
  for (Point2f point : points.sense) mesh.insert({point.x, point.y});
}

ParamMap allLevels() {
  ParamMap levels;
  for (const char* feature :
       {"forehead_lengthen", "eye_rotate",   "eye_corner_upward", "eye_enlarge",      "eye_span_narrow",
        "nose_augment",      "nose_slender", "nose_lengthen",     "lip_plump",        "lip_plump_differ",
        "mouth_lengthen",    "smile_define", "chin_lengthen",     "apple_zone_plump", "cheek_lift",
        "face_shrink",       "face_slender", "cheekbone_slender", "cheek_slender",    "chin_slender",
        "chin_adjustment"}) {
    // "nose_slender" becomes the key "nose_slender_shape_rot0_capture"; each feature is set to
    // 0.5.
    levels[std::string(feature) + "_shape_rot0_capture"] = 0.5f;
  }
  return levels;
}

struct Problem {
  Eigen::MatrixXf g;
  Eigen::VectorXf f;
  Problem() {
    // Eigen's Random() draws from std::rand, so this seed fixes the problem.
    std::srand(7);
    const Eigen::MatrixXf shapes = Eigen::MatrixXf::Random(244, 50);
    // A product of this form is symmetric and has no negative eigenvalues, which suits both
    // solvers.
    g = shapes.transpose() * shapes;
    f = -shapes.transpose() * Eigen::VectorXf::Random(244);
  }
};

}  // namespace

int main(int argc, char** argv) {
  Points points;
  ShapeModifierSet modifiers;
  modifiers.reset();
  const ParamMap levels = allLevels();
  Measure("points of a face/ours", [&] { points.build(); });
  Measure("points of a face/peer", insertPoints);
  Measure("points and all features/ours", [&] {
    // applyAll() gets writable points, so they are built anew for each run to start from the same
    // face.
    points.build();
    modifiers.applyAll(points.dense.data(), levels, points.measures);
  });
  Measure("points and all features/peer", insertPoints);

  const Problem problem;
  SimplexQpSolver solver(50);
  Eigen::VectorXf x(50);
  Measure("mixture of 50 faces/ours", [&] {
    // 50 shares of 0.02 add up to 1. Setting them again keeps a run from starting at the previous
    // solution.
    x.setConstant(0.02f);
    solver.solve(problem.g, problem.f, x);
  });
  // Factorises and solves without any limits on the shares, so it does less than a solver that
  // must keep them.
  Measure("mixture of 50 faces/peer", [&] { benchmark::DoNotOptimize(x = problem.g.ldlt().solve(problem.f)); });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
