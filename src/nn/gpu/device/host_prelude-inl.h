// The words of kernels.inc in C++, for the current Highway target.
#if defined(BELVISTA_HOST_PRELUDE_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef BELVISTA_HOST_PRELUDE_INL_H
#undef BELVISTA_HOST_PRELUDE_INL_H
#else
#define BELVISTA_HOST_PRELUDE_INL_H
#endif

#include <cmath>

#include "nn/gpu/device/half-inl.h"
#include "nn/gpu/device/host.h"

HWY_BEFORE_NAMESPACE();
namespace nngpu {
namespace HWY_NAMESPACE {

using D = hn::ScalableTag<float>;
constexpr int kStep = static_cast<int>(hn::MaxLanes(D()));

struct Vector {
  hn::Vec<D> raw;
  // Spelt out, for the compiler gives those of its own no target: on Arm they would not fit in.
  HWY_INLINE Vector() {}
  HWY_INLINE Vector(hn::Vec<D> lanes) : raw(lanes) {}
  friend HWY_INLINE Vector operator+(Vector a, Vector b) { return {hn::Add(a.raw, b.raw)}; }
  friend HWY_INLINE Vector operator-(Vector a, Vector b) { return {hn::Sub(a.raw, b.raw)}; }
  friend HWY_INLINE Vector operator*(Vector a, Vector b) { return {hn::Mul(a.raw, b.raw)}; }
};

using Four = const float*;

struct Item {
  int column, row, slice;
};

HWY_INLINE const uint16_t* Place(const HostImage& image, int column, int row, int slice) {
  CheckRead(image, column, row, slice);
  return image.data + slice * image.slicePitch + row * image.pitch + column;
}
HWY_INLINE Vector Splat(float value) { return {hn::Set(D(), value)}; }
HWY_INLINE Vector Read(const HostImage& image, int column, int row, int slice) {
  return {LoadHalves(D(), Place(image, column, row, slice))};
}
HWY_INLINE void Write(const HostImage& image, int column, int row, int slice, Vector value) {
  CheckWrite(image, column, row, slice, kStep);
  StoreHalves(value.raw, D(), image.data + slice * image.slicePitch + row * image.pitch + column);
}
HWY_INLINE float ReadOne(const HostImage& image, int column, int row, int slice) {
  return hn::GetLane(LoadHalves(hn::CappedTag<float, 1>(), Place(image, column, row, slice)));
}
HWY_INLINE Vector FromList(const float* list) { return {hn::LoadU(D(), list)}; }
HWY_INLINE void ToList(Vector value, float* list) { hn::StoreU(value.raw, D(), list); }
HWY_INLINE Vector Even(Vector first, Vector second) { return {hn::ConcatEven(D(), second.raw, first.raw)}; }

// Lanes outside of first <= lane < end become `other`.
HWY_INLINE Vector Keep(Vector value, int first, int end, float other) {
  const hn::RebindToSigned<D> di;
  const auto lane = hn::Iota(di, 0);
  const auto inside = hn::And(hn::Gt(lane, hn::Set(di, first - 1)), hn::Lt(lane, hn::Set(di, end)));
  return {hn::IfThenElse(hn::RebindMask(D(), inside), value.raw, hn::Set(D(), other))};
}

// Of the first `count` lanes.
HWY_INLINE float Sum(Vector value, int count) {
  if (count < kStep) value.raw = hn::IfThenElseZero(hn::FirstN(D(), static_cast<size_t>(count)), value.raw);
  return hn::GetLane(hn::SumOfLanes(D(), value.raw));
}
HWY_INLINE float Largest(Vector value, int count) {
  const auto first = hn::Set(D(), hn::GetLane(value.raw));
  if (count < kStep) value.raw = hn::IfThenElse(hn::FirstN(D(), static_cast<size_t>(count)), value.raw, first);
  return hn::GetLane(hn::MaxOfLanes(D(), value.raw));
}
// Lane i to list[i * step].
HWY_INLINE void Spread(float* list, int step, Vector value) {
  HWY_ALIGN float lanes[kStep];
  hn::Store(value.raw, D(), lanes);
  for (int i = 0; i < kStep; ++i) list[i * step] = lanes[i];
}

#define VEC Vector
#define STEP kStep
#define IMG const HostImage&
#define IMG_OUT const HostImage&
#define HALFS const float*
#define INTS const int32_t*
#define FLOATS const float*
#define W4 Four
#define HELPER static HWY_INLINE
#define BODY static HWY_INLINE void
#define UNROLL _Pragma("GCC unroll 32")
#define ARGS                                                                                                         \
  [[maybe_unused]] const Item &it, [[maybe_unused]] const HostImage &a, [[maybe_unused]] const HostImage &b,         \
      [[maybe_unused]] const HostImage &out, [[maybe_unused]] const HostWeights &w, [[maybe_unused]] const float *u, \
      [[maybe_unused]] const float *v, [[maybe_unused]] const int32_t *p, [[maybe_unused]] const float *f
#define PASS it, a, b, out, w, u, v, p, f
#define COL it.column
#define GY it.row
#define GZ it.slice
#define SPLAT(x) Splat(x)
#define MAD(x, y, z) \
  Vector { hn::MulAdd((x).raw, (y).raw, (z).raw) }
#define MADS(x, s, z) MAD(x, Splat(s), z)
#define MIN4(x, y) \
  Vector { hn::Min((x).raw, (y).raw) }
#define MAX4(x, y) \
  Vector { hn::Max((x).raw, (y).raw) }
#define EVEN(x, y) Even(x, y)
#define KEEP(x, first, end, other) Keep(x, first, end, other)
#define RD(image, x, y, c) Read(image, x, y, c)
#define WR(image, x, y, c, value) Write(image, x, y, c, value)
#define AT(image, x, y, c) ReadOne(image, x, y, c)
#define RDW(weights, k, row) ((weights).data + (row) * (weights).length + 4 * (k))
#define PICK(four, i) (four)[i]
#define WAT(weights, k, row) (weights).data[(row) * (weights).length + (k)]
#define WV(weights, k, row) FromList((weights).data + (row) * (weights).length + (k))
#define LDH(vector, i) (vector)[i]
#define LDV(vector, i) FromList((vector) + (i))
#define LIST(l) FromList(l)
#define UNLIST(x, l) ToList(x, l)
#define SUM(x, n) Sum(x, n)
#define LARGEST(x, n) Largest(x, n)
#define SPREAD(l, step, x) Spread(l, step, x)

}  // namespace HWY_NAMESPACE
}  // namespace nngpu
HWY_AFTER_NAMESPACE();

#endif
