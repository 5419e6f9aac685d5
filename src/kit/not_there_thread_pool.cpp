/*
 * Defines the thread pool without threads: creating one fails with kErrorNotThere, the count is 0,
 * and the run functions return without calling a job.
 */
#include "kit/thread_pool.h"

Result BK_ThreadsInit(TMemHandle, BK_ThreadPool**, int64_t) { return kErrorNotThere; }
void BK_ThreadsUninit(BK_ThreadPool*) {}
int64_t BK_ThreadsGetCount(const BK_ThreadPool*) { return {}; }
void BK_ThreadsRun(BK_ThreadPool*, int64_t (*)(void*), void* const*, int64_t) {}
void BK_ThreadsRunJobs(BK_ThreadPool*, int64_t (*const*)(void*), int64_t, void* const*, int64_t) {}
Result kit::RunStripes(BK_ThreadPool*, const StripeRun&) { return kErrorNotThere; }
