// Brings a retouched picture home. Converting the whole picture back would soften its colours everywhere, since 0x802
// holds a quarter of the chroma; so only the change is converted, and added to the source.
#include <algorithm>
#include <cstring>

#include "hwy/cache_control.h"
#include "imgconv/colour.h"
#include "imgconv/convert.h"
#include "imgconv/pairs.h"
#include "imgconv/planes.h"
#include "imgconv/stripes.h"
#include "platform/result.h"

namespace imgconv {
namespace {

constexpr int32_t kBlock = 64;   // columns that are compared at once
constexpr int32_t kPiece = 512;  // columns that are converted at once, a multiple of the former
constexpr int32_t kMostRows = 4;

class Merger {
 public:
  Merger(const Pair& pair, const ImageDesc& source, const ImageDesc& before, const ImageDesc& after,
         const ImageDesc& destination)
      : pair_(pair),
        layout_(*FindLayout(source.format)),
        order_(layout_.order),
        source_(source),
        before_(before),
        after_(after),
        destination_(destination) {}

  // Tells whether the retouch touched `rows` rows from `y` on, `width` columns from `x` on.
  bool Differs(int32_t x, int32_t y, int32_t width, int32_t rows) const {
    for (int p = 0; p < 2; ++p)
      for (int32_t r = 0; r < rows >> p; ++r) {
        const int64_t row = (y >> p) + r;
        if (std::memcmp(before_.plane[p] + row * before_.pitch[p] + x, after_.plane[p] + row * after_.pitch[p] + x,
                        static_cast<size_t>(width)) != 0)
          return true;
      }
    return false;
  }

  // Such rows, whole chroma samples. `width` columns may have changed; what lies beyond them is copied.
  void MergeRows(int32_t y, int32_t rows, int32_t width) const {
    int32_t same = 0;  // where the unchanged run began that is not copied yet
    for (int32_t x = 0; x < width && Differs(x, y, width - x, rows);) {
      while (!BlockDiffers(x, y, width, rows)) x += kBlock;
      const int32_t first = x;
      while (x < width && x - first < kPiece && BlockDiffers(x, y, width, rows)) x += kBlock;
      x = std::min(x, width);
      Copy(same, first, y, rows);
      MergePart(first, y, x - first, rows);
      same = x;
    }
    Copy(same, source_.width, y, rows);
  }

  // Columns from `first` to `end` - 1, up to the row's last byte when that is the picture's edge.
  void Copy(int32_t first, int32_t end, int32_t y, int32_t rows) const {
    if (first >= end || rows <= 0) return;
    const ImageDesc from = RowsOf(source_, y, rows), to = RowsOf(destination_, y, rows);
    for (int p = 0; p < PlaneCount(from.format); ++p) {
      if (from.plane[p] == to.plane[p]) continue;
      const int64_t start = SamplesOf(from.format, first, rows, p).row_bytes;
      const int64_t stop = end == from.width ? PayloadOf(from.format, end, rows, p).row_bytes
                                             : SamplesOf(from.format, end, rows, p).row_bytes;
      const int64_t plane_rows = rows >> (p == 0 ? 0 : layout_.down);
      if (stop - start == from.pitch[p] && from.pitch[p] == to.pitch[p]) {
        CopyPastCache(from.plane[p], to.plane[p], plane_rows * from.pitch[p]);
        continue;
      }
      for (int64_t r = 0; r < plane_rows; ++r)
        CopyPastCache(from.plane[p] + r * from.pitch[p] + start, to.plane[p] + r * to.pitch[p] + start, stop - start);
    }
  }

 private:
  bool BlockDiffers(int32_t x, int32_t y, int32_t width, int32_t rows) const {
    if (x + kBlock > width) return Differs(x, y, width - x, rows);
    const auto load = [](const uint8_t* bytes) {
      uint64_t eight;
      std::memcpy(&eight, bytes, sizeof eight);
      return eight;
    };
    uint64_t difference = 0;
    for (int p = 0; p < 2; ++p)
      for (int32_t r = 0; r < rows >> p; ++r) {
        const int64_t row = (y >> p) + r;
        const uint8_t* old_bytes = before_.plane[p] + row * before_.pitch[p] + x;
        const uint8_t* new_bytes = after_.plane[p] + row * after_.pitch[p] + x;
        for (int i = 0; i < kBlock; i += 8) difference |= load(old_bytes + i) ^ load(new_bytes + i);
      }
    return difference != 0;
  }

  void MergePart(int32_t x, int32_t y, int32_t width, int32_t rows) const {
    const bool words = BytesOf(order_).size == 2 && pair_.kind == Kind::kToRgb;
    // 16-bit words are widened, so that a change below their last bit is not lost at once.
    const Pair& pair = words ? *FindPair(BELVISTA_NV21, BELVISTA_BGR888) : pair_;
    uint8_t old_bytes[kPiece * kMostRows * 2], new_bytes[kPiece * kMostRows * 2];
    const ImageDesc old_part = Converted(pair, before_, x, y, width, rows, old_bytes);
    const ImageDesc new_part = Converted(pair, after_, x, y, width, rows, new_bytes);
    const ImageDesc from = PartOf(source_, x, y, width, rows), to = PartOf(destination_, x, y, width, rows);
    for (int p = 0; p < PlaneCount(from.format); ++p) {
      const PlaneSize size = SamplesOf(from.format, width, rows, p);
      for (int64_t r = 0; r < size.rows; ++r) {
        const uint8_t* source = from.plane[p] + r * from.pitch[p];
        uint8_t* destination = to.plane[p] + r * to.pitch[p];
        const uint8_t* before = old_part.plane[p] + r * old_part.pitch[p];
        const uint8_t* after = new_part.plane[p] + r * new_part.pitch[p];
        if (words) {
          uint8_t wide[3 * kPiece];
          FindRepackRow(order_, Order::kBgr)(source, wide, width, 255);
          AddChange(wide, before, after, wide, 3 * width);
          FindRepackRow(Order::kBgr, order_)(wide, destination, width, 255);
        } else {
          AddChange(source, before, after, destination, size.row_bytes);
        }
      }
    }
  }

  static ImageDesc Converted(const Pair& pair, const ImageDesc& picture, int32_t x, int32_t y, int32_t width,
                             int32_t rows, uint8_t* bytes) {
    ImageDesc out = {pair.to, width, rows, 0, {}, {}};
    for (int p = 0; p < PlaneCount(pair.to); ++p) {
      const PlaneSize size = PayloadOf(pair.to, width, rows, p);
      out.plane[p] = bytes;
      out.pitch[p] = static_cast<int32_t>(size.row_bytes);
      bytes += size.row_bytes * size.rows;
    }
    ConvertRows(pair, PartOf(picture, x, y, width, rows), out, 255);
    return out;
  }

  const Pair& pair_;
  const Layout& layout_;
  const Order order_;
  const ImageDesc &source_, &before_, &after_, &destination_;
};

// The working picture has the source's size, or that of its part with whole chroma samples.
bool FitsWork(const ImageDesc& work, const ImageDesc& source, const ImageDesc& part) {
  return work.format == BELVISTA_NV21 && IsComplete(work) && work.width >= part.width && work.width <= source.width &&
         work.height >= part.height && work.height <= source.height;
}

}  // namespace
}  // namespace imgconv

int32_t CVT_MergeChange(ImgConvContext* context, const ImageDesc* source, const ImageDesc* before,
                        const ImageDesc* after, ImageDesc* destination) {
  if (source == nullptr || before == nullptr || after == nullptr || destination == nullptr) return kErrorGeneral;
  const ImageDesc from = imgconv::AsI420(*source), to = imgconv::AsI420(*destination), part = CVT_EvenPart(from);
  const imgconv::Pair* pair = imgconv::FindPair(BELVISTA_NV21, from.format);
  if (pair == nullptr || from.format != to.format || from.width != to.width || from.height != to.height ||
      !imgconv::IsComplete(from) || !imgconv::IsComplete(to) || !imgconv::FitsWork(*before, from, part) ||
      !imgconv::FitsWork(*after, from, part))
    return kErrorInvalidArgument;

  const imgconv::Merger merger(*pair, from, *before, *after, to);
  const bool quarter = from.format == BELVISTA_QUARTER_CHROMA;
  const int32_t unit = quarter ? 4 : 2;
  if (quarter) imgconv::CopyRows(from, to);  // its chroma plane is larger than its samples
  return imgconv::InStripes(context, from.height, unit, [&](int32_t first, int32_t end) {
    const int32_t whole = std::min(end, part.height);
    int32_t same = first;  // where the unchanged rows began that are not copied yet
    for (int32_t y = first; y < whole; y += unit) {
      if (!merger.Differs(0, y, part.width, unit)) continue;
      merger.Copy(0, from.width, same, y - same);
      merger.MergeRows(y, unit, part.width);
      same = y + unit;
    }
    merger.Copy(0, from.width, same, end - same);
    hwy::FlushStream();
    return 0;
  });
}
