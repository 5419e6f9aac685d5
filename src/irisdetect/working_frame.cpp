// Lays both eyes level and at the working size, and says how large an iris may be there.
#include <algorithm>
#include <cmath>

#include "irisdetect/steps.h"
#include "platform/saturate.h"

namespace irisdetect {
namespace {

int64_t Rounded(int64_t value) { return (value + kOne / 2) >> 16; }

Box Around(const Outline& outline) {
  Box box = {outline[0].x, outline[0].y, outline[0].x, outline[0].y};
  for (const Point& p : outline)
    box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x), std::max(box.bottom, p.y)};
  return box;
}

Box WithMargin(const Box& box) {
  const int64_t height = box.bottom - box.top, margin = height < 8 ? 1 : height / 4;
  return {box.left - margin, box.top - margin, box.right + margin, box.bottom + margin};
}

// Makes the eyes as large as they shall be.
void Scale(Outline outlines[2], WorkingFrame* frame) {
  int64_t largest = 1;
  for (int i = 0; i < 2; ++i) {
    const Box box = Around(outlines[i]);
    const int64_t width = box.right - box.left, height = box.bottom - box.top;
    largest = std::max({largest, width + height / 4 * 2, height + height / 4 * 2});
  }
  frame->scale = int64_t{kWorkingSize} * kOne / largest;
  frame->inverse = largest * kOne / kWorkingSize;
  for (int i = 0; i < 2; ++i)
    for (Point& p : outlines[i]) p = {Rounded(p.x * frame->scale), Rounded(p.y * frame->scale)};
}

// On eyes seen from the side a lid's point may lie beyond a corner, or behind the one before: it falls on that then.
void KeepInOrder(Outline* outline) {
  const Outline& p = *outline;
  const int64_t half = p.size() / 2;
  for (int64_t i = 1; i <= half; ++i)
    if (p[i].x < p[i - 1].x) p[i] = p[i - 1];
  for (int64_t i = half + 1; i < p.size(); ++i) {
    if (p[i].x > p[i - 1].x) p[i] = p[i - 1];
    if (p[i].x < p[0].x) p[i] = p[0];
  }
}

}  // namespace

Point WorkingFrame::ToPicture(int64_t x, int64_t y) const {
  return {ToPicture(Rounded(cosine * x - sine * y)), ToPicture(Rounded(cosine * y + sine * x))};
}

Result LayOut(TMemHandle memory, const Eye eyes[2], Layout* out) {
  Outline(&outlines)[2] = out->outlines;
  for (int i = 0; i < 2; ++i) {
    const std::span<const kit::Point> points = eyes[i].outline.empty() ? eyes[i].points : eyes[i].outline;
    outlines[i] = Outline(memory, static_cast<int64_t>(points.size()));
    if (!outlines[i]) return kErrorNoMemory;
    std::transform(points.begin(), points.end(), outlines[i].begin(), [](const kit::Point& p) {
      return Point{p.x, p.y};
    });
    out->in_picture[i] = WithMargin(Around(outlines[i]));
  }
  const Point from = out->in_picture[0].Middle(), to = out->in_picture[1].Middle();
  const auto dx = static_cast<double>(to.x - from.x), dy = static_cast<double>(to.y - from.y);
  const double distance = std::sqrt(dx * dx + dy * dy);
  if (distance == 0) return kErrorInvalidArgument;
  WorkingFrame& frame = out->frame;
  frame.sine = SaturatingTruncate<int64_t>(dy / distance * kOne);
  frame.cosine = SaturatingTruncate<int64_t>(dx / distance * kOne);
  for (Outline& outline : outlines)
    for (Point& p : outline)
      p = {Rounded(p.x * frame.cosine + p.y * frame.sine), Rounded(p.y * frame.cosine - p.x * frame.sine)};
  Scale(outlines, &frame);

  for (int i = 0; i < 2; ++i) {
    KeepInOrder(&outlines[i]);
    if (outlines[i][outlines[i].size() / 2].x <= outlines[i][0].x) return kErrorInvalidArgument;
    const Box box = Around(outlines[i]);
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
