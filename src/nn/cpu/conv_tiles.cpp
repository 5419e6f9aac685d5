/*
 * Computes the sums of a convolution in vectors, with the code between the Highway namespace
 * macros built once for each target and the best one picked at run time. Tiles decides whether
 * output rows are taken singly or as one long run, Run cuts a run into tiles, Outputs takes the
 * blocks of outputs for a tile, and TileOf turns the tile's length into a template argument for
 * Tile, which sums and stores. Plane is the way for one input and one output, with a shorter path
 * for nine taps. The weights are read strictly in sequence, so they must lie as PackConvWeights
 * leaves them.
 */
#include "nn/cpu/conv_tiles.h"

#include <algorithm>
#include <cstring>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it has to follow the file
// when that is moved or renamed.
#define HWY_TARGET_INCLUDE "nn/cpu/conv_tiles.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace nncpu {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using D = hn::ScalableTag<float>;
using V = hn::Vec<D>;

// Registers: outputs x vectors hold sums, the rest one row of inputs and a weight.
#if HWY_TARGET == HWY_SSE4 || HWY_TARGET == HWY_AVX2
constexpr int kMostVectors = 3;
#else
// Four outputs by three vectors need 12 sums, 3 inputs and a weight, just the 16 registers of SSE4
// and AVX2. By four vectors it is 16 + 4 + 1 = 21, which asks for a set of 32.
constexpr int kMostVectors = 4;
#endif
constexpr int kMostVectorsAlone = 8;  // of a single output, as in depthwise layers

constexpr int MostVectors(int outputs) { return outputs == 1 ? kMostVectorsAlone : kMostVectors; }

// Where a tile's results go: a run of `count` values from column `x` of row `y` on. With gaps, the run goes on behind
// the row's end for rowStep - columns values that are dropped.
struct Spot {
  int64_t place;  // of the first output in the input's layout
  int64_t count;
  int64_t y, x;
  bool gaps;
};

void StoreWithGaps(const ConvTiles& k, const float* values, const Spot& spot, float* plane) {
  int64_t y = spot.y, x = spot.x;
  for (int64_t i = 0; i < spot.count;) {
    // With columns 6, rowStep 8 and a start at x = 6, length is 0 and i moves on by 2; values 2 to
    // 7 then fill the next row from column 0.
    const int64_t length = std::min(k.columns - x, spot.count - i);  // below 0 in a gap
    float* to = plane + y * k.columns + x;
    for (int64_t j = 0; j < length; ++j) to[j] = values[i + j];
    i += k.rowStep - x;
    x = 0;
    ++y;
  }
}

template <int kOutputs, int kVectors>
void Tile(const ConvTiles& k, int32_t first, const float* w, const Spot& spot) {
  const D d;
  // Array sizes need a constant, hence MaxLanes. Run spaces its tiles by Lanes, so both must be
  // equal or tiles would overlap or leave holes.
  constexpr int64_t N = hn::MaxLanes(D());
  V sum[kOutputs][kVectors];
#pragma GCC unroll 8
  for (int o = 0; o < kOutputs; ++o) {
    const V bias = hn::Set(d, k.bias != nullptr ? k.bias[first + o] : 0.0f);
#pragma GCC unroll 8
    for (int v = 0; v < kVectors; ++v) sum[o][v] = bias;
  }
  const float* plane = k.in + spot.place;
  for (int32_t c = 0; c < k.inputs; ++c, plane += k.inPitch) {
    for (int32_t t = 0; t < k.taps; ++t, w += kOutputs) {
      const float* from = plane + k.offset[t];
      V in[kVectors];
#pragma GCC unroll 8
      // Whole vectors are loaded even where spot.count ends earlier, which is why the input must
      // be readable beyond its last value. Each load serves all outputs of the block.
      for (int v = 0; v < kVectors; ++v) in[v] = hn::LoadU(d, from + v * N);
#pragma GCC unroll 8
      for (int o = 0; o < kOutputs; ++o) {
        const V weight = hn::Set(d, w[o]);
#pragma GCC unroll 8
        for (int v = 0; v < kVectors; ++v) sum[o][v] = hn::MulAdd(in[v], weight, sum[o][v]);
      }
    }
  }
  float* out = k.out + first * k.outPitch;
  if (!spot.gaps && spot.count == kVectors * N) {
    out += spot.y * k.columns + spot.x;
#pragma GCC unroll 8
    for (int o = 0; o < kOutputs; ++o) {
#pragma GCC unroll 8
      for (int v = 0; v < kVectors; ++v) hn::StoreU(sum[o][v], d, out + o * k.outPitch + v * N);
    }
    return;
  }
  // A tile that is not full goes through a buffer: whole vectors stored directly would run over
  // the row's end, and behind the last row into the next output's plane, where earlier results may
  // already stand.
  HWY_ALIGN float values[kOutputs][kVectors * N];
#pragma GCC unroll 8
  for (int o = 0; o < kOutputs; ++o) {
#pragma GCC unroll 8
    for (int v = 0; v < kVectors; ++v) hn::Store(sum[o][v], d, values[o] + v * N);
  }
  for (int o = 0; o < kOutputs; ++o, out += k.outPitch) {
    if (spot.gaps)
      StoreWithGaps(k, values[o], spot, out);
    else
      std::memcpy(out + spot.y * k.columns + spot.x, values[o], sizeof(float) * static_cast<size_t>(spot.count));
  }
}

template <int kOutputs, int kVectors = MostVectors(kOutputs)>
void TileOf(int64_t vectors, const ConvTiles& k, int32_t first, const float* w, const Spot& spot) {
  // Counts kVectors down until it equals the run-time number, so each length gets its own unrolled
  // Tile. A length above the starting kVectors would end here without any result.
  if constexpr (kVectors > 0) {
    if (vectors == kVectors) return Tile<kOutputs, kVectors>(k, first, w, spot);
    TileOf<kOutputs, kVectors - 1>(vectors, k, first, w, spot);
  }
}

// All outputs of one spot, while its inputs are near.
void Outputs(int64_t vectors, const ConvTiles& k, const Spot& spot) {
  const float* w = k.weights;
  const int64_t depth = int64_t{k.inputs} * k.taps;
  int32_t first = 0;
  // A full block uses up kOutputBlock * depth weights, so w then stands at the next block. The one
  // to three outputs left over have a narrower block, and with none left the switch does nothing.
  for (; first + kOutputBlock <= k.outputs; first += kOutputBlock, w += kOutputBlock * depth)
    TileOf<kOutputBlock>(vectors, k, first, w, spot);
  switch (k.outputs - first) {
    case 1:
      return TileOf<1>(vectors, k, first, w, spot);
    case 2:
      return TileOf<2>(vectors, k, first, w, spot);
    case 3:
      return TileOf<3>(vectors, k, first, w, spot);
  }
}

// A run of neighbouring places, cut into tiles of about equal length.
void Run(const ConvTiles& k, int64_t y, int64_t length, bool gaps) {
  const int64_t N = static_cast<int64_t>(hn::Lanes(D()));
  // The limit follows the widest block in use. With five outputs the last one is computed alone,
  // but still in tiles of at most kMostVectors, since all blocks share the same spots.
  const int64_t vectors = (length + N - 1) / N, most = MostVectors(k.outputs == 1 ? 1 : kOutputBlock);
  const int64_t tiles = (vectors + most - 1) / most;
  int64_t done = 0;
  for (int64_t i = 0; i < tiles; ++i) {
    // Spreads the vectors evenly: 5 vectors with a limit of 4 make two tiles, of 5 * 1 / 2 = 2 and
    // then 3 vectors, in place of 4 and 1.
    const int64_t next = vectors * (i + 1) / tiles;
    Spot spot = {y * k.rowStep + done * N, std::min(next * N, length) - done * N, y, done * N, gaps};
    if (gaps) {
      // In a run with gaps x counts on from the run's start, so it is split into row and column
      // here. The column may lie in a gap, which StoreWithGaps allows for.
      spot.y += spot.x / k.rowStep;
      spot.x %= k.rowStep;
    }
    Outputs(next - done, k, spot);
    done = next;
  }
}

void Tiles(const ConvTiles& k) {
  const int64_t N = static_cast<int64_t>(hn::Lanes(D()));
  const int64_t all = (k.rows - 1) * k.rowStep + k.columns;
  // Running through the gaps must save more than a tenth of the vectors. Ten rows of 9 columns,
  // rowStep 10 and 8 lanes: row by row takes 20 vectors, the long run of 99 places 13, and 130 <
  // 180 chooses the long run.
  const int64_t rowVectors = (k.columns + N - 1) / N * k.rows, allVectors = (all + N - 1) / N;
  if (k.rowStep == k.columns) {
    ConvTiles flat = k;  // no gaps: one long row
    flat.rows = 1;
    Run(flat, 0, all, false);
  } else if (allVectors * 10 < rowVectors * 9) {
    Run(k, 0, all, true);
  } else {
    for (int64_t y = 0; y < k.rows; ++y) Run(k, y, k.columns, false);
  }
}

void StoreUpTo(int64_t count, V values, float* to) {
  const D d;
  if (count >= static_cast<int64_t>(hn::Lanes(d))) return hn::StoreU(values, d, to);
  // Leaves the memory from to + count on as it is; there the next row or plane begins.
  hn::BlendedStore(values, hn::FirstN(d, static_cast<size_t>(count)), d, to);
}

void AnyPlane(const ConvTiles& k) {
  const D d;
  const V bias = hn::Set(d, k.bias != nullptr ? *k.bias : 0.0f);
  for (int64_t y = 0; y < k.rows; ++y) {
    for (int64_t x = 0; x < k.columns; x += static_cast<int64_t>(hn::Lanes(d))) {
      const float* from = k.in + y * k.rowStep + x;
      V sum = bias;
      for (int32_t t = 0; t < k.taps; ++t)
        sum = hn::MulAdd(hn::LoadU(d, from + k.offset[t]), hn::Set(d, k.weights[t]), sum);
      StoreUpTo(k.columns - x, sum, k.out + y * k.columns + x);
    }
  }
}

// Keeps a value in its register. Otherwise g++ reads it from memory again for every use.
HWY_INLINE V Held(V value) {
#if HWY_ARCH_X86
  // The empty instruction claims to change the register, so the compiler may not replace later
  // uses by the load.
  __asm__("" : "+v"(value.raw));
#elif HWY_ARCH_ARM
  __asm__("" : "+w"(value.raw));
#endif
  return value;
}

// 3 x 3 taps. Several output rows at a time share the input rows they have in common, when neighbouring rows of taps
// lie as far apart as neighbouring outputs (kShared).
template <int kRows, bool kShared>
void Rows3x3(const ConvTiles& k, int64_t y) {
  const D d;
  const V bias = hn::Set(d, k.bias != nullptr ? *k.bias : 0.0f);
  V weight[9];
#pragma GCC unroll 9
  for (int t = 0; t < 9; ++t) weight[t] = hn::Set(d, k.weights[t]);
  const int64_t columns = k.columns, rowStep = k.rowStep;
  const float* from = k.in + y * rowStep;
  float* out = k.out + y * columns;
  const float* tap[9];
  for (int t = 0; t < 9; ++t) tap[t] = from + k.offset[t];
  for (int64_t x = 0; x < columns; x += static_cast<int64_t>(hn::Lanes(d))) {
    V sum[kRows];
#pragma GCC unroll 4
    for (int r = 0; r < kRows; ++r) sum[r] = bias;
    if constexpr (kShared) {
#pragma GCC unroll 8
      // Input row i is tap row i - r of output row r: row 2 is tap row 2 for output 0, 1 for
      // output 1 and 0 for output 2. Four output rows thus load 6 input rows instead of 12, and
      // each sum still takes its taps in the order 0 to 8.
      for (int i = 0; i < kRows + 2; ++i) {
#pragma GCC unroll 3
        for (int j = 0; j < 3; ++j) {
          const V in = Held(hn::LoadU(d, tap[j] + i * rowStep + x));
#pragma GCC unroll 4
          for (int r = 0; r < kRows; ++r)
            if (i - r >= 0 && i - r < 3) sum[r] = hn::MulAdd(in, weight[3 * (i - r) + j], sum[r]);
        }
      }
    } else {
#pragma GCC unroll 9
      for (int t = 0; t < 9; ++t) sum[0] = hn::MulAdd(hn::LoadU(d, tap[t] + x), weight[t], sum[0]);
    }
#pragma GCC unroll 4
    for (int r = 0; r < kRows; ++r) StoreUpTo(columns - x, sum[r], out + r * columns + x);
  }
}

void Plane(const ConvTiles& k) {
  if (k.taps != 9) return AnyPlane(k);
  // Sharing reads tap rows 1 and 2 through the pointers of tap row 0, which holds only if each tap
  // lies one rowStep behind the tap three before it. Other layouts of nine taps go row by row with
  // their own offsets.
  const auto step = [&](int t) { return k.offset[t + 3] - k.offset[t] == k.rowStep; };
  int64_t y = 0;
  if (step(0) && step(1) && step(2) && step(3) && step(4) && step(5)) {
    for (; y + 4 <= k.rows; y += 4) Rows3x3<4, true>(k, y);
    if (y + 2 <= k.rows) Rows3x3<2, true>(k, y), y += 2;
  }
  for (; y < k.rows; ++y) Rows3x3<1, false>(k, y);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nncpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nncpu {

HWY_EXPORT(Tiles);
HWY_EXPORT(Plane);

void RunConvTiles(const ConvTiles& work) { HWY_DYNAMIC_DISPATCH(Tiles)(work); }
void RunConvPlane(const ConvTiles& work) { HWY_DYNAMIC_DISPATCH(Plane)(work); }

}  // namespace nncpu
#endif
