// The kernels as functions, for each set of vector instructions.
#include "nn/gpu/device/host.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "nn/gpu/device/host_kernels.cpp"
#include "hwy/foreach_target.h"
#include "nn/gpu/device/host_prelude-inl.h"

HWY_BEFORE_NAMESPACE();
namespace nngpu {
namespace HWY_NAMESPACE {
namespace {

using std::exp;
using std::max;
using std::min;
using std::pow;
using std::sqrt;
using std::tanh;

#define TEXT(...) __VA_ARGS__
#include "nn/gpu/device/kernels.inc"
#undef TEXT

HostProgram Find(int program) {
  static constexpr HostProgram programs[kPrograms] = {
#define PROGRAM(name, body, ...)                                                                                    \
  [](const HostArguments& k, int32_t columns, int32_t row, int32_t slice) {                                         \
    const HostImage &a = k.a, &b = k.b, &out = k.out;                                                               \
    const HostWeights w = k.w;                                                                                      \
    const float *u = k.u, *v = k.v, *f = k.f;                                                                       \
    const int32_t* p = k.p;                                                                                         \
    for (Item it = {0, row, slice}; it.column < columns; it.column += kStep) body(PASS __VA_OPT__(, ) __VA_ARGS__); \
  },
#include "nn/gpu/device/programs.inc"
#undef PROGRAM
  };
  return programs[program];
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nngpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nngpu {

HWY_EXPORT(Find);

HostProgram FindHostProgram(Program program) { return HWY_DYNAMIC_DISPATCH(Find)(program); }

}  // namespace nngpu
#endif
