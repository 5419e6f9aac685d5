#include "kit/image.h"

Result BK_AllocImage(TMemHandle, BK_Image*, uint32_t, int32_t, int32_t) { return kErrorNotThere; }
void BK_FreeImage(TMemHandle, BK_Image*) {}
Result BK_AllocBuffer(TMemHandle, BK_Buffer*, uint32_t, int32_t, int32_t) { return kErrorNotThere; }
void BK_FreeBuffer(TMemHandle, BK_Buffer*) {}
Result BK_PlaneAlloc(TMemHandle, BK_Plane*, int64_t, int64_t) { return kErrorNotThere; }
void BK_PlaneFree(TMemHandle, BK_Plane*) {}
Result BK_NormalizeImage(BK_Image*) { return kErrorNotThere; }
Result BK_CopyImage(const BK_Image*, BK_Image*) { return kErrorNotThere; }
Result BK_OffsetImage(BK_Image*, int64_t, int64_t) { return kErrorNotThere; }
uint32_t BK_GetPixel(const BK_Image*, int64_t, int64_t) { return {}; }
void BK_SetPixel(const BK_Image*, int64_t, int64_t, uint32_t) {}
int64_t BK_AlignWidthForFormat(uint32_t, int64_t) { return {}; }
void BK_CopyRows(void*, int64_t, const void*, int64_t, int64_t, int64_t) {}
BK_Buffer BK_BufferViewAt(const BK_Buffer*, int64_t, int64_t) { return {}; }
BK_Buffer BK_BufferViewRect(const BK_Buffer*, BK_Point, BK_Point) { return {}; }
BK_Plane BK_BufferToPlane(const BK_Buffer*) { return {}; }
BK_Buffer BK_PlaneToBuffer(const BK_Plane*) { return {}; }
BK_Buffer BK_GrayImageToBuffer(const BK_Image*) { return {}; }
BK_Image BK_BufferToGrayImage(const BK_Buffer*) { return {}; }
void BK_PlaneAsGrayImage(const BK_Plane*, BK_Image*) {}
BK_Plane BK_LumaPlaneOfImage(const BK_Image*) { return {}; }
BK_Plane BK_PlaneSubView(const BK_Plane*, int64_t, int64_t, int64_t, int64_t) { return {}; }
