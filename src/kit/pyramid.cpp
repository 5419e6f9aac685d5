/*
 * Splits picture planes into levels of half the size, keeps as detail what each level has over the
 * enlarged next one, and adds them up again. Once BK_PyrCreate has laid out the levels and base[0]
 * is loaded, BK_PyrBuildPlane works from fine to coarse and BK_PyrCollapsePlane from coarse to
 * fine. Both enlarge through BK_PyrExpand8, so what was subtracted is what gets added back. The
 * steps read samples just outside the picture, so FillBorder has to run after a level changes.
 * Detail may share its pixels with base, which makes the order of the build steps matter.
 */
#include "kit/pyramid.h"

#include <algorithm>

#include "kit/pyramid_levels.h"
#include "platform/saturate.h"

using namespace pyramid;

// Works sideways first, within the picture's rows, and then copies whole rows up and down.
void pyramid::FillBorder(const BK_PyrLevel& level) {
  const Axis columns = Columns(level), rows = Rows(level);
  const Range x = columns.ImagePart(), y = rows.ImagePart();
  // A buffer that lies wholly outside the picture has nothing to mirror.
  if (x.Size() < 1 || y.Size() < 1) return;
  const auto mirrored = [](int64_t at, const Range& part) {
    // For a picture part 0 to 10, position -1 takes sample 1, and position 10 takes 2 * 9 - 10 =
    // 8.
    const int64_t inside = at < part.begin ? 2 * part.begin - at : 2 * (part.end - 1) - at;
    // A border wider than the picture would mirror past the far edge: with 3 samples, position -4
    // gives 4 and is held at 2.
    return std::clamp(inside, part.begin, part.end - 1);
  };
  const int64_t right = columns.start + columns.size, bottom = rows.start + rows.size;
  for (int64_t j = y.begin; j < y.end; ++j) {
    for (int64_t i = columns.start; i < x.begin; ++i) *At(level, i, j) = *At(level, mirrored(i, x), j);
    for (int64_t i = x.end; i < right; ++i) *At(level, i, j) = *At(level, mirrored(i, x), j);
  }
  // Copies the full buffer width, side borders included, which is what fills the corners. So the
  // loop above must have finished first.
  const auto copy_row = [&](int64_t j) {
    std::copy_n(At(level, columns.start, mirrored(j, y)), columns.size, At(level, columns.start, j));
  };
  for (int64_t j = rows.start; j < y.begin; ++j) copy_row(j);
  for (int64_t j = y.end; j < bottom; ++j) copy_row(j);
}

namespace {

// ---- Steps between levels ----

// Coarse positions whose centre lies in the fine buffer, and the fine buffer position of coarse position 0.
struct Reduction {
  Range coarse;
  int64_t offset;
};

// Coarse sample c sits at fine buffer position 2 * c + offset. With fine.start -4 and size 12 the
// offset is 4 and the end is (12 - 4 + 1) / 2 = 4: the centres 4, 6, 8 and 10 all lie in the
// buffer.
Reduction ReductionOf(const Axis& fine, const Axis& coarse) {
  const int64_t offset = -2 * (fine.start / 2);
  const Range part = coarse.ImagePart();
  return {{part.begin, std::min(part.end, (fine.size - offset + 1) / 2)}, offset};
}

// Weights 1, 2, 1 in both directions; at the buffer's end the neighbour inside counts for the one outside.
Result BK_PyrReduce8(TMemHandle memory, const BK_PyrLevel& fine, const BK_PyrLevel& coarse) {
  // Levels of other elements are passed over as a success; the two expand steps below do the same.
  if (coarse.code != kit::kU8) return kOk;
  const Reduction x = ReductionOf(Columns(fine), Columns(coarse)), y = ReductionOf(Rows(fine), Rows(coarse));
  const int64_t width = fine.width, height = fine.height, count = x.coarse.Size();
  if (count < 1 || y.coarse.Size() < 1) return kOk;
  // One spare entry at either end lets the horizontal pass read both neighbours without an edge
  // case.
  MemBlock<uint16_t> sums(memory, width + 2);
  if (!sums) return kErrorNoMemory;
  uint16_t* inner = sums.get() + 1;
  const auto neighbour = [](int64_t at, int64_t size) {
    // Mirrors by one sample: with size 8, -1 becomes 1 and 8 becomes 6. The clamp is for size 1,
    // where both end up at 0.
    return std::clamp<int64_t>(at < 0 ? 1 : at >= size ? size - 2 : at, 0, size - 1);
  };
  for (int64_t j = y.coarse.begin; j < y.coarse.end; ++j) {
    const int64_t centre = 2 * j + y.offset;
    const uint8_t* middle = fine.data + centre * fine.stride;
    const uint8_t* above = fine.data + neighbour(centre - 1, height) * fine.stride;
    const uint8_t* below = fine.data + neighbour(centre + 1, height) * fine.stride;
    // A column sum reaches at most 4 * 255 = 1020, hence 16 bits. Rounding waits until both
    // directions are summed.
    for (int64_t i = 0; i < width; ++i) inner[i] = static_cast<uint16_t>(above[i] + 2 * middle[i] + below[i]);
    inner[-1] = inner[neighbour(-1, width)];
    inner[width] = inner[neighbour(width, width)];
    // Each coarse sample moves this pointer two fine columns on. The weights add up to 16, so a
    // flat area of 100 gives (1600 + 8) >> 4 = 100.
    const uint16_t* from = inner + 2 * x.coarse.begin + x.offset;
    uint8_t* to = At(coarse, x.coarse.begin, j);
    for (int64_t i = 0; i < count; ++i)
      to[i] = static_cast<uint8_t>((from[2 * i - 1] + 2 * from[2 * i] + from[2 * i + 1] + 8) >> 4);
  }
  // The next reduction and the enlarging of this level can both read beyond the picture's edge.
  FillBorder(coarse);
  return kOk;
}

// The part of the fine picture that the coarse buffer covers.
Range Covered(const Axis& fine, const Axis& coarse) {
  const Range part = fine.ImagePart();
  // Coarse sample c lies at fine coordinate 2 * c, so a coarse buffer from -1 with 6 samples
  // covers -2 up to, but not including, 10.
  return {std::max(part.begin, 2 * coarse.start), std::min(part.end, 2 * (coarse.start + coarse.size))};
}

// Calls change(x, y, enlarged row, count) for each row of the fine picture. Where the coarse buffer ends with it, the
// last column is left out, and the last row takes the enlarged row above; in place, what has become of that row.
template <typename Change>
Result BK_PyrExpand8(TMemHandle memory, const BK_PyrLevel& fine, const BK_PyrLevel& coarse, bool in_place,
                     Change change) {
  const Axis coarse_x = Columns(coarse), coarse_y = Rows(coarse);
  Range x = Covered(Columns(fine), coarse_x), y = Covered(Rows(fine), coarse_y);
  if (x.Size() < 1 || y.Size() < 1) return kOk;
  const int64_t right = coarse_x.start + coarse_x.size, bottom = coarse_y.start + coarse_y.size;
  // This column is odd and would need the coarse sample at `right`, which is past the buffer.
  if (x.end == 2 * right) --x.end;
  const bool repeat_last = y.end == 2 * bottom;
  // The same for rows: with coarse rows 0 to 4 and 10 fine rows, row 9 would average in coarse row
  // 5. It is handled after the loop instead.
  if (repeat_last) --y.end;
  // Position 0 of both rows is the coarse sample left of, or at, the first fine one.
  const auto half = [](int64_t v) { return v >> 1; };
  // An odd last column needs the coarse sample after it as well. For fine columns 0 to 8 this is 4
  // + 2 - 0 = 6 samples.
  const int64_t first = half(x.begin), needed = half(x.end - 1) + 2 - first;
  const int64_t there = std::min(needed, right - first);
  // One part for the coarse row and two for the enlarged one, which has twice as many samples.
  MemBlock<uint8_t> room(memory, 3 * needed);
  if (!room) return kErrorNoMemory;
  uint8_t *column = room.get(), *enlarged = column + needed;
  for (int64_t j = y.begin; j < y.end; ++j) {
    const uint8_t* upper = At(coarse, first, half(j));
    if ((j & 1) == 0) {
      std::copy_n(upper, there, column);
    } else {
      const uint8_t* lower = upper + coarse.stride;
      // Odd rows lie halfway between two coarse rows. The average rounds down, 10 and 13 giving
      // 11, and does so in build and collapse alike, so the rounding cancels out.
      for (int64_t i = 0; i < there; ++i) column[i] = static_cast<uint8_t>((upper[i] + lower[i]) >> 1);
    }
    if (there < needed) column[needed - 1] = column[there - 1];  // never shows: its column is left out
    for (int64_t i = 0; i + 1 < needed; ++i) {
      enlarged[2 * i] = column[i];
      enlarged[2 * i + 1] = static_cast<uint8_t>((column[i] + column[i + 1]) >> 1);
    }
    // enlarged[0] belongs to an even fine column. If the range starts at column 5, first is 2,
    // enlarged[0] is column 4, and the data starts one further on.
    change(x.begin, j, enlarged + (x.begin & 1), x.Size());
  }
  // Without a row from the loop, `enlarged` holds nothing that could be repeated.
  if (!repeat_last || y.Size() < 1) return kOk;
  if (in_place) {
    const Range all = Columns(fine).ImagePart();
    // In place the finished row above is copied, over the whole picture width and so including a
    // column left out above.
    std::copy_n(At(fine, all.begin, y.end - 1), all.Size(), At(fine, all.begin, y.end));
  } else {
    change(x.begin, y.end, enlarged + (x.begin & 1), x.Size());
  }
  return kOk;
}

// Detail is one signed byte, so big steps are cut: 250 over an enlarged 20 differs by 230 and is
// kept as 127, from which a collapse gets back 147.
uint8_t ClampSigned(int32_t v) {
  return static_cast<uint8_t>(static_cast<int8_t>(v < -128 ? -128 : v > 127 ? 127 : v));
}

// detail = base - enlarged coarser level. Both may be the same pixels.
Result BK_PyrExpandSub8(TMemHandle memory, const BK_PyrLevel& base, const BK_PyrLevel& coarser,
                        const BK_PyrLevel& detail) {
  if (base.code != kit::kU8) return kOk;
  if (detail.code != kit::kS8) return kErrorOtherElements;
  // Equal inner addresses are the mark of shared details, as CreatePlane sets them up. Clearing
  // the detail would then wipe the base samples before they are read.
  const bool shared = Inner(base) == Inner(detail);
  if (!shared) {
    // What no difference is made for stays with the base.
    for (int64_t y = 0; y < detail.height; ++y) std::fill_n(detail.data + y * detail.stride, detail.width, 0);
  }
  const Result result =
      BK_PyrExpand8(memory, detail, coarser, shared, [&](int64_t x, int64_t y, const uint8_t* enlarged, int64_t count) {
        const uint8_t* from = At(base, x, y);
        uint8_t* to = At(detail, x, y);
        for (int64_t i = 0; i < count; ++i) to[i] = ClampSigned(from[i] - enlarged[i]);
      });
  FillBorder(detail);
  return result;
}

// base = detail + enlarged coarser level.
Result BK_PyrExpandAdd8(TMemHandle memory, const BK_PyrLevel& detail, const BK_PyrLevel& coarser,
                        const BK_PyrLevel& base) {
  if (base.code != kit::kU8) return kOk;
  if (detail.code != kit::kS8) return kErrorOtherElements;
  // Fills only the picture's samples; the callers refill the border afterwards.
  return BK_PyrExpand8(memory, base, coarser, Inner(base) == Inner(detail),
                       [&](int64_t x, int64_t y, const uint8_t* enlarged, int64_t count) {
                         // The buffer is typed as unsigned bytes, but detail is signed: read
                         // without the cast, -10 would count as 246.
                         const auto* from = reinterpret_cast<const int8_t*>(At(detail, x, y));
                         uint8_t* to = At(base, x, y);
                         for (int64_t i = 0; i < count; ++i) to[i] = Byte(from[i] + enlarged[i]);
                       });
}

// ---- Creation ----

Result CreatePlane(TMemHandle memory, BK_PyrPlane* plane, uint32_t code, kit::Size image, kit::Size capacity,
                   kit::Border border, const kit::Border& minimum, int32_t levels, bool share) {
  // One allocation holds both arrays, base first: 4 levels need 4 + 3 = 7 records. BK_PyrDestroy
  // therefore frees only plane.base.
  const int64_t records = 2 * int64_t{levels} - 1;
  // Zeroed, so levels that a failed creation didn't reach have null data when BK_PyrDestroy walks
  // the plane.
  plane->base = MemBlock<BK_PyrLevel>::Zeroed(memory, records).release();
  if (plane->base == nullptr) return kErrorNoMemory;
  plane->level_count = levels;
  plane->detail = plane->base + levels;
  const auto create = [&](BK_PyrLevel* level, uint32_t element, const kit::Border& around, bool allocate) -> Result {
    level->border = around;
    level->image_size = image;
    level->code = element;
    level->width = capacity.width + around.left + around.right;
    level->height = capacity.height + around.top + around.bottom;
    return allocate ? BK_AllocBuffer(memory, level, element, level->width, level->height) : Result(kOk);
  };
  // Rounds up, so an odd last sample keeps a coarse partner: of 5 samples, 0, 2 and 4 have one,
  // which makes 3.
  const auto halved = [](kit::Size size) { return kit::Size{(size.width + 1) >> 1, (size.height + 1) >> 1}; };
  for (int32_t k = 0; k < levels; ++k) {
    // Halving shrinks the border, and the steps between levels need it to stay at the minimum. A
    // shared detail, whose border is the minimum, also fits inside the base buffer only because of
    // this.
    border = {std::max(border.left, minimum.left), std::max(border.top, minimum.top),
              std::max(border.right, minimum.right), std::max(border.bottom, minimum.bottom)};
    BK_PyrLevel& base = plane->base[k];
    TRY(create(&base, code, border, true));
    if (k + 1 < levels) {
      BK_PyrLevel& detail = plane->detail[k];
      TRY(create(&detail, code | 0x100, minimum, !share));
      if (share) {
        detail.stride = base.stride;
        // Starts the detail's buffer so far before the base's inner area that both inner areas
        // begin at the same byte.
        detail.data = Inner(base) - int64_t{minimum.top} * base.stride - minimum.left;
      }
    }
    // `create` captured these by reference, so the new sizes apply to the next level.
    image = halved(image);
    capacity = halved(capacity);
    border = {border.left / 2, border.top / 2, (border.right + 1) / 2, (border.bottom + 1) / 2};
  }
  return kOk;
}

}  // namespace

Result BK_PyrCreate(TMemHandle memory, BK_Pyramid* pyramid, uint32_t format, int32_t width, int32_t height,
                    const kit::Size* capacity, const kit::Border* outer, const kit::Border* minimum,
                    int32_t luma_levels, int32_t chroma_levels, int64_t share_details) {
  if (pyramid == nullptr) return kErrorInvalidArgument;
  *pyramid = {};
  if (luma_levels < 1 || width < 0 || height < 0) return kErrorInvalidArgument;
  // Without chroma levels just the first plane is made, and BK_PyrTransferImage then handles luma
  // alone.
  const int32_t planes = chroma_levels >= 1 ? static_cast<int32_t>(format & 15) : 1;
  pyramid->planes = MemBlock<BK_PyrPlane>::Zeroed(memory, planes).release();
  if (pyramid->planes == nullptr) return kErrorNoMemory;
  pyramid->plane_count = planes;
  kit::Size image = {width, height}, room = capacity != nullptr ? *capacity : image;
  kit::Border border = outer != nullptr ? *outer : kit::Border{};
  const kit::Border least = minimum != nullptr ? *minimum : kit::Border{};
  for (int32_t i = 0; i < planes; ++i) {
    // Done once, at the first chroma plane; a third plane reuses the reduced sizes. With
    // subsampling 2, a 640 x 480 picture gets chroma planes of 320 x 240.
    if (i == 1) {
      const uint32_t subsampling = format >> 29;
      const int32_t x = subsampling != 0 ? 2 : 1, y = subsampling == 2 ? 2 : 1;
      image = {image.width / x, image.height / y};
      room = {room.width / x, room.height / y};
      border = {border.left / x, border.top / y, border.right / x, border.bottom / y};
    }
    TRY(CreatePlane(memory, &pyramid->planes[i], format & 0xFFF0, image, room, border, least,
                    i == 0 ? luma_levels : chroma_levels, share_details != 0));
  }
  return kOk;
}

void BK_PyrDestroy(TMemHandle memory, BK_Pyramid* pyramid) {
  if (pyramid == nullptr) return;
  for (int32_t i = 0; i < pyramid->plane_count; ++i) {
    BK_PyrPlane& plane = pyramid->planes[i];
    for (int32_t k = 0; k < plane.level_count; ++k) {
      BK_PyrLevel& base = plane.base[k];
      if (k + 1 < plane.level_count) {
        BK_PyrLevel& detail = plane.detail[k];
        // A shared detail owns no memory and must not be freed. The comparison needs the base's
        // address, so it comes before the base is released.
        const bool shared = base.data == nullptr || detail.data == nullptr || Inner(base) == Inner(detail);
        if (!shared) BK_FreeBuffer(memory, &detail);
      }
      BK_FreeBuffer(memory, &base);
    }
    TMemFree(memory, plane.base);
    plane = {};
  }
  TMemFree(memory, pyramid->planes);
  *pyramid = {};
}

// ---- Build and collapse ----

Result BK_PyrBuildPlane(TMemHandle memory, BK_PyrPlane* plane, void*) {
  if (plane == nullptr) return kErrorInvalidArgument;
  for (int32_t k = 0; k + 1 < plane->level_count; ++k) {
    // Reduction has to come first: with shared details the next call overwrites base[k] with
    // differences. base[k + 1] is still made of samples then, and turns into detail only in the
    // next round. The last level stays as samples.
    TRY(BK_PyrReduce8(memory, plane->base[k], plane->base[k + 1]));
    TRY(BK_PyrExpandSub8(memory, plane->base[k], plane->base[k + 1], plane->detail[k]));
  }
  return kOk;
}

Result BK_PyrBuild(TMemHandle memory, BK_Pyramid* pyramid) {
  if (pyramid == nullptr) return kErrorInvalidArgument;
  for (int32_t i = 0; i < pyramid->plane_count; ++i) TRY(BK_PyrBuildPlane(memory, &pyramid->planes[i]));
  return kOk;
}

Result BK_PyrCollapsePlane(TMemHandle memory, BK_PyrPlane* plane) {
  if (plane == nullptr) return kErrorInvalidArgument;
  // Starts at the second smallest level, since base[k + 1] must be complete before it is enlarged:
  // 4 levels run k = 2, 1, 0. A single level needs no work.
  for (int32_t k = plane->level_count - 2; k >= 0; --k) {
    TRY(BK_PyrExpandAdd8(memory, plane->detail[k], plane->base[k + 1], plane->base[k]));
    // The next finer step may read one sample past this level's picture edge, and the border still
    // dates from before the collapse.
    FillBorder(plane->base[k]);
  }
  return kOk;
}

Result BK_PyrExpandAddInto(TMemHandle memory, const BK_PyrLevel* target, const BK_PyrLevel* detail,
                           const BK_PyrLevel* coarser) {
  if (target == nullptr || detail == nullptr || coarser == nullptr) return kErrorInvalidArgument;
  // Takes size, border and origin from the detail but the pixels from the target, so both are
  // walked over the same picture range even if their borders differ. The target's buffer must hold
  // that range.
  BK_PyrLevel out = *detail;
  out.code = target->code;
  out.stride = target->stride;
  out.data = Inner(*target) - int64_t{detail->border.top} * target->stride - detail->border.left;
  TRY(BK_PyrExpandAdd8(memory, *detail, *coarser, out));
  FillBorder(*target);
  return kOk;
}

BK_Buffer BK_PyrLevelView(const BK_PyrLevel* level) {
  if (level == nullptr) return {};
  // The view points into the level's own pixels and keeps its stride, so writes through it change
  // the level, and it's valid only as long as the pyramid.
  return {Inner(*level), level->code, level->width - level->border.left - level->border.right,
          level->height - level->border.top - level->border.bottom, level->stride};
}
