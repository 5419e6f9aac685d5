// Spreads one loop at a time over several threads; all others run on their callers'.
#include <atomic>

#include "platform/cpulist.h"
#include "platform/workers.h"
#include "tv/tv.h"

namespace tv {
namespace {

constexpr int kThreads = 4;  // at most, the caller among them
std::atomic<bool> busy = false;

}  // namespace

int getPossibleCpuCount() {
  static const int count = platform::PossibleCpus();
  return count;
}

int getNumThreads() { return busy ? 1 : std::min(getPossibleCpuCount(), kThreads); }

void parallelFor(int begin, int end, const ParallelTask* task, void* argument) {
  const int64_t count = int64_t{end} - begin;
  if (count >= 2 && getPossibleCpuCount() >= 2 && !busy.exchange(true)) {
    const platform::WorkerLease lease;
    lease.Run(count, std::min(getPossibleCpuCount(), kThreads) - 1,
              [=](int64_t index) { task->body(static_cast<int>(begin + index), argument); });
    busy = false;
    return;
  }
  for (int index = begin; index < end; ++index) task->body(index, argument);
}

}  // namespace tv
