#include "engine/draw.h"

#include <algorithm>
#include <cmath>

#include "engine/context.h"
#include "pixels/view.h"
#include "platform/saturate.h"

namespace {

// What is drawn on: one look-up of the format for many pixels.
class Canvas {
 public:
  explicit Canvas(const MkImage& image) : pixels_(kit::PixelsOf(image)) {}
  void Fill(int64_t left, int64_t top, int64_t right, int64_t bottom, uint32_t colour) const {
    for (int64_t y = std::max<int64_t>(top, 0); y < std::min(bottom, pixels_.height); ++y)
      for (int64_t x = std::max<int64_t>(left, 0); x < std::min(right, pixels_.width); ++x)
        pixels::WritePixel(pixels_, x, y, colour);
  }

 private:
  pixels::View pixels_;
};

}  // namespace

void Nimbrel_DrawRect(MkImage* image, const int32_t rect[4], uint32_t colour, int64_t h) {
  const Canvas canvas(*image);
  const int64_t left = rect[0], top = rect[1], right = rect[2], bottom = rect[3];
  for (const int64_t y : {top, bottom - 1}) canvas.Fill(left, y - h, right, y + h + 1, colour);
  for (const int64_t x : {left, right - 1}) canvas.Fill(x - h, top, x + h + 1, bottom, colour);
}

void Nimbrel_DrawDisc(MkImage* image, const int32_t centre[2], uint32_t colour, int64_t radius) {
  const Canvas canvas(*image);
  for (int64_t dy = -radius; dy <= radius; ++dy)
    for (int64_t dx = -radius; dx <= radius; ++dx)
      if (dx * dx + dy * dy < radius * radius)
        canvas.Fill(centre[0] + dx, centre[1] + dy, centre[0] + dx + 1, centre[1] + dy + 1, colour);
}

void Nimbrel_DrawEllipse(MkImage* image, const int64_t ellipse[5], uint32_t colour) {
  const int64_t cx = ellipse[0], cy = ellipse[1], a = ellipse[2], b = ellipse[3];
  const float angle = static_cast<float>(ellipse[4]) * 3.1415927f / 180;
  const float cosine = std::cos(angle), sine = std::sin(angle);
  const float aa = static_cast<float>(a * a), bb = static_cast<float>(b * b);
  const int64_t reach = std::max(a, b);
  const Canvas canvas(*image);
  for (int64_t dy = -reach; dy <= reach; ++dy)
    for (int64_t dx = -reach; dx <= reach; ++dx) {
      const float x = static_cast<float>(dx), y = static_cast<float>(dy);
      const float u = x * cosine + y * sine, v = x * sine - y * cosine;
      const float place = (bb * u * u + aa * v * v) / (aa * bb);
      if (place >= 0.9f && place <= 1.1f) canvas.Fill(cx + dx, cy + dy, cx + dx + 1, cy + dy + 1, colour);
    }
}

Result Nimbrel_DrawLine(MkImage* image, const int32_t from[2], const int32_t to[2], uint32_t colour, int64_t h) {
  for (const int32_t* end : {from, to})
    if (end[0] < 0 || end[1] < 0 || end[0] >= image->width || end[1] >= image->height) return kErrorBadPoint;
  const int64_t across = int64_t{to[0]} - from[0], down = int64_t{to[1]} - from[1];
  const bool flat = std::abs(across) >= std::abs(down);
  const int64_t steps = flat ? across : down, slope = flat ? down : across, way = steps < 0 ? -1 : 1;
  const Canvas canvas(*image);
  for (int64_t i = 0; steps != 0 && i != steps + way; i += way) {
    const int64_t aside = i * slope / steps;
    if (flat)
      canvas.Fill(from[0] + i, from[1] + aside - h, from[0] + i + 1, from[1] + aside + h + 1, colour);
    else
      canvas.Fill(from[0] + aside - h, from[1] + i, from[0] + aside + h + 1, from[1] + i + 1, colour);
  }
  return kOk;
}

int64_t Nimbrel_DrawLandmarks(const EngineContext* engine, const ImageDesc* image, int64_t half_thickness) {
  MkImage canvas = *image;
  const pixels::Layout* layout = pixels::LayoutOfCaller(image->format);
  if (layout != nullptr && layout->mk_image != 0) canvas.format = layout->mk_image;
  for (int face = 0; face < engine->face_count; ++face) {
    const EngineLandmarks& points = engine->tracked_landmarks[face];
    for (int i = 0; half_thickness >= 0 && i < points.count; ++i) {
      const int32_t x = SaturatingTruncate<int32_t>(std::clamp(points.point[i][0], -1e6f, 1e6f));
      const int32_t y = SaturatingTruncate<int32_t>(std::clamp(points.point[i][1], -1e6f, 1e6f));
      const int32_t rect[4] = {x, y, x + 2, y + 2};
      Nimbrel_DrawRect(&canvas, rect, points.hidden[i] != 0 ? 0xFFFFFF : 0, half_thickness);
    }
    const FaceRect& box = engine->face_rects[face];
    const int32_t rect[4] = {box.left, box.top, box.right, box.bottom};
    Nimbrel_DrawRect(&canvas, rect, 255, 1);
  }
  return engine->face_count;
}
