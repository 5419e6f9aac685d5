// Not there yet.
#include "makeup/irises.h"

const VersionInfo* QIRIS_GetVersion() { return nullptr; }
Result QIRIS_SetEyeInfo(MakeupContext*, const IrisCircle*, const IrisCircle*) { return kErrorNotThere; }
Result QIRIS_FindCircles(MakeupContext*, IrisCircle*, IrisCircle*) { return kErrorNotThere; }
Result QIRIS_Detect(MakeupContext*, MkMask*, MkMask*) { return kErrorNotThere; }
