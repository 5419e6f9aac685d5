// The exponential and the logarithm that the networks' layers use for values taken four at a time: single precision,
// every product rounded before it is added. The last one to three values of a run go through the library's exp.
#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>

namespace nncpu {

inline float FastExp(float x) {
  x = x < 88.3762626647949f ? x : 88.3762626647949f;  // also what is no number
  x = x > -88.3762626647949f ? x : -88.3762626647949f;
  const float scaled = x * 1.44269504088896341f + 0.5f;
  const int32_t cut = static_cast<int32_t>(scaled);
  const int32_t power = static_cast<float>(cut) > scaled ? cut - 1 : cut;
  const float n = static_cast<float>(power);
  const float r = (x - n * 0.693359375f) - n * -2.12194440e-4f;
  float p = 1.9875691500e-4f;
  p = p * r + 1.3981999507e-3f;
  p = p * r + 8.3334519073e-3f;
  p = p * r + 4.1665795894e-2f;
  p = p * r + 1.6666665459e-1f;
  p = p * r + 0.5f;
  return ((r + (r * r) * p) + 1.0f) * std::bit_cast<float>(static_cast<uint32_t>(power + 127) << 23);
}

// Of values above 0; others give no number.
inline float FastLog(float x) {
  if (!(x > 0.0f)) return std::bit_cast<float>(0x7FC00000u);
  const uint32_t bits = std::bit_cast<uint32_t>(x);
  float e = static_cast<float>(static_cast<int32_t>(bits >> 23) - 126);
  float m = std::bit_cast<float>((bits & 0x007FFFFFu) | 0x3F000000u);
  if (m < 0.707106781186547524f) {
    e -= 1.0f;
    m = m + m - 1.0f;
  } else {
    m -= 1.0f;
  }
  float p = 7.0376836292e-2f;
  for (const float next : {-1.1514610310e-1f, 1.1676998740e-1f, -1.2420140846e-1f, 1.4249322787e-1f, -1.6668057665e-1f,
                           2.0000714765e-1f, -2.4999993993e-1f, 3.3333331174e-1f})
    p = p * m + next;
  p = p * m;
  const float z = m * m;
  const float y = (e * -2.12194440e-4f + z * p) - 0.5f * z;
  return e * 0.693359375f + (m + y);
}

}  // namespace nncpu
