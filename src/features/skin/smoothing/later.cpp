#include "features/skin/smoothing/paths.h"
Result SkinSoften_StillRegionSmooth(CorvaneContext*, BK_Image*) { return kErrorNotThere; }
Result SkinSoften_SharpenFaces(CorvaneContext*, BK_Plane*) { return kErrorNotThere; }
Result SkinSoften_StillEdgeSmooth(CorvaneContext*, const BK_Image*, BK_Plane*) { return kErrorNotThere; }
Result SkinSoften_VideoVariancePath(CorvaneContext*, const BK_Image*, BK_Plane*) { return kErrorNotThere; }
Result SkinSoften_VideoHaarPath(CorvaneContext*, BK_Plane*) { return kErrorNotThere; }
