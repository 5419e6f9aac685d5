// The one set of worker threads under every pool of the library.
//
// A pool holds a WorkerLease. The threads start with the first work and end with the last lease. Work is a batch of
// numbered jobs: post it, then join it. The joining thread takes jobs itself and then waits for those that others
// still run, so a batch is always finished, also from inside a job and also when no worker thread could be started.
#pragma once

#include <cstdint>
#include <type_traits>

namespace platform {

struct WorkBatch {
  void (*job)(void* argument, int64_t index) = nullptr;  // must not throw
  void* argument = nullptr;
  int64_t count = 0;  // job is called once for each index from 0 to count - 1
  int64_t limit = 4;  // at most so many workers at a time, the joining thread not counted

  // The engine's own, under its lock.
  int64_t next = 0, running = 0, workers = 0;
  WorkBatch* link = nullptr;
};

class WorkerLease {
 public:
  WorkerLease();
  ~WorkerLease();  // not from inside a job, unless another lease is alive
  WorkerLease(const WorkerLease&) = delete;
  WorkerLease& operator=(const WorkerLease&) = delete;

  // Hands the batch to the workers and returns. It stays where it is until joined.
  void Post(WorkBatch* batch) const;
  // Adds a job to a batch that is running, ended or still all zero; its count grows.
  void Extend(WorkBatch* batch) const;
  // Helps with the batch's open jobs, then waits until all are done.
  void Join(WorkBatch* batch) const;

  // Post and join in one: job(index) for each index below count, on the caller and at most `limit` workers.
  template <typename Job>
  void Run(int64_t count, int64_t limit, Job&& job) const {
    WorkBatch batch;
    batch.job = [](void* argument, int64_t index) { (*static_cast<std::remove_reference_t<Job>*>(argument))(index); };
    batch.argument = const_cast<void*>(static_cast<const void*>(&job));
    batch.count = count;
    batch.limit = limit;
    if (count > 1) Post(&batch);
    Join(&batch);
  }
};

// Threads that the next start of the engine makes: one less than the processor has cores, at most 7.
int WorkerThreads();
// For tests: another number (0: the callers do everything); -1 goes back to the machine's. Call while no lease lives.
void SetWorkerThreads(int threads);

}  // namespace platform
