// The application's pictures in the size and colours that networks ask for.
#include <algorithm>

#include "imgconv/convert.h"
#include "imgconv/formats.h"
#include "imgconv/resize/resize.h"
#include "kit/mk_image.h"

namespace kit {
namespace {

Result ResizeSemiPlanar(TMemHandle memory, const ImageDesc& source, ImageDesc* bgr) {
  ImageDesc small;
  const MemBlock<uint8_t> pixels = imgconv::MakeWorkPicture(memory, bgr->width, bgr->height, &small);
  const int32_t work_bytes = 18 * bgr->width;  // enough for each resizer
  MemBlock<uint8_t> work(memory, work_bytes);
  if (!pixels || !work) return kErrorNoMemory;
  small.format = source.format;
  TRY(source.format == BELVISTA_NV21
          ? RSZ_ResizeImageByFormat(work.get(), work_bytes, &source, &small, 0, 0, bgr->height)
          : RSZ_ResizeSemiPlanar(work.get(), work_bytes, &source, &small));
  return CVT_ConvertDirect(&small, bgr, 255);
}

// The nearest pixels in steps of 1/65536; a pair brings the chroma of its second pixel.
Result ShrinkYuyv(TMemHandle memory, const ImageDesc& source, ImageDesc* bgr) {
  const int64_t width = bgr->width, height = bgr->height;
  MemBlock<uint8_t> pixels(memory, 2 * width * height);
  if (!pixels) return kErrorNoMemory;
  const int64_t across = (int64_t{source.width} << 16) / width, down = (int64_t{source.height} << 16) / height;
  const int64_t last_pair = source.width / 2 - 1;
  uint8_t* to = pixels.get();
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* row = source.plane[0] + (y * down >> 16) * source.pitch[0];
    for (int64_t x = 0; x < width; x += 2, to += 4) {
      const int64_t first = x * across >> 16, second = (x + 1) * across >> 16;
      const uint8_t* pair = row + 4 * std::min(second / 2, last_pair);
      to[0] = row[2 * first];
      to[1] = pair[1];
      to[2] = row[2 * second];
      to[3] = pair[3];
    }
  }
  const ImageDesc small = {BELVISTA_YUYV, bgr->width, bgr->height, 0, {pixels.get()}, {2 * bgr->width}};
  return CVT_ConvertDirect(&small, bgr, 255);
}

void ShrinkBgr(const ImageDesc& source, const ImageDesc& bgr) {
  for (int64_t y = 0; y < bgr.height; ++y) {
    const uint8_t* row = source.plane[0] + y * source.height / bgr.height * source.pitch[0];
    uint8_t* to = bgr.plane[0] + y * bgr.pitch[0];
    for (int64_t x = 0; x < bgr.width; ++x, to += 3) std::copy_n(row + x * source.width / bgr.width * 3, 3, to);
  }
}

// Every pixel of the source fills its cell of the result, drawn towards its neighbours on the right and below.
void EnlargeBgr(const ImageDesc& source, const ImageDesc& bgr) {
  for (int64_t y = 0; y < source.height; ++y) {
    const uint8_t* upper = source.plane[0] + y * source.pitch[0];
    const uint8_t* lower = y + 1 < source.height ? upper + source.pitch[0] : upper;
    const int64_t top = y * bgr.height / source.height, rows = (y + 1) * bgr.height / source.height - top;
    for (int64_t x = 0; x < source.width; ++x) {
      const int64_t left = x * bgr.width / source.width, columns = (x + 1) * bgr.width / source.width - left;
      const int64_t here = 3 * x, next = x + 1 < source.width ? here + 3 : here;
      for (int64_t j = 0; j < rows; ++j) {
        uint8_t* pixel = bgr.plane[0] + (top + j) * bgr.pitch[0] + left * 3;
        for (int64_t i = 0; i < columns; ++i, pixel += 3) {
          for (int64_t c = 0; c < 3; ++c) {
            const int64_t above = upper[here + c] * (columns - i) + upper[next + c] * i;
            const int64_t below = lower[here + c] * (columns - i) + lower[next + c] * i;
            pixel[c] = static_cast<uint8_t>((above * (rows - j) + below * j) / (columns * rows));
          }
        }
      }
    }
  }
}

}  // namespace

Result ToWorkingSize(TMemHandle memory, const ImageDesc& source, ImageDesc* bgr) {
  constexpr int32_t kMostSide = 1 << 24;
  for (const int32_t side : {bgr->width, bgr->height})
    if (side < 2 || side > kMostSide || side % 2 != 0) return kErrorInvalidArgument;
  if (source.width < 2 || source.height < 2) return kErrorInvalidArgument;
  if (source.plane[0] == nullptr) return kErrorGeneral;
  const bool larger = bgr->width > source.width || bgr->height > source.height;
  switch (source.format) {
    case BELVISTA_NV21:
    case BELVISTA_NV12:
      return ResizeSemiPlanar(memory, source, bgr);
    case BELVISTA_BGR888:
      larger ? EnlargeBgr(source, *bgr) : ShrinkBgr(source, *bgr);
      return kOk;
    case BELVISTA_YUYV: {
      if (!larger) return ShrinkYuyv(memory, source, bgr);
      ImageDesc pairs = source;
      pairs.width &= ~1;  // a single last column has no colours
      MemBlock<uint8_t> colours(memory, int64_t{3} * pairs.width * pairs.height);
      if (!colours) return kErrorNoMemory;
      ImageDesc same = {BELVISTA_BGR888, pairs.width, pairs.height, 0, {colours.get()}, {3 * pairs.width}};
      TRY(CVT_ConvertDirect(&pairs, &same, 255));
      EnlargeBgr(same, *bgr);
      return kOk;
    }
    default:  // 0x502 has no way to colours
      return kErrorInvalidArgument;
  }
}

}  // namespace kit
