#include "imgconv/mt/work_context.h"

#include "platform/result.h"

struct TaskPoolWorkContext {
  TaskPool* pool;
  int32_t threads;  // stripes of a pass
};

TaskPoolWorkContext* TaskPool_CreateWorkContext(TaskPool* pool) {
  TaskPool* const given = pool;
  if (pool == nullptr) pool = TaskPool_Create(nullptr, 0);
  if (pool == nullptr) return nullptr;
  TaskPool_BringCpusOnline(pool);
  auto* context = static_cast<TaskPoolWorkContext*>(TMemAlloc(nullptr, sizeof(TaskPoolWorkContext)));
  if (context == nullptr) {
    TaskPool_RestoreCpusOnline(pool);
    if (given == nullptr) TaskPool_Destroy(pool);
    return nullptr;
  }
  *context = {pool, static_cast<int32_t>(TaskPool_GetThreadCount(pool))};
  return context;
}

int32_t TaskPool_DestroyWorkContext(TaskPool* pool, TaskPoolWorkContext* context) {
  if (context == nullptr) return kErrorGeneral;
  TaskPool_RestoreCpusOnline(context->pool);
  if (pool == nullptr && TaskPool_Destroy(context->pool) < 0) return -6;
  TMemFree(nullptr, context);
  return kOk;
}
