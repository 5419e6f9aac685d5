#include "skinmask/colour_model.h"

#include <algorithm>

#include "kit/fast_math.h"
#include "kit/mask.h"
#include "platform/saturate.h"

namespace skinmask {
namespace {

// ---- The seed ----

// With landmarks: half an ellipse from eye corner to eye corner down to the chin. Of a turned head the near side is
// drawn out, since the ellipse would end short of it; never beyond the cheek, where the hair begins.
Ellipse SeedOf(const SkinMaskAnchors& anchors) {
  kit::Point a = anchors[SkinMaskAnchors::kEye1Outer], b = anchors[SkinMaskAnchors::kEye2Outer];
  const kit::Point cheek1 = anchors[SkinMaskAnchors::kCheek1], cheek2 = anchors[SkinMaskAnchors::kCheek2],
                   nose = anchors[SkinMaskAnchors::kNose];
  const auto distance = [nose](kit::Point p) {
    const int64_t dx = int64_t{p.x} - nose.x, dy = int64_t{p.y} - nose.y;
    return BK_FastSqrt(static_cast<float>(dx * dx + dy * dy));
  };
  const auto draw_out = [](kit::Point* corner, kit::Point other, kit::Point cheek, float factor) {
    const auto dx = static_cast<float>(corner->x - other.x), dy = static_cast<float>(corner->y - other.y);
    const float to_cheek = static_cast<float>(cheek.x - corner->x) * dx + static_cast<float>(cheek.y - corner->y) * dy;
    const float by = std::min(factor * 0.3f, std::max(to_cheek / std::max(dx * dx + dy * dy, 1.0f), 0.0f));
    *corner = {Truncate(static_cast<float>(corner->x) + dx * by), Truncate(static_cast<float>(corner->y) + dy * by)};
  };
  const float d1 = distance(cheek1), d2 = distance(cheek2);
  if (d1 <= d2) {
    draw_out(&b, a, cheek2, (d2 + 1) / (d1 + 1) - 1);
  } else {
    draw_out(&a, b, cheek1, (d1 + 1) / (d2 + 1) - 1);
  }
  return {{a.x + (a.x - b.x) / 12, a.y + (a.y - b.y) / 12},
          anchors[SkinMaskAnchors::kChin],
          {b.x + (b.x - a.x) / 12, b.y + (b.y - a.y) / 12}};
}

// From both eyes and both mouth corners.
Ellipse SeedOf(const kit::Point* q) {
  const kit::Point mouth = {(q[2].x + q[3].x) / 2, (q[2].y + q[3].y) / 2};
  const kit::Point eyes = {(q[0].x + q[1].x) / 2, (q[0].y + q[1].y) / 2};
  return {{q[0].x + (q[0].x - q[1].x) / 12, q[0].y + (q[0].y - q[1].y) / 12},
          {mouth.x + 2 * (mouth.x - eyes.x) / 5, mouth.y + 2 * (mouth.y - eyes.y) / 5},
          {q[1].x + (q[1].x - q[0].x) / 12, q[1].y + (q[1].y - q[0].y) / 12}};
}

// Without landmarks: a parabola whose tip is the chin, cut off below the brows. Returns the box drawn in.
kit::Rect DrawParabola(const SkinMaskFace& face, BK_Plane* mask) {
  const int turn = kSeedTurns.Of(face.roll);
  const bool sideways = turn % 2 != 0, turned = turn >= 2;
  const kit::Rect& r = face.rect;
  // `along` runs from forehead to chin or back, `across` from cheek to cheek.
  const int32_t along0 = sideways ? r.left : r.top, along1 = sideways ? r.right : r.bottom;
  const int32_t across0 = sideways ? r.top : r.left, across1 = sideways ? r.bottom : r.right;
  const int64_t along_size = sideways ? mask->width : mask->height, across_size = sideways ? mask->height : mask->width;

  const double length = double{1} * along1 - along0;
  const int32_t brows = Truncate(turned ? along1 - 0.25 * length : along0 + 0.25 * length);
  const int32_t chin = Truncate(turned ? along0 + 0.05 * length : along1 - 0.05 * length);
  const int32_t start = ClampInto(turned ? chin : brows, along_size);
  const auto end = static_cast<int32_t>(std::clamp<int64_t>(turned ? brows : chin, 0, along_size));
  const int32_t sixth = (across1 - across0) / 6, side0 = across0 + sixth, side1 = across1 - sixth;
  const int32_t centre = (side0 + side1) / 2, span = std::abs(side1 - side0), half = span / 2;
  const int32_t first = ClampInto(std::min(side0, side1) + span / 6, across_size);
  const auto last = static_cast<int32_t>(std::clamp<int64_t>(std::max(side0, side1) - span / 6, 0, across_size));
  const kit::Rect box = sideways ? kit::Rect{start, first, end, last} : kit::Rect{first, start, last, end};
  if (half == 0) return box;

  // An upright face that is cut off has its tip at the picture's edge.
  const int32_t tip = sideways ? chin : turned ? start : end;
  const int32_t rise = turned ? (sideways ? brows : end) - start : start - tip;
  const int64_t bend = SaturatingTruncate<int32_t>(static_cast<float>(rise) /
                                                   (static_cast<float>(half) * static_cast<float>(half)) * 4096);
  for (int64_t across = first; across < last; ++across) {
    const int64_t limit = int64_t{4096} * tip + bend * (across - centre) * (across - centre);
    for (int64_t along = start; along < end; ++along) {
      if (turned ? limit >= 4096 * along : limit <= 4096 * along) continue;
      mask->data[sideways ? across * mask->pitch + along : along * mask->pitch + across] = 255;
    }
  }
  return box;
}

kit::Rect DrawSeed(const SkinMaskFace& face, BK_Plane* mask) {
  if (!face.has_anchors() && face.count != 4) return DrawParabola(face, mask);
  const Ellipse e = face.count == 4 ? SeedOf(face.points) : SeedOf(AnchorsOf(face, mask->width, mask->height));
  SkinMask_FillHalfEllipse3(mask, e, 255);
  return {std::min({e.p0.x, e.p1.x, e.p2.x}), std::min({e.p0.y, e.p1.y, e.p2.y}), std::max({e.p0.x, e.p1.x, e.p2.x}),
          std::max({e.p0.y, e.p1.y, e.p2.y})};
}

// ---- Pruning and growing ----

// Pixels come in pairs with one chroma: a box begins at an even column and holds whole pairs.
kit::Rect WholePairs(kit::Rect box) {
  box.left &= ~1;
  box.right = box.left + (std::max(box.right - box.left, 0) & ~1);
  return box;
}

// How far skin may be from its mean in the first component, and whether the limits themselves are too far. By Colours.
struct ColourRule {
  int8_t seed, forehead, neck;  // halves of the variance
  int8_t strict;
  int16_t darkest_seed, darkest;
};
constexpr ColourRule kColourRules[] = {{12, 5, 6, 0, 14, 15}, {8, 5, 6, 1, -1, -1}, {6, 4, 4, 1, -1, -1}};

// The colours near a mean: their squared distance is at most `first`, and for the other components `other` times the
// variance.
class Near {
 public:
  Near(const SkinColourStats& stats, int64_t first, int64_t other, int64_t strict, int64_t darkest) {
    const int64_t limits[3] = {first, other * stats.variance[1] - strict, other * stats.variance[2] - strict};
    for (int c = 0; c < 3; ++c) {
      for (int64_t i = 0; i < 256; ++i) {
        const int64_t off = i - stats.mean[c];
        near_[c][i] = off * off <= limits[c] && (c > 0 || i > darkest);
      }
    }
  }
  // Pixels of the area that are near or not, as asked, get the value.
  void Mark(const FacePicture& picture, const kit::Rect& area, bool near, uint8_t value, BK_Plane* mask) const {
    const kit::Rect box = picture.colours() == Colours::kPairs ? WholePairs(area) : area;
    for (int64_t y = box.top; y < box.bottom; ++y) {
      const uint8_t *row_y = picture.Y(y), *row_u = picture.U(y), *row_v = picture.V(y);
      uint8_t* skin = mask->data + y * mask->pitch;
      for (int64_t x = box.left; x < box.right; ++x) {
        const bool is_near = (near_[0][row_y[x]] & near_[1][row_u[x]] & near_[2][row_v[x]]) != 0;
        skin[x] = is_near == near ? value : skin[x];
      }
    }
  }

 private:
  uint8_t near_[3][256];
};

// From the seed to the hair line, and three fifths of a face below the chin.
void FindBands(const SkinMaskFace& face, const kit::Rect& seed, kit::Rect* forehead, kit::Rect* neck) {
  const int turn = kBandTurns.Of(face.roll);
  *forehead = *neck = seed;
  const auto along = [&](int32_t kit::Rect::*first, int32_t kit::Rect::*last) {
    const int32_t start = seed.*first, end = seed.*last;
    const int32_t fifth = (end - start) / 5;
    const auto below = static_cast<int32_t>(3 * (int64_t{face.rect.*last} - face.rect.*first) / 5);
    if (turn < 2) {
      forehead->*first = face.rect.*first, forehead->*last = start + fifth;
      neck->*first = end, neck->*last = end + below;
    } else {
      forehead->*first = end - fifth, forehead->*last = face.rect.*last;
      neck->*first = start - below, neck->*last = start;
    }
  };
  if (turn % 2 == 0) {
    along(&kit::Rect::top, &kit::Rect::bottom);
  } else {
    along(&kit::Rect::left, &kit::Rect::right);
  }
}

}  // namespace

SkinColourStats SkinMask_MaskedColourStats(const FacePicture& picture, const BK_Plane& mask) {
  int64_t count = 0, sum[3] = {}, squares[3] = {};
  for (int64_t y = 0; y < picture.height(); ++y) {
    const uint8_t* skin = mask.data + y * mask.pitch;
    const uint8_t* rows[3] = {picture.Y(y), picture.U(y), picture.V(y)};
    uint32_t in_row = 0;
    for (int64_t x = 0; x < picture.width(); ++x) in_row += skin[x] == 255;
    if (in_row == 0) continue;
    count += in_row;
    for (int c = 0; c < 3; ++c) {
      uint32_t row_sum = 0, row_squares = 0;  // a row of 66,000 pixels fits
      for (int64_t x = 0; x < picture.width(); ++x) {
        const uint32_t value = skin[x] == 255 ? rows[c][x] : 0;
        row_sum += value;
        row_squares += value * value;
      }
      sum[c] += row_sum;
      squares[c] += row_squares;
    }
  }
  SkinColourStats stats = {};
  for (int c = 0; c < 3 && count > 0; ++c) {
    const int64_t mean = stats.mean[c] = sum[c] / count;
    stats.variance[c] = (squares[c] - 2 * mean * sum[c] + count * mean * mean) / count;
  }
  return stats;
}

void SkinMask_FaceColourMask(const FacePicture& picture, const SkinMaskFace& face, BK_Plane* mask) {
  const int64_t width = mask->width, height = mask->height;
  BK_PlaneFill(mask, 0);
  kit::Rect seed = DrawSeed(face, mask);
  const auto end = [](int32_t at, int64_t size) { return static_cast<int32_t>(std::clamp<int64_t>(at, 0, size)); };
  seed = {ClampInto(seed.left, width), ClampInto(seed.top, height), end(seed.right, width), end(seed.bottom, height)};
  // The seed's own colours say what does not belong to it; what is left says what else is skin.
  const SkinColourStats first = SkinMask_MaskedColourStats(picture, *mask);
  const ColourRule& rule = kColourRules[static_cast<int>(picture.colours())];
  Near(first, rule.seed * first.variance[0] / 2 - 1, 3, rule.strict, rule.darkest_seed)
      .Mark(picture, seed, false, 0, mask);
  const SkinColourStats skin = SkinMask_MaskedColourStats(picture, *mask);
  kit::Rect forehead, neck;
  FindBands(face, seed, &forehead, &neck);
  for (kit::Rect* band : {&forehead, &neck}) {
    // The last row and column are never reached.
    *band = {ClampInto(band->left, width), ClampInto(band->top, height), ClampInto(band->right, width),
             ClampInto(band->bottom, height)};
  }
  const auto grow = [&](int64_t halves, const kit::Rect& band) {
    const int64_t limit = halves * skin.variance[0] / 2 - rule.strict;
    Near(skin, limit, 2, rule.strict, rule.darkest).Mark(picture, band, true, 255, mask);
  };
  grow(rule.forehead, forehead);
  grow(rule.neck, neck);
}

}  // namespace skinmask
