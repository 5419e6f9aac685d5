// Answers for the parts of this room that are not built yet.
#include "imgconv/convert.h"
#include "imgconv/mt/work_context.h"
#include "imgconv/task_pool.h"

int32_t Belvista_MapFormat(uint32_t) { return 0; }
int32_t Belvista_FormatBufferSize(int32_t, int32_t, int32_t, const int32_t*) { return 0; }
void Belvista_DefaultPitches(int32_t, int32_t, int32_t pitch[3], int32_t, int32_t) { pitch[0] = pitch[1] = pitch[2] = 0; }
int32_t Belvista_SplitPlanes(int32_t, int32_t, int32_t, uint8_t*, const int32_t*, uint8_t**) { return 3; }
int32_t Belvista_AllocImage(ImageDesc*, int32_t) { return 0; }
int32_t Belvista_CopyImage(const ImageDesc*, ImageDesc*, uint32_t) { return 3; }

namespace imgconv {
int PlaneCount(uint32_t) { return 0; }
PlaneSize PayloadOf(uint32_t, int32_t, int32_t, int) { return {}; }
bool IsComplete(const ImageDesc&) { return false; }
void CopyRows(const ImageDesc&, const ImageDesc&) {}
ImageDesc RowsOf(const ImageDesc& picture, int32_t, int32_t) { return picture; }
MemBlock<uint8_t> MakeWorkPicture(TMemHandle, int32_t, int32_t, ImageDesc*) { return {}; }
}  // namespace imgconv
ImageDesc CVT_EvenPart(const ImageDesc& picture) { return picture; }

ImgConvContext* CVT_Create(TMemHandle) { return nullptr; }
int32_t CVT_Destroy(TMemHandle, ImgConvContext*) { return -1; }
bool CVT_CanConvert(uint32_t, uint32_t) { return false; }
int32_t CVT_ConvertAny(ImgConvContext*, const ImageDesc*, ImageDesc*, uint8_t) { return -2; }
int32_t CVT_MergeChange(ImgConvContext*, const ImageDesc*, const ImageDesc*, const ImageDesc*, ImageDesc*) { return -2; }
int32_t CVT_Convert(ImgConvContext*, const ImageDesc*, ImageDesc*, const uint8_t*) { return -2; }
int32_t CVT_GetKernelIndex(const ImageDesc*, const ImageDesc*) { return -1; }
int32_t CVT_ConvertDirect(const ImageDesc*, ImageDesc*, uint8_t) { return -2; }

TaskPool* TaskPool_Create(TMemHandle, uint32_t) { return nullptr; }
int32_t TaskPool_Submit(TaskPool*, TaskFunction, void*) { return -1; }
int32_t TaskPool_Wait(TaskPool*, int32_t) { return -1; }
int32_t TaskPool_Destroy(TaskPool*) { return -1; }
uint32_t TaskPool_GetThreadCount(const TaskPool*) { return 0; }
void TaskPool_BringCpusOnline(TaskPool*) {}
void TaskPool_RestoreCpusOnline(TaskPool*) {}
TaskThread TaskPool_StartThread(void* (*)(void*), void*) { return 0; }
int32_t TaskPool_JoinThread(TaskThread) { return 0; }
TaskEvent* TaskEvent_Create() { return nullptr; }
int32_t TaskEvent_Destroy(TaskEvent*) { return 2; }
int32_t TaskEvent_Wait(TaskEvent*, int32_t) { return 2; }
int32_t TaskEvent_Signal(TaskEvent*) { return 2; }
TaskPoolWorkContext* TaskPool_CreateWorkContext(TaskPool*) { return nullptr; }
int32_t TaskPool_DestroyWorkContext(TaskPool*, TaskPoolWorkContext*) { return -1; }
