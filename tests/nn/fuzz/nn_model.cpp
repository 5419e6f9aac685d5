// The CPU engine refuses what it gets, or runs it without harm.
#include "../random_net.h"
#include "input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  nn::Written net = RandomNet(static_cast<uint32_t>(data[0] | data[1] << 8), 1 + data[0] % 8);
  if (!Damage(data + 2, size - 2, nn::Dialect::kCpu, &net)) return 0;
  TestNet live(net);
  if (live.code != 0) return 0;
  TestRun run(net);
  live.Run(&run);
  return 0;
}
