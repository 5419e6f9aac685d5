// Local response normalisation, in place: divides each value by a power of the energy around it, over neighbouring
// channels or over a square of its own.
#include <cmath>

#include "nn/cpu/exp4.h"
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

enum Region { kAcrossChannels, kWithinChannel };  // any other changes nothing

uint32_t Check(const Layer& layer) { return layer.Int(0) >= 1 && layer.Int(0) < kMostSide ? 0 : kRavelBadModel; }

int64_t Scratch(const Layer& layer) {
  const Tensor& t = *layer.in;
  if (layer.Int(3) == kAcrossChannels) return t.Size() + t.pitch;
  return layer.Int(3) == kWithinChannel ? t.pitch : 0;
}

float Power(float base, float exponent, float value) {
  return static_cast<float>(std::pow(static_cast<double>(base), static_cast<double>(exponent)) * value);
}

// The part of a window of n values around `place` that lies inside.
struct Inside {
  int64_t first, end;
  Inside(int64_t place, int64_t n, int64_t size)
      : first(std::max<int64_t>(place - n / 2, 0)), end(std::min(place - n / 2 + n, size)) {}
};

void Across(const Layer& layer) {
  const Tensor& t = *layer.out;
  const int64_t n = layer.Int(0), count = t.Plane(), fours = count / 4 * 4;
  const float a = layer.Real(1) / static_cast<float>(n), beta = layer.Real(2);
  float *squares = layer.scratch, *sum = squares + t.Size();
  for (int64_t i = 0; i < t.Size(); ++i) squares[i] = t.data[i] * t.data[i];
  for (int64_t c = 0; c < t.c; ++c) {
    const Inside channels(c, n, t.c);
    std::fill_n(sum, count, 0.0f);
    for (int64_t k = channels.first; k < channels.end; ++k)
      for (int64_t i = 0; i < count; ++i) sum[i] += squares[k * t.pitch + i];
    float* plane = t.data + c * t.pitch;
    for (int64_t i = 0; i < fours; ++i) plane[i] *= FastExp(-beta * FastLog(a * sum[i] + 1.0f));
    for (int64_t i = fours; i < count; ++i) plane[i] = Power(a * sum[i] + 1.0f, -beta, plane[i]);
  }
}

void Within(const Layer& layer) {
  const Tensor& t = *layer.out;
  const int64_t n = layer.Int(0);
  const float a = layer.Real(1) / (static_cast<float>(n) * static_cast<float>(n)), beta = layer.Real(2);
  float* squares = layer.scratch;
  for (int64_t c = 0; c < t.c; ++c) {
    float* plane = t.data + c * t.pitch;
    for (int64_t i = 0; i < t.Plane(); ++i) squares[i] = plane[i] * plane[i];
    for (int64_t y = 0; y < t.h; ++y) {
      const Inside rows(y, n, t.h);
      for (int64_t x = 0; x < t.w; ++x) {
        const Inside columns(x, n, t.w);
        float sum = 0.0f;
        for (int64_t i = rows.first; i < rows.end; ++i)
          for (int64_t j = columns.first; j < columns.end; ++j) sum += squares[i * t.w + j];
        float& value = plane[y * t.w + x];
        value = Power(a * sum + 1.0f, -beta, value);
      }
    }
  }
}

uint32_t Run(const Layer& layer) {
  if (layer.Int(3) == kAcrossChannels) Across(layer);
  if (layer.Int(3) == kWithinChannel) Within(layer);
  return 0;
}

}  // namespace

const LayerKind kLrnLayer = {
    .planWord = "Lrn", .shapeWord = "Lrn", .place = Place::kSame, .check = Check, .scratch = Scratch, .run = Run};

}  // namespace nncpu
