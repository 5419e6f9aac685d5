#include "nn/cpu/layers/layers.h"

#include <cstring>

#include "nn/cpu/rows.h"
#include "nn/model/axes.h"

namespace nncpu {
namespace {

constexpr std::array<const LayerKind*, nn::kKinds> kTable = nn::ByKind<const LayerKind*>({
#define LAYER(name, ...) {nn::k##name, &k##name##Layer},
#define CPU_LAYER LAYER
#define GPU_LAYER(...)
#include "nn/model/kinds.inc"
});

}  // namespace

const LayerKinds kLayerKinds = kTable.data();

void NoteOddWeights(int32_t flag, const WeightLoader& loader) {
  if (!loader.Measuring()) Log(flag == 0x01306B47 ? "half-precision weight data \n" : "quantized weight data \n");
}

void Affine(const Tensor& in, const Tensor& out, const Values& factors, const float* addends) {
  if (in.dims == 1 && addends != nullptr) return AffineEach(in.data, out.data, in.w, factors.data, addends);
  if (in.dims == 1) {
    for (int64_t i = 0; i < in.w; ++i) out.data[i] = factors.data[i] * in.data[i];
    return;
  }
  for (int64_t c = 0; c < in.c; ++c)
    AffineRun(in.data + c * in.pitch, out.data + c * out.pitch, in.pitch, factors.data[c],
              addends != nullptr ? addends[c] : kNoAddend);
}

void CopyValues(const float* from, int64_t count, float* to) {
  std::memcpy(to, from, sizeof(float) * static_cast<size_t>(count));
}

void Repack(const Tensor& in, const Tensor& out) {
  const int64_t total = in.c * in.Plane(), from = in.Plane(), to = out.Plane();
  for (int64_t i = 0; i < total;) {
    const int64_t count = std::min(from - i % from, to - i % to);
    CopyValues(in.data + i / from * in.pitch + i % from, count, out.data + i / to * out.pitch + i % to);
    i += count;
  }
}

bool PartsFit(int axis, const Tensor* parts, int32_t count, const Tensor& whole) {
  const auto alike = [&](const Tensor& part) { return part.dims == whole.dims; };
  return std::all_of(parts, parts + count, alike) && nn::PartsFit(axis, parts, count, whole);
}

void MoveParts(int axis, const Tensor* parts, int32_t count, const Tensor& whole, Move move) {
  // Neighbouring values of a tensor: all its planes with their gaps, a plane, or a row.
  const auto run = [=](const Tensor& t) { return axis == 0 ? t.Size() : axis == 1 ? t.Plane() : int64_t{t.w}; };
  const int64_t planes = axis == 0 ? 1 : whole.c, rows = axis == 2 ? whole.h : 1;
  for (int64_t c = 0; c < planes; ++c) {
    for (int64_t y = 0; y < rows; ++y) {
      float* place = whole.data + c * whole.pitch + y * whole.w;
      for (int32_t i = 0; i < count; ++i) {
        const int64_t values = run(parts[i]);
        float* part = parts[i].data + c * parts[i].pitch + y * values;
        move == Move::kJoin ? CopyValues(part, values, place) : CopyValues(place, values, part);
        place += values;
      }
    }
  }
}

}  // namespace nncpu
