#include <algorithm>
#include <cmath>

#include "irisdetect/steps.h"
#include "platform/saturate.h"

namespace irisdetect {
namespace {

using Quad = std::array<Point, 4>;  // left corner, upper lid, right corner, lower lid

int64_t Rounded(int64_t value) { return (value + kOne / 2) >> 16; }

Box Around(const Quad& quad) {
  const auto [left, right] = std::minmax({quad[0].x, quad[1].x, quad[2].x, quad[3].x});
  const auto [top, bottom] = std::minmax({quad[0].y, quad[1].y, quad[2].y, quad[3].y});
  return {left, top, right, bottom};
}

Box WithMargin(const Box& box) {
  const int64_t height = box.bottom - box.top, margin = height < 8 ? 1 : height / 4;
  return {box.left - margin, box.top - margin, box.right + margin, box.bottom + margin};
}

// Makes the eyes as large as they shall be.
void Scale(Quad quads[2], WorkingFrame* frame) {
  int64_t largest = 1;
  for (int i = 0; i < 2; ++i) {
    const Box box = Around(quads[i]);
    const int64_t width = box.right - box.left, height = box.bottom - box.top;
    largest = std::max({largest, width + height / 4 * 2, height + height / 4 * 2});
  }
  frame->scale = int64_t{kWorkingSize} * kOne / largest;
  frame->inverse = largest * kOne / kWorkingSize;
  for (int i = 0; i < 2; ++i)
    for (Point& p : quads[i]) p = {Rounded(p.x * frame->scale), Rounded(p.y * frame->scale)};
}

// On eyes seen from the side a lid's point may lie beyond a corner: it falls on the corner then.
void KeepBetweenCorners(Quad* quad) {
  auto& [left, upper, right, lower] = *quad;
  if (upper.x < left.x) upper = left;
  if (right.x < upper.x) right = upper;
  if (lower.x > right.x) lower = right;
  if (lower.x < left.x) lower = left;
}

}  // namespace

Point WorkingFrame::ToPicture(int64_t x, int64_t y) const {
  return {ToPicture(Rounded(cosine * x - sine * y)), ToPicture(Rounded(cosine * y + sine * x))};
}

Result LayOut(const Eye eyes[2], Layout* out) {
  Quad quads[2];
  for (int i = 0; i < 2; ++i) {
    for (int k = 0; k < 4; ++k) quads[i][k] = {eyes[i].points[k].x, eyes[i].points[k].y};
    out->in_picture[i] = WithMargin(Around(quads[i]));
  }
  const Point from = out->in_picture[0].Middle(), to = out->in_picture[1].Middle();
  const auto dx = static_cast<double>(to.x - from.x), dy = static_cast<double>(to.y - from.y);
  const double distance = std::sqrt(dx * dx + dy * dy);
  if (distance == 0) return kErrorInvalidArgument;
  WorkingFrame& frame = out->frame;
  frame.sine = SaturatingTruncate<int64_t>(dy / distance * kOne);
  frame.cosine = SaturatingTruncate<int64_t>(dx / distance * kOne);
  for (Quad& quad : quads)
    for (Point& p : quad)
      p = {Rounded(p.x * frame.cosine + p.y * frame.sine), Rounded(p.y * frame.cosine - p.x * frame.sine)};
  Scale(quads, &frame);

  for (int i = 0; i < 2; ++i) {
    KeepBetweenCorners(&quads[i]);
    if (quads[i][2].x <= quads[i][0].x) return kErrorInvalidArgument;
    const Box box = Around(quads[i]);
    out->eye_width[i] = box.right - box.left;
    out->in_frame[i] = WithMargin(box);
  }
  const Point first = out->in_frame[0].Middle(), second = out->in_frame[1].Middle();
  const auto across = static_cast<float>(second.x - first.x), down = static_cast<float>(second.y - first.y);
  const float apart = std::sqrt(across * across + down * down);
  out->radii = {SaturatingTruncate<int64_t>(0.06f * apart), SaturatingTruncate<int64_t>(0.14f * apart)};
  return out->radii.least < 1 ? kErrorInvalidArgument : kOk;
}

}  // namespace irisdetect
