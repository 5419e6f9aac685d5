// The GPU engine refuses what it gets, or runs it without harm; on the host device, whose debug checks see every read.
#include "../../nn/fuzz/input.h"
#include "../support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  nn::Written net;
  if (!ReadFuzzed(data, size, nn::Dialect::kGpu, &net)) return 0;
  GpuNet live(net);
  if (live.code != 0) return 0;
  GpuRun run(net);
  live.Run(&run);
  return 0;
}
