// The age and gender estimator. One half of the inputs damages its own network, four bytes a blow, the other half a
// good request for two faces.
#include <algorithm>
#include <cstring>
#include <vector>

#include "data/embedded.h"
#include "face/attributes/estimate.h"
#include "imgconv/formats.h"

namespace {

std::vector<float> Words(const char* file) {
  const EmbeddedBytes bytes = EmbeddedFile(file);
  std::vector<float> words(static_cast<size_t>(bytes.size) / sizeof(float));
  std::memcpy(words.data(), bytes.data, words.size() * sizeof(float));
  return words;
}

// Adds a little to a word, or puts anything in its place.
template <typename Word>
void Strike(const uint8_t* blow, Word* word) {
  static_assert(sizeof(Word) == 4);
  if (blow[2] < 250)
    *word += static_cast<Word>(static_cast<int8_t>(blow[3]));
  else
    std::memcpy(word, blow, sizeof *word);
}

// The first byte says how much of the weights is left.
void TryNetwork(const uint8_t* data, size_t size) {
  static const std::vector<float> kDescription = Words("networks/face_attr.proto");
  static const std::vector<float> kWeights = Words("networks/face_attr.param");
  std::vector<float> words = kDescription;
  const auto weights = static_cast<int64_t>(data[0] < 200 ? kWeights.size() : kWeights.size() * (data[0] - 200) / 55);
  for (++data, --size; size >= 4; data += 4, size -= 4)
    Strike(data, &words[static_cast<size_t>(data[0] | data[1] << 8) % words.size()]);
  FaceAttrNet* net = nullptr;
  if (FAN_Load(nullptr, {words.data(), static_cast<int64_t>(words.size())}, {kWeights.data(), weights}, &net) == 0) {
    const face::LayerShape in = face::LayerShapeOf(net, face::LayerKind::kInput, 0);
    const std::vector<uint8_t> image(in.size() < 100000 ? static_cast<size_t>(in.size()) : 0, 100);
    if (!image.empty()) FAN_Forward(net, image.data(), in.w * in.c, nullptr, nullptr, nullptr);
  }
  FAN_Free(nullptr, net);
}

// The first byte chooses format and size, and a still or, from 192 on, a video. Boxes, directions and eyes come from a
// tracker, and may be anything.
void TryRequest(const uint8_t* data, size_t size) {
  constexpr uint32_t kFormats[] = {BELVISTA_BGR888, BELVISTA_YUYV, BELVISTA_I420,
                                   BELVISTA_YV12,   BELVISTA_NV12, BELVISTA_NV21};
  ImageDesc picture = {kFormats[data[0] % 6], 64 + data[0] / 6 % 4, 40 + data[0] / 24 % 4, 0, {}, {}};
  std::vector<uint8_t> planes[3];  // each in a buffer of its own, so that the sanitiser sees its end
  for (int p = 0; p < imgconv::PlaneCount(picture.format); ++p) {
    const imgconv::PlaneSize plane = imgconv::PayloadOf(picture.format, picture.width, picture.height, p);
    planes[p].resize(static_cast<size_t>(plane.row_bytes * plane.rows));
    for (size_t i = 0; i < planes[p].size(); ++i) planes[p][i] = static_cast<uint8_t>(i * 7 + data[i % size]);
    picture.plane[p] = planes[p].data();
    picture.pitch[p] = static_cast<int32_t>(plane.row_bytes);
  }
  struct Request {
    int32_t count = 2, code[2] = {1, 1}, box[2][4] = {{4, 4, 28, 32}, {34, 6, 60, 36}};
    int32_t ax[2] = {10, 41}, ay[2] = {14, 17}, bx[2] = {22, 54}, by[2] = {14, 18};
  } request;
  uint32_t words[sizeof request / 4];
  std::memcpy(words, &request, sizeof request);
  FaceAttrContext* estimator = nullptr;
  if (FaceAttr_Init(nullptr, &estimator) != 0) return;
  const bool video = data[0] >= 192;
  const auto estimate = video ? FaceAttr_EstimateWithLandmarks : FaceAttr_EstimateFaces;
  ++data, --size;
  for (int frame = 0; frame < (video ? 8 : 1); ++frame) {  // a face settles with its fifth estimate
    // On video one blow falls between two frames.
    for (size_t blows = video ? std::min<size_t>(size / 4, 1) : size / 4; blows > 0; --blows, data += 4, size -= 4)
      Strike(data, &words[data[0] % std::size(words)]);
    std::memcpy(&request, words, sizeof request);
    // How many there are is the caller's word for its own arrays.
    const FaceAttr_FaceInput faces = {request.box, request.code, std::min(request.count, 2)};
    FaceAttr_Result result = {};
    static_cast<void>(
        estimate(nullptr, estimator, &picture, &faces, request.ax, request.ay, request.bx, request.by, &result));
    estimator->video.Wait();  // so that the same input always does the same
  }
  FaceAttr_Uninit(nullptr, &estimator);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  (data[0] % 2 == 0 ? TryNetwork : TryRequest)(data + 1, size - 1);
  return 0;
}
