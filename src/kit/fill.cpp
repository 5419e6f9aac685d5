// Filling regions and polygons of a mask.
#include "kit/fill.h"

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
  kit::ValueSet region;  // without `value`
  uint8_t value;
  uint64_t* stack;
  int64_t capacity;
  MemBlock<uint64_t>* grown = nullptr;  // owns a stack that may grow
  TMemHandle memory = nullptr;
  bool complete = true;  // no span was lost for want of room
  int64_t used = 0, count = 0;
  int64_t left = INT64_MAX, top = INT64_MAX, right = -1, bottom = -1;

  uint8_t& At(int64_t x, int64_t y) const { return origin[y * pitch + x]; }
  bool Matches(int64_t x, int64_t y) const { return region[At(x, y)]; }

  bool Grow() {
    if (grown == nullptr) return false;
    MemBlock<uint64_t> larger(memory, 2 * capacity);
    if (!larger) return false;
    std::copy_n(stack, used, larger.get());
    *grown = std::move(larger);
    stack = grown->get();
    capacity = grown->size();
    return true;
  }

  void Push(int64_t first, int64_t last, int64_t row) {
    if (std::abs(row) >= height) return;
    if (used >= capacity - 3 && !Grow()) {
      complete = false;
      return;
    }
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
      if (x == last || !Matches(x + step, y)) break;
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
    if (x + 1 < width && Matches(x + 1, y)) last = Paint(x + 1, y, 1, width - 1);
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
    if (first >= 1 && Matches(first, y) && Matches(first - 1, y)) {
      const int64_t end = Paint(first - 1, y, -1, 0);
      Push(end, first - 1, row + 1);
      if (first - 1 > end) Push(end, first - 1, 1 - row);
    }
    if (last + 1 < width && Matches(last, y) && Matches(last + 1, y)) {
      const int64_t end = Paint(last + 1, y, 1, width - 1);
      Push(last + 1, end, row + 1);
      if (end > last + 1) Push(last + 1, end, 1 - row);
    }
    for (int64_t x = first; x <= last; ++x) {
      if (!Matches(x, y)) continue;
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
  kit::Rect& rect = plane->rect;
  const int64_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  if (width < 1 || height < 1) return kErrorInvalidArgument;
  x -= rect.left;
  y -= rect.top;
  if (x < 0 || y < 0 || x >= width || y >= height || value == match) return 0;
  Flood flood = {plane->data + rect.top * plane->pitch + rect.left,
                 plane->pitch,
                 width,
                 height,
                 kit::ValuesWhere([match](int pixel) { return pixel == match; }),
                 value,
                 stack,
                 capacity};
  if (!flood.Matches(x, y)) return 0;
  flood.Run(x, y);
  const auto end = [](int64_t side, int64_t old, int64_t last) {
    return static_cast<int32_t>(std::min(side, old + last + 1));
  };
  rect = {static_cast<int32_t>(rect.left + flood.left), static_cast<int32_t>(rect.top + flood.top),
          end(plane->width, rect.left, flood.right), end(plane->height, rect.top, flood.bottom)};
  return flood.count;
}

Result kit::FillRegion(TMemHandle memory, BK_Plane* plane, int64_t x, int64_t y, const ValueSet& region, uint8_t value,
                       FilledRegion* out) {
  if (out != nullptr) *out = {};
  if (plane == nullptr || plane->data == nullptr) return kErrorInvalidArgument;
  if (x < 0 || y < 0 || x >= plane->width || y >= plane->height) return kOk;
  if (const uint8_t seed = plane->data[y * plane->pitch + x]; !region[seed] || seed == value) return kOk;
  MemBlock<uint64_t> stack(memory, 3 * 64);
  if (!stack) return kErrorNoMemory;
  Flood flood = {plane->data, plane->pitch, plane->width, plane->height, region,
                 value,       stack.get(),  stack.size(), &stack,        memory};
  flood.region[value] = false;
  flood.Run(x, y);
  if (out != nullptr) {
    *out = {flood.count,
            {static_cast<int32_t>(flood.left), static_cast<int32_t>(flood.top), static_cast<int32_t>(flood.right + 1),
             static_cast<int32_t>(flood.bottom + 1)}};
  }
  return flood.complete ? kOk : kErrorNoMemory;
}

// ---- Polygon ----

Result BK_FillPolygonMask(TMemHandle memory, BK_Plane* plane, const kit::Point* points, int32_t count, uint8_t value) {
  if (plane == nullptr || points == nullptr || count < 3) return kErrorInvalidArgument;
  if (plane->width < 2 || plane->height < 2) return kOk;
  MemBlock<kit::Point> corners(memory, count);
  MemBlock<int32_t> crossings(memory, int64_t{count} + 1);
  if (!corners || !crossings) return kErrorNoMemory;
  const auto width = static_cast<int32_t>(plane->width), height = static_cast<int32_t>(plane->height);
  kit::Rect box = {width, height, 0, 0};
  for (int32_t i = 0; i < count; ++i) {
    const kit::Point corner = {std::clamp(points[i].x, 0, width - 1), std::clamp(points[i].y, 0, height - 1)};
    corners[i] = corner;
    box = {std::min(box.left, corner.x), std::min(box.top, corner.y), std::max(box.right, corner.x),
           std::max(box.bottom, corner.y)};
  }
  box = {std::max(box.left - 1, 0), std::max(box.top - 1, 0), std::min(box.right + 2, width),
         std::min(box.bottom + 2, height)};
  for (int32_t y = box.top; y < box.bottom; ++y) {
    int64_t found = 0;
    kit::Point previous = corners[count - 1];
    for (const kit::Point& corner : corners) {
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
