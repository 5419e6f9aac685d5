#include "nn/cpu/super_net.h"

PST_RAVELNET** rvSuperNetCreate(int32_t, const SuperNetInf*) { return nullptr; }
uint32_t rvSuperNetForward(PST_RAVELNET**, int32_t, NetInferInf*) { return kRavelNullArgument; }
void rvSuperNetRelease(int32_t, PST_RAVELNET**) {}
PST_RAVELNET** rvSuperNetShare(int32_t, PST_RAVELNET* const*) { return nullptr; }
