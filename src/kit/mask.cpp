#include "kit/mask.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kit/rows.h"

// ---- Rectangles ----

void BK_RectClip(BK_Rect* rect, int64_t left, int64_t top, int64_t right, int64_t bottom) {
  rect->left = static_cast<int32_t>(std::max<int64_t>(rect->left, left));
  rect->top = static_cast<int32_t>(std::max<int64_t>(rect->top, top));
  rect->right = static_cast<int32_t>(std::min<int64_t>(rect->right, right));
  rect->bottom = static_cast<int32_t>(std::min<int64_t>(rect->bottom, bottom));
}

BK_Rect BK_RectUnion(const BK_Rect* a, const BK_Rect* b) {
  return {std::min(a->left, b->left), std::min(a->top, b->top), std::max(a->right, b->right),
          std::max(a->bottom, b->bottom)};
}

BK_Rect BK_RectIntersect(const BK_Rect* a, const BK_Rect* b) {
  return {std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
          std::min(a->bottom, b->bottom)};
}

// ---- Copy and arithmetic ----

Result BK_PlaneCopy(const BK_Plane* source, BK_Plane* destination) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  if (source == destination || source->data == destination->data) return 0;
  if (source->width != destination->width || source->height != destination->height) return kErrorOtherWidth;
  BK_CopyRows(destination->data, destination->pitch, source->data, source->pitch, source->width, source->height);
  destination->rect = source->rect;
  return 0;
}

void BK_PlaneFill(BK_Plane* plane, uint8_t value) {
  for (int64_t y = 0; y < plane->height; ++y) TMemSet(plane->data + y * plane->pitch, value, plane->width);
}

namespace {

BK_Rect Whole(const BK_Plane& plane) {
  return {0, 0, static_cast<int32_t>(plane.width), static_cast<int32_t>(plane.height)};
}

// The part of `rect` that all three planes have.
BK_Rect Shared(BK_Rect rect, const BK_Plane& a, const BK_Plane& b, const BK_Plane& c) {
  for (const BK_Plane* plane : {&a, &b, &c}) BK_RectClip(&rect, 0, 0, plane->width, plane->height);
  return rect;
}

// out = function(a, b) inside the rectangle.
template <typename Function>
void Combine(const BK_Plane& a, const BK_Plane& b, BK_Plane& out, const BK_Rect& rect, Function function) {
  if (BK_RectIsEmpty(rect)) return;
  const int64_t width = rect.right - rect.left;
  for (int64_t y = rect.top; y < rect.bottom; ++y) {
    const uint8_t* from_a = a.data + y * a.pitch + rect.left;
    const uint8_t* from_b = b.data + y * b.pitch + rect.left;
    uint8_t* to = out.data + y * out.pitch + rect.left;
    for (int64_t x = 0; x < width; ++x) to[x] = static_cast<uint8_t>(function(from_a[x], from_b[x]));
  }
}

bool IsSame(const BK_Plane* a, const BK_Plane* b) { return a == b || a->data == b->data; }

// What BK_MaskMax and BK_MaskMin bring into `out`; with three different planes `out` starts as a copy of b.
const BK_Plane* Merged(const BK_Plane* a, const BK_Plane* b, BK_Plane* out) {
  if (IsSame(a, out)) return b;
  if (!IsSame(b, out)) BK_PlaneCopy(b, out);
  return a;
}

constexpr auto kLarger = [](uint8_t a, uint8_t b) { return a > b ? a : b; };
constexpr auto kSmaller = [](uint8_t a, uint8_t b) { return a < b ? a : b; };

}  // namespace

Result BK_MaskMultiply(const BK_Plane* a, const BK_Plane* b, BK_Plane* out) {
  if (a == nullptr || b == nullptr || out == nullptr) return kErrorInvalidArgument;
  Combine(*a, *b, *out, Whole(*out), [](uint32_t p, uint32_t q) { return (p * q + 128) >> 8; });
  return 0;
}

Result BK_MaskCurveUp(BK_Plane* mask) {
  if (mask == nullptr) return kErrorInvalidArgument;
  Combine(*mask, *mask, *mask, Whole(*mask), [](uint32_t p, uint32_t) { return ((511 - p) * p) >> 8; });
  return 0;
}

void BK_MaskSubtract(const BK_Plane* a, const BK_Plane* b, BK_Plane* out) {
  const BK_Rect rect = a->rect;
  if (IsSame(b, out) && !IsSame(a, out)) {
    // The subtrahend is overwritten where it counts; the rest becomes `a` all the same.
    const BK_Rect shared = Shared(rect, *a, *b, *out);
    for (int64_t y = 0; y < std::min(a->height, out->height); ++y) {
      const uint8_t* from = a->data + y * a->pitch;
      uint8_t* to = out->data + y * out->pitch;
      for (int64_t x = 0; x < std::min(a->width, out->width); ++x) {
        const bool inside = x >= shared.left && x < shared.right && y >= shared.top && y < shared.bottom;
        to[x] = !inside ? from[x] : from[x] > to[x] ? from[x] - to[x] : 0;
      }
    }
  } else {
    BK_PlaneCopy(a, out);
    Combine(*out, *b, *out, Shared(rect, *a, *b, *out), [](uint8_t p, uint8_t q) { return p > q ? p - q : 0; });
  }
  out->rect = rect;
}

void BK_MaskMax(const BK_Plane* a, const BK_Plane* b, BK_Plane* out) {
  const BK_Plane* merged = Merged(a, b, out);
  if (BK_RectIsEmpty(merged->rect)) return;
  if (BK_RectIsEmpty(out->rect)) {
    BK_PlaneCopy(merged, out);
    return;
  }
  const BK_Rect rect = merged->rect;
  out->rect = BK_RectUnion(&out->rect, &rect);
  Combine(*out, *merged, *out, Shared(rect, *merged, *out, *out), kLarger);
}

void BK_MaskMin(const BK_Plane* a, const BK_Plane* b, BK_Plane* out) {
  const BK_Plane* merged = Merged(a, b, out);
  if (BK_RectIsEmpty(out->rect)) return;
  if (BK_RectIsEmpty(merged->rect)) return BK_PlaneFill(out, 0);
  out->rect = BK_RectIntersect(&out->rect, &merged->rect);
  Combine(*out, *merged, *out, Shared(out->rect, *merged, *out, *out), kSmaller);
}

Result BK_MaskMaxScaled(const BK_Plane* a, const BK_Plane* b, BK_Plane* out, int64_t level) {
  if (a == nullptr || b == nullptr || out == nullptr) return kErrorInvalidArgument;
  for (const BK_Plane* other : {a, b})
    if (other->width != out->width || other->height != out->height) return kErrorInvalidArgument;
  if (level < 1) return 0;
  const auto scale = static_cast<uint32_t>(level >= 100 ? 255 : level * 255 / 100);
  Combine(*a, *b, *out, Whole(*out), [scale](uint32_t p, uint32_t q) { return std::max(p, (q * scale + 128) >> 8); });
  return 0;
}

void BK_MaskReplaceValue(BK_Plane* mask, uint8_t from, uint8_t to) {
  Combine(*mask, *mask, *mask, Shared(mask->rect, *mask, *mask, *mask),
          [from, to](uint8_t p, uint8_t) { return p == from ? to : p; });
}

// ---- Bounding rectangles ----

BK_Rect BK_BoundingRectNotValue(const BK_Plane* mask, uint8_t value) {
  const int64_t width = mask->width, height = mask->height;
  int64_t left = width, right = 0, top = height, bottom = 0;
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* row = mask->data + y * mask->pitch;
    uint8_t differs = 0;
    for (int64_t x = 0; x < width; ++x) differs |= row[x] ^ value;
    if (differs == 0) continue;
    top = std::min(top, y);
    bottom = y + 1;
    const auto other = [value](uint8_t p) { return p != value; };
    left = std::min<int64_t>(left, std::find_if(row, row + left, other) - row);
    int64_t end = width;
    while (end > right && row[end - 1] == value) --end;
    right = std::max(right, end);
  }
  if (bottom == 0) left = right = 1, top = bottom = height;
  const auto at = [](int64_t origin, int64_t offset) { return static_cast<int32_t>(origin + offset); };
  return {at(mask->rect.left, left), at(mask->rect.top, top), at(mask->rect.left, right), at(mask->rect.top, bottom)};
}

void BK_MaskBoundingRect(BK_Plane* mask) {
  mask->rect = {};
  BK_Rect rect = BK_BoundingRectNotValue(mask, 0);
  if (BK_RectIsEmpty(rect)) return;
  BK_RectClip(&rect, 0, 0, mask->width - 1, mask->height - 1);
  mask->rect = rect;
}

// ---- Dilation and erosion ----

namespace {

using ChooseRow = void (*)(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out);

// out[x] is the choice over side pixels from x on. Doubles the span it has covered until `side` is reached; `row` is
// used up.
void ChooseAlongRow(uint8_t* row, uint8_t* out, int64_t count, int64_t side, ChooseRow choose) {
  int64_t span = 1, length = count + side - 1;
  for (; span * 2 <= side; span *= 2) {
    length -= span;
    // In place and forwards: what is read lies ahead of what is written.
    choose(row, row + span, length, row);
  }
  choose(row, row + side - span, count, out);
}

// The choice over `side` rows, for one window after the other from the top. Rows are taken in blocks of `side`: each
// window is the end of one block and the start of the next, so that three choices a pixel are enough whatever the side.
class RowChooser {
 public:
  RowChooser(TMemHandle memory, const BK_Plane& source, int64_t side, ChooseRow choose)
      : source_(source), side_(side), choose_(choose), rows_(memory, (side + 2) * source.width) {}
  explicit operator bool() const { return static_cast<bool>(rows_); }

  // The window whose first row is `top`; to be used up by the caller.
  uint8_t* Window(int64_t top) {
    const int64_t width = source_.width, i = top % side_;
    uint8_t *start = Kept(side_), *joined = Kept(side_ + 1);
    if (i == 0) {
      TMemCpy(Kept(side_ - 1), Row(top + side_ - 1), width);
      for (int64_t k = side_ - 2; k >= 0; --k) choose_(Row(top + k), Kept(k + 1), width, Kept(k));
      return Kept(0);
    }
    const uint8_t* next = Row(top + side_ - 1);
    if (i == 1) {
      TMemCpy(start, next, width);
    } else {
      choose_(start, next, width, start);
    }
    choose_(Kept(i), start, width, joined);
    return joined;
  }

 private:
  const uint8_t* Row(int64_t y) const { return source_.data + y * source_.pitch; }
  // Row i, below the side: the choice over the block's rows from i on; then the choice since the block's end.
  uint8_t* Kept(int64_t i) const { return rows_.get() + i * source_.width; }

  const BK_Plane& source_;
  int64_t side_;
  ChooseRow choose_;
  MemBlock<uint8_t> rows_;
};

Result ChooseSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size, ChooseRow choose) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const int64_t radius = size / 2, side = 2 * radius + 1;
  const int64_t width = source->width, height = source->height;
  if (width != destination->width || height != destination->height) return kErrorOtherWidth;
  if (radius < 1 || side > width || side > height) return BK_PlaneCopy(source, destination);
  OwnedPlane copy;
  if (IsSame(source, destination)) {
    copy = OwnedPlane(memory, width, height);
    if (!copy) return kErrorNoMemory;
    BK_PlaneCopy(source, copy.get());
    source = copy.get();
  }
  RowChooser windows(memory, *source, side, choose);
  if (!windows) return kErrorNoMemory;
  destination->rect = source->rect;
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = source->data + y * source->pitch;
    uint8_t* to = destination->data + y * destination->pitch;
    if (y < radius || y >= height - radius) {
      TMemCpy(to, from, width);
      continue;
    }
    TMemCpy(to, from, radius);
    ChooseAlongRow(windows.Window(y - radius), to + radius, width - 2 * radius, side, choose);
    TMemCpy(to + width - radius, from + width - radius, radius);
  }
  return 0;
}

}  // namespace

Result BK_DilateSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size) {
  return ChooseSquare(memory, source, destination, size, kit::LargerOfRows);
}

Result BK_ErodeSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size) {
  return ChooseSquare(memory, source, destination, size, kit::SmallerOfRows);
}

Result BK_DilateCross(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t radius) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const int64_t width = source->width, height = source->height;
  if (radius < 1 || radius >= height - radius || radius >= width - radius) return 0;
  OwnedPlane copy;
  if (IsSame(source, destination)) {
    copy = OwnedPlane(memory, width, height);
    if (!copy) return kErrorNoMemory;
    BK_PlaneCopy(source, copy.get());
    source = copy.get();
  }
  const int64_t count = width - 2 * radius;
  MemBlock<uint8_t> line(memory, width);
  if (!line) return kErrorNoMemory;
  for (int64_t y = radius; y < height - radius; ++y) {
    const uint8_t* from = source->data + y * source->pitch;
    uint8_t* to = destination->data + y * destination->pitch + radius;
    TMemCpy(line.get(), from, width);
    ChooseAlongRow(line.get(), to, count, 2 * radius + 1, kit::LargerOfRows);
    for (int64_t i = -radius; i <= radius; ++i) kit::LargerOfRows(to, from + i * source->pitch + radius, count, to);
  }
  return 0;
}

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
  if (plane->width < 2 || plane->height < 2) return 0;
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
  return 0;
}
