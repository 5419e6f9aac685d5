/*
 * Copies planes into larger ones, row by row: a row above or below the source takes the pad value
 * or the nearest source row, any other row is the left pad, the source line and the right pad. A
 * code other than 0 is returned before anything is written.
 */
#include "nn/cpu/border.h"

#include <algorithm>

namespace nncpu {

uint32_t MakeBorder(const float* from, int32_t c, int32_t h, int32_t w, int64_t pitch, const Pads& pads, float* to,
                    int64_t toPitch, bool log) {
  if (from == nullptr || to == nullptr) {
    if (log) Log("pfSrc: %p,  pfDst: %p \n", static_cast<const void*>(from), static_cast<void*>(to));
    return 290;
  }
  if (pads.type != 0 && pads.type != 1) {
    if (log) Log("pstPad->enPadType: %d,  pstPad->enPadType: %d \n", pads.type, pads.type);
    return 292;
  }
  if (std::min({pads.top, pads.bottom, pads.left, pads.right}) < 0) {
    if (log) {
      Log("pstPad->iPadTop: %d,  pstPad->iPadBottom: %d, pstPad->iPadLeft: %d, pstPad->iPadRight: %d \n", pads.top,
          pads.bottom, pads.left, pads.right);
    }
    return 292;
  }
  const int64_t width = int64_t{pads.left} + w + pads.right;
  const int64_t rows = int64_t{pads.top} + h + pads.bottom;
  for (int32_t i = 0; i < c; ++i, from += pitch, to += toPitch) {
    float* row = to;
    for (int64_t y = 0; y < rows; ++y, row += width) {
      const int64_t source = std::clamp<int64_t>(y - pads.top, 0, h - 1);
      if (pads.type == 0 && source != y - pads.top) {
        std::fill_n(row, width, pads.value);
        continue;
      }
      const float* line = from + source * w;
      std::fill_n(row, pads.left, pads.type == 0 ? pads.value : line[0]);
      std::copy_n(line, w, row + pads.left);
      std::fill_n(row + pads.left + w, pads.right, pads.type == 0 ? pads.value : line[w - 1]);
    }
  }
  return 0;
}

}  // namespace nncpu
