#include "nn/gpu/super_net_cl.h"

PST_RAVELNETCL** rvCreateNetCL_array(int32_t, const SuperNetInfCL*) { return nullptr; }
uint32_t rvForwardNetCL_array(PST_RAVELNETCL**, int32_t, NetCLInferInf*) { return 0xFFFFFFFF; }
void rvReleaseNetCL_array(int32_t, PST_RAVELNETCL**) {}
