#include <cmath>
#include <iterator>
#include <utility>

#include "features/facecolor/analysis.h"
#include "kit/box_mean.h"
#include "kit/corvane/eye_band.h"
#include "kit/edges.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/shapes.h"

namespace facecolor {
namespace {

using marks::Grower;
using marks::Region;

// Calls take(seed, region) for each region of 255, which is cleared before. What `take` paints stays.
template <typename Take>
void ForEachRegion(Grower* grower, BK_Plane* plane, Take&& take) {
  for (int32_t y = 0; y < plane->height; ++y) {
    for (int32_t x = 0; x < plane->width; ++x) {
      if (plane->data[y * plane->pitch + x] == 255) take(Spot{x, y}, grower->Grow(plane, x, y, 255, 0));
    }
  }
}

void Replace(BK_Plane* plane, uint8_t from, uint8_t to) {
  for (int64_t y = 0; y < plane->height; ++y) {
    uint8_t* row = plane->data + y * plane->pitch;
    std::replace(row, row + plane->width, from, to);
  }
}

// A line through a few knots; behind the last one its last piece goes on, down to `least`.
struct Knot {
  double at, score;
};
template <size_t N>
double Interpolate(const Knot (&knots)[N], double value, double least) {
  size_t i = 1;
  while (i + 1 < N && value >= knots[i].at) ++i;
  const Knot &a = knots[i - 1], &b = knots[i];
  return std::max(a.score + (b.score - a.score) * (value - a.at) / (b.at - a.at), least);
}

constexpr uint8_t kKept = 1;

}  // namespace

// ---- Marks ----

Result DetectMarks(TMemHandle memory, const BK_Plane& contrast, MarkKind kind, int64_t roll, BK_Plane* found) {
  struct Setting {
    int64_t side;
    int32_t depth;
    int64_t limit;  // in pixels; three times as many are let through
  };
  constexpr Setting kSettings[] = {{5, 9, 50}, {11, 7, 75}, {15, 6, 0}};
  const Setting& setting = kSettings[static_cast<int>(kind)];
  Result result = marks::FindDarkSpots(memory, contrast, setting.side, setting.depth, found);
  if (result != 0) return result;
  marks::ClearIsolated(found);
  if (kind == MarkKind::kFaint) return 0;
  result = BK_GrowMaskNonValue(memory, found->data, found->pitch, found->width, found->height, 3, 3, 0);
  if (result != 0) return result;
  Grower grower(memory, *found);
  if (!grower) return kErrorNoMemory;
  ForEachRegion(&grower, found, [&](Spot seed, const Region& region) {
    const int64_t limit = IsCentral(region, seed, *found, roll) ? setting.limit / 2 : setting.limit;
    const int32_t width = region.Width() - 1, height = region.Height() - 1;
    if (region.count <= 3 * limit && width <= 2 * height && height <= 2 * width) grower.Paint(found, kKept);
  });
  Replace(found, kKept, 255);
  marks::FillHoles(&grower, found);
  return 0;
}

Result ClearCrowdedEdges(TMemHandle memory, const BK_Plane& grey, BK_Plane* region) {
  OwnedPlane edges(memory, grey.width, grey.height), scratch(memory, grey.width, grey.height);
  Grower grower(memory, grey);
  if (!edges || !scratch || !grower) return kErrorNoMemory;
  Result result = BK_DetectEdges(memory, grey.data, grey.pitch, region->data, region->pitch, scratch->data,
                                 scratch->pitch, edges->data, edges->pitch, grey.width, grey.height);
  if (result == 0) {
    result = BK_GrowMaskValue(memory, edges->data, edges->pitch, edges->width, edges->height, 3, 3, kEdge);
  }
  if (result != 0) return result;
  marks::ClearLargeRegions(&grower, edges.get(), kEdge, 255, 200);
  marks::ClearWhereZero(*edges, region);
  return 0;
}

// ---- Skin and texture ----

namespace {

constexpr uint8_t kFine = 100, kCoarse = 90;

// Keeps round spots of at most 40 pixels, as `value`. Returns how much they weigh; fine ones weigh nothing.
int64_t WeighSpots(Grower* grower, BK_Plane* plane, uint8_t value) {
  int64_t weight = 0;
  ForEachRegion(grower, plane, [&](Spot, const Region& region) {
    const int64_t n = region.count, width = region.Width(), height = region.Height();
    const int64_t ratio = 100 * n / (width * height);
    if (n > 40 || ratio <= 49 || width - 1 >= 2 * height || height - 1 >= 2 * width) return;
    if (value == kCoarse) {
      if (width - 1 >= 2 * height - 2 || height - 1 >= 2 * width - 2) return;
      const bool solid = 2 * width - 2 < 3 * (height - 1) && 2 * height - 2 < 3 * (width - 1) && n >= 15 && ratio >= 70;
      weight += n * (n <= 4 ? 2 : solid ? 4 : 3);
    }
    grower->Paint(plane, value);
  });
  return weight;
}

struct Texture {
  double entropy = 0, dissimilarity = 0;
};

// How irregular the pattern of marks is, from the pairs of neighbours in four directions. Fine marks count as level 0,
// coarse ones as 5 and bare skin as 15.
Texture MeasureTexture(const BK_Plane& marks) {
  constexpr int kLevels[3] = {0, 5, 15};
  constexpr int8_t kSteps[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
  const auto level = [](uint8_t mark) { return mark == kFine ? 0 : mark == kCoarse ? 1 : 2; };
  Texture texture;
  for (const auto& [dx, dy] : kSteps) {
    int64_t pairs[3][3] = {}, total = 0;
    for (int64_t y = 0; y + dy < marks.height; ++y) {
      const uint8_t* first = marks.data + y * marks.pitch;
      const uint8_t* second = first + dy * marks.pitch + dx;
      const int64_t end = marks.width - std::max<int64_t>(dx, 0);
      for (int64_t x = dx < 0 ? 1 : 0; x < end; ++x) ++pairs[level(first[x])][level(second[x])];
    }
    for (const auto& row : pairs) total += row[0] + row[1] + row[2];
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) {
        if (pairs[i][j] == 0) continue;
        const double share = static_cast<double>(pairs[i][j]) / static_cast<double>(total);
        texture.entropy -= static_cast<double>(BK_FastLog(static_cast<float>(share))) * share;
        texture.dissimilarity += std::abs(kLevels[i] - kLevels[j]) * share;
      }
    }
  }
  return texture;
}

}  // namespace

Result ScoreSkin(TMemHandle memory, const BK_Plane& region, BK_Plane* fine, BK_Plane* coarse, SkinScores* out) {
  Grower grower(memory, region);
  if (!grower) return kErrorNoMemory;
  marks::ClearWhereZero(region, fine);
  marks::ClearWhereZero(region, coarse);
  WeighSpots(&grower, fine, kFine);
  const int64_t area = WeighSpots(&grower, coarse, kCoarse);
  int64_t total = 0;
  for (int64_t y = 0; y < region.height; ++y) {
    const uint8_t* inside = region.data + y * region.pitch;
    const uint8_t* other = coarse->data + y * coarse->pitch;
    uint8_t* to = fine->data + y * fine->pitch;
    for (int64_t x = 0; x < region.width; ++x) {
      total += inside[x] != 0;
      to[x] = inside[x] == 0 ? 0 : to[x] == kFine ? kFine : other[x] == kCoarse ? kCoarse : 255;
    }
  }

  // 100 for no marks; the share of their weight is in hundred-thousandths, times 1.3.
  constexpr Knot kAreaScores[] = {{0, 100},   {500, 95},  {700, 90},  {900, 85}, {1200, 80},
                                  {1800, 75}, {2500, 70}, {3000, 65}, {5000, 60}};
  constexpr Knot kTextureScores[] = {{0, 100},   {0.04, 95}, {0.05, 90}, {0.06, 85}, {0.08, 80},
                                     {0.10, 75}, {0.13, 70}, {0.16, 65}, {0.26, 60}};
  const int64_t share = total == 0 ? 0 : area * 100000 / total * 130 / 100;
  const Texture texture = MeasureTexture(*fine);
  const double marks_part = 0.6 * Interpolate(kAreaScores, static_cast<double>(share), 60);
  const double texture_part =
      0.2 * (Interpolate(kTextureScores, texture.entropy, 60) + Interpolate(kTextureScores, texture.dissimilarity, 60));
  const double sum = marks_part + texture_part;
  out->skin = static_cast<int64_t>(sum + 0.5);
  out->texture = std::clamp<int64_t>(static_cast<int64_t>((sum - std::trunc(marks_part)) / 0.4), 60, 100);
  return 0;
}

// ---- Lines ----

namespace {

constexpr int64_t kLineLimit = 75;

int64_t SideOf(Spot u, Spot v, Spot at) {
  return int64_t{v.x - u.x} * (u.y - at.y) + int64_t{at.x - u.x} * (v.y - u.y);
}

// Tells lines of the forehead, of the eyes and of a smile by where they lie and how they lean.
class LineFinder {
 public:
  LineFinder(const FacePoints& p, int64_t roll) : roll_(roll) {
    brow_[0] = p[19];
    brow_[1] = p[34];
    const auto below = [](Spot lid, Spot from, Spot to) {
      const Spot across = (to - from) * 2;
      return Spot{lid.x - across.y / 5, lid.y + across.x / 5};
    };
    const Spot first = below(p[48], p[39], p[45]), second = below(p[60], p[51], p[57]);
    under_eye_[0] = first + (first - second) / 4;
    under_eye_[1] = second + (second - first) / 4;
    const Spot m1 = Middle(p[65], p[66]), m2 = Middle(p[71], p[72]);
    nose_[0] = m1 + (m1 - m2) * 3 / 2;
    nose_[1] = m2 + (m2 - m1) * 3 / 2;
    mouth_[0] = p[86] + (p[86] - p[82]) / 3;
    mouth_[1] = p[82] + (p[82] - p[86]) / 3;
    axis_ = {p[18].x - p[0].x, p[0].y - p[18].y};
  }

  // Adds the pixels of the forehead's and of the smile's lines.
  void AboveAndBelow(Grower* grower, BK_Plane* marks, int64_t* above, int64_t* below) const {
    ForEachRegion(grower, marks, [&](Spot seed, const Region& region) {
      const int64_t n = region.count, limit = LimitOf(region, seed, *marks);
      if (n <= 9 || (region.Width() <= 4 && region.Height() <= 4)) return;
      const Spot centre = CentreOf(region, seed);
      const auto [sine, cosine] = Slant(region, seed);
      if (SideOf(brow_[0], brow_[1], centre) >= 0) {
        if (n <= 8 * limit && 2 * sine <= cosine) *above += n;
      } else if (SideOf(under_eye_[0], under_eye_[1], centre) < 0 && SideOf(nose_[0], nose_[1], centre) <= 0 &&
                 SideOf(mouth_[0], mouth_[1], centre) >= 0 && n >= limit / 3) {
        if (sine <= 6 * cosine && 2 * sine >= cosine) *below += n;
      }
    });
  }

  // The pixels of flat lines between brows and cheeks.
  int64_t Between(Grower* grower, BK_Plane* edges) const {
    int64_t pixels = 0;
    ForEachRegion(grower, edges, [&](Spot seed, const Region& region) {
      const int64_t n = region.count;
      if ((region.Width() <= 4 && region.Height() <= 4) || n > 2 * LimitOf(region, seed, *edges)) return;
      const Spot centre = CentreOf(region, seed);
      if (SideOf(brow_[0], brow_[1], centre) >= 0 || SideOf(under_eye_[0], under_eye_[1], centre) < 0) return;
      const auto [sine, cosine] = Slant(region, seed);
      if (10 * sine > 7 * cosine) return;
      const Spot e1 = under_eye_[0], e2 = under_eye_[1];
      int64_t above = 0;
      for (const BK_Point p : *grower) {
        above += int64_t{p.x - e1.x} * (e2.y - e1.y) - int64_t{e2.x - e1.x} * (p.y - e1.y) > 0;
      }
      if (6 * n <= 10 * above) pixels += n;
    });
    return pixels;
  }

 private:
  static Spot CentreOf(const Region& region, Spot seed) {
    return {seed.x + (region.box.left + region.box.right - 2 * seed.x) / 2,
            seed.y + (region.box.top + region.box.bottom - 2 * seed.y) / 2};
  }
  int64_t LimitOf(const Region& region, Spot seed, const BK_Plane& plane) const {
    return IsCentral(region, seed, plane, roll_) ? kLineLimit / 2 : kLineLimit;
  }

  // Sine and cosine of the acute angle between the region and the line through both ends of the jaw.
  std::pair<float, float> Slant(const Region& region, Spot seed) const {
    const bool leans_right = std::abs(region.box.left - seed.x) <= std::abs(region.box.right - seed.x);
    const Spot c = {region.Width(), leans_right ? -region.Height() : region.Height()};
    const auto length = [](Spot v) {
      return static_cast<double>(BK_FastSqrt(static_cast<float>(int64_t{v.x} * v.x + int64_t{v.y} * v.y)));
    };
    const double lengths = length(axis_) * length(c);
    const double dot = static_cast<double>(int64_t{axis_.x} * c.x + int64_t{axis_.y} * c.y);
    constexpr float kPi = 3.1415927f;
    float angle = BK_FastAcos(lengths > 0 ? static_cast<float>(dot / lengths) : 1.0f);
    if (2 * angle > kPi) angle = kPi - angle;
    return {BK_FastSin(angle), BK_FastCos(angle)};
  }

  int64_t roll_;
  Spot brow_[2], under_eye_[2], nose_[2], mouth_[2];
  Spot axis_;  // y upwards
};

}  // namespace

Result ScoreLines(TMemHandle memory, const BK_Plane& grey, const BK_Plane& face, const FacePoints& points, int64_t roll,
                  int64_t* out) {
  const int64_t width = grey.width, height = grey.height;
  OwnedPlane skin(memory, width, height), contrast(memory, width, height), found(memory, width, height);
  OwnedPlane scratch(memory, width, height);
  Grower grower(memory, grey);
  if (!skin || !contrast || !found || !scratch || !grower) return kErrorNoMemory;
  BK_PlaneCopy(&face, skin.get());
  Result result = KeepBareSkin(memory, points, skin.get());
  if (result == 0) result = BK_GrowMaskValue(memory, skin->data, skin->pitch, width, height, 5, 5, 0);
  if (result == 0) result = marks::LocalContrast(memory, grey, face, contrast.get());
  if (result == 0) result = DetectMarks(memory, *contrast, MarkKind::kFaint, roll, found.get());
  if (result != 0) return result;

  const LineFinder finder(points, roll);
  int64_t above = 0, below = 0;
  marks::ClearWhereZero(*skin, found.get());
  finder.AboveAndBelow(&grower, found.get(), &above, &below);
  result = BK_DetectEdges(memory, contrast->data, contrast->pitch, skin->data, skin->pitch, scratch->data,
                          scratch->pitch, found->data, found->pitch, width, height, 8, 150);
  if (result != 0) return result;
  for (int64_t y = 0; y < height; ++y) {
    uint8_t* row = found->data + y * found->pitch;
    for (int64_t x = 0; x < width; ++x) row[x] = row[x] == kEdge ? 255 : 0;
  }
  marks::ClearWhereZero(*skin, found.get());
  const int64_t between = finder.Between(&grower, found.get());

  // Both tables end on their last slope.
  constexpr Knot kAbove[] = {{0, 100}, {50, 90}, {250, 80}, {450, 70}};
  constexpr Knot kAboveMany[] = {{500, 70}, {800, 60}};
  constexpr Knot kOther[] = {{0, 100}, {50, 90}, {200, 80}, {400, 70}, {600, 60}};
  const auto score = [](double value) { return static_cast<double>(static_cast<int64_t>(value)); };
  double scores[3] = {score(above < 500 ? Interpolate(kAbove, static_cast<double>(above), 0)
                                        : Interpolate(kAboveMany, static_cast<double>(above), 60)),
                      score(Interpolate(kOther, static_cast<double>(between), 60)),
                      score(Interpolate(kOther, static_cast<double>(below), 60))};
  std::sort(scores, scores + 3);
  *out = static_cast<int64_t>(scores[2] * 0.15 + (scores[0] * 0.5 + scores[1] * 0.35));
  return 0;
}

// ---- Under the eyes ----

namespace {

// How much darker the band is than its brightest fifth.
int64_t Darkness(const corvane::EyeBand& band) {
  uint32_t histogram[256] = {}, total = 0;
  for (int64_t y = 0; y < band.mask->height; ++y) {
    const uint8_t* inside = band.mask->data + y * band.mask->pitch;
    const uint8_t* luma = band.luma->data + y * band.luma->pitch;
    for (int64_t x = 0; x < band.mask->width; ++x) {
      if (inside[x] == 0) continue;
      ++histogram[luma[x]];
      ++total;
    }
  }
  if (total == 0) return 0;
  uint64_t count = 0, sum = 0;
  for (int i = 255; i >= 0 && static_cast<double>(count) <= 0.2 * total; --i) {
    count += histogram[i];
    sum += static_cast<uint64_t>(i) * histogram[i];
  }
  const int64_t bright = static_cast<int64_t>(sum / count);
  float dark = 0;
  for (int64_t i = 1; i < bright; ++i) {
    const double ratio = static_cast<double>(bright) / static_cast<double>(i);
    dark = static_cast<float>(std::fma(ratio, histogram[i] * ratio, static_cast<double>(dark)));
  }
  return static_cast<int64_t>(static_cast<float>(static_cast<double>(dark) / total) * 100.0f);
}

}  // namespace

Result ScoreUnderEyes(TMemHandle memory, const BK_Image& image, const BK_Point points[95], int64_t* out) {
  constexpr corvane::EyeBandShape kShape = {0.15f, 0.5f, 0.7f};
  const auto middle = [&](int a, int b) {
    return BK_Point{(points[a].x + points[b].x) / 2, (points[a].y + points[b].y) / 2};
  };
  const BK_Point eyes[2][3] = {{points[45], points[48], middle(39, 50)}, {points[51], points[60], middle(57, 58)}};
  int64_t darkness = 0;
  for (int i = 0; i < 2; ++i) {
    const auto& eye = eyes[i];
    if (eye[0].x == eye[2].x && eye[0].y == eye[2].y) continue;
    const MemBlock<BK_Point> outline = corvane::EyeBandOutline(memory, eye, image.width, image.height, i == 0, kShape);
    if (!outline) return kErrorNoMemory;
    corvane::EyeBand band;
    if (const Result result = corvane::CutEyeBand(memory, image, outline, &band); result != 0) return result;
    if (band.mask && band.mask->width + band.mask->height >= 50) darkness += Darkness(band);
  }
  struct Piece {
    int64_t from, score;
    double slope;
  };
  constexpr Piece kPieces[] = {{0, 100, 30}, {200, 93, 10}, {250, 88, 6}, {300, 80, 10}, {350, 75, 6}};
  const Piece* piece = kPieces;
  while (piece + 1 != std::end(kPieces) && darkness >= piece[1].from) ++piece;
  const int64_t loss = static_cast<int64_t>(static_cast<double>(darkness - piece->from) / piece->slope + 0.5);
  *out = std::clamp<int64_t>(piece->score - loss, 60, 100);
  return 0;
}

}  // namespace facecolor
