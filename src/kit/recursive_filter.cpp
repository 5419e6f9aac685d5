// The recursive bilateral filter: runs over rows and columns both ways, smooths a plane and keeps its edges.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kit/buffer.h"
#include "kit/fast_math.h"
#include "kit/guided_filter.h"

namespace {

// The next output of a line: between the last one and the sample, nearer to the sample the more they differ.
float Step(float last, float sample, const float* weights) {
  const auto difference = static_cast<int32_t>((sample - last) * 255);
  // The index is the difference in steps of 1/255, and the limit keeps it inside the table of 256
  // weights.
  const float weight = weights[std::min(std::abs(difference), 255)];
  // A weight of 0.8 takes 0.5 and a sample of 0.6 to 0.12 + 0.4 = 0.52.
  return std::fma(1 - weight, sample, last * weight);
}

struct Map {
  float* data;
  int64_t stride, width, height;
  float* Row(int64_t y) const { return data + y * stride; }
};

Map MapOf(const OwnedBuffer& buffer) {
  return {reinterpret_cast<float*>(buffer->data), buffer->stride, buffer->width, buffer->height};
}

void AlongRow(float* row, int64_t width, bool forwards, const float* weights) {
  if (forwards) {
    // Works in place: row[x - 1] is already an output, which carries earlier samples along the
    // whole line. The first sample has nothing before it and stays.
    for (int64_t x = 1; x < width; ++x) row[x] = Step(row[x - 1], row[x], weights);
  } else {
    for (int64_t x = width - 2; x >= 0; --x) row[x] = Step(row[x + 1], row[x], weights);
  }
}

// Columns left to right of the map, a row after the other.
void AlongColumns(const Map& map, int64_t left, int64_t right, bool down, const float* weights) {
  // Rows must be taken in this order, as each reads the finished one before it. Upwards with 4
  // rows, i = 1 is row 2 and reads row 3.
  for (int64_t i = 1; i < map.height; ++i) {
    const int64_t y = down ? i : map.height - 1 - i;
    const float* last = map.Row(down ? y - 1 : y + 1);
    float* row = map.Row(y);
    for (int64_t x = left; x < right; ++x) row[x] = Step(last[x], row[x], weights);
  }
}

}  // namespace

Result BK_RecursiveEdgeFilter(TMemHandle memory, BK_ThreadPool* pool, BK_Buffer* plane, float lambda, float sigma) {
  if (plane == nullptr || plane->code != kit::kU8) return kErrorInvalidArgument;
  if (plane->width < 1 || plane->height < 1) return kOk;
  OwnedBuffer first(memory, kit::kF32, plane->width, plane->height),
      second(memory, kit::kF32, plane->width, plane->height), input(memory, kit::kF32, plane->width, plane->height);
  if (!first || !second || !input) return kErrorNoMemory;
  float weights[256];
  // sigma must not be 0. A small one makes the weights fall faster, so weaker edges survive.
  const float fall = -0.5f / (sigma * sigma);
  for (int i = 0; i < 256; ++i) {
    const float u = static_cast<float>(i) / 255;
    // With sigma 0.1, a difference of 51 is u = 0.2 and gives an exponent of -2, so about 0.14 *
    // lambda.
    weights[i] = lambda * BK_FastExp(u * (u * fall));
  }
  TRY(BK_ConvertBufferU8F32(plane, input.get()));
  TRY(BK_CopyBuffer(input.get(), first.get()));
  // Two copies, because each chain of passes overwrites its buffer and the untouched input is
  // needed at the end.
  TRY(BK_CopyBuffer(input.get(), second.get()));

  const Map a = MapOf(input), b = MapOf(first), c = MapOf(second);
  // A row depends on no other row, so the stripes can split them freely; for the column passes the
  // same holds between columns.
  const auto rows = [&](const Map& map, bool forwards) {
    kit::RunStripes(pool, map.height, 1, [&](int64_t, int64_t top, int64_t bottom) {
      for (int64_t y = top; y < bottom; ++y) AlongRow(map.Row(y), map.width, forwards, weights);
    });
  };
  const auto columns = [&](const Map& map, bool down) {
    kit::RunStripes(pool, map.width, 1,
                    [&](int64_t, int64_t left, int64_t right) { AlongColumns(map, left, right, down, weights); });
  };
  // One chain runs right and then down, the other up and then left, so together they reach a
  // sample from opposite sides. Within a chain the second pass works on the result of the first.
  rows(b, true);
  columns(b, true);
  columns(c, false);
  rows(c, false);
  kit::RunStripes(pool, a.height, 1, [&](int64_t, int64_t top, int64_t bottom) {
    for (int64_t y = top; y < bottom; ++y) {
      float* row = a.Row(y);
      const float *one = b.Row(y), *other = c.Row(y);
      // Both chains contain the sample itself, so a share of the input is taken off before
      // scaling. A flat area keeps its value: 0.5 with lambda 0.8 gives (1 - 0.1) / 1.8 = 0.5.
      for (int64_t x = 0; x < a.width; ++x) row[x] = std::fma(-row[x], 1 - lambda, one[x] + other[x]) / (1 + lambda);
    }
  });
  return BK_ConvertBufferU8F32(input.get(), plane);
}
