// A task pool: submit a function, get an id, wait for that id. Up to 32 tasks may be queued and up to 32 finished ids
// uncollected. The threads behind all pools are the platform's workers; a pool only limits how many run its tasks.
//
// Order: TaskPool_Create, TaskPool_BringCpusOnline if wanted, pairs of TaskPool_Submit and TaskPool_Wait (every id
// exactly once), TaskPool_RestoreCpusOnline, TaskPool_Destroy.
#pragma once

#include <cstdint>

#include "platform/memory.h"

struct TaskPool;
using TaskFunction = int32_t (*)(void* argument);  // the result is ignored

// `threads` 0: one for each running CPU. At most 16, and no more than the machine has CPUs. Null without memory.
TaskPool* TaskPool_Create(TMemHandle memory, uint32_t threads);
// The task's id, 0 or more; -1: no pool; -4: 32 tasks are waiting already, nothing queued.
int32_t TaskPool_Submit(TaskPool* pool, TaskFunction function, void* argument);
// Runs the task when no worker has taken it yet, else blocks until it is done. 0: collected; -1: no pool; -3: the pool
// is being destroyed, the task may not have run.
int32_t TaskPool_Wait(TaskPool* pool, int32_t id);
// Drops queued tasks, sends waiters home and waits for running tasks. 0; -1: no pool; -3: already begun.
int32_t TaskPool_Destroy(TaskPool* pool);
uint32_t TaskPool_GetThreadCount(const TaskPool* pool);  // 0: the waiting thread does the work

// Switches on the CPUs that are off; the states found are written back later. Without a CPU list nothing happens.
void TaskPool_BringCpusOnline(TaskPool* pool);
void TaskPool_RestoreCpusOnline(TaskPool* pool);

// A thread of one's own. The handle is 0 when it didn't start.
using TaskThread = uintptr_t;
TaskThread TaskPool_StartThread(void* (*routine)(void*), void* argument);
int32_t TaskPool_JoinThread(TaskThread thread);  // 0

// A flag to wait for, which the wait clears. Results: 0; 2 no event.
struct TaskEvent;
TaskEvent* TaskEvent_Create();
int32_t TaskEvent_Destroy(TaskEvent* event);
int32_t TaskEvent_Wait(TaskEvent* event, int32_t timeout);  // -1 waits; any other value only clears the flag
int32_t TaskEvent_Signal(TaskEvent* event);

namespace imgconv {

void SetNextTaskId(TaskPool* pool, int32_t id);  // for tests: ids start again at 0 after 0x7FFFFFFE

}  // namespace imgconv
