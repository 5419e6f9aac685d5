// Pictures into the levels of a pyramid and back.
#include <algorithm>

#include "kit/layout.h"
#include "kit/pyramid_levels.h"
#include "platform/saturate.h"

using namespace pyramid;

namespace {

// Component of the format that a plane of the pyramid holds. Interleaved chroma keeps its order in memory.
int ComponentOf(const pixels::Layout& layout, int plane) {
  const bool pairs = layout.planes == 2;
  // With two planes, both chroma components share the second one. If component 1 lies behind the
  // other in memory, plane 1 holds component 2 and plane 2 holds component 1.
  return pairs && plane > 0 && layout.component[1].offset[0] > 0 ? 3 - plane : plane;
}

void TransferPlane(const pixels::View& pixels, int component, const BK_PyrLevel& level, bool load) {
  const pixels::Layout& layout = *pixels.layout;
  const int shift_x = component > 0 ? layout.chroma_x : 0, shift_y = component > 0 ? layout.chroma_y : 0;
  Range x = Columns(level).ImagePart(), y = Rows(level).ImagePart();
  if (!load) {
    // Storing is limited to the inner area, while loading also takes real picture samples into the
    // border. A view with origin 100 and a left border of 8 loads from column 92 but stores from
    // 100.
    x = {level.origin.x, std::min<int64_t>(x.end, Columns(level).start + level.width - level.border.right)};
    y = {level.origin.y, std::min<int64_t>(y.end, Rows(level).start + level.height - level.border.bottom)};
  }
  // The image may be smaller than the level. Shifting drops an odd last column, so 641 pixels
  // leave 320 chroma samples, as in BK_PyrCreate.
  x.end = std::min(x.end, pixels.width >> shift_x);
  y.end = std::min(y.end, pixels.height >> shift_y);
  if (x.Size() < 1) return;
  for (int64_t j = y.begin; j < y.end; ++j) {
    if (load) {
      // Loading is given positions in full-size pixels: at shift 1, chroma column 5 becomes 10,
      // with a step of 2. Storing passes the plane's own coordinates.
      pixels::LoadRow(pixels, component, x.begin << shift_x, j << shift_y, int64_t{1} << shift_x, x.Size(),
                      At(level, x.begin, j));
    } else {
      pixels::StoreRow(pixels, component, x.begin, j, x.Size(), At(level, x.begin, j));
    }
  }
}

struct Colour {
  int32_t r, g, b;
  // The weights add up to 32769, one more than 1 << 15. White still gives 255, so the result fits
  // a byte.
  int32_t Luma() const { return (9798 * r + 19235 * g + 3736 * b + 16384) >> 15; }
};

// Colours as luma: stored, the change of luma is added to each of them.
void TransferLumaOfColours(const pixels::View& pixels, const BK_PyrLevel& level, bool load) {
  const Range x = Columns(level).ImagePart(), y = Rows(level).ImagePart();
  const bool blue_first = pixels.layout->blue_first;
  for (int64_t j = y.begin; j < std::min(y.end, pixels.height); ++j)
    for (int64_t i = x.begin; i < std::min(x.end, pixels.width); ++i) {
      const uint32_t value = pixels::ReadPixel(pixels, i, j);
      const auto first = static_cast<int32_t>(value >> 16 & 255), last = static_cast<int32_t>(value & 255);
      // Only the luma needs to know which end is blue; `first` and `last` go back to the places
      // they came from.
      const Colour c = {blue_first ? last : first, static_cast<int32_t>(value >> 8 & 255), blue_first ? first : last};
      uint8_t* sample = At(level, i, j);
      if (load) {
        *sample = static_cast<uint8_t>(c.Luma());
      } else if (const int32_t change = *sample - c.Luma(); change != 0) {
        // The same change for all three keeps the distances between them: luma 100 stored as 110
        // adds 10 to each. Pixels with unchanged luma aren't written at all.
        pixels::WritePixel(
            pixels, i, j,
            static_cast<uint32_t>(Byte(first + change) << 16 | Byte(c.g + change) << 8 | Byte(last + change)));
      }
    }
}

}  // namespace

Result BK_PyrTransferImage(BK_Pyramid* pyramid, const BK_Image* image, int64_t direction) {
  if (pyramid == nullptr || image == nullptr || pyramid->plane_count < 1) return kErrorInvalidArgument;
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr) return kErrorUnsupportedFormat;
  // Any direction but 1 stores. Plane counts that differ mean a luma-only transfer, either from a
  // luma plane or worked out from colours.
  const bool load = direction == 1, whole = pyramid->plane_count == static_cast<int32_t>(image->format & 15);
  const auto level = [pyramid](int i) -> const BK_PyrLevel& { return pyramid->planes[i].base[0]; };
  if (whole && pixels.layout->components == 0) return kErrorUnsupportedFormat;
  if (whole) {
    for (int i = 0; i < pyramid->plane_count; ++i)
      TransferPlane(pixels, ComponentOf(*pixels.layout, i), level(i), load);
  } else if (pixels.layout->yuv || pixels.layout->planar) {
    TransferPlane(pixels, 0, level(0), load);
  } else {
    TransferLumaOfColours(pixels, level(0), load);
  }
  // Only planes that were just loaded get new borders; storing leaves the pyramid as it is.
  for (int i = 0; load && i < (whole ? pyramid->plane_count : 1); ++i) FillBorder(level(i));
  return kOk;
}
