// Resizing for face reshaping against OpenCV, one thread.
#include "tv/tv.h"

#include <opencv2/imgproc.hpp>

#include "measure.h"
#include "platform/workers.h"

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  platform::SetWorkerThreads(0);
  static cv::Mat picture(3000, 4000, CV_8UC3), small;
  cv::randu(picture, 0, 255);
  tv::FourccBuffer source;
  source.fromImageDesc({BELVISTA_BGR888, 4000, 3000, 0, {picture.data}, {static_cast<int32_t>(picture.step)}});
  for (const auto& [name, width, height] : {std::tuple("smaller", 1600, 1200), {"larger", 5000, 3750}}) {
    Measure(std::string("FourccBuffer::resize ") + name + "/ours", [=] {
      static tv::FourccBuffer drawn;
      source.resizeTo(drawn, width, height);
    });
    Measure(std::string("FourccBuffer::resize ") + name + "/peer", [=] {
      cv::resize(picture, small, {width, height}, 0, 0, cv::INTER_LINEAR);
    });
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
