#include "features/skinmask/refinement.h"

#include <algorithm>
#include <bit>

#include "features/skinmask/graph_cut.h"
#include "kit/colour_histogram.h"
#include "kit/fast_math.h"

namespace skinmask {
namespace {

constexpr int64_t kForceUnit = 1 << 16;
// More than any pixel's neighbours can bring.
constexpr int64_t kMostForce = 1 << 30;

// Neighbours hold together by full / (1 + difference^2).
void LinkNeighbours(const FacePicture& picture, int32_t full, GridCut* cut) {
  int32_t weights[256];
  for (int32_t d = 0; d < 256; ++d) weights[d] = full / (1 + d * d);
  const int64_t width = picture.width(), height = picture.height();
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t *row = picture.Y(y), *below = picture.Y(y + 1 < height ? y + 1 : y);
    for (int64_t x = 0; x < width; ++x) {
      if (y + 1 < height) cut->LinkDown(x, y, weights[std::abs(row[x] - below[x])]);
      if (x + 1 < width) cut->LinkRight(x, y, weights[std::abs(row[x] - row[x + 1])]);
    }
  }
}

// What a colour says, by its bin: how little it looks like skin (0 to about 15), and how much.
struct BinForce {
  int32_t unlike;
  int32_t like;  // in 24 bits of fraction
};

Result WeighBins(TMemHandle memory, const kit::ColourHistogram& skin, MemBlock<BinForce>* out) {
  int64_t most = 0;
  for (int64_t i = 0; i < skin.size(); ++i) most = std::max(most, skin[i]);
  if (most == 0) return kSkinMaskFlatFrame;
  *out = MemBlock<BinForce>(memory, skin.size());
  if (!*out) return kErrorNoMemory;
  const float log_most = LogOf(most);
  const int64_t share = 335544320 / most;
  for (int64_t i = 0; i < skin.size(); ++i) {
    const int64_t votes = skin[i];
    (*out)[i] = votes == 0 ? BinForce{15, 0}
                           : BinForce{static_cast<int32_t>(static_cast<double>(log_most - LogOf(votes)) + 0.5),
                                      static_cast<int32_t>(votes * share)};
  }
  return 0;
}

}  // namespace

float LogOf(int64_t value) {
  if (value < 2) return 0;
  // The table knows 13 bits.
  const int dropped = std::max(static_cast<int>(std::bit_width(static_cast<uint64_t>(value - 1))) - 13, 0);
  return BK_FastLog(static_cast<float>(value >> dropped << dropped));
}

Result CutSoftMask(TMemHandle memory, const FacePicture& picture, const int32_t* outside, BK_Plane* mask) {
  const int64_t width = picture.width(), height = picture.height();
  if (width * height > GridCut::kMostNodes - 10) return kSkinMaskTooLarge;
  kit::ColourHistogram skin(memory, 8, 32, 32);
  GridCut cut(memory, width, height);
  if (!skin || !cut) return kErrorNoMemory;
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y),
                  *m = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < width; ++x) {
      if (m[x] != 0) skin.Vote(row_y[x], row_u[x], row_v[x], m[x]);
    }
  }
  MemBlock<BinForce> bins;
  if (const Result result = WeighBins(memory, skin, &bins); result != 0) return result;

  // (value - mean)^2 / (variance + 1) of each channel, in 16 bits of fraction.
  const ColourStats stats = StatsOf(picture, *mask);
  uint32_t far[3][256];
  for (int c = 0; c < 3; ++c) {
    const int64_t unit = 65536 / (stats.variance[c] + 1);
    for (int64_t i = 0; i < 256; ++i) {
      far[c][i] = static_cast<uint32_t>((i - stats.mean[c]) * (i - stats.mean[c]) * unit);
    }
  }
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y),
                  *m = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < width; ++x) {
      const BinForce& bin = bins[skin.BinOf(row_y[x], row_u[x], row_v[x])];
      const int64_t distance = int64_t{far[0][row_y[x]]} + far[1][row_u[x]] + far[2][row_v[x]];
      const int64_t near = 167772160 / static_cast<uint32_t>((distance >> 16) + 1);
      const int64_t to_background =
          (((distance >> 17) * 13107 + int64_t{bin.unlike} * 52428) >> 16) + 2 * int64_t{outside[y * width + x]};
      const int64_t to_skin = ((near + bin.like) >> 24) + (m[x] * 100 >> 8);
      cut.SetForces(x, y, to_skin * kForceUnit, std::min(to_background * kForceUnit, kMostForce));
    }
  }
  LinkNeighbours(picture, 29491200, &cut);
  cut.Solve();
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t x = 0; x < width; ++x) mask->data[y * mask->pitch + x] = cut.IsSkin(x, y) ? 255 : 0;
  }
  return 0;
}

}  // namespace skinmask
