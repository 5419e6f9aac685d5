// Descriptions and weights of the age and gender estimator: the first byte says where one ends.
#include <cstring>
#include <vector>

#include "face/attributes/net.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 5) return 0;
  std::vector<float> words((size - 1) / sizeof(float));
  std::memcpy(words.data(), data + 1, words.size() * sizeof(float));
  const size_t tokens = words.size() * data[0] / 255;
  FaceAttrNet* net = nullptr;
  const FAN_Stream weights{words.data() + tokens, static_cast<int64_t>(words.size() - tokens)};
  if (FAN_Load(nullptr, {words.data(), static_cast<int64_t>(tokens)}, weights, &net) == 0) {
    const FAN_Shape in = FAN_ShapeOf(net, FAN_Kind::kInput, 0);
    const std::vector<uint8_t> image(static_cast<size_t>(in.size()), 100);
    if (in.size() < 100000) FAN_Forward(net, image.data(), in.w * in.c, nullptr, nullptr, nullptr);
  }
  FAN_Free(nullptr, net);
  return 0;
}
