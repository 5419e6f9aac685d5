// The whole-portrait retouch: its network, the way home of its change and the refinement, each beside the same work in
// OpenCV, and a photo of 12 megapixels from beginning to end.
#include "features/salon/salon.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>

#include "corvane/corvane.h"
#include "data/embedded.h"
#include "features/salon/steps.h"
#include "measure.h"
#include "nn/gpu/picture_net.h"
#include "opencv_net.h"
#include "platform/workers.h"
#include "tools/common/drawn_face.h"
#include "tools/common/frames.h"
#include "tools/common/model.h"

namespace {

// Times the parts of the portrait retouch and then the whole of it. Most parts have a peer row
// that does comparable work in OpenCV. Input holds the picture, labels and model bytes for the
// network rows, which run with one thread and with all; the peer also checks that both networks
// agree. Noise() always starts from the same seed, so rows that ask for the same size and range
// get the same pixels. A call that fails inside Must() ends the program, so no time is reported
// for it.
constexpr int kWidth = salon::kLongSide, kHeight = salon::kShortSide;
// Takes a byte from 0 to 255 to the range -1 to 1: (255 - 127.5) / 127.5 = 1.
constexpr float kMean[3] = {127.5f, 127.5f, 127.5f}, kNorm[3] = {1 / 127.5f, 1 / 127.5f, 1 / 127.5f};

std::vector<uint8_t> Noise(int64_t bytes, int least, int levels) {
  std::vector<uint8_t> noise(static_cast<size_t>(bytes));
  uint32_t seed = 1;
  for (uint8_t& byte : noise) {
    seed = seed * 1664525 + 1013904223;
    // Uses the upper half of the seed, as the low bits of such a generator repeat after few steps.
    // With least 100 and 60 levels the bytes run from 100 to 159; the first is 100 + 15496 % 60 =
    // 116.
    byte = static_cast<uint8_t>(least + static_cast<int>((seed >> 16) % static_cast<uint32_t>(levels)));
  }
  return noise;
}

// A picture under the label of bare skin.
struct Input {
  std::vector<uint8_t> bgr = Noise(3 * kWidth * kHeight, 100, 60), labels = std::vector<uint8_t>(kWidth * kHeight, 255);
  // Four planes, as the output "out" is created with four channels.
  std::vector<float> out = std::vector<float>(4 * kWidth * kHeight);
  std::vector<uint8_t> model = ReadModel();
  EmbeddedBytes words = EmbeddedFile("networks/portrait_wide.proto");

  void Create(nn::PictureNet* net) const {
    Must(net->Create(words.data, static_cast<int64_t>(words.size), model.data(), static_cast<int64_t>(model.size()),
                     {{"data1", 3, 0x10002, kMean, kNorm}, {"data2", 1, 4, kMean, kNorm}}, {"out", 4}));
  }
  // The pointers must come in the order in which Create() lists the inputs: the picture, then the
  // labels.
  void Forward(nn::PictureNet* net) { Must(net->Run(kWidth, kHeight, {bgr.data(), labels.data()}, out.data())); }
};

void SetThreads(int64_t threads) {
  // Any count but 1 means the default number of threads on both sides, so the row named 8 isn't
  // bound to eight.
  platform::SetWorkerThreads(threads == 1 ? 0 : -1);
  cv::setNumThreads(threads == 1 ? 1 : -1);
}

void Forward(benchmark::State& state) {
  SetThreads(state.range(0));
  Input input;
  nn::PictureNet net;
  input.Create(&net);
  input.Forward(&net);  // touches its memory; the peer prepares its layers in the first pass, too
  for (auto _ : state) input.Forward(&net);
  SetThreads(8);
}

void ForwardPeer(benchmark::State& state) {
  SetThreads(state.range(0));
  Input input;
  // The peer counts its words in floats, whereas Create() above passes bytes.
  OpenCvNet peer(reinterpret_cast<const float*>(input.words.data), static_cast<int64_t>(input.words.size / 4),
                 input.model.data(), nn::Dialect::kGpu);
  const int sizes[] = {1, 3, kHeight, kWidth}, label_sizes[] = {1, 1, kHeight, kWidth};
  cv::Mat planes(4, sizes, CV_32F), result;
  // A label of 255 becomes 1 after mean and norm, so a constant plane of 1 equals our label input.
  const cv::Mat labels(4, label_sizes, CV_32F, cv::Scalar(1));
  constexpr int64_t kPixels = int64_t{kWidth} * kHeight;
  // Splits the packed bytes into planes: i / kPixels is the plane and i % kPixels the pixel. Pixel
  // 5 of plane 1 reads byte 5 * 3 + 2 - 1 = 16, its green.
  for (int64_t i = 0; i < 3 * kPixels; ++i)  // red first
    planes.ptr<float>()[i] = static_cast<float>(input.bgr[i % kPixels * 3 + 2 - i / kPixels]) / 127.5f - 1;
  peer.Run(planes, labels);
  for (auto _ : state) result = peer.Run(planes, labels);
  nn::PictureNet net;
  input.Create(&net);
  input.Forward(&net);
  double difference = 0;
  // Compares the first three of the four planes.
  for (int64_t i = 0; i < 3 * kPixels; ++i)
    difference = std::max(difference, std::fabs(static_cast<double>(result.ptr<float>()[i]) - input.out[i]));
  // Both outputs are on the scale of -1 to 1, so times 127.5 the limit is two levels of a byte,
  // about 0.016.
  if (!(difference * 127.5 < 2)) state.SkipWithError("the two networks differ");
  SetThreads(8);
}

// An application's object keeps the workers and the memory of earlier photos. Without one, each photo here would start
// and return them anew.
void CreateForwardRelease(benchmark::State& state) {
  const platform::WorkerLease lease;
  Input input;
  const auto run = [&input] {
    nn::PictureNet net;
    input.Create(&net);
    input.Forward(&net);
  };
  // An untimed first pass, so that the loop finds the workers and memory which the lease keeps.
  run();
  for (auto _ : state) run();
}

constexpr int kLarge[2] = {4000, 3000};

void Carry(benchmark::State& state) {
  // Both small pictures hold the same bytes, so the change to be carried is zero at each pixel.
  std::vector<uint8_t> before = Noise(3 * kWidth * kHeight, 100, 60), after = before;
  std::vector<uint8_t> large(size_t{3} * kLarge[0] * kLarge[1], 128);
  salon::Photo photo = {};
  photo.destination = {BELVISTA_BGR888, kLarge[0], kLarge[1], 0, {large.data()}, {3 * kLarge[0]}};
  const ImageDesc old = {BELVISTA_BGR888, kWidth, kHeight, 0, {before.data()}, {3 * kWidth}};
  const ImageDesc now = {BELVISTA_BGR888, kWidth, kHeight, 0, {after.data()}, {3 * kWidth}};
  for (auto _ : state) Must(salon::CarryChange(photo, old, now));
}

void CarryPeer(benchmark::State& state) {
  cv::setNumThreads(1);
  std::vector<uint8_t> change = Noise(3 * kWidth * kHeight, 100, 60);
  const cv::Mat small(kHeight, kWidth, CV_8UC3, change.data());
  cv::Mat large;
  // OpenCV allocates the large picture in the first pass and reuses it afterwards, since size and
  // type stay the same.
  for (auto _ : state) cv::resize(small, large, cv::Size(kLarge[0], kLarge[1]), 0, 0, cv::INTER_CUBIC);
  // Back to OpenCV's default, as the setting holds for the whole process and would reach later
  // rows.
  cv::setNumThreads(-1);
}

void Refine(benchmark::State& state) {
  std::vector<uint8_t> pixels = Noise(int64_t{kLarge[0]} * kLarge[1], 100, 60), mask(640 * 480, 0);
  BK_Plane luma = {}, skin = {};
  luma.data = pixels.data(), luma.width = luma.pitch = kLarge[0], luma.height = kLarge[1];
  // The mask has a size of its own, 640 x 480, far below that of the luma plane.
  skin.data = mask.data(), skin.width = skin.pitch = 640, skin.height = 480;
  salon::Photo photo = {};
  photo.mask = skin;
  photo.level = 50;
  for (auto _ : state) Must(salon::Dulcamar_Refine(photo, &luma));
}

void RefinePeer(benchmark::State& state) {
  cv::setNumThreads(1);
  std::vector<uint8_t> pixels = Noise(int64_t{kLarge[0]} * kLarge[1], 100, 60);
  const cv::Mat luma(kLarge[1], kLarge[0], CV_8UC1, pixels.data());
  cv::Mat smooth;
  // The picture serves as its own guide, which makes the filter smooth flat parts and keep edges.
  for (auto _ : state) cv::ximgproc::guidedFilter(luma, luma, smooth, 16, 200);
  cv::setNumThreads(-1);
}

void Whole(benchmark::State& state) {
  const platform::WorkerLease lease;
  DrawnPicture drawn(kLarge[0], kLarge[1]);
  drawn.AddFace(500, 0, 5.5);
  const OwnedImage frame = FrameOf(drawn.bgr, drawn.width, drawn.height);
  // The descriptor refers to the frame's pixels, so frame must outlive it.
  const ImageDesc picture = BK_ImageToExternalDesc(frame.get());
  std::vector<uint8_t> skin(640 * 480, 255);
  const ImageDesc mask = {BELVISTA_GREY, 640, 480, 0, {skin.data()}, {640}};
  // Reads the points of the first face as pairs of floats, 122 of them, without a copy.
  const Dulcamar_LandmarkSet landmarks = {reinterpret_cast<const float(*)[2]>(drawn.points[0].data()), 122};
  const Dulcamar_EyeDiscs eyes = {};
  const std::vector<uint8_t> model = ReadModel();
  const auto run = [&] {
    // The handle is made and destroyed for each photo, so its setup is part of the measured time.
    Dulcamar_Handle* handle = nullptr;
    Must(Dulcamar_Create(nullptr, &handle));
    Must(Dulcamar_SetLevel(handle, 50));
    Must(Dulcamar_Process(handle, &picture, &mask, nullptr, 1, &landmarks, &eyes, &picture, model.data(),
                          static_cast<int64_t>(model.size())));
    Dulcamar_Destroy(handle);
    platform::OfferMemory();  // as after every photo
  };
  // Runs once untimed, so the cost of first use stays out of the result.
  run();
  for (auto _ : state) run();
}

void Register(const char* name, void (*run)(benchmark::State&), std::initializer_list<int64_t> threads = {}) {
  auto* row = benchmark::RegisterBenchmark(name, run)->Unit(benchmark::kMillisecond)->UseRealTime();
  // Each count adds a row. A function that reads state.range(0) must be given counts, while one
  // registered without them runs as a single row.
  for (const int64_t count : threads) row->ArgName("threads")->Arg(count);
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  Register("network/ours", Forward, {1, 8});
  Register("network/peer", ForwardPeer, {1, 8});
  Register("network, created and released/ours", CreateForwardRelease);
  Register("change to 4000x3000/ours", Carry);
  Register("change to 4000x3000/peer", CarryPeer);
  Register("refinement of 4000x3000/ours", Refine);
  Register("refinement of 4000x3000/peer", RefinePeer);
  Register("photo of 4000x3000/ours", Whole);
  benchmark::RunSpecifiedBenchmarks();
}
