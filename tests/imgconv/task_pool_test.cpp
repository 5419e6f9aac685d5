#include "imgconv/task_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "imgconv/convert.h"
#include "imgconv/mt/work_context.h"
#include "imgconv/pictures.h"
#include "platform/cpulist.h"
#include "platform/workers.h"
#include "support/same.h"
#include "support/threads.h"

namespace {

int32_t CountUp(void* counter) { return ++*static_cast<std::atomic<int>*>(counter); }

// Holds the workers that run it until it is opened.
struct Gate {
  std::atomic<int> inside{0};
  std::atomic<bool> open{false};
  static int32_t Pass(void* gate) {
    auto* self = static_cast<Gate*>(gate);
    ++self->inside;
    while (!self->open) std::this_thread::yield();
    return 0;
  }
};

struct WorkerCount {
  explicit WorkerCount(int threads) { platform::SetWorkerThreads(threads); }
  ~WorkerCount() { platform::SetWorkerThreads(-1); }
};

TEST(TaskPool, RefusesWhatItCannotHoldAndCollectsInAnyOrder) {
  const WorkerCount workers(1);
  TaskPool* pool = TaskPool_Create(nullptr, 1);
  ASSERT_NE(nullptr, pool);
  Gate gate;
  std::atomic<int> counter{0};
  imgconv::SetNextTaskId(pool, 0x7FFFFFFE);
  ASSERT_EQ(0x7FFFFFFE, TaskPool_Submit(pool, Gate::Pass, &gate));
  while (gate.inside == 0) std::this_thread::yield();
  for (int i = 0; i < 32; ++i) ASSERT_EQ(i, TaskPool_Submit(pool, CountUp, &counter));
  EXPECT_EQ(-4, TaskPool_Submit(pool, CountUp, &counter));
  EXPECT_EQ(0, TaskPool_Wait(pool, 20));  // runs here: no worker is free. 32 stay, as many as can be kept when done
  EXPECT_EQ(1, counter);
  gate.open = true;
  EXPECT_EQ(0, TaskPool_Wait(pool, 0x7FFFFFFE));
  for (const int first : {31, 30})  // downwards, odd ids before even ones
    for (int id = first; id >= 0; id -= 2) EXPECT_EQ(0, id == 20 ? 0 : TaskPool_Wait(pool, id));
  EXPECT_EQ(32, counter);
  EXPECT_EQ(0, TaskPool_Destroy(pool));
}

TEST(TaskPool, EndsWithAWaiter) {
  const WorkerCount workers(1);
  TaskPool* pool = TaskPool_Create(nullptr, 1);
  Gate gate;
  const int32_t id = TaskPool_Submit(pool, Gate::Pass, &gate);
  while (gate.inside == 0) std::this_thread::yield();
  std::atomic<int> result{1};
  std::thread waiter([&] { result = TaskPool_Wait(pool, id); });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // so that it sleeps; the result is the same without
  std::thread opener([&] {
    while (result == 1) std::this_thread::yield();
    gate.open = true;
  });
  EXPECT_EQ(0, TaskPool_Destroy(pool));
  waiter.join();
  opener.join();
  EXPECT_EQ(-3, result);
}

TEST(TaskPool, WithoutWorkersTheWaiterRunsTheTask) {
  const WorkerCount workers(0);
  TaskPool* pool = TaskPool_Create(nullptr, 4);
  EXPECT_EQ(0u, TaskPool_GetThreadCount(pool));
  std::atomic<int> counter{0};
  const int32_t id = TaskPool_Submit(pool, CountUp, &counter);
  EXPECT_EQ(0, counter);
  EXPECT_EQ(0, TaskPool_Wait(pool, id));
  EXPECT_EQ(1, counter);
  EXPECT_EQ(0, TaskPool_Destroy(pool));

  test::Picture from(0x802, 64, 32, 1), striped(0x201, 64, 32, 2), direct(striped);
  ImgConvContext* context = CVT_Create(nullptr);
  EXPECT_EQ(0, CVT_Convert(context, from.desc(), striped.desc(), nullptr));
  EXPECT_EQ(0, CVT_ConvertDirect(from.desc(), direct.desc(), 255));
  EXPECT_TRUE(Same(direct, striped));
  EXPECT_EQ(0, CVT_Destroy(nullptr, context));
}

TEST(TaskPool, SwitchesCpusOnAndBack) {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("cpus." + std::to_string(getpid()));
  const auto path = [&](int cpu) { return folder / ("cpu" + std::to_string(cpu)) / "online"; };
  const auto states = [&] {
    std::string all;
    for (int i = 0; i < 8; ++i) {
      std::string text;
      std::ifstream(path(i)) >> text;
      all += text;
    }
    return all;
  };
  for (int i = 0; i < 8; ++i) {
    std::filesystem::create_directories(path(i).parent_path());
    std::ofstream(path(i)) << (i < 6 ? "1\n" : "0\n");
  }
  std::ofstream(folder / "possible") << "0-7\n";
  platform::SetCpuFolder(folder.string());
  TaskPoolWorkContext* context = TaskPool_CreateWorkContext(nullptr);
  EXPECT_EQ("11111111", states());
  EXPECT_EQ(0, TaskPool_DestroyWorkContext(nullptr, context));
  EXPECT_EQ("11111100", states());
  std::filesystem::remove(path(0));  // without a switch for CPU 0 nothing is touched
  context = TaskPool_CreateWorkContext(nullptr);
  EXPECT_EQ("1111100", states());
  EXPECT_EQ(0, TaskPool_DestroyWorkContext(nullptr, context));
  EXPECT_EQ(-1, TaskPool_DestroyWorkContext(nullptr, nullptr));
  std::ofstream(folder / "possible") << "0-999\n";
  EXPECT_EQ(platform::PossibleCpus(), 1000);  // also those that sleep, which wake up for work
  platform::SetCpuFolder("");
  std::filesystem::remove_all(folder);
}

TEST(TaskPool, EventsClearThemselves) {
  TaskEvent* event = TaskEvent_Create();
  EXPECT_EQ(0, TaskEvent_Wait(event, 0));
  TaskThread thread = TaskPool_StartThread(
      [](void* e) -> void* {
        TaskEvent_Signal(static_cast<TaskEvent*>(e));
        return nullptr;
      },
      event);
  EXPECT_EQ(0, TaskEvent_Wait(event, -1));
  EXPECT_EQ(0, TaskPool_JoinThread(thread));
  EXPECT_EQ(0, TaskEvent_Destroy(event));
  EXPECT_EQ(2, TaskEvent_Signal(nullptr));
  EXPECT_EQ(0u, TaskPool_StartThread(nullptr, nullptr));
}

TEST(Contexts, LeaveNothingBehindAndWorkSideBySide) {
  const int threads = SettledThreadCount();
  const int64_t blocks = platform::LiveHeapBlocks();
  const auto rounds = [](int count, uint32_t seed) {
    test::Picture from(0x201, 90, 60, seed), wanted(0x802, 90, 60, seed), to(wanted);
    ASSERT_EQ(0, CVT_ConvertDirect(from.desc(), wanted.desc(), 0));
    for (int i = 0; i < count; ++i) {
      ImgConvContext* context = CVT_Create(nullptr);
      ASSERT_EQ(0, CVT_Convert(context, from.desc(), to.desc(), nullptr));
      ASSERT_EQ(0, CVT_Destroy(nullptr, context));
    }
    ASSERT_TRUE(Same(wanted, to));
  };
  std::thread other(rounds, 500, 7u);
  rounds(500, 3);
  other.join();
  EXPECT_EQ(blocks, platform::LiveHeapBlocks());
  EXPECT_EQ(threads, SettledThreadCount());
  for (int n = 1; n <= 2; ++n) {  // either allocation fails
    platform::FailAllocation(n);
    EXPECT_EQ(nullptr, CVT_Create(nullptr));
  }
  EXPECT_EQ(blocks, platform::LiveHeapBlocks());
}

}  // namespace
