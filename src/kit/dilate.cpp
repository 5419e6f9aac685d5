// Dilation and erosion of masks: each pixel takes the largest or the smallest value around it.
#include <algorithm>

#include "kit/mask.h"
#include "kit/rows.h"

namespace {

// Reads from a copy when source and destination are the same pixels. False without memory.
bool KeepApart(TMemHandle memory, const BK_Plane** source, const BK_Plane& destination, OwnedPlane* copy) {
  if ((*source)->data != destination.data) return true;
  *copy = OwnedPlane(memory, destination.width, destination.height);
  if (!*copy || BK_PlaneCopy(*source, copy->get()) != kOk) return false;
  *source = copy->get();
  return true;
}

using ChooseRow = void (*)(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out);

// out[x] is the choice over side pixels from x on. Triples the span it has covered until `side` is in reach; `row` is
// used up.
void ChooseAlongRow(uint8_t* row, uint8_t* out, int64_t count, int64_t side, ChooseRow choose) {
  int64_t span = 1, length = count + side - 1;
  for (; 3 * span < side; span *= 3) {
    length -= 2 * span;
    // In place and forwards: what is read lies ahead of what is written.
    choose(row, row + span, row + 2 * span, length, row);
  }
  choose(row, row + std::min(span, side - span), row + side - span, count, out);
}

// The choice over `side` rows, for one window after the other from the top. Rows are taken in blocks of `side`: each
// window is the end of one block and the start of the next, so that three choices a pixel are enough whatever the side.
class RowChooser {
 public:
  RowChooser(TMemHandle memory, const BK_Plane& source, int64_t side, ChooseRow choose)
      : source_(source), side_(side), choose_(choose), rows_(memory, (side + 1) * source.width) {}
  explicit operator bool() const { return static_cast<bool>(rows_); }

  // The window whose first row is `top`; to be used up by the caller.
  uint8_t* Window(int64_t top) {
    const int64_t width = source_.width, i = top % side_;
    const uint8_t* last = Row(top + side_ - 1);
    if (side_ <= 3) {
      choose_(Row(top), Row(top + side_ / 2), last, width, Kept(0));
      return Kept(0);
    }
    if (i == 0) {
      for (int64_t k = side_ - 2; k >= 0; --k) {
        choose_(Row(top + k), last, last, width, Kept(k));
        last = Kept(k);
      }
      return Kept(0);
    }
    if (i > 1) {
      choose_(next_, last, last, width, Kept(side_ - 1));
      last = Kept(side_ - 1);
    }
    next_ = last;
    uint8_t* joined = Kept(side_);
    choose_(i == side_ - 1 ? Row(top) : Kept(i), next_, next_, width, joined);
    return joined;
  }

 private:
  const uint8_t* Row(int64_t y) const { return source_.data + y * source_.pitch; }
  // Row i, below side - 1: the choice over the block's rows from i on; then room for the one over the next block's rows
  // so far, and for a window.
  uint8_t* Kept(int64_t i) const { return rows_.get() + i * source_.width; }

  const BK_Plane& source_;
  int64_t side_;
  ChooseRow choose_;
  MemBlock<uint8_t> rows_;
  const uint8_t* next_ = nullptr;  // the choice over the next block's rows so far
};

// Every window whole: outside the plane lies `neutral`, which no choice takes.
Result ChooseToBorder(TMemHandle memory, const BK_Plane& source, BK_Plane* destination, int64_t radius,
                      ChooseRow choose, uint8_t neutral) {
  const int64_t width = source.width, height = source.height;
  radius = std::min(radius, std::max(width, height));
  OwnedPlane wide(memory, width + 2 * radius, height + 2 * radius);
  if (!wide) return kErrorNoMemory;
  BK_PlaneFill(wide.get(), neutral);
  BK_CopyRows(wide->data + radius * wide->pitch + radius, wide->pitch, source.data, source.pitch, width, height);
  const int64_t side = 2 * radius + 1;
  RowChooser windows(memory, *wide, side, choose);
  if (!windows) return kErrorNoMemory;
  for (int64_t y = 0; y < height; ++y)
    ChooseAlongRow(windows.Window(y), destination->data + y * destination->pitch, width, side, choose);
  destination->rect = source.rect;
  return kOk;
}

Result ChooseSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size, bool to_border,
                    ChooseRow choose, uint8_t neutral) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const int64_t radius = size / 2, side = 2 * radius + 1;
  const int64_t width = source->width, height = source->height;
  if (width != destination->width || height != destination->height) return kErrorOtherWidth;
  if (radius < 1 || width < 1 || height < 1) return BK_PlaneCopy(source, destination);
  if (to_border) return ChooseToBorder(memory, *source, destination, radius, choose, neutral);
  if (side > width || side > height) return BK_PlaneCopy(source, destination);
  OwnedPlane copy;
  if (!KeepApart(memory, &source, *destination, &copy)) return kErrorNoMemory;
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
  return kOk;
}

}  // namespace

Result BK_DilateSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size, bool to_border) {
  return ChooseSquare(memory, source, destination, size, to_border, kit::LargestOfRows, 0);
}

Result BK_ErodeSquare(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t size, bool to_border) {
  return ChooseSquare(memory, source, destination, size, to_border, kit::SmallestOfRows, 255);
}

Result BK_DilateCross(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t radius) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const int64_t width = source->width, height = source->height;
  if (width != destination->width || height != destination->height) return kErrorOtherWidth;
  if (radius < 0 || radius >= height - radius || radius >= width - radius) return kOk;
  OwnedPlane copy;
  if (!KeepApart(memory, &source, *destination, &copy)) return kErrorNoMemory;
  const int64_t count = width - 2 * radius, side = 2 * radius + 1;
  RowChooser windows(memory, *source, side, kit::LargestOfRows);
  MemBlock<uint8_t> line(memory, width);
  if (!windows || !line) return kErrorNoMemory;
  for (int64_t y = radius; y < height - radius; ++y) {
    uint8_t* to = destination->data + y * destination->pitch + radius;
    TMemCpy(line.get(), source->data + y * source->pitch, width);
    ChooseAlongRow(line.get(), to, count, side, kit::LargestOfRows);
    kit::LargerOfRows(to, windows.Window(y - radius) + radius, count, to);
  }
  return kOk;
}
