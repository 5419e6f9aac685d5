#include "imgconv/convert.h"
int32_t CVT_MergeChange(ImgConvContext*, const ImageDesc*, const ImageDesc*, const ImageDesc*, ImageDesc*) { return -2; }
