/*
 * Works out where the planes of a picture lie and how large they are, and allocates, views and
 * copies pictures by that. Each rule starts from a layout, found by the caller's code or by the
 * conversion number that the code maps to. Allocation goes from the number to pitches, to a total
 * size, and then to plane pointers into one buffer. Copying settles the pitches first, checks both
 * pictures against them, and only then moves rows. Plane sizes come in two kinds, the rows that a
 * buffer holds and the samples that fill them.
 */
#include "imgconv/formats.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pixels/formats.h"
#include "platform/result.h"

namespace imgconv {
namespace {

using pixels::Family;
using pixels::Layout;

// Null for formats without a rule for buffers, too.
const Layout* ByNumber(int32_t number) {
  const Layout* layout = pixels::LayoutOfConversion(number);
  return layout != nullptr && layout->planes != 0 ? layout : nullptr;
}

// Rows of a plane as buffers count them: 0x805 keeps a chroma plane of half the height.
int64_t RowsOfPlane(const Layout& layout, int32_t height, int plane) {
  // A vertical shift of 2 counts as 1 here: 480 rows of luma go with 240 of chroma, where
  // SamplesIn counts 120. An odd height rounds down.
  return plane == 0 ? height : height >> std::min<int>(layout.chroma_y, 1);
}

// Bytes and rows that the samples of width x height pixels take up.
PlaneSize SamplesIn(const Layout& layout, int32_t width, int32_t height, int plane) {
  // PartOf also passes a position as the size: what lies left of and above it is the offset of its
  // first sample.
  if (plane == 0) return {int64_t{width} * layout.PixelBytes(), height};
  return {int64_t{width >> layout.chroma_x} * (layout.family == Family::kSemiPlanar ? 2 : 1),
          height >> layout.chroma_y};
}

// The byte count of one picture; the planes start behind each other.
int64_t SplitBuffer(const Layout& layout, int32_t height, const int32_t pitch[3], int64_t start[4]) {
  // Width plays no part, since the pitches stand for it. Two planes of pitch 640, the second of
  // half the height, start at 0 and 307200 for 480 rows and take 460800 bytes. Entries of `start`
  // past the last plane stay unset.
  int64_t size = 0;
  for (int p = 0; p < layout.planes; ++p) {
    start[p] = size;
    size += pitch[p] * RowsOfPlane(layout, height, p);
  }
  return size;
}

}  // namespace

int PlaneCount(uint32_t format) {
  const Layout* layout = pixels::LayoutOfCaller(format);
  return layout != nullptr ? layout->planes : 0;
}

PlaneSize PayloadOf(uint32_t format, int32_t width, int32_t height, int plane) {
  const Layout* layout = pixels::LayoutOfCaller(format);
  if (layout == nullptr || plane < 0 || plane >= layout->planes) return {};
  return {RowBytes(*layout, plane, width), RowsOfPlane(*layout, height, plane)};
}

// A negative pitch fails as well, so pictures stored bottom-up are refused.
bool IsComplete(const ImageDesc& picture) {
  const int planes = PlaneCount(picture.format);
  if (planes == 0 || picture.width < 1 || picture.height < 1) return false;
  for (int p = 0; p < planes; ++p)
    if (picture.plane[p] == nullptr ||
        picture.pitch[p] < PayloadOf(picture.format, picture.width, picture.height, p).row_bytes)
      return false;
  return true;
}

// Planes are the same or do not overlap: equal pointers return at once, and memcpy allows no
// overlap otherwise.
void CopyPlane(const uint8_t* from, int64_t from_pitch, uint8_t* to, int64_t to_pitch, PlaneSize size) {
  if (from == to) return;
  // Rows without gaps on both sides go in one piece. With gaps only the payload is written, and
  // the destination's padding keeps its bytes.
  if (from_pitch == to_pitch && from_pitch == size.row_bytes) {
    std::memcpy(to, from, static_cast<size_t>(size.row_bytes * size.rows));
    return;
  }
  for (int64_t y = 0; y < size.rows; ++y)
    std::memcpy(to + y * to_pitch, from + y * from_pitch, static_cast<size_t>(size.row_bytes));
}

void CopyRows(const ImageDesc& source, const ImageDesc& destination) {
  for (int p = 0; p < PlaneCount(source.format); ++p)
    CopyPlane(source.plane[p], source.pitch[p], destination.plane[p], destination.pitch[p],
              PayloadOf(source.format, source.width, source.height, p));
}

PlaneSize SamplesOf(uint32_t format, int32_t width, int32_t height, int plane) {
  const Layout* layout = pixels::LayoutOfCaller(format);
  return layout == nullptr || plane < 0 || plane >= layout->planes ? PlaneSize{}
                                                                   : SamplesIn(*layout, width, height, plane);
}

// The part shares the picture's pixels and keeps its pitches. In 0x802 at x = 10, y = 4 and a
// pitch of 640, chroma moves by 2 * 640 + 10 = 1290 bytes. An odd x or y would round down for
// chroma but not for luma, and the two would no longer match.
ImageDesc PartOf(const ImageDesc& picture, int32_t x, int32_t y, int32_t width, int32_t height) {
  ImageDesc part = picture;
  part.width = width;
  part.height = height;
  const Layout* layout = pixels::LayoutOfCaller(picture.format);
  for (int p = 0; layout != nullptr && p < layout->planes; ++p) {
    const PlaneSize before = SamplesIn(*layout, x, y, p);
    if (part.plane[p] != nullptr) part.plane[p] += before.rows * picture.pitch[p] + before.row_bytes;
  }
  return part;
}

// Only the record changes; the pixels stay shared. Pitches change places with their planes, as the
// two may differ.
ImageDesc AsI420(const ImageDesc& picture) {
  ImageDesc view = picture;
  if (view.format != BELVISTA_YV12) return view;
  view.format = BELVISTA_I420;
  std::swap(view.plane[1], view.plane[2]);
  std::swap(view.pitch[1], view.pitch[2]);
  return view;
}

// The picture points into the returned block, so that owner has to outlive it. On failure the
// picture is left empty.
MemBlock<uint8_t> MakeWorkPicture(TMemHandle memory, int32_t width, int32_t height, ImageDesc* picture) {
  *picture = {};
  // INT32_MAX is refused because the roundings below add 1 to each side.
  if (width < 1 || height < 1 || width == INT32_MAX || height == INT32_MAX) return {};
  const int32_t pitch = (width + 1) & ~1;
  // A 5 x 3 picture gets a pitch of 6 and 3 + 2 rows, 30 bytes, with chroma from byte 18.
  MemBlock<uint8_t> pixels(memory, pitch * (int64_t{height} + (height + 1) / 2));
  if (pixels)
    *picture = {BELVISTA_NV21, width, height, 0, {pixels.get(), pixels.get() + int64_t{pitch} * height},
                {pitch, pitch}};
  return pixels;
}

}  // namespace imgconv

using imgconv::ByNumber;
using pixels::Layout;

// Pointers and pitches stay, so the leftover columns and rows are merely not counted: 7 x 5
// becomes 6 x 4. A side of 1 becomes 0.
ImageDesc imgconv::EvenPart(const ImageDesc& picture) {
  const int32_t mask = picture.format == BELVISTA_QUARTER_CHROMA ? ~3 : ~1;
  ImageDesc part = picture;
  part.width &= mask;
  part.height &= mask;
  return part;
}

int32_t Belvista_MapFormat(uint32_t code) {
  const Layout* layout = pixels::LayoutOfCaller(code);
  return layout != nullptr ? layout->conversion : 0;
}

int32_t Belvista_FormatBufferSize(int32_t, int32_t height, int32_t number, const int32_t pitch[3]) {
  const Layout* layout = ByNumber(number);
  int64_t start[4];
  const int64_t size = layout != nullptr ? imgconv::SplitBuffer(*layout, height, pitch, start) : 0;
  // A size that changes in the cast does not fit: a pitch of 65536 with 32768 rows is 2^31 and
  // gives 0.
  return size == static_cast<int32_t>(size) ? static_cast<int32_t>(size) : 0;
}

// All three pitches are 0 for a number without a rule or a negative `align`.
void Belvista_DefaultPitches(int32_t width, int32_t number, int32_t pitch[3], int32_t align, int32_t bytes_per_sample) {
  std::fill_n(pitch, 3, 0);
  const Layout* layout = ByNumber(number);
  if (layout == nullptr || align < 0) return;
  // RGB, grey and one more code have their sample size in the format.
  const bool fixed = number >= 128 && (number <= 135 || number == 148);
  for (int p = 0; p < layout->planes; ++p) {
    int64_t bytes = pixels::RowBytes(*layout, p, width) * (fixed ? 1 : bytes_per_sample);
    // Works for any multiple, not just powers of two: 641 bytes aligned to 16 become 656.
    if (align > 0) bytes = (bytes + align - 1) / align * align;
    // A pitch that leaves 32 bits becomes 0 rather than a cut-off number.
    pitch[p] = bytes == static_cast<int32_t>(bytes) ? static_cast<int32_t>(bytes) : 0;
  }
}

int32_t Belvista_SplitPlanes(int32_t, int32_t height, int32_t number, uint8_t* base, const int32_t pitch[3],
                             uint8_t* plane[4]) {
  // Clearing comes first, so a failed call leaves four null pointers. Callers may pass plane[0] of
  // the same array as `base`, because it is taken by value before this.
  std::fill_n(plane, 4, nullptr);
  if (base == nullptr) return kPublicInvalidArgument;
  const Layout* layout = ByNumber(number);
  if (layout == nullptr) return kPublicCannotProcess;
  int64_t start[4];
  imgconv::SplitBuffer(*layout, height, pitch, start);
  for (int p = 0; p < layout->planes; ++p) plane[p] = base + start[p];
  return kOk;
}

int32_t Belvista_AllocImage(ImageDesc* picture, int32_t align) {
  const int32_t number = Belvista_MapFormat(picture->format);
  int32_t pitch[3];
  if (picture->pitch[0] >= 1) {
    std::copy_n(picture->pitch, 3, pitch);
  } else {
    Belvista_DefaultPitches(picture->width, number, pitch, align, 1);
  }
  const int32_t size = Belvista_FormatBufferSize(picture->width, picture->height, number, pitch);
  // Without a size the picture loses its first plane, too: it goes to TMemFree, so on entry it has
  // to be a pointer that the heap may take back.
  if (size == 0) {
    TMemFree(nullptr, picture->plane[0]);
    picture->plane[0] = nullptr;
    return 0;
  }
  picture->plane[0] = static_cast<uint8_t*>(TMemAlloc(nullptr, size));
  if (picture->plane[0] == nullptr) return 0;
  // The pitches are written only once the memory is there; a failed allocation leaves them as they
  // were.
  std::copy_n(pitch, 3, picture->pitch);
  Belvista_SplitPlanes(picture->width, picture->height, number, picture->plane[0], pitch, picture->plane);
  return size;
}

int32_t Belvista_CopyImage(const ImageDesc* source, ImageDesc* destination, uint32_t flags) {
  if (source == nullptr || destination == nullptr || source->plane[0] == nullptr || destination->plane[0] == nullptr ||
      source->width != destination->width || source->height != destination->height ||
      source->format != destination->format)
    return kPublicInvalidArgument;
  const int32_t number = Belvista_MapFormat(source->format), planes = imgconv::PlaneCount(source->format);
  if (Belvista_FormatBufferSize(source->width, source->height, number, source->pitch) < 1) return kPublicCannotProcess;

  // Work goes on in copies of the records, so a refused call leaves the caller's destination
  // unchanged.
  ImageDesc from = *source, to = *destination;
  bool tighter = false;  // the destination has no room for the source's rows
  // A pitch of 0 counts as not set. A source pitch of 1024 overrides 0 or 2048 in the destination,
  // but against 640 both sides keep their own. If one plane is tighter, a 0 in another is not
  // filled in, and the check below refuses the picture.
  for (int p = 0; p < planes; ++p) tighter |= to.pitch[p] != 0 && from.pitch[p] > to.pitch[p];
  if (!tighter) std::copy_n(from.pitch, planes, to.pitch);
  // Plane offsets follow from the pitches, so this has to come after they are settled.
  if ((flags & 1) != 0)
    for (ImageDesc* picture : {&from, &to})
      Belvista_SplitPlanes(picture->width, picture->height, number, picture->plane[0], picture->pitch, picture->plane);
  if (!imgconv::IsComplete(from) || !imgconv::IsComplete(to)) return kPublicInvalidArgument;
  imgconv::CopyRows(from, to);
  // Only the pitches go back to the caller; plane pointers worked out for flag 1 stay in the local
  // record.
  std::copy_n(to.pitch, planes, destination->pitch);
  return kOk;
}
