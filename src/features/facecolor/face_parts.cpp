// The parts of a face that the analysis looks at.
#include "features/facecolor/analysis.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/shapes.h"

namespace facecolor {
namespace {

constexpr uint8_t kOutlineKey = 128;
constexpr int kMaxCorners = 19;

void Fill(BK_Plane* plane, const Spot* corners, int64_t count, uint8_t value, Clamp clamp) {
  BK_Point points[kMaxCorners];
  for (int64_t i = 0; i < count; ++i) {
    points[i] = {corners[i].x, corners[i].y};
    if (clamp == Clamp::kNo) continue;
    points[i].x = static_cast<int32_t>(std::clamp<int64_t>(points[i].x, 0, plane->width - 1));
    points[i].y = static_cast<int32_t>(std::clamp<int64_t>(points[i].y, 0, plane->height - 1));
  }
  BK_FillPolygon(plane->data, plane->pitch, plane->width, plane->height, points, count, value, kOutlineKey);
}

// Clears `mask` outside the polygon through the jaw line and a disc between its ends.
Result KeepInside(TMemHandle memory, const Spot jaw[19], float disc, Clamp clamp, BK_Plane* mask) {
  OwnedPlane inside(memory, mask->width, mask->height);
  if (!inside) return kErrorNoMemory;
  BK_PlaneFill(inside.get(), 0);
  Fill(inside.get(), jaw, 19, 255, clamp);
  const Spot across = jaw[0] - jaw[18], centre = Middle(jaw[0], jaw[18]);
  const float dx = static_cast<float>(across.x), dy = static_cast<float>(across.y);
  const int64_t radius = static_cast<int64_t>(BK_FastSqrt(dx * dx + dy * dy) * disc);
  BK_FillDisc(inside->data, inside->pitch, inside->width, inside->height, {centre.x, centre.y}, radius, 255);
  marks::ClearWhereZero(*inside, mask);
  return 0;
}

// A corner of a cut-out: base + (to - from) * factor / divisor.
struct Corner {
  uint8_t base, to, from;
  int8_t factor, divisor;
};
constexpr Corner kCutOuts[] = {
    // between the brows
    {24, 24, 24, 0, 1},
    {63, 63, 63, 0, 1},
    {74, 74, 74, 0, 1},
    {29, 29, 29, 0, 1},
    {},
    // the upper and the lower nose
    {63, 63, 63, 0, 1},
    {64, 64, 64, 0, 1},
    {65, 72, 65, -1, 2},
    {72, 72, 65, 1, 2},
    {73, 73, 73, 0, 1},
    {74, 74, 74, 0, 1},
    {},
    {65, 72, 65, -1, 2},
    {67, 72, 67, -1, 4},
    {68, 71, 68, -1, 2},
    {69, 66, 69, -1, 2},
    {70, 70, 65, 1, 4},
    {72, 72, 65, 1, 2},
    {},
    // the mouth
    {67, 72, 67, -1, 4},
    {75, 81, 75, -1, 24},
    {86, 76, 86, -1, 8},
    {85, 77, 85, -1, 8},
    {84, 78, 84, -1, 8},
    {83, 79, 83, -1, 8},
    {82, 80, 82, -1, 8},
    {81, 81, 75, 1, 24},
    {70, 70, 65, 1, 4},
    {},
    // the eyes: the upper lids move up by the eye's height
    {39, 39, 45, 1, 8},
    {40, 40, 50, 1, 1},
    {41, 41, 49, 1, 1},
    {42, 42, 48, 1, 1},
    {43, 43, 47, 1, 1},
    {44, 44, 46, 1, 1},
    {45, 45, 39, 1, 2},
    {46, 46, 44, 1, 2},
    {47, 47, 43, 1, 4},
    {48, 48, 42, 1, 6},
    {49, 49, 41, 1, 4},
    {50, 50, 40, 1, 2},
    {},
    {51, 51, 57, 1, 2},
    {52, 52, 62, 1, 1},
    {53, 53, 61, 1, 1},
    {54, 54, 60, 1, 1},
    {55, 55, 59, 1, 1},
    {56, 56, 58, 1, 1},
    {57, 57, 51, 1, 8},
    {58, 58, 56, 1, 2},
    {59, 59, 55, 1, 4},
    {60, 60, 54, 1, 6},
    {61, 61, 53, 1, 4},
    {62, 62, 52, 1, 2},
    {},
    // the brows, down to the eyes
    {19, 24, 19, -1, 2},
    {39, 45, 39, -1, 8},
    {45, 45, 39, 1, 8},
    {24, 24, 19, 1, 2},
    {21, 21, 27, 2, 1},
    {},
    {29, 34, 29, -1, 2},
    {51, 57, 51, -1, 8},
    {57, 57, 51, 1, 8},
    {34, 34, 29, 1, 2},
    {32, 32, 36, 2, 1},
    {},
};

}  // namespace

void FillPolygon(BK_Plane* plane, std::initializer_list<Spot> corners, uint8_t value, Clamp clamp) {
  Fill(plane, corners.begin(), static_cast<int64_t>(corners.size()), value, clamp);
}

Result FaceColor_JawRegionMask(TMemHandle memory, const FacePoints& points, bool wide_forehead, BK_Plane* mask) {
  return KeepInside(memory, points.at, wide_forehead ? 0.5f : 0.375f, Clamp::kNo, mask);
}

Result FaceColor_BareSkinMask(TMemHandle memory, const FacePoints& points, BK_Plane* mask) {
  Spot jaw[19];
  for (int i = 0; i < 19; ++i) {
    const bool end = i < 2 || i > 16;
    jaw[i] = end ? points[i] : points[i] - (points[i] - points[18 - i]) / 12;
  }
  if (const Result result = KeepInside(memory, jaw, 0.5f, Clamp::kYes, mask); result != 0) return result;
  Spot corners[kMaxCorners];
  int64_t count = 0;
  for (const Corner& corner : kCutOuts) {
    if (corner.divisor == 0) {
      Fill(mask, corners, count, 0, Clamp::kYes);
      count = 0;
      continue;
    }
    corners[count++] = points[corner.base] + (points[corner.to] - points[corner.from]) * corner.factor / corner.divisor;
  }
  return 0;
}

void GradeRegions(const FacePoints& p, const BK_Plane& marks, BK_Plane* labels, int64_t levels[5]) {
  const Spot brows = Middle(p[24], p[29]), below_nose = Middle(p[68], p[69]);
  FillPolygon(labels, {p[0], brows + (brows - p[9]) / 2, p[18]}, 16);
  FillPolygon(labels, {p[63], p[66], below_nose, p[71], p[74]}, 32);
  FillPolygon(labels, {p[0], p[63], p[75], p[5]}, 96);
  FillPolygon(labels, {p[74], p[81], p[13], p[18]}, 160);
  FillPolygon(labels, {p[5], below_nose, p[13], p[9]}, 224);
  int64_t counts[256] = {};
  for (int64_t y = 0; y < marks.height; ++y) {
    const uint8_t* mark = marks.data + y * marks.pitch;
    const uint8_t* label = labels->data + y * labels->pitch;
    for (int64_t x = 0; x < marks.width; ++x) counts[label[x]] += mark[x] == 90;
  }
  constexpr uint8_t kLabels[5] = {16, 32, 96, 160, 224};
  for (int i = 0; i < 5; ++i) {
    const int64_t count = counts[kLabels[i]];
    levels[i] = (count > 12) + (count > 24) + (count > 60) + (count > 100);
  }
}

}  // namespace facecolor
