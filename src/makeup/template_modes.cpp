#include "makeup/template_modes.h"

#include "makeup/map_grid.h"
#include "makeup/templates.h"

namespace makeup {
namespace {

// How high a curve lies above or below each column of its chord, which starts at (0, 0) and is level.
Result Heights(TMemHandle memory, const MkPoint key[3], int64_t columns, MemBlock<float>* out) {
  MkCurve curve;
  TRY(MK_BuildSplineCurve(memory, key, 3, &curve));
  *out = MemBlock<float>::Zeroed(memory, columns);
  if (!*out) return kErrorNoMemory;
  for (int64_t i = 1; i < curve.size(); ++i) {
    MkPoint a = curve[i - 1], b = curve[i];
    if (a.x > b.x) std::swap(a, b);
    const int64_t last = std::min(SaturatingTruncate<int64_t>(std::floor(b.x)), columns - 1);
    for (int64_t x = std::max<int64_t>(SaturatingTruncate<int64_t>(std::ceil(a.x)), 0); x <= last; ++x)
      (*out)[x] = b.x > a.x ? a.y + (static_cast<float>(x) - a.x) / (b.x - a.x) * (b.y - a.y) : a.y;
  }
  return kOk;
}

// Two key lines turned level and brought to one length, and how far apart they are.
class ChordShift {
 public:
  Result Fit(TMemHandle memory, const MkPoint from[3], const MkPoint to[3]) {
    const MkPoint drawn[2] = {from[0], from[2]}, face[2] = {to[0], to[2]};
    const float length = Length(drawn[1] - drawn[0]);
    const MkPoint level[2] = {{0, 0}, {length, 0}};
    level_shape_ = Similarity(level, drawn), to_shape_ = Similarity(drawn, level);
    level_face_ = Similarity(level, face), to_face_ = Similarity(face, level);
    if (!to_shape_.valid || !level_face_.valid) return kErrorInvalidArgument;
    MkPoint middle = level_face_.At(to[1]);
    middle.x = std::clamp(middle.x, length / 8, length * 7 / 8);
    const MkPoint own[3] = {level[0], level_shape_.At(from[1]), level[1]}, other[3] = {level[0], middle, level[1]};
    const int64_t columns = SaturatingTruncate<int32_t>(length) + int64_t{1};
    TRY(Heights(memory, own, columns, &shape_));
    return Heights(memory, other, columns, &face_);
  }
  MkPoint ToShape(MkPoint p) const {
    const MkPoint at = level_face_.At(p);
    return to_shape_.At(at + MkPoint{0, Gap(at.x)});
  }
  MkPoint ToFace(MkPoint p) const {
    const MkPoint at = level_shape_.At(p);
    return to_face_.At(at - MkPoint{0, Gap(at.x)});
  }

 private:
  // Before the first point the gap goes on as it began, after the last there is none.
  float Gap(float x) const {
    const float along = std::fabs(x);
    const auto i = SaturatingTruncate<int64_t>(along);
    if (i + 1 >= shape_.size()) return 0;
    const float part = along - static_cast<float>(i);
    const float gap = (1 - part) * (shape_[i] - face_[i]) + part * (shape_[i + 1] - face_[i + 1]);
    return x < 0 ? -gap : gap;
  }

  static constexpr MkPoint kNone[2] = {};
  Similarity level_shape_{kNone, kNone}, to_shape_ = level_shape_, level_face_ = level_shape_, to_face_ = level_shape_;
  MemBlock<float> shape_, face_;
};

// Around the template's outermost pixels, from the picture's first column and row on.
MkRect PlaceOf(const MkRect& shape, const ChordShift& shift) {
  MkPoint low = {INFINITY, INFINITY}, high = {0, 0};
  for (int32_t y = shape.top; y < shape.bottom; ++y) {
    const bool whole_row = y == shape.top || y == shape.bottom - 1;
    for (int32_t x = shape.left; x < shape.right; x += whole_row ? 1 : std::max(kit::Width(shape) - 1, 1)) {
      const MkPoint p = shift.ToFace({static_cast<float>(x), static_cast<float>(y)});
      low = {std::min(low.x, p.x), std::min(low.y, p.y)};
      high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
  }
  const auto whole = [](float at) { return std::clamp(SaturatingTruncate<int32_t>(at), 0, 1 << 28); };
  return {whole(low.x), whole(low.y), whole(high.x), whole(high.y)};
}

// Reads the template at exact(x, y, first in its row) for each pixel of the rectangle.
template <typename Exact>
Result Read(TMemHandle memory, const MkMask& shape, const MkRect& rect, bool flipped, uint8_t fill, Exact exact,
            OwnedMask* out) {
  MkCoordMap map;
  TRY(WalkGrid(memory, rect, 1, LoneNeighbour::kDropped, exact, &map));
  map.flipped = flipped;
  return MK_MergeMask(memory, &shape, &map, kMergeSmooth, fill, out);
}

Result Bent(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
            bool clockwise, bool flipped, OwnedMask* out) {
  constexpr float kCorner = 1.0f / 3, kTurn = 0.39269908f, kMostStretch = 6, kSide = 1.25f;
  const MkPoint ends[2] = {from[0], from[2]}, corners[2] = {to[0], to[2]};
  const Similarity onto_face(corners, ends), back(ends, corners);
  if (!onto_face.valid || !back.valid) return kOk;
  const MkPoint middle = Rounded(onto_face.At(from[1]));
  Parabola face, drawn;
  TRY(face.Fit(to[0], to[1], to[2]));
  TRY(drawn.Fit(to[0], middle, to[2]));
  const float stretch = Compare(face, middle, kMostStretch, kSide).stretch;
  if (stretch < 0 && !flipped) {
    const auto last = static_cast<float>(shape.rect.top + shape.rect.bottom - 1);
    const MkPoint turned[3] = {
        {from[0].x, last - from[0].y}, {from[1].x, last - from[1].y}, {from[2].x, last - from[2].y}};
    return Bent(memory, shape, turned, to, fill, clockwise, true, out);
  }
  MkRect room = Room(shape.rect, onto_face, middle - to[1]);
  room.left = std::max(room.left, 0), room.top = std::max(room.top, 0);
  float near = Parabola::kNowhere;
  const auto exact = [&](int32_t x, int32_t y, bool first) {
    const MkPoint p = {static_cast<float>(x), static_cast<float>(y)};
    const float t = near = face.Nearest(p, first || near == Parabola::kNowhere ? nullptr : &near);
    if (t == Parabola::kNowhere) return Inside(shape.rect, back.At(p));  // nothing bends beyond the curve's ends
    const MkPoint way = p - face.At(t);
    MkPoint normal = NormalTowards(way, drawn.Tangent(t));
    if (t <= kCorner) normal = Turned(normal, t * kTurn, clockwise);
    return Inside(shape.rect, back.At(drawn.At(t) + std::fabs(stretch) * Length(way) * normal));
  };
  return Read(memory, shape, room, flipped, fill, exact, out);
}

}  // namespace

Result BendOntoCurve(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                     bool clockwise, OwnedMask* out) {
  return Bent(memory, shape, from, to, fill, clockwise, false, out);
}

Result ShiftAlongChord(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                       OwnedMask* out) {
  if (from[0].x == from[2].x || to[0].x == to[2].x) return kErrorInvalidArgument;
  ChordShift shift;
  TRY(shift.Fit(memory, from, to));
  const MkRect place = PlaceOf(shape.rect, shift);
  if (place.left >= place.right || place.top >= place.bottom) return kOk;
  // A template of more than twice the face's size is read several times for each pixel.
  const float scale = Length(from[2] - from[0]) / Length(to[2] - to[0]);
  const int32_t fine = scale > 2 ? std::min(SaturatingTruncate<int32_t>(scale), 64) : 1;
  const int32_t width = kit::Width(place), height = kit::Height(place);
  if (std::max(width, height) > (1 << 28) / fine) return kErrorNoMemory;
  const auto exact = [&](int32_t x, int32_t y, bool) {
    const auto at = [fine](int32_t start, int32_t i) {
      return static_cast<float>(start) +
             (static_cast<float>(i) - static_cast<float>(fine - 1) / 2) / static_cast<float>(fine);
    };
    return Inside(shape.rect, shift.ToShape({at(place.left, x), at(place.top, y)}));
  };
  OwnedMask drawn(memory);
  TRY(Read(memory, shape, {0, 0, width * fine, height * fine}, false, fill, exact, &drawn));
  *out = OwnedMask(memory, &place);
  if (!*out) return kErrorNoMemory;
  MK_ResizePlane(drawn->data, drawn->pitch, width * fine, height * fine, (*out)->data, (*out)->pitch, width, height, 4);
  return kOk;
}

Result WarpByCurves(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                    OwnedMask* out) {
  const MkPoint start = {static_cast<float>(shape.rect.left), static_cast<float>(shape.rect.top)};
  const MkPoint own[3] = {from[0] - start, from[1] - start, from[2] - start};
  MkCurve drawn, face;
  TRY(MK_BuildSplineCurve(memory, own, 3, &drawn));
  TRY(MK_BuildSplineCurve(memory, to, 3, &face));
  const int64_t count = std::min(drawn.size(), face.size()), last = count - 1;
  for (MkCurve* curve : {&drawn, &face})
    for (int64_t i = 0; i < count; ++i) (*curve)[i] = (*curve)[(i * (curve->size() - 1) + last / 2) / last];
  MkImage image = {}, warped = {};
  image.format = MK_FMT_GREY, image.width = kit::Width(shape.rect), image.height = kit::Height(shape.rect);
  image.plane[0] = shape.data, image.pitch[0] = static_cast<int32_t>(shape.pitch);
  MkPoint origin;
  TRY(MK_WarpTemplateMesh(memory, &image, &warped, &origin, drawn.get(), face.get(), count, fill, kWarpAffine));
  const auto left = SaturatingTruncate<int32_t>(origin.x), top = SaturatingTruncate<int32_t>(origin.y);
  const MkMask view = {warped.plane[0], warped.pitch[0], {left, top, left + warped.width, top + warped.height}};
  const MkRect seen = {std::max(left, 0), std::max(top, 0), view.rect.right, view.rect.bottom};
  const bool any = seen.left < seen.right && seen.top < seen.bottom;
  if (any) *out = OwnedMask(memory, &seen);
  if (any && *out) MK_CopyMaskOverlap(&view, out->get());
  MK_FreeImage(memory, &warped);
  return any && !*out ? kErrorNoMemory : kOk;
}

Result Spread(TMemHandle memory, const MkMask& shape, const float onto_face[6], MkMask* out) {
  struct Sum {
    int64_t weight, value;
  };
  const float* const m = onto_face;
  const int64_t width = kit::Width(out->rect), height = kit::Height(out->rect);
  auto sums = MemBlock<Sum>::Zeroed(memory, width * height);
  if (!sums) return kErrorNoMemory;
  for (int32_t y = shape.rect.top; y < shape.rect.bottom; ++y)
    for (int32_t x = shape.rect.left; x < shape.rect.right; ++x) {
      const auto fx = static_cast<float>(x), fy = static_cast<float>(y);
      const auto at = [&](const float* row, int32_t start) {  // in 24.8
        return SaturatingTruncate<int64_t>(256 * (row[0] * fx + row[1] * fy + row[2] - static_cast<float>(start)));
      };
      const int64_t across = at(m, out->rect.left), down = at(m + 3, out->rect.top);
      const int64_t column = across >> 8, row = down >> 8, right = across & 255, below = down & 255;
      if (column < 0 || row < 0 || column >= width - 1 || row >= height - 1) continue;
      const int64_t value = shape.data[(y - shape.rect.top) * shape.pitch + x - shape.rect.left];
      Sum* const sum = &sums[row * width + column];
      const auto add = [value](Sum& to, int64_t weight) { to.weight += weight, to.value += weight * value; };
      add(sum[0], (256 - right) * (256 - below));
      add(sum[1], right * (256 - below));
      add(sum[width], (256 - right) * below);
      add(sum[width + 1], right * below);
    }
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x) {
      const Sum& sum = sums[y * width + x];
      if (sum.weight > 0) out->data[y * out->pitch + x] = static_cast<uint8_t>(sum.value / sum.weight);
    }
  return kOk;
}

}  // namespace makeup
