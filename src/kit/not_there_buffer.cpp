#include "kit/buffer.h"

Result BK_CopyBuffer(const BK_Buffer*, BK_Buffer*) { return kErrorNotThere; }
Result BK_FillBuffer(BK_Buffer*, uint8_t) { return kErrorNotThere; }
Result BK_ConvertBufferU8F32(const BK_Buffer*, BK_Buffer*) { return kErrorNotThere; }
Result BK_BlendBuffersByMask(const BK_Buffer*, const BK_Plane*, const BK_Buffer*, BK_Buffer*) { return kErrorNotThere; }
Result BK_BrightenByCurve(TMemHandle, const BK_Plane*, BK_Image*, int64_t) { return kErrorNotThere; }
Result BK_ExchangeLuma(BK_Image*, BK_Image*, int64_t, const BK_Margins*) { return kErrorNotThere; }
Result BK_ExchangeChroma(BK_Image*, BK_Buffer*, BK_Buffer*, int64_t, const BK_Margins*) { return kErrorNotThere; }
Result BK_SplitChannels(const BK_Image*, BK_Buffer*, BK_Buffer*, BK_Buffer*) { return kErrorNotThere; }
