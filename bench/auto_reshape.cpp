// Automatic reshaping of one face against finding the nearest of the table's 1,445 faces.
#include <opencv2/core.hpp>

#include "data/embedded.h"
#include "measure.h"
#include "portrait_ed/auto_reshape/models.h"

int main(int argc, char** argv) {
  using namespace portrait_ed;
  benchmark::Initialize(&argc, argv);
  cv::setNumThreads(1);

  AutoReshapeModels models;
  AutoReshapeState state;
  const float pose[3] = {};
  tv::Mat landmarks(kShapeSize, 1, tv::kF32);
  Eigen::Map<FaceShape>(landmarks.row<float>(), kShapeSize) = models.meanShape() * 400;
  landmarks.row<float>()[Y(face::landmarks::kNoseTip)] += 10;
  Measure("autoFaceReshape", [&] { models.autoFaceReshape(landmarks, pose, false, state); });

  const EmbeddedBytes table = EmbeddedFile("tables/face_shapes.bin");
  const cv::Mat columns(kShapeSize, FaceShapes::kFaces, CV_32F, const_cast<uint8_t*>(table.data));
  const cv::Mat faces = columns.t(), face = faces.row(0).clone();
  cv::Mat distances;
  Measure("OpenCV batchDistance",
          [&] { cv::batchDistance(face, faces, distances, CV_32F, cv::noArray(), cv::NORM_L2SQR); });

  benchmark::RunSpecifiedBenchmarks();
}
