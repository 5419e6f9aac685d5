#include "skinmask/clean_up.h"

#include <algorithm>
#include <cstdlib>

#include "face/landmarks.h"
#include "kit/box_sums.h"
#include "kit/rows.h"

namespace skinmask {
namespace {

using namespace face::landmarks;

// Labels that turn out to be one region; the smallest stands for it.
class Labels {
 public:
  Labels(TMemHandle memory, int64_t most) : parent_(memory, most) {}
  explicit operator bool() const { return static_cast<bool>(parent_); }
  int32_t count() const { return count_; }
  int32_t New() {
    if (count_ + 2 >= parent_.size()) return -1;
    parent_[count_] = count_;
    return count_++;
  }
  int32_t RootOf(int32_t label) {
    while (parent_[label] != label) label = parent_[label] = parent_[parent_[label]];
    return label;
  }
  int32_t Join(int32_t a, int32_t b) {
    a = RootOf(a), b = RootOf(b);
    return parent_[std::max(a, b)] = std::min(a, b);
  }

 private:
  MemBlock<int32_t> parent_;
  int32_t count_ = 0;
};

// One label a pixel, -1 where the mask is `none`. Labels of one region are joined. False when there are too many.
bool SkinMask_LabelRegions(const BK_Plane& mask, uint8_t none, Labels* labels, int32_t* out) {
  const int64_t width = mask.width;
  std::fill_n(out, width, -1);
  for (int64_t y = 1; y < mask.height; ++y) {
    const uint8_t* from = mask.data + y * mask.pitch;
    int32_t *row = out + y * width, *above = row - width;
    row[0] = -1;
    for (int64_t x = 1; x < width; ++x) {
      if (from[x] == none) {
        row[x] = -1;
        continue;
      }
      const int32_t right = x + 1 < width ? above[x + 1] : -1, left = above[x - 1] >= 0 ? above[x - 1] : row[x - 1];
      int32_t label = above[x] >= 0             ? above[x]
                      : right >= 0 && left >= 0 ? labels->Join(right, left)
                                                : std::max(right, left);
      if (label < 0 && (label = labels->New()) < 0) return false;
      row[x] = label;
    }
  }
  return true;
}

kit::Point SkinMask_ToUpright(kit::Point p, int turn, const BK_Plane& mask) {
  const auto right = static_cast<int32_t>(mask.width - 1), bottom = static_cast<int32_t>(mask.height - 1);
  switch (turn) {
    case 1:
      return {bottom - p.y, p.x};
    case 2:
      return {right - p.x, bottom - p.y};
    case 3:
      return {p.y, right - p.x};
    default:
      return p;
  }
}

kit::Rect SkinMask_ToUpright(const kit::Rect& r, int turn, const BK_Plane& mask) {
  const kit::Point a = SkinMask_ToUpright(kit::Point{r.left, r.top}, turn, mask),
                   b = SkinMask_ToUpright(kit::Point{r.right, r.bottom}, turn, mask);
  return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

// ---- Thin strands ----

// Runs of one pixel go everywhere; those shorter than `shortest` only outside the face's columns, and in rows above it.
struct Protected {
  int64_t left, top, right, shortest;
};

Protected ProtectedBy(const SkinMaskFace& face) {
  const auto above = [](int64_t brow, int64_t chin) { return std::max<int64_t>(0, 2 * brow - chin); };
  const kit::Point* p = face.points;
  if (face.count == 16) {
    return {p[SkinMaskAnchors::kCheek1].x, above(p[SkinMaskAnchors::kBrow1].y, p[SkinMaskAnchors::kChin].y),
            p[SkinMaskAnchors::kCheek2].x, 5};
  }
  if (face.count == 95) {
    return {p[In95(kJaw1 + 2)].x, above(p[In95(kBrow1Top)].y, p[In95(kChin)].y), p[In95(kJaw2 - 2)].x, 5};
  }
  return {face.rect.left, std::max<int64_t>(0, face.rect.top - face.height() / 5), face.rect.right, 4};
}

// Clears the runs of 255 in a line that `is_loose(start, end)` picks. One that reaches the line's end stays.
template <typename IsLoose>
void ClearRuns(uint8_t* line, int64_t step, int64_t length, IsLoose&& is_loose) {
  for (int64_t i = 0; i < length; ++i) {
    if (line[i * step] != 255) continue;
    const int64_t start = i;
    while (i < length && line[i * step] == 255) ++i;
    if (i == length || !is_loose(start, i)) continue;
    for (int64_t j = start; j < i; ++j) line[j * step] = 0;
  }
}

void SkinMask_RemoveShortRuns(const Protected& box, BK_Plane* mask) {
  for (int64_t y = 0; y < mask->height; ++y) {
    ClearRuns(mask->data + y * mask->pitch, 1, mask->width, [&](int64_t start, int64_t end) {
      const bool at_face = start <= box.right && end >= box.left && y >= box.top;
      return end - start == 1 || (end - start < box.shortest && !at_face);
    });
  }
  for (int64_t x = 0; x < mask->width; ++x) {
    ClearRuns(mask->data + x, mask->pitch, mask->height, [&](int64_t start, int64_t end) {
      const bool at_face = x >= box.left && x <= box.right;
      return end - start == 1 || (end - start < box.shortest && !at_face);
    });
  }
}

// ---- Regions that stay ----

// The region that fills most of the face's rectangle, among the three largest that touch it.
int64_t FindMain(const Regions& regions, const kit::Rect& face) {
  int64_t largest[3] = {-1, -1, -1};
  for (int64_t i = 0; i < regions.count(); ++i) {
    const SkinRegion& r = regions[i];
    if (r.left >= face.right || r.right <= face.left || r.top >= face.bottom || r.bottom <= face.top) continue;
    int64_t candidate = i;
    for (int64_t& kept : largest) {
      if (kept < 0 || regions[candidate].area > regions[kept].area) std::swap(kept, candidate);
      if (candidate < 0) break;
    }
  }
  int64_t main = 0, most = 0;
  for (const int64_t i : largest) {
    if (i < 0) break;
    const SkinRegion& r = regions[i];
    int64_t inside = 0;
    for (int64_t y = std::max(r.top, face.top); y < std::min(r.bottom, face.bottom); ++y) {
      for (int64_t x = std::max(r.left, face.left); x < std::min(r.right, face.right); ++x)
        inside += regions.At(x, y) == i;
    }
    if (inside > most) main = i, most = inside;
  }
  return main;
}

// Decides with everything turned upright.
class Keeper {
 public:
  Keeper(const SkinMaskFace& face, const BK_Plane& mask, const SkinRegion& main, KeepRegions keep)
      : mask_(mask),
        keep_(keep),
        turn_(kBandTurns.Of(face.roll)),
        face_(SkinMask_ToUpright(face.rect, turn_, mask)),
        main_(Turned(main)),
        has_points_(face.has_anchors()) {
    if (!has_points_) return;
    kit::Rect box = {static_cast<int32_t>(mask.width), static_cast<int32_t>(mask.height), 0, 0};
    for (int64_t i = 0; i < face.count; ++i) {
      const kit::Point p = face.points[i];
      box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x), std::max(box.bottom, p.y)};
    }
    points_ = SkinMask_ToUpright(box, turn_, mask);
  }

  bool Keeps(const SkinRegion& region) const {
    const SkinRegion r = Turned(region);
    return (r.area > 19 && (keep_ == KeepRegions::kBelowFace ? IsBelow(r) : IsWithin(r))) ||
           (has_points_ && IsPatch(r));
  }

 private:
  SkinRegion Turned(const SkinRegion& r) const {
    const kit::Rect box = SkinMask_ToUpright(kit::Rect{r.left, r.top, r.right, r.bottom}, turn_, mask_);
    const kit::Point centre = SkinMask_ToUpright(kit::Point{r.x, r.y}, turn_, mask_);
    return {box.left, box.top, box.right, box.bottom, r.area, centre.x, centre.y};
  }
  bool IsBelow(const SkinRegion& r) const {
    return main_.bottom <= r.y && std::abs(r.x - main_.x) < (face_.right - face_.left) / 3 &&
           r.top - main_.bottom < (face_.bottom - face_.top) / 10;
  }
  bool IsWithin(const SkinRegion& r) const {
    return r.x > face_.left && r.x < face_.right && std::abs(r.x - main_.x) < (face_.right - face_.left) / 2 &&
           r.bottom - main_.top > -12;
  }
  // A smaller piece of skin among the landmarks: a cheek behind hair or glasses.
  bool IsPatch(const SkinRegion& r) const {
    return r.area > 10 && r.area < main_.area / 2 && r.bottom < points_.bottom && r.bottom >= points_.top - 11 &&
           r.left >= points_.left - 9 && r.right <= points_.right + 9 && r.x > points_.left && r.x < points_.right;
  }

  const BK_Plane& mask_;
  KeepRegions keep_;
  int turn_;
  kit::Rect face_;
  SkinRegion main_;
  bool has_points_;
  kit::Rect points_ = {};
};

void ClearLoneBorder(BK_Plane* mask) {
  const int64_t right = mask->width - 1, bottom = mask->height - 1;
  const auto row = [mask](int64_t y) { return mask->data + y * mask->pitch; };
  if (right < 1 || bottom < 1) return;
  for (int64_t y = 0; y <= bottom; ++y) {
    if (row(y)[0] == 255 && row(y)[1] != 255) row(y)[0] = 0;
    if (row(y)[right] == 255 && row(y)[right - 1] != 255) row(y)[right] = 0;
  }
  for (int64_t x = 0; x <= right; ++x) {
    if (row(0)[x] == 255 && row(1)[x] != 255) row(0)[x] = 0;
    if (row(bottom)[x] == 255 && row(bottom - 1)[x] != 255) row(bottom)[x] = 0;
  }
}

}  // namespace

Result Regions::Find(TMemHandle memory, const BK_Plane& mask, Kind kind) {
  width_ = mask.width;
  regions_.reset();
  labels_ = MemBlock<int32_t>(memory, mask.width * mask.height);
  Labels labels(memory, std::max<int64_t>(1024, mask.width * mask.height / 32));
  if (!labels_ || !labels) return kErrorNoMemory;
  if (!SkinMask_LabelRegions(mask, kind == Kind::kSkin ? 0 : 255, &labels, labels_.get())) return kOk;

  MemBlock<int32_t> index(memory, std::max(labels.count(), 1));
  if (!index) return kErrorNoMemory;
  int32_t count = 0;
  for (int32_t i = 0; i < labels.count(); ++i) {
    const int32_t root = labels.RootOf(i);
    index[i] = root == i ? count++ : index[root];
  }
  return count > 0 ? Measure(memory, mask, index.get(), count) : Result(kOk);
}

// Gives every pixel its region's index in place of a label.
Result Regions::Measure(TMemHandle memory, const BK_Plane& mask, const int32_t* index, int32_t count) {
  struct Sum {
    int64_t x, y;
  };
  auto regions = MemBlock<SkinRegion>(memory, count);
  auto sums = MemBlock<Sum>::Zeroed(memory, count);
  if (!regions || !sums) return kErrorNoMemory;
  std::fill_n(regions.get(), count, SkinRegion{INT32_MAX, INT32_MAX, -1, -1, 0, 0, 0});
  for (int32_t y = 1; y < mask.height; ++y) {
    int32_t* row = labels_.get() + y * mask.width;
    for (int32_t x = 1; x < mask.width; ++x) {
      if (row[x] < 0) continue;
      row[x] = index[row[x]];
      SkinRegion& r = regions[row[x]];
      r.left = std::min(r.left, x), r.right = std::max(r.right, x);
      r.top = std::min(r.top, y), r.bottom = y;
      if (x == mask.width - 1 || y == mask.height - 1) continue;
      ++r.area;
      sums[row[x]].x += x, sums[row[x]].y += y;
    }
  }
  for (int32_t i = 0; i < count; ++i) {
    SkinRegion& r = regions[i];
    r.x = static_cast<int32_t>(r.area > 0 ? sums[i].x / r.area : (r.left + r.right) / 2);
    r.y = static_cast<int32_t>(r.area > 0 ? sums[i].y / r.area : (r.top + r.bottom) / 2);
  }
  regions_ = std::move(regions);
  return kOk;
}

Result SkinMask_CleanupRegions(TMemHandle memory, const SkinMaskFace& face, KeepRegions keep, BK_Plane* mask) {
  SkinMask_RemoveShortRuns(ProtectedBy(face), mask);
  Regions regions;
  TRY(regions.Find(memory, *mask, Regions::Kind::kSkin));
  if (regions.count() == 0) return kOk;
  auto stays = MemBlock<bool>(memory, regions.count());
  if (!stays) return kErrorNoMemory;
  const int64_t main = FindMain(regions, face.rect);
  const Keeper keeper(face, *mask, regions[main], keep);
  for (int64_t i = 0; i < regions.count(); ++i) stays[i] = i == main || keeper.Keeps(regions[i]);
  for (int64_t y = 0; y < mask->height; ++y) {
    uint8_t* row = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < mask->width; ++x) {
      const int32_t region = regions.At(x, y);
      if (row[x] == 255 && region >= 0 && !stays[region]) row[x] = 0;
    }
  }
  ClearLoneBorder(mask);
  return kOk;
}

Result SkinMask_FillEnclosedRegions(TMemHandle memory, BK_Plane* mask) {
  Regions holes;
  TRY(holes.Find(memory, *mask, Regions::Kind::kHoles));
  for (int64_t i = 0; i < holes.count(); ++i) {
    const SkinRegion& r = holes[i];
    if (r.left < 2 || r.top < 2 || r.right >= mask->width - 2 || r.bottom >= mask->height - 2) continue;
    for (int64_t y = r.top; y <= r.bottom; ++y) {
      for (int64_t x = r.left; x <= r.right; ++x) {
        if (holes.At(x, y) == i) mask->data[y * mask->pitch + x] = 255;
      }
    }
  }
  return kOk;
}

Result SkinMask_MeanThreshold(TMemHandle memory, BK_Plane* mask) {
  constexpr int64_t kRadius = 2;
  constexpr uint32_t kShare = 65536 / 25, kLow = 100, kHigh = 130;
  const int64_t width = mask->width, height = mask->height;
  OwnedPlane copy(memory, width, height);
  using Sums = kit::BoxSums<kit::BoxSamples<uint8_t>, uint16_t>;
  const kit::BoxWindow window = {kRadius, kRadius};
  MemBlock<uint8_t> work(memory, Sums::WorkBytes(width, window));
  if (!copy || !work) return kErrorNoMemory;
  BK_CopyRows(copy->data, copy->pitch, mask->data, mask->pitch, width, height);
  Sums sums({copy->data, copy->pitch}, width, height, window, kit::BoxEdge::kRepeat, work.get());
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* own = copy->data + y * copy->pitch;
    uint8_t* to = mask->data + y * mask->pitch;
    const uint32_t* sum = sums.Row(y);
    const bool inner_row = y >= kRadius && y < height - kRadius;
    for (int64_t x = 0; x < width; ++x) {
      // Pixels at the border speak for themselves.
      const bool inner = inner_row && x >= kRadius && x < width - kRadius;
      const uint32_t mean = inner ? sum[x] * kShare >> 16 : own[x];
      to[x] = mean > kHigh ? 255 : mean < kLow ? 0 : own[x];
    }
  }
  return kOk;
}

Result SkinMask_Close(TMemHandle memory, BK_Plane* mask) {
  // Both steps over 3 x 3 pixels, with a frame of 0 around the mask so that it may grow over its own border.
  const int64_t width = mask->width, height = mask->height, pitch = width + 4;
  auto rows = MemBlock<uint8_t>::Zeroed(memory, pitch * (height + 4));
  auto grown = MemBlock<uint8_t>::Zeroed(memory, pitch * (height + 4));
  if (!rows || !grown) return kErrorNoMemory;
  const auto window = [pitch](const uint8_t* from, uint8_t* to, int64_t first, int64_t last, int64_t count,
                              uint8_t* scratch, auto choose) {
    for (int64_t y = first; y < last; ++y) {
      const uint8_t* row = from + y * pitch;
      choose(row - pitch, row, pitch, scratch);
      choose(scratch, row + pitch, pitch, scratch);
      uint8_t* out = to + y * pitch + 1;
      choose(scratch, scratch + 1, count, out);
      choose(out, scratch + 2, count, out);
    }
  };
  MemBlock<uint8_t> scratch(memory, pitch);
  if (!scratch) return kErrorNoMemory;
  BK_CopyRows(rows.get() + 2 * pitch + 2, pitch, mask->data, mask->pitch, width, height);
  window(rows.get(), grown.get(), 1, height + 3, width + 2, scratch.get(), kit::LargerOfRows);
  window(grown.get(), rows.get(), 2, height + 2, width + 2, scratch.get(), kit::SmallerOfRows);
  BK_CopyRows(mask->data, mask->pitch, rows.get() + 2 * pitch + 2, pitch, width, height);
  return kOk;
}

}  // namespace skinmask
