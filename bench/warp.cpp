// The warp of a reshaped face against OpenCV, one thread: a portrait on 4000 x 3000 pixels.
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "data/embedded.h"
#include "measure.h"
#include "platform/workers.h"
#include "portrait_ed/editor.h"
#include "portrait_ed/warp/render.h"
#include "tests/portrait_ed/face.h"

namespace {

using namespace portrait_ed;

constexpr float kScale = 9.79f;  // a mesh of 1042 x 1612 pixels

// The portrait's sense points, before and after a feature, on the large picture.
struct Points {
  std::vector<Point2f> before = std::vector<Point2f>(kMaxSenseCount), after;
  Points() {
    const PreparedFace face(portrait());
    before.resize(sensePoints(before.data(), face.dense.data(), 0, -1, true, nullptr));
    after = before;
    sensePoints(after.data(), face.reshaped("face_slender", 1).data(), 0, -1, false, nullptr);
    for (auto* points : {&before, &after})
      for (Point2f& p : *points) p = {(p.x - 20) * kScale, (p.y - 10) * kScale};
  }
  static tv::Mat over(std::vector<Point2f>& points) {
    tv::Mat mat;
    mat.wrap(static_cast<int>(points.size()), 2, tv::kF32, points.data());
    return mat;
  }
};

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  platform::SetWorkerThreads(0);
  cv::Mat picture(3000, 4000, CV_8UC3), drawn;
  cv::randu(picture, 0, 255);
  cv::GaussianBlur(picture, picture, {9, 9}, 3);
  drawn = picture.clone();

  const PortraitEditor editor;
  const PredefinedDeformer& deformer = *editor.deformers[0];
  Points points;
  tv::RefPtr<PredefinedDeformerData> data;
  deformer.applyInit(data, Points::over(points.before));
  deformer.applyNew(data, Points::over(points.after));
  float bounds[4];
  tv::pointBounds(data->initVertices(), bounds);
  const cv::Rect box(static_cast<int>(bounds[0]), static_cast<int>(bounds[1]), static_cast<int>(bounds[2] - bounds[0]),
                     static_cast<int>(bounds[3] - bounds[1]));

  const auto buffer = [](cv::Mat& mat) {
    tv::FourccBuffer view;
    view.fromImageDesc({BELVISTA_BGR888, mat.cols, mat.rows, 0, {mat.data}, {static_cast<int32_t>(mat.step)}});
    return view;
  };
  const tv::FourccBuffer src = buffer(picture);
  tv::FourccBuffer dst = buffer(drawn);
  Measure("renderWarp on BGR/ours", [&] {
    int level = -1;
    renderWarp(dst, src, {}, deformer.triangles(), data->newVertices(), data->initVertices(), deformer.vertices(),
               false, true, false, false, &level, nullptr);
  });
  cv::Mat nodes(box.height / 4, box.width / 4, CV_32FC2), map, fixed, weights;
  cv::randu(nodes, 0, 30);
  for (int y = 0; y < nodes.rows; ++y)
    for (int x = 0; x < nodes.cols; ++x)
      nodes.at<cv::Vec2f>(y, x) += cv::Vec2f(float(box.x + 4 * x), float(box.y + 4 * y));
  cv::GaussianBlur(nodes, nodes, {9, 9}, 3);
  Measure("renderWarp on BGR/peer", [&] {
    cv::resize(nodes, map, box.size(), 0, 0, cv::INTER_LINEAR);
    cv::convertMaps(map, {}, fixed, weights, CV_16SC2);
    cv::Mat out = drawn(box);
    cv::remap(picture, out, fixed, weights, cv::INTER_LINEAR);
  });

  const tv::Mat plane = dst.planeMat(0).roiView({box.x, box.y, box.width, box.height});
  Measure("sharpenWarpEdges/ours", [&] { sharpenWarpEdges(plane); });
  const cv::Mat kernel = (cv::Mat_<float>(3, 3) << 0, -0.06f, 0, -0.06f, 1.24f, -0.06f, 0, -0.06f, 0);
  cv::Mat sharp;
  Measure("sharpenWarpEdges/peer", [&] { cv::filter2D(picture(box), sharp, -1, kernel); });

  Measure("createPortraitEditor/ours", [] {
    PortraitEditor* created = nullptr;
    createPortraitEditor(nullptr, &created, nullptr);
    destroyPortraitEditor(&created);
  });
  const EmbeddedBytes archive = EmbeddedFile("templates/reshape.bin");
  std::vector<uint8_t> copy(archive.size);
  Measure("createPortraitEditor/peer", [&] {
    std::copy_n(archive.data, archive.size, copy.data());
    benchmark::DoNotOptimize(copy.data());
    benchmark::ClobberMemory();
  });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
