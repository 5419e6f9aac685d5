// The age and gender estimator's own network, damaged four bytes a blow. The first byte says how much of the weights is
// left.
#include <cstring>
#include <vector>

#include "data/embedded.h"
#include "face/attributes/net.h"

namespace {

std::vector<float> Words(const char* file) {
  const EmbeddedBytes bytes = EmbeddedFile(file);
  std::vector<float> words(static_cast<size_t>(bytes.size) / sizeof(float));
  std::memcpy(words.data(), bytes.data, words.size() * sizeof(float));
  return words;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::vector<float> kDescription = Words("networks/face_attr.proto");
  static const std::vector<float> kWeights = Words("networks/face_attr.param");
  if (size < 1) return 0;
  std::vector<float> words = kDescription;
  const auto weights = static_cast<int64_t>(data[0] < 200 ? kWeights.size() : kWeights.size() * (data[0] - 200) / 55);
  for (++data, --size; size >= 4; data += 4, size -= 4) {
    float& word = words[static_cast<size_t>(data[0] | data[1] << 8) % words.size()];
    if (data[2] < 250)
      word += static_cast<float>(static_cast<int8_t>(data[3]));
    else
      std::memcpy(&word, data, sizeof word);
  }
  FaceAttrNet* net = nullptr;
  if (FAN_Load(nullptr, {words.data(), static_cast<int64_t>(words.size())}, {kWeights.data(), weights}, &net) == 0) {
    const face::LayerShape in = face::LayerShapeOf(net, face::LayerKind::kInput, 0);
    const std::vector<uint8_t> image(in.size() < 100000 ? static_cast<size_t>(in.size()) : 0, 100);
    if (!image.empty()) FAN_Forward(net, image.data(), in.w * in.c, nullptr, nullptr, nullptr);
  }
  FAN_Free(nullptr, net);
  return 0;
}
