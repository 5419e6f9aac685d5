// Filling regions and polygons of a mask.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kit/mask.h"

// ---- Flood fill ----

namespace {

// Fills spans inside a plane's rectangle. A span on the stack is {first column, last column, row}; the row is negative
// when the fill came from below: row + 1 is the next one in the same direction, 1 - row the one back.
struct Flood {
  uint8_t* origin;
  int64_t pitch, width, height;
  uint8_t match, value;
  uint64_t* stack;
  int64_t capacity;
  int64_t used = 0, count = 0;
  int64_t left = INT64_MAX, top = INT64_MAX, right = -1, bottom = -1;

  uint8_t& At(int64_t x, int64_t y) const { return origin[y * pitch + x]; }

  void Push(int64_t first, int64_t last, int64_t row) {
    if (std::abs(row) >= height || used >= capacity - 3) return;
    stack[used] = static_cast<uint64_t>(first);
    stack[used + 1] = static_cast<uint64_t>(last);
    stack[used + 2] = static_cast<uint64_t>(row);
    used += 3;
  }

  // Paints from x on, in steps of 1 or -1, as long as pixels match and up to `last`; returns the last one painted.
  int64_t Paint(int64_t x, int64_t y, int64_t step, int64_t last) {
    const int64_t first = x;
    for (;; x += step) {
      At(x, y) = value;
      if (x == last || At(x + step, y) != match) break;
    }
    count += std::abs(x - first) + 1;
    left = std::min({left, first, x});
    right = std::max({right, first, x});
    top = std::min(top, y);
    bottom = std::max(bottom, y);
    return x;
  }

  void Run(int64_t x, int64_t y) {
    int64_t first = Paint(x, y, -1, 0), last = x;
    if (x + 1 < width && At(x + 1, y) == match) last = Paint(x + 1, y, 1, width - 1);
    if (y + 1 < height) Push(first, last, y + 1);
    if (y >= 1) Push(first, last, 1 - y);
    while (used > 0) {
      used -= 3;
      Spread(static_cast<int64_t>(stack[used]), static_cast<int64_t>(stack[used + 1]),
             static_cast<int64_t>(stack[used + 2]));
    }
  }

  void Spread(int64_t first, int64_t last, int64_t row) {
    const int64_t y = std::abs(row);
    if (first >= 1 && At(first, y) == match && At(first - 1, y) == match) {
      const int64_t end = Paint(first - 1, y, -1, 0);
      Push(end, first - 1, row + 1);
      if (first - 1 > end) Push(end, first - 1, 1 - row);
    }
    if (last + 1 < width && At(last, y) == match && At(last + 1, y) == match) {
      const int64_t end = Paint(last + 1, y, 1, width - 1);
      Push(last + 1, end, row + 1);
      if (end > last + 1) Push(last + 1, end, 1 - row);
    }
    for (int64_t x = first; x <= last; ++x) {
      if (At(x, y) != match) continue;
      const int64_t end = Paint(x, y, 1, last);
      Push(x, end, row + 1);
      x = end;
    }
  }
};

}  // namespace

int64_t BK_FloodFill(BK_Plane* plane, int64_t x, int64_t y, uint8_t match, uint8_t value, uint64_t* stack,
                     int64_t capacity) {
  if (plane == nullptr || stack == nullptr) return kErrorInvalidArgument;
  BK_Rect& rect = plane->rect;
  const int64_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  if (width < 1 || height < 1) return kErrorInvalidArgument;
  x -= rect.left;
  y -= rect.top;
  if (x < 0 || y < 0 || x >= width || y >= height || value == match) return 0;
  Flood flood = {
      plane->data + rect.top * plane->pitch + rect.left, plane->pitch, width, height, match, value, stack, capacity};
  if (flood.At(x, y) != match) return 0;
  flood.Run(x, y);
  const auto end = [](int64_t side, int64_t old, int64_t last) {
    return static_cast<int32_t>(std::min(side, old + last + 1));
  };
  rect = {static_cast<int32_t>(rect.left + flood.left), static_cast<int32_t>(rect.top + flood.top),
          end(plane->width, rect.left, flood.right), end(plane->height, rect.top, flood.bottom)};
  return flood.count;
}

// ---- Polygon ----

Result BK_FillPolygonMask(TMemHandle memory, BK_Plane* plane, const BK_Point* points, int32_t count, uint8_t value) {
  if (plane == nullptr || points == nullptr || count < 3) return kErrorInvalidArgument;
  if (plane->width < 2 || plane->height < 2) return kOk;
  MemBlock<BK_Point> corners(memory, count);
  MemBlock<int32_t> crossings(memory, int64_t{count} + 1);
  if (!corners || !crossings) return kErrorNoMemory;
  const auto width = static_cast<int32_t>(plane->width), height = static_cast<int32_t>(plane->height);
  BK_Rect box = {width, height, 0, 0};
  for (int32_t i = 0; i < count; ++i) {
    const BK_Point corner = {std::clamp(points[i].x, 0, width - 1), std::clamp(points[i].y, 0, height - 1)};
    corners[i] = corner;
    box = {std::min(box.left, corner.x), std::min(box.top, corner.y), std::max(box.right, corner.x),
           std::max(box.bottom, corner.y)};
  }
  box = {std::max(box.left - 1, 0), std::max(box.top - 1, 0), std::min(box.right + 2, width),
         std::min(box.bottom + 2, height)};
  for (int32_t y = box.top; y < box.bottom; ++y) {
    int64_t found = 0;
    BK_Point previous = corners[count - 1];
    for (const BK_Point& corner : corners) {
      if ((corner.y < y && y <= previous.y) || (previous.y < y && y <= corner.y)) {
        const int64_t step = int64_t{y - corner.y} * (previous.x - corner.x) / (previous.y - corner.y);
        crossings[found++] = static_cast<int32_t>(corner.x + step);
      } else if (y == 0 && corner.y == 0 && previous.y == 0) {
        crossings[found++] = corner.x;
      }
      previous = corner;
    }
    std::sort(crossings.get(), crossings.get() + found);
    for (int64_t i = 0; i + 1 < found && crossings[i] < box.right; i += 2) {
      const int32_t left = std::max(crossings[i], box.left), right = std::min(crossings[i + 1], box.right);
      if (left < right) std::memset(plane->data + y * plane->pitch + left, value, right - left);
    }
  }
  plane->rect = box;
  return kOk;
}
