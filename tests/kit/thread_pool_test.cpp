#include "kit/thread_pool.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/workers.h"

namespace {

struct Pool {
  explicit Pool(int64_t workers = 4) { EXPECT_EQ(BK_ThreadsInit(nullptr, &pool, workers), 0); }
  ~Pool() { BK_ThreadsUninit(pool); }
  operator BK_ThreadPool*() const { return pool; }
  BK_ThreadPool* pool = nullptr;
};

int64_t Count(void* argument) { return static_cast<std::atomic<int>*>(argument)->fetch_add(1); }

void RunAndCheck(BK_ThreadPool* pool, int64_t jobs) {
  std::array<std::atomic<int>, 21> counts{};
  std::array<void*, 21> arguments;
  for (size_t i = 0; i < counts.size(); ++i) arguments[i] = &counts[i];
  BK_ThreadsRun(pool, Count, arguments.data(), jobs);
  for (int64_t i = 0; i < 21; ++i) ASSERT_EQ(counts[i].load(), i < jobs ? 1 : 0);
}

TEST(KitThreadPool, EveryJobOnce) {
  const Pool pool;
  for (int run = 0; run < 10000; ++run) RunAndCheck(pool, run % 21);
  RunAndCheck(nullptr, 20);
}

TEST(KitThreadPool, TwoThreadsPostAtOnceAndJobsPostToo) {
  const Pool pool;
  const auto post = [&pool] {
    for (int run = 0; run < 300; ++run)
      kit::RunStripes(pool, 40, 1, [&pool](int64_t, int64_t, int64_t) { RunAndCheck(pool, 7); });
  };
  std::thread other(post);
  post();
  other.join();
}

TEST(KitThreadPool, WorksWithoutWorkers) {
  platform::SetWorkerThreads(0);
  {
    const Pool pool;
    RunAndCheck(pool, 20);
  }
  platform::SetWorkerThreads(-1);
}

// Each stripe waits for the others. One after the other, a photo takes half as long again.
TEST(KitThreadPool, StripesRunSideBySide) {
  platform::SetWorkerThreads(3);
  {
    const Pool pool;
    std::atomic<int> begun{0};
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    kit::RunStripes(pool, 4, 1, [&](int64_t, int64_t, int64_t) {
      for (++begun; begun < 4 && std::chrono::steady_clock::now() < end;) std::this_thread::yield();
    });
    EXPECT_LT(std::chrono::steady_clock::now(), end);
  }
  platform::SetWorkerThreads(-1);
}

TEST(KitThreadPool, StripesCoverAllRowsAndReportTheFirstFailure) {
  for (const int64_t workers : {2, 4})
    for (const int64_t rows : {1, 3, 17, 400})
      for (const int64_t multiple : {1, 8}) {
        const Pool pool(workers);
        std::vector<std::atomic<int>> seen(static_cast<size_t>(rows));
        const Result result =
            kit::RunStripes(pool, rows, multiple, [&](int64_t i, int64_t top, int64_t bottom) -> Result {
              EXPECT_EQ(top % multiple, 0);
              for (int64_t y = top; y < bottom; ++y) ++seen[static_cast<size_t>(y)];
              return bottom == rows ? -7 - i : 0;
            });
        for (const auto& count : seen) EXPECT_EQ(count.load(), 1);
        EXPECT_EQ(result, -7 - (workers - 1));
      }
}

TEST(KitThreadPool, StripesWithTheirOwnMemory) {
  const Pool pool;
  const int64_t blocks = platform::LiveHeapBlocks();
  const auto take = [](int64_t bytes) {
    return [bytes](int64_t, int64_t, int64_t, TMemHandle memory) -> Result {
      return MemBlock<uint8_t>(memory, bytes) ? 0 : kErrorNoMemory;
    };
  };
  EXPECT_EQ(kit::RunStripes(pool, 100, 1, nullptr, 1 << 16, take(50000)), 0);
  EXPECT_EQ(kit::RunStripes(pool, 100, 1, nullptr, 1 << 16, take(70000)), kErrorNoMemory);
  EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
}

}  // namespace
