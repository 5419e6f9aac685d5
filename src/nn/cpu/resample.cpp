#include "nn/cpu/resample.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "nn/cpu/resample.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace nncpu {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// An output row from two input rows. Every weight is made first; products and sums are rounded one by one.
template <class D>
HWY_INLINE void Mix(D d, const float* upper, const float* lower, float part, const int32_t* left, const int32_t* right,
                    const float* parts, float* to) {
  const hn::RebindToSigned<D> di;
  const auto one = hn::Set(d, 1.0f), down = hn::Set(d, part), up = hn::Set(d, 1.0f - part);
  const auto across = hn::LoadU(d, parts), rest = hn::Sub(one, across);
  const auto l = hn::LoadU(di, left), r = hn::LoadU(di, right);
  auto sum = hn::Add(hn::Mul(hn::Mul(up, rest), hn::GatherIndex(d, upper, l)),
                     hn::Mul(hn::Mul(up, across), hn::GatherIndex(d, upper, r)));
  sum = hn::Add(sum, hn::Mul(hn::Mul(down, rest), hn::GatherIndex(d, lower, l)));
  sum = hn::Add(sum, hn::Mul(hn::Mul(down, across), hn::GatherIndex(d, lower, r)));
  hn::StoreU(sum, d, to);
}

void Row(const float* upper, const float* lower, float part, const int32_t* left, const int32_t* right,
         const float* parts, float* to, int64_t width) {
  const hn::ScalableTag<float> d;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t x = 0;
  for (; x + lanes <= width; x += lanes) Mix(d, upper, lower, part, left + x, right + x, parts + x, to + x);
  for (; x < width; ++x) Mix(hn::CappedTag<float, 1>(), upper, lower, part, left + x, right + x, parts + x, to + x);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nncpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nncpu {
namespace {

HWY_EXPORT(Row);

struct Between {
  int32_t first, second;
  float part;
};

Between SamplesAt(int64_t i, float step, int32_t size) {
  const float where = step * static_cast<float>(i);
  const int32_t first = std::min(size - 1, SaturatingTruncate<int32_t>(where));
  return {first, std::min(first + 1, size - 1), where - static_cast<float>(first)};
}

float StepOf(int32_t from, int32_t to, int32_t aligned) {
  return static_cast<float>(from - aligned) / static_cast<float>(to - aligned);
}

}  // namespace

int64_t ResampleWork(int64_t width) { return 3 * width; }

void Resample(const Tensor& in, const Tensor& out, bool aligned, float* work) {
  const float stepX = StepOf(in.w, out.w, aligned), stepY = StepOf(in.h, out.h, aligned);
  int32_t* left = reinterpret_cast<int32_t*>(work);
  int32_t* right = left + out.w;
  float* parts = work + 2 * int64_t{out.w};
  for (int64_t x = 0; x < out.w; ++x) {
    const Between at = SamplesAt(x, stepX, in.w);
    left[x] = at.first, right[x] = at.second, parts[x] = at.part;
  }
  for (int64_t c = 0; c < out.c; ++c) {
    const float* plane = in.data + c * in.pitch;
    for (int64_t y = 0; y < out.h; ++y) {
      const Between at = SamplesAt(y, stepY, in.h);
      HWY_DYNAMIC_DISPATCH(Row)
      (plane + int64_t{at.first} * in.w, plane + int64_t{at.second} * in.w, at.part, left, right, parts,
       out.data + c * out.pitch + y * out.w, out.w);
    }
  }
}

}  // namespace nncpu
#endif
