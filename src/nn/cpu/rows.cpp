#include "nn/cpu/rows.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "nn/cpu/rows.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace nncpu {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using D = hn::ScalableTag<float>;
using One = hn::CappedTag<float, 1>;

// op(d, i) computes and stores the values from i on, as many as d has. The last ones go one by one, through the same
// instructions.
template <class Op>
HWY_INLINE void Each(int64_t count, Op op) {
  const D d;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t i = 0;
  for (; i + lanes <= count; i += lanes) op(d, i);
  for (; i < count; ++i) op(One(), i);
}

void Affine(const float* in, float* out, int64_t count, float factor, float addend) {
  Each(count, [=](auto d, int64_t i) HWY_ATTR {
    hn::StoreU(hn::MulAdd(hn::Set(d, factor), hn::LoadU(d, in + i), hn::Set(d, addend)), d, out + i);
  });
}

void AffineList(const float* in, float* out, int64_t count, const float* factors, const float* addends) {
  Each(count, [=](auto d, int64_t i) HWY_ATTR {
    hn::StoreU(hn::MulAdd(hn::LoadU(d, factors + i), hn::LoadU(d, in + i), hn::LoadU(d, addends + i)), d, out + i);
  });
}

void Add(const float* a, const float* b, float* out, int64_t count) {
  Each(count,
       [=](auto d, int64_t i) HWY_ATTR { hn::StoreU(hn::Add(hn::LoadU(d, a + i), hn::LoadU(d, b + i)), d, out + i); });
}

void Max(const float* a, const float* b, float* out, int64_t count) {
  Each(count,
       [=](auto d, int64_t i) HWY_ATTR { hn::StoreU(hn::Max(hn::LoadU(d, a + i), hn::LoadU(d, b + i)), d, out + i); });
}

void Clamp(const float* in, float* out, int64_t count, float low, float high) {
  Each(count, [=](auto d, int64_t i) HWY_ATTR {
    hn::StoreU(hn::Min(hn::Max(hn::LoadU(d, in + i), hn::Set(d, low)), hn::Set(d, high)), d, out + i);
  });
}

void Slope(const float* in, float* out, int64_t count, float slope) {
  Each(count, [=](auto d, int64_t i) HWY_ATTR {
    const auto v = hn::LoadU(d, in + i);
    hn::StoreU(hn::IfThenElse(hn::Lt(v, hn::Zero(d)), hn::Mul(hn::Set(d, slope), v), v), d, out + i);
  });
}

// One row whose last vector is cut by a mask.
template <class Load>
HWY_INLINE void CopyRow(int64_t count, float* out, Load load) {
  const D d;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t i = 0;
  for (; i + lanes <= count; i += lanes) hn::StoreU(load(i), d, out + i);
  if (i < count) hn::BlendedStore(load(i), hn::FirstN(d, static_cast<size_t>(count - i)), d, out + i);
}

void Copy(const float* in, int64_t inStep, int64_t stride, float* out, int64_t outStep, int64_t count, int64_t rows) {
  const D d;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  for (int64_t y = 0; y < rows; ++y, in += inStep, out += outStep) {
    if (stride == 1) {
      CopyRow(count, out, [=](int64_t i) HWY_ATTR { return hn::LoadU(d, in + i); });
    } else if (stride == 2) {
      CopyRow(count, out, [=](int64_t i) HWY_ATTR {
        const float* from = in + 2 * i;
        return hn::ConcatEven(d, hn::LoadU(d, from + lanes), hn::LoadU(d, from));
      });
    } else {
      for (int64_t i = 0; i < count; ++i) out[i] = in[i * stride];
    }
  }
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nncpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nncpu {

HWY_EXPORT(Affine);
HWY_EXPORT(AffineList);
HWY_EXPORT(Add);
HWY_EXPORT(Max);
HWY_EXPORT(Clamp);
HWY_EXPORT(Slope);
HWY_EXPORT(Copy);

void AffineRun(const float* in, float* out, int64_t count, float factor, float addend) {
  HWY_DYNAMIC_DISPATCH(Affine)(in, out, count, factor, addend);
}
void AffineEach(const float* in, float* out, int64_t count, const float* factors, const float* addends) {
  HWY_DYNAMIC_DISPATCH(AffineList)(in, out, count, factors, addends);
}
void AddRuns(const float* a, const float* b, float* out, int64_t count) { HWY_DYNAMIC_DISPATCH(Add)(a, b, out, count); }
void MaxRuns(const float* a, const float* b, float* out, int64_t count) { HWY_DYNAMIC_DISPATCH(Max)(a, b, out, count); }
void ClampRun(const float* in, float* out, int64_t count, float low, float high) {
  HWY_DYNAMIC_DISPATCH(Clamp)(in, out, count, low, high);
}
void SlopeRun(const float* in, float* out, int64_t count, float slope) {
  HWY_DYNAMIC_DISPATCH(Slope)(in, out, count, slope);
}
void CopyRows(const float* in, int64_t inStep, int64_t stride, float* out, int64_t outStep, int64_t count,
              int64_t rows) {
  HWY_DYNAMIC_DISPATCH(Copy)(in, inStep, stride, out, outStep, count, rows);
}

}  // namespace nncpu
#endif
