#include "features/eyes/brow_region.h"

#include "kit/resize.h"

namespace eyes {
namespace {

Result DrawBrow(const CorvaneContext& context, const BK_Image& frame, int64_t face, int64_t brow, OwnedPlane* out) {
  const TMemHandle memory = context.mem_mgr;
  const int64_t scale = context.mode & kCorvaneVideo ? 2 : 1;
  OwnedPlane drawn(memory);
  TRY(BK_BrowRegionMask(memory, &frame, &context.face_landmarks[face], scale, drawn.get(), brow == 0 ? 1 : 0, 0));
  if (scale == 1 || !drawn) {
    *out = std::move(drawn);
    return kOk;
  }
  *out = OwnedPlane(memory, 2 * drawn->width, 2 * drawn->height);
  if (!*out) return kErrorNoMemory;
  TRY(BK_ResizePlane(memory, nullptr, drawn.get(), out->get(), 2));
  const kit::Rect& half = drawn->rect;
  (*out)->rect = {2 * half.left, 2 * half.top, std::min(2 * half.right, frame.width - 1),
                  std::min(2 * half.bottom, frame.height - 1)};
  return kOk;
}

}  // namespace

BrowRegion CutBrow(const BK_Image& frame, const BK_Plane& mask) {
  const kit::Rect& from = mask.rect;
  const kit::Rect rect = {(std::max(from.left, 0) + 1) & ~1, (std::max(from.top, 0) + 1) & ~1,
                          std::min(from.right, frame.width) & ~1, std::min(from.bottom, frame.height) & ~1};
  if (mask.data == nullptr || kit::RectIsEmpty(rect)) return {};
  BrowRegion region = {PartOf(frame, rect), mask};
  region.mask.data += (rect.top - from.top) * mask.pitch + rect.left - from.left;
  region.mask.width = region.view.width;
  region.mask.height = region.view.height;
  return region;
}

Result DrawBrows(const CorvaneContext& context, const BK_Image& frame, int64_t face, OwnedPlane masks[2]) {
  return kit::RunEach(context.pool, 2, [&](int64_t i) { return DrawBrow(context, frame, face, i, &masks[i]); });
}

}  // namespace eyes
