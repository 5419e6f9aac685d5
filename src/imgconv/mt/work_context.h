// A standing task pool with every CPU switched on, for as long as the context lives.
#pragma once

#include <cstdint>

#include "imgconv/task_pool.h"

struct TaskPoolWorkContext;

// On the given pool, or on one of its own for null. Null when it cannot be made.
TaskPoolWorkContext* TaskPool_CreateWorkContext(TaskPool* pool);
// With the same `pool` as at creation. 0; -1: no context; -6: the pool is being destroyed already, the context stays.
int32_t TaskPool_DestroyWorkContext(TaskPool* pool, TaskPoolWorkContext* context);
