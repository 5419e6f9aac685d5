// The GPU engine refuses what it gets, or runs it without harm; on the host device, whose debug checks see every read.
#include "../../nn/fuzz/input.h"
#include "../draws.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  static const std::vector<DrawLayer> kinds = {
      draw_gpu::Conv,   draw_gpu::ConvRelu, draw_gpu::Pool,   draw::Relu,        draw::Scale,     draw_gpu::Eltwise,
      draw_gpu::Concat, draw_gpu::UpSample, draw_gpu::Resize, draw_gpu::Permute, draw_gpu::Slice, draw_gpu::JoinedConv};
  nn::Written net = RandomNet(static_cast<uint32_t>(data[0] | data[1] << 8), 1 + data[0] % 8, nn::Dialect::kGpu, kinds);
  if (!Damage(data + 2, size - 2, nn::Dialect::kGpu, &net)) return 0;
  GpuNet live(net);
  if (live.code != 0) return 0;
  GpuRun run(net);
  live.Run(&run);
  return 0;
}
