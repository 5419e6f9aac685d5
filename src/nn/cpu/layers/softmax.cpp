// Softmax in place: exp(x - largest) over the sum of all of them, along one axis.
#include <cmath>
#include <limits>

#include "nn/cpu/exp4.h"
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

constexpr float kLowest = std::numeric_limits<float>::lowest();

// exp(value - largest) of a run; `largest` stands still (step 0) or goes along.
void ExpRun(float* values, int64_t count, const float* largest, int64_t step) {
  const int64_t fours = count / 4 * 4;
  if (step == 0) {
    const float most = *largest;
    for (int64_t i = 0; i < fours; ++i) values[i] = FastExp(values[i] - most);
  } else {
    for (int64_t i = 0; i < fours; ++i) values[i] = FastExp(values[i] - largest[i]);
  }
  for (int64_t i = fours; i < count; ++i)
    values[i] = static_cast<float>(std::exp(static_cast<double>(values[i] - largest[i * step])));
}

// Neighbouring values. The order of the sum depends on the axis word and is part of the result.
void AlongRow(float* row, int64_t count, bool vector) {
  const int64_t fours = count / 4 * 4;
  float largest = kLowest;
  for (int64_t i = 0; i < count; ++i) largest = largest > row[i] ? largest : row[i];
  ExpRun(row, count, &largest, 0);
  float lane[4] = {}, sum = 0.0f;
  for (int64_t i = 0; i < fours; i += 4)
    for (int j = 0; j < 4; ++j) lane[j] += row[i + j];
  if (vector) sum = ((lane[0] + lane[1]) + lane[2]) + lane[3];
  for (int64_t i = fours; i < count; ++i) sum += row[i];
  if (!vector) sum = lane[3] + (lane[2] + (lane[1] + (lane[0] + sum)));
  for (int64_t i = 0; i < count; ++i) row[i] /= sum;
}

// Values `pitch` apart, `runs` of them, for `length` neighbouring places at a time.
void AcrossRuns(float* values, int64_t runs, int64_t pitch, int64_t length, float* scratch) {
  float *largest = scratch, *sum = scratch + length;
  std::fill_n(largest, length, kLowest);
  std::fill_n(sum, length, 0.0f);
  for (int64_t r = 0; r < runs; ++r)
    for (int64_t i = 0; i < length; ++i)
      largest[i] = largest[i] > values[r * pitch + i] ? largest[i] : values[r * pitch + i];
  for (int64_t r = 0; r < runs; ++r) {
    ExpRun(values + r * pitch, length, largest, 1);
    for (int64_t i = 0; i < length; ++i) sum[i] += values[r * pitch + i];
  }
  for (int64_t r = 0; r < runs; ++r)
    for (int64_t i = 0; i < length; ++i) values[r * pitch + i] /= sum[i];
}

int64_t Scratch(const Layer& layer) { return 2 * layer.in->Plane(); }

uint32_t Run(const Layer& layer) {
  const Tensor& t = *layer.out;
  const int32_t axis = layer.Int(0);
  if (axis >> 8 != t.dims) return 0;  // an axis that the tensor does not have changes nothing
  if (axis == 256) {
    AlongRow(t.data, t.w, true);
  } else if (axis == 512) {
    AcrossRuns(t.data, t.h, t.w, t.w, layer.scratch);
  } else if (axis == 768) {
    AcrossRuns(t.data, t.c, t.pitch, t.Plane(), layer.scratch);
  } else if (axis == 513 || axis == 769) {  // rows, unlike in Concat, where 769 joins rows
    for (int64_t c = 0; c < (axis == 513 ? 1 : t.c); ++c)
      for (int64_t y = 0; y < t.h; ++y) AlongRow(t.data + c * t.pitch + y * t.w, t.w, false);
  } else if (axis == 770) {
    for (int64_t c = 0; c < t.c; ++c) AcrossRuns(t.data + c * t.pitch, t.h, t.w, t.w, layer.scratch);
  }
  return 0;
}

}  // namespace

const LayerKind kSoftmaxLayer = {
    .planWord = "Soft", .shapeWord = "SOFT", .place = Place::kSameId, .scratch = Scratch, .run = Run};

}  // namespace nncpu
