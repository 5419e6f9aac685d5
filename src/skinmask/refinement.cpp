#include "skinmask/refinement.h"

#include <algorithm>
#include <bit>

#include "kit/colour_histogram.h"
#include "kit/fast_math.h"
#include "skinmask/graph_cut.h"

namespace skinmask {
namespace {

constexpr int32_t kForceUnit = 1 << 16;
// More than any pixel's neighbours can bring.
constexpr int64_t kMostForce = 1 << 30;

// Neighbours that both take part hold together by full / (1 + difference^2): of luma in pictures with pairs, else of
// all components.
template <typename TakesPart>
void LinkNeighbours(const FacePicture& picture, int32_t full, TakesPart&& takes_part, SkinFlowGraph* cut) {
  int32_t weights[256];
  for (int32_t d = 0; d < 256; ++d) weights[d] = full / (1 + d * d);
  const bool by_luma = picture.colours() == Colours::kPairs;
  const int64_t width = picture.width(), height = picture.height();
  for (int64_t y = 0; y < height; ++y) {
    const int64_t next = y + 1 < height ? y + 1 : y;
    const uint8_t *row = picture.Y(y), *below = picture.Y(next);
    const auto weight = [&](int64_t x0, int64_t x1, int64_t y1) {
      const int32_t d = std::abs(row[x0] - (y1 == y ? row : below)[x1]);
      if (by_luma) return weights[d];
      const int32_t u = picture.U(y)[x0] - picture.U(y1)[x1], v = picture.V(y)[x0] - picture.V(y1)[x1];
      return full / (1 + d * d + u * u + v * v);
    };
    for (int64_t x = 0; x < width; ++x) {
      if (!takes_part(x, y)) continue;
      if (y + 1 < height && takes_part(x, y + 1)) cut->LinkDown(x, y, weight(x, x, next));
      if (x + 1 < width && takes_part(x + 1, y)) cut->LinkRight(x, y, weight(x, x + 1, y));
    }
  }
}

// Rounded; 15 for what was never seen.
int32_t UnlikeOf(float log_all, int64_t seen) {
  return seen == 0 ? 15 : static_cast<int32_t>(static_cast<double>(log_all - SkinMath_LnInt(seen)) + 0.5);
}

// How much a pixel is drawn to each side.
struct Pull {
  int64_t skin, background;
};

// How much each colour looks like the skin of a soft mask: how common it is there, and how near to the mean.
class Likeness {
 public:
  Likeness(TMemHandle memory, const FacePicture& picture, const BK_Plane& mask)
      : votes_(picture.colours() == Colours::kPairs ? kit::ColourHistogram(memory, 8, 32, 32)
                                                    : kit::ColourHistogram(memory, 16, 16, 16)) {
    if (!votes_) return;
    for (int64_t y = 0; y < picture.height(); ++y) {
      const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y);
      const uint8_t* m = mask.data + y * mask.pitch;
      for (int64_t x = 0; x < picture.width(); ++x) {
        if (m[x] != 0) most_ = std::max(most_, votes_.Vote(row_y[x], row_u[x], row_v[x], m[x]));
      }
    }
    bins_ = MemBlock<Bin>(memory, votes_.size());
    if (!bins_) return;
    const float log_most = SkinMath_LnInt(most_);
    const int64_t share = (picture.colours() == Colours::kPairs ? 20 : 10) * kOne / std::max<int64_t>(most_, 1);
    for (int64_t i = 0; i < votes_.size(); ++i) {
      bins_[i] = {UnlikeOf(log_most, votes_[i]), static_cast<int32_t>(votes_[i] * share)};
    }
    // (value - mean)^2 / (variance + 1) of each component, in 16 bits of fraction.
    const SkinColourStats stats = SkinMask_MaskedColourStats(picture, mask);
    for (int c = 0; c < 3; ++c) {
      const int64_t unit = 65536 / (stats.variance[c] + 1);
      for (int64_t i = 0; i < 256; ++i) {
        far_[c][i] = static_cast<uint32_t>((i - stats.mean[c]) * (i - stats.mean[c]) * unit);
      }
    }
  }
  explicit operator bool() const { return static_cast<bool>(bins_); }
  bool HasSkin() const { return most_ > 0; }

  Pull Of(uint8_t y, uint8_t u, uint8_t v) const {
    const Bin& bin = bins_[votes_.BinOf(y, u, v)];
    const int64_t distance = int64_t{far_[0][y]} + far_[1][u] + far_[2][v];
    const int64_t near = 10 * kOne / static_cast<uint32_t>((distance >> 16) + 1);
    return {(near + bin.like) >> 24, ((distance >> 17) * 13107 + int64_t{bin.unlike} * 52428) >> 16};
  }

 private:
  static constexpr uint32_t kOne = 1 << 24;
  struct Bin {
    int32_t unlike;  // 0 to about 15
    int32_t like;    // in 24 bits of fraction
  };
  kit::ColourHistogram votes_;
  int64_t most_ = 0;
  MemBlock<Bin> bins_;
  uint32_t far_[3][256];
};

}  // namespace

float SkinMath_LnInt(int64_t value) {
  if (value < 2) return 0;
  // The table knows 13 bits.
  const int dropped = std::max(static_cast<int>(std::bit_width(static_cast<uint64_t>(value - 1))) - 13, 0);
  return BK_FastLog(static_cast<float>(value >> dropped << dropped));
}

Result SkinMask_GraphCutRefine(TMemHandle memory, const FacePicture& picture, const int32_t* outside, BK_Plane* mask) {
  const int64_t width = picture.width(), height = picture.height();
  if (picture.colours() == Colours::kYuv) return kSkinMaskInvalidParameter;
  if (width * height > SkinFlowGraph::kMostNodes - 10) return kSkinMaskTooLarge;
  const Likeness likeness(memory, picture, *mask);
  SkinFlowGraph cut(memory, width, height);
  if (!likeness || !cut) return kErrorNoMemory;
  const bool pairs = picture.colours() == Colours::kPairs;
  if (pairs && !likeness.HasSkin()) return kSkinMaskFlatFrame;

  for (int64_t y = 0; y < height; ++y) {
    const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y);
    const uint8_t* m = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < width; ++x) {
      Pull pull = likeness.Of(row_y[x], row_u[x], row_v[x]);
      if (pairs) {
        pull.skin += m[x] * 100 >> 8;
        pull.background += 2 * int64_t{outside[y * width + x]};
      } else if (m[x] == 0) {
        pull = {0, pull.background + 50};
      } else if (m[x] == 255) {
        pull.skin += 100;
      }
      cut.SetForces(x, y, pull.skin * kForceUnit, std::min(pull.background * kForceUnit, kMostForce));
    }
  }
  LinkNeighbours(
      picture, (pairs ? 450 : 2250) * kForceUnit, [](int64_t, int64_t) { return true; }, &cut);
  cut.Solve();
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t x = 0; x < width; ++x) mask->data[y * mask->pitch + x] = cut.IsSkin(x, y) ? 255 : 0;
  }
  return kOk;
}

// ---- From frame to frame ----

SkinCutModel::SkinCutModel(TMemHandle memory, const FacePicture& picture, const BK_Plane& mask)
    : bits_(picture.colours() == Colours::kBgr ? 4 : 5) {
  for (Side* side : {&skin_, &other_}) side->bins = MemBlock<int64_t>::Zeroed(memory, int64_t{1} << 3 * bits_);
  if (!*this) return;
  for (int64_t y = 0; y < picture.height(); ++y) {
    const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y), *m = mask.data + y * mask.pitch;
    for (int64_t x = 0; x < picture.width(); ++x) {
      if (m[x] != 0 && m[x] != 255) continue;
      Side& side = m[x] == 255 ? skin_ : other_;
      ++side.bins[BinOf(row_y[x], row_u[x], row_v[x])];
      ++side.total;
    }
  }
}

void SkinCutModel::AddFaded(const SkinCutModel& before) {
  const auto add = [](Side* side, const Side& old) {
    for (int64_t i = 0; i < side->bins.size(); ++i) side->bins[i] += 7 * old.bins[i] >> 3;
    side->total += 7 * old.total >> 3;
  };
  add(&skin_, before.skin_);
  add(&other_, before.other_);
}

void SkinCutModel::Join(const SkinCutModel& kept) {
  for (int64_t i = 0; i < skin_.bins.size(); ++i) skin_.bins[i] += kept.skin_.bins[i];
  skin_.total += kept.skin_.total;
  std::copy_n(kept.other_.bins.get(), other_.bins.size(), other_.bins.get());
  other_.total = kept.other_.total;
}

SkinCutModel::Unlike SkinCutModel::Judge(uint8_t y, uint8_t u, uint8_t v) const {
  const int64_t bin = BinOf(y, u, v);
  return {UnlikeOf(SkinMath_LnInt(skin_.total), skin_.bins[bin]),
          UnlikeOf(SkinMath_LnInt(other_.total), other_.bins[bin])};
}

namespace {

constexpr uint8_t kUndecided = 128;

// Five pixels to each side of the mask's borders are undecided, and five along the picture's own.
void SkinMask_MarkUndecidedBand(const BK_Plane& last, BK_Plane* band) {
  constexpr int64_t kReach = 4;
  const int64_t width = last.width, height = last.height;
  BK_CopyRows(band->data, band->pitch, last.data, last.pitch, width, height);
  const auto is_skin = [&last](int64_t x, int64_t y) { return last.data[y * last.pitch + x] == 255; };
  const auto mark = [&](int64_t x0, int64_t y0, int64_t x1, int64_t y1) {
    for (int64_t y = std::max<int64_t>(y0, 0); y <= std::min(y1, height - 1); ++y) {
      for (int64_t x = std::max<int64_t>(x0, 0); x <= std::min(x1, width - 1); ++x) {
        band->data[y * band->pitch + x] = kUndecided;
      }
    }
  };
  for (int64_t x = 0; x < width; ++x) {
    if (is_skin(x, 0)) mark(x, 0, x, kReach);
    if (is_skin(x, height - 1)) mark(x, height - 1 - kReach, x, height - 1);
  }
  for (int64_t y = 0; y < height; ++y) {
    if (is_skin(0, y)) mark(0, y, kReach, y);
    if (is_skin(width - 1, y)) mark(width - 1 - kReach, y, width - 1, y);
  }
  for (int64_t y = 1; y < height - 1; ++y) {
    for (int64_t x = 1; x < width - 1; ++x) {
      if (!is_skin(x, y)) continue;
      if (is_skin(x, y - 1) && is_skin(x - 1, y) && is_skin(x + 1, y) && is_skin(x, y + 1)) continue;
      mark(x - kReach, y, x + kReach, y);
      mark(x, y - kReach, x, y + kReach);
    }
  }
}

}  // namespace

Result SkinMask_GraphCutBand(TMemHandle memory, const FacePicture& picture, const BK_Plane& last,
                             const SkinCutModel& colours, BK_Plane* mask) {
  const int64_t width = picture.width(), height = picture.height();
  if (width < 5 || height < 5) return kSkinMaskInvalidParameter;
  OwnedPlane band(memory, width, height);
  if (!band) return kErrorNoMemory;
  SkinMask_MarkUndecidedBand(last, band.get());
  const auto undecided = [&band](int64_t x, int64_t y) { return band->data[y * band->pitch + x] == kUndecided; };
  SkinFlowGraph cut(memory, width, height);
  if (!cut) return kErrorNoMemory;
  int64_t count = 0;
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y);
    for (int64_t x = 0; x < width; ++x) {
      if (!undecided(x, y)) continue;
      ++count;
      const SkinCutModel::Unlike unlike = colours.Judge(row_y[x], row_u[x], row_v[x]);
      cut.SetForces(x, y, unlike.other * kForceUnit, unlike.skin * kForceUnit);
    }
  }
  if (count > SkinFlowGraph::kMostNodes - 50) return kSkinMaskTooLarge;
  LinkNeighbours(picture, (picture.colours() == Colours::kPairs ? 50 : 150) * kForceUnit, undecided, &cut);
  cut.Solve();
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = band->data + y * band->pitch;
    uint8_t* to = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < width; ++x) to[x] = from[x] == 255 || (undecided(x, y) && cut.IsSkin(x, y)) ? 255 : 0;
  }
  return kOk;
}

}  // namespace skinmask
