#include <array>
#include <functional>

#include "kit/edges.h"
#include "kit/guided_filter.h"
#include "kit/mk_image.h"
#include "kit/resize.h"
#include "kit/support.h"
#include "kit/thread_pool.h"

using namespace kit_test;

namespace {

Result FromYuyv(int32_t side) {
  static std::array<uint8_t, 2 * 16 * 16> pairs;
  static std::array<uint8_t, 3 * 32 * 32> colours;
  ImageDesc bgr = {BELVISTA_BGR888, side, side, 0, {colours.data()}, {3 * side}};
  return kit::ToWorkingSize(nullptr, {BELVISTA_YUYV, 16, 16, 0, {pairs.data()}, {32}}, &bgr);
}

// Wherever it ends: the call says so, and nothing stays behind.
TEST(KitMemory, MayRunOut) {
  Bytes photo(64, 64), mask(16, 16), large(256, 256);
  const BK_Plane weights = mask.Plane();
  BK_Plane enlarged = large.Plane();
  BK_Buffer luma = photo.Buffer();
  const std::pair<const char*, std::function<Result()>> calls[] = {
      {"guided", [&] { return BK_FastGuidedFilterB(nullptr, &luma, &weights, &luma, &luma, 8, 4, 100, 50); }},
      {"edges",
       [&] {
         return BK_DetectEdges(nullptr, photo.data(), photo.pitch(), nullptr, 0, large.data(), large.pitch(), 64, 64);
       }},
      {"enlarged", [&] { return BK_ResizePlane(nullptr, nullptr, &weights, &enlarged, 2); }},
      {"resized", [&] { return BK_ResizePlane(nullptr, nullptr, &weights, &enlarged, 1); }},
      {"stripes",
       [] {
         return kit::RunStripes(nullptr, 40, 1, nullptr, 1 << 16, [](int64_t, int64_t, int64_t, TMemHandle memory) {
           return MemBlock<uint8_t>(memory, 100) ? Result(kOk) : Result(kErrorNoMemory);
         });
       }},
      {"working size", [] { return FromYuyv(8); }},
      {"larger working size", [] { return FromYuyv(32); }},
  };
  const int64_t blocks = platform::LiveHeapBlocks();
  for (const auto& [name, run] : calls)
    for (int64_t n = 1, left = 0; left == 0; ++n) {
      platform::FailAllocation(n);
      const Result result = run();
      left = platform::FailAllocation(0);
      EXPECT_EQ(result, left > 0 ? kOk : kErrorNoMemory) << name << ", " << n;
      EXPECT_EQ(platform::LiveHeapBlocks(), blocks) << name << ", " << n;
    }
}

}  // namespace
