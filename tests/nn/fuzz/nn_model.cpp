// The CPU engine refuses what it gets, or runs it without harm.
#include "../support.h"
#include "input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  nn::Written net;
  if (!ReadFuzzed(data, size, nn::Dialect::kCpu, &net)) return 0;
  TestNet live(net);
  if (live.code != 0) return 0;
  TestRun run(net);
  live.Run(&run);
  return 0;
}
