// Descriptions and weights from anywhere: refused, or run without harm. The input is a length, the words, the weights.
#include "../support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  uint32_t words = 0;
  if (size < 8) return 0;
  std::memcpy(&words, data, 4);
  size -= 4;
  words = static_cast<uint32_t>(std::min<size_t>(words, size / 4));
  nn::Written net;
  if (words == 0) return 0;
  net.words.resize(words);
  std::memcpy(net.words.data(), data + 4, words * size_t{4});
  net.weights.assign(data + 4 + words * size_t{4}, data + 4 + size);
  if (net.weights.empty()) net.weights.push_back(0);  // no bytes at all would mean an unknown length
  // Large maps only take time.
  nn::Description known = {};
  if (nn::ReadDescription(net.words.data(), words, nn::Dialect::kCpu, &known, nullptr) != nn::ReadResult::kFine)
    return 0;
  int64_t values = 0;
  for (int64_t i = 0; i < known.tensors.size() - 1; ++i)
    values += int64_t{known.tensors[i].c} * known.tensors[i].h * known.tensors[i].w;
  if (values > 100000) return 0;
  TestNet live(net);
  if (live.code != 0) return 0;
  TestRun run(net);
  live.Run(&run);
  return 0;
}
