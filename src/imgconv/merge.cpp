// Brings a retouched picture home. Converting the whole picture back would soften its colours everywhere, since 0x802
// holds a quarter of the chroma; so only the change is converted, and added to the source.
#include <algorithm>
#include <bit>

#include "hwy/cache_control.h"
#include "imgconv/convert.h"
#include "imgconv/pairs.h"
#include "imgconv/planes.h"
#include "imgconv/stripes.h"
#include "platform/result.h"

namespace imgconv {
namespace {

constexpr int32_t kPiece = 512;  // columns that are converted at once, whole blocks of ChangedBlocks
constexpr int32_t kMostRows = 4;
constexpr int32_t kCopiedRows = 16;  // rows that are copied in one go before their changes are looked for

class Merger {
 public:
  Merger(const Pair& pair, const ImageDesc& source, const ImageDesc& before, const ImageDesc& after,
         const ImageDesc& destination)
      : pair_(pair),
        add_to_rgb_(
            pair.kind == Kind::kToRgb
                ? FindToRgbRows(static_cast<ToRgbForm>(pair.form), pixels::LayoutOfCaller(pair.to)->order).add_change
                : nullptr),
        source_(source),
        before_(before),
        after_(after),
        destination_(destination) {}

  void Copy(int32_t y, int32_t rows) const {
    const ImageDesc from = RowsOf(source_, y, rows), to = RowsOf(destination_, y, rows);
    for (int p = 0; p < PlaneCount(from.format); ++p) {
      if (from.plane[p] == to.plane[p]) continue;
      PlaneSize size = PayloadOf(from.format, from.width, rows, p);
      if (size.row_bytes == from.pitch[p] && size.row_bytes == to.pitch[p]) size = {size.row_bytes * size.rows, 1};
      for (int64_t r = 0; r < size.rows; ++r)
        CopyPastCache(from.plane[p] + r * from.pitch[p], to.plane[p] + r * to.pitch[p], size.row_bytes);
    }
  }

  // Adds the changes of rows `y` to `end` - 1, in units of whole chroma samples; `width` columns may have changed. All
  // rows are compared before the first is converted: reading goes on without a break.
  void AddChanges(int32_t y, int32_t end, int32_t unit, int32_t width) const {
    for (int32_t x = 0; x < width; x += kMostBlocks * kBlock) {
      uint64_t changed[kCopiedRows / 2];
      for (int32_t row = y; row < end; row += unit)
        changed[(row - y) / unit] = BlocksChanged(x, row, std::min(width - x, kMostBlocks * kBlock), unit);
      for (int32_t row = y; row < end; row += unit)
        for (uint64_t rest = changed[(row - y) / unit]; rest != 0;) {
          const int32_t first = std::countr_zero(rest);
          const int32_t blocks = std::min(std::countr_one(rest >> first), kPiece / kBlock);
          rest &= ~(((uint64_t{1} << blocks) - 1) << first);
          const int32_t start = x + first * kBlock;
          MergePart(start, row, std::min(blocks * kBlock, width - start), unit);
        }
    }
  }

 private:
  // Luma and chroma of the working pictures have the same columns.
  uint64_t BlocksChanged(int32_t x, int32_t y, int32_t width, int32_t rows) const {
    uint64_t changed = 0;
    for (int p = 0; p < 2; ++p)
      for (int32_t r = 0; r < rows >> p; ++r) {
        const int64_t row = (y >> p) + r;
        changed |= ChangedBlocks(before_.plane[p] + row * before_.pitch[p] + x,
                                 after_.plane[p] + row * after_.pitch[p] + x, width);
      }
    return changed;
  }

  void MergePart(int32_t x, int32_t y, int32_t width, int32_t rows) const {
    const ImageDesc from = PartOf(source_, x, y, width, rows), to = PartOf(destination_, x, y, width, rows);
    if (add_to_rgb_ != nullptr) return MergeRgb(x, y, from, to);
    alignas(64) uint8_t old_bytes[kPiece * kMostRows * 2], new_bytes[kPiece * kMostRows * 2];
    const ImageDesc before = Converted(before_, x, y, width, rows, old_bytes);
    const ImageDesc after = Converted(after_, x, y, width, rows, new_bytes);
    for (int p = 0; p < PlaneCount(from.format); ++p) {
      const PlaneSize size = SamplesOf(from.format, width, rows, p);
      for (int64_t r = 0; r < size.rows; ++r)
        AddChange(from.plane[p] + r * from.pitch[p], before.plane[p] + r * before.pitch[p],
                  after.plane[p] + r * after.pitch[p], to.plane[p] + r * to.pitch[p], size.row_bytes);
    }
  }

  // Two rows, which share their chroma.
  void MergeRgb(int32_t x, int32_t y, const ImageDesc& from, const ImageDesc& to) const {
    uint8_t chroma[4][kPiece / 2];
    YuvRow rows[2] = {{nullptr, chroma[0], chroma[1]}, {nullptr, chroma[2], chroma[3]}};
    const ImageDesc* const works[2] = {&before_, &after_};
    for (int i = 0; i < 2; ++i)
      SplitPairs(works[i]->plane[1] + int64_t{y / 2} * works[i]->pitch[1] + x, chroma[2 * i + 1], chroma[2 * i],
                 from.width / 2);
    for (int64_t r = 0; r < from.height; ++r) {
      for (int i = 0; i < 2; ++i) rows[i].y = works[i]->plane[0] + (y + r) * works[i]->pitch[0] + x;
      add_to_rgb_(rows[0], rows[1], from.plane[0] + r * from.pitch[0], to.plane[0] + r * to.pitch[0], from.width);
    }
  }

  ImageDesc Converted(const ImageDesc& picture, int32_t x, int32_t y, int32_t width, int32_t rows,
                      uint8_t* bytes) const {
    ImageDesc out = {pair_.to, width, rows, 0, {}, {}};
    for (int p = 0; p < PlaneCount(pair_.to); ++p) {
      const PlaneSize size = PayloadOf(pair_.to, width, rows, p);
      out.plane[p] = bytes;
      out.pitch[p] = static_cast<int32_t>(size.row_bytes);
      bytes += size.row_bytes * size.rows;
    }
    ConvertRows(pair_, PartOf(picture, x, y, width, rows), out, 255);
    return out;
  }

  const Pair& pair_;
  const decltype(ToRgbRows::add_change) add_to_rgb_;
  const ImageDesc &source_, &before_, &after_, &destination_;
};

// The working picture has the source's size, or that of its part with whole chroma samples.
bool FitsWork(const ImageDesc& work, const ImageDesc& source, const ImageDesc& part) {
  return work.format == BELVISTA_NV21 && IsComplete(work) && work.width >= part.width && work.width <= source.width &&
         work.height >= part.height && work.height <= source.height;
}

}  // namespace
}  // namespace imgconv

int32_t imgconv::MergeChange(ImgConvContext* context, const ImageDesc* source, const ImageDesc* before,
                             const ImageDesc* after, ImageDesc* destination) {
  if (source == nullptr || before == nullptr || after == nullptr || destination == nullptr) return kErrorGeneral;
  const ImageDesc from = imgconv::AsI420(*source), to = imgconv::AsI420(*destination), part = imgconv::EvenPart(from);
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
    for (int32_t y = first; y < end; y += imgconv::kCopiedRows) {
      const int32_t next = std::min(y + imgconv::kCopiedRows, end);
      if (!quarter) merger.Copy(y, next - y);
      merger.AddChanges(y, std::min(next, part.height), unit, part.width);
    }
    hwy::FlushStream();
    return 0;
  });
}
