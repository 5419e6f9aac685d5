#include "nn/gpu/device/half.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "nn/gpu/device/half.cpp"
#include "hwy/foreach_target.h"
#include "nn/gpu/device/half-inl.h"

HWY_BEFORE_NAMESPACE();
namespace nngpu {
namespace HWY_NAMESPACE {
namespace {

constexpr int64_t kLanes = hn::MaxLanes(hn::ScalableTag<float>());

void ToHalves(const float* from, int64_t count, uint16_t* to) {
  const hn::ScalableTag<float> d;
  int64_t i = 0;
  for (; i + kLanes <= count; i += kLanes) StoreHalves(hn::LoadU(d, from + i), d, to + i);
  if (i == count) return;
  float rest[kLanes] = {};
  uint16_t halves[kLanes];
  std::copy(from + i, from + count, rest);
  StoreHalves(hn::LoadU(d, rest), d, halves);
  std::copy(halves, halves + (count - i), to + i);
}

void ToFloats(const uint16_t* from, int64_t count, float* to) {
  const hn::ScalableTag<float> d;
  int64_t i = 0;
  for (; i + kLanes <= count; i += kLanes) hn::StoreU(LoadHalves(d, from + i), d, to + i);
  if (i == count) return;
  uint16_t rest[kLanes] = {};
  float floats[kLanes];
  std::copy(from + i, from + count, rest);
  hn::StoreU(LoadHalves(d, rest), d, floats);
  std::copy(floats, floats + (count - i), to + i);
}

void Prepare(const float* from, int64_t count, float mean, float norm, uint16_t* to) {
  const hn::ScalableTag<float> d;
  int64_t i = 0;
  const auto m = hn::Set(d, mean), n = hn::Set(d, norm);
  for (; i + kLanes <= count; i += kLanes) {
    StoreHalves(hn::LoadU(d, from + i), d, to + i);
    StoreHalves(hn::Mul(hn::Sub(LoadHalves(d, to + i), m), n), d, to + i);
  }
  if (i == count) return;
  float rest[kLanes] = {};
  uint16_t halves[kLanes];
  std::copy(from + i, from + count, rest);
  Prepare(rest, kLanes, mean, norm, halves);
  std::copy(halves, halves + (count - i), to + i);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nngpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nngpu {

HWY_EXPORT(ToHalves);
HWY_EXPORT(ToFloats);
HWY_EXPORT(Prepare);

void FloatsToHalves(const float* from, int64_t count, uint16_t* to) { HWY_DYNAMIC_DISPATCH(ToHalves)(from, count, to); }
void HalvesToFloats(const uint16_t* from, int64_t count, float* to) { HWY_DYNAMIC_DISPATCH(ToFloats)(from, count, to); }

void PrepareHalves(const float* from, int64_t count, float mean, float norm, uint16_t* to) {
  HWY_DYNAMIC_DISPATCH(Prepare)(from, count, mean, norm, to);
}

float RoundToHalf(float value) {
  uint16_t half;
  FloatsToHalves(&value, 1, &half);
  HalvesToFloats(&half, 1, &value);
  return value;
}

}  // namespace nngpu
#endif
