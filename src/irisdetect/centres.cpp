// Where an iris may be centred: the areas of an eye that get the most votes from its edges.
#include <algorithm>
#include <cmath>

#include "irisdetect/steps.h"
#include "kit/fill.h"
#include "platform/saturate.h"

namespace irisdetect {
namespace {

// Every edge votes for the centre of each circle it may belong to: towards the dark, as far away as the radius.
void Vote(const EyePlane& eye, const Radii& radii, uint8_t* votes) {
  constexpr int kBits = 10;  // positions and steps are in 22.10
  for (int64_t i = 0; i < eye.edge_count; ++i) {
    const Edge& edge = eye.edges[i];
    const auto gx = static_cast<float>(edge.gx), gy = static_cast<float>(edge.gy);
    const float unit = (1 << kBits) / std::sqrt(gx * gx + gy * gy);
    const auto dx = SaturatingRound<int>(gx * unit), dy = SaturatingRound<int>(gy * unit);
    const int least = static_cast<int>(radii.least), half = 1 << (kBits - 1);
    int x = (edge.x << kBits) + half + least * dx, y = (edge.y << kBits) + half + least * dy;
    for (int radius = least; radius <= radii.Last(); ++radius, x += dx, y += dy) {
      const int column = x >> kBits, row = y >> kBits;
      if (column < 0 || column >= eye.width || row < 0 || row >= eye.height) break;
      uint8_t& vote = votes[row * eye.width + column];
      vote += vote < 255;
    }
  }
}

// The mean of 3 x 3 pixels. The outermost ones stay.
void Smooth(const uint8_t* votes, int width, int height, uint8_t* out) {
  std::copy_n(votes, int64_t{width} * height, out);
  for (int y = 1; y < height - 1; ++y) {
    const uint8_t *const row = votes + y * width, *const above = row - width, *const below = row + width;
    for (int x = 1; x < width - 1; ++x) {
      const int sum = above[x - 1] + above[x] + above[x + 1] + row[x - 1] + row[x] + row[x + 1] + below[x - 1] +
                      below[x] + below[x + 1];
      out[y * width + x] = static_cast<uint8_t>(sum / 9);
    }
  }
}

// The largest value that more than a fifteenth of all pixels with votes reach.
int Threshold(const MemBlock<uint8_t>& votes) {
  Histogram counts = {};
  for (const uint8_t vote : votes) ++counts[vote];
  const int64_t voted = votes.size() - counts[0];
  int64_t reaching = 0;
  for (int value = 255; value > 0; --value) {
    reaching += counts[value];
    if (15 * reaching > voted) return value;
  }
  return 0;
}

constexpr uint8_t kCandidate = 1, kCurrent = 2;  // in the plane of labels

// The strong part of the area that is labelled kCurrent: what reaches its mean.
CentreArea StrongPart(const uint8_t* votes, const BK_Plane& labels, const kit::FilledRegion& region) {
  const kit::Rect& rect = region.rect;
  const auto each = [&](auto&& use) {
    for (int y = rect.top; y < rect.bottom; ++y)
      for (int x = rect.left; x < rect.right; ++x)
        if (labels.data[y * labels.pitch + x] == kCurrent) use(x, y, votes[y * labels.pitch + x]);
  };
  int64_t sum = 0;
  each([&sum](int, int, int vote) { sum += vote; });
  const int64_t mean = sum / region.count;
  CentreArea area = {0, 0, 0, {rect.right, rect.bottom, rect.left, rect.top}};
  int64_t weight = 0, sum_x = 0, sum_y = 0;
  each([&](int x, int y, int vote) {
    if (vote < mean) return;
    ++area.pixels;
    weight += vote;
    sum_x += int64_t{x} * vote;
    sum_y += int64_t{y} * vote;
    area.box = {std::min(area.box.left, x), std::min(area.box.top, y), std::max(area.box.right, x + 1),
                std::max(area.box.bottom, y + 1)};
  });
  area.x = static_cast<int>((sum_x + weight / 2) / weight);
  area.y = static_cast<int>((sum_y + weight / 2) / weight);
  return area;
}

void Keep(const CentreArea& area, CentreAreas* best) {
  auto& [largest, second] = *best;
  if (area.pixels > largest.pixels) {
    second = largest;
    largest = area;
  } else if (area.pixels > second.pixels) {
    second = area;
  }
}

}  // namespace

Result FindCentreAreas(TMemHandle memory, const EyePlane& eye, const Radii& radii, CentreAreas* out) {
  *out = {};
  if (radii.least > kLargestRadius) return kOk;
  const int64_t size = eye.mask.size();
  // The raw votes, then the labels.
  MemBlock<uint8_t> marks = MemBlock<uint8_t>::Zeroed(memory, size), votes(memory, size);
  if (!marks || !votes) return kErrorNoMemory;
  Vote(eye, radii, marks.get());
  Smooth(marks.get(), eye.width, eye.height, votes.get());
  const int threshold = Threshold(votes);
  for (int64_t i = 0; i < size; ++i) marks[i] = votes[i] > threshold ? kCandidate : 0;

  BK_Plane labels = {marks.get(), eye.width, eye.width, eye.height, {}};
  const kit::ValueSet candidates = kit::ValuesWhere([](int value) { return value == kCandidate; });
  for (int64_t i = 0; i < size; ++i) {
    if (marks[i] != kCandidate) continue;
    kit::FilledRegion region;
    TRY(kit::FillRegion(memory, &labels, i % eye.width, i / eye.width, candidates, kCurrent, &region));
    if (region.count >= kFewestPixels) {
      const CentreArea area = StrongPart(votes.get(), labels, region);
      if (area.pixels >= kFewestPixels) Keep(area, out);
    }
    for (int y = region.rect.top; y < region.rect.bottom; ++y) {
      uint8_t* const row = labels.data + y * labels.pitch;
      std::replace(row + region.rect.left, row + region.rect.right, kCurrent, uint8_t{0});
    }
  }
  return kOk;
}

}  // namespace irisdetect
