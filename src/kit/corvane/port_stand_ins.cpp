// Stands in for the skin-mask component and the makeup engine while they are not there: skin by a range of chroma,
// regions as polygons through the landmarks. Each function gives way to the real one as soon as that is linked.
#include <algorithm>

#include "kit/corvane/ports.h"
#include "kit/mask.h"
#include "platform/saturate.h"

// The weak attribute lets another definition of the same name win at link time instead of clashing
// with this one.
#define STAND_IN __attribute__((weak))

namespace {

// `pitch` is the bytes from one row of chroma to the next, `step` the bytes between two samples in
// a row, and `rows` the picture rows that share one row of chroma. A null `u` means that the
// format is not supported.
struct Chroma {
  const uint8_t *u = nullptr, *v = nullptr;
  int64_t pitch = 0, step = 0, rows = 1;
};

// In YUYV four bytes hold Y, U, Y, V for two pixels, hence offsets 1 and 3 and a step of 4. NV21
// differs from NV12 by having V first in each pair.
Chroma ChromaOf(const SkinMaskImage& image) {
  uint8_t* const pairs = image.plane[1];
  switch (image.format) {
    case kSkinMaskYuyv:
      return {image.plane[0] + 1, image.plane[0] + 3, image.pitch[0], 4, 1};
    case kSkinMaskNv21:
      return {pairs + 1, pairs, image.pitch[1], 2, 2};
    case kSkinMaskNv12:
      return {pairs, pairs + 1, image.pitch[1], 2, 2};
    case kSkinMaskNv16:
      return {pairs, pairs + 1, image.pitch[1], 2, 1};
    case kSkinMaskI420:
      return {pairs, image.plane[2], image.pitch[1], 1, 2};
    case kSkinMaskI422:
      return {pairs, image.plane[2], image.pitch[1], 1, 1};
    default:
      return {};
  }
}

// Looks at one chroma sample for each mask pixel. With a 640 x 480 NV12 image and a 160 x 120 mask
// the scale is 4: mask pixel (3, 5) stands for picture pixel (12, 20), whose chroma lies in row 10
// at byte 12.
Result MarkSkin(const SkinMaskImage* image, const SkinMaskPlane* mask) {
  constexpr Result kNullPointer = -4003, kFormat = -4004, kMaskSize = -4009;
  if (image == nullptr || mask == nullptr || mask->data == nullptr) return kNullPointer;
  const Chroma chroma = ChromaOf(*image);
  if (chroma.u == nullptr) return kFormat;
  // Whole quotients are compared, so 642 x 480 with a mask of 160 x 120 still passes at scale 4.
  if (mask->width < 1 || mask->height < 1 || image->width / mask->width != image->height / mask->height) {
    return kMaskSize;
  }
  const int64_t scale = image->width / mask->width;
  for (int64_t y = 0; y < mask->height; ++y) {
    // The division comes before the factor `pitch` so that it rounds to a whole chroma row:
    // picture row 5 of NV12 gives row 2, not a place halfway through it. The column below is
    // rounded to its pair in the same way.
    const int64_t row = y * scale / chroma.rows * chroma.pitch;
    for (int64_t x = 0; x < mask->width; ++x) {
      const int64_t at = row + x * scale / 2 * chroma.step;
      // Both ends of each range count as skin, and luma plays no part. Neutral grey, 128 and 128,
      // is outside.
      const bool skin = chroma.u[at] >= 77 && chroma.u[at] <= 127 && chroma.v[at] >= 133 && chroma.v[at] <= 173;
      mask->data[y * mask->pitch + x] = skin ? 255 : 0;
    }
  }
  return 0;
}

// The face that MK_SetFaceLandmarks loaded last on this thread, and its masks.
struct LoadedFace {
  BK_Point points[122];
  // Slots 0 and 1 hold the eyes, slot 2 the mouth.
  MemBlock<uint8_t> pixels[3];
};
// One for each thread and not for each context: the MK_ functions ignore their context, so
// landmarks must be set on the same thread that asks for the masks, and setting another face there
// replaces them.
thread_local LoadedFace face;

// Draws the polygon through twelve landmarks from `first` on into a plane just large enough for
// them. The pixels stay owned by `face`, so `out` is good until the same slot is drawn again or
// the thread ends.
Result DrawOutline(int slot, int first, MkMask* out) {
  const BK_Point* const points = face.points + first;
  // Starts inside out, so that the first point sets all four sides.
  MkRect rect = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (int i = 0; i < 12; ++i) {
    // Right and bottom are exclusive: points from x = 10 to 40 give 10 and 41, a width of 31.
    rect = {std::min(rect.left, points[i].x), std::min(rect.top, points[i].y), std::max(rect.right, points[i].x + 1),
            std::max(rect.bottom, points[i].y + 1)};
  }
  BK_Plane plane = {};
  plane.width = int64_t{rect.right} - rect.left;
  plane.height = int64_t{rect.bottom} - rect.top;
  plane.pitch = BK_Align4(plane.width);
  face.pixels[slot] = MemBlock<uint8_t>::Zeroed(nullptr, plane.pitch * plane.height);
  plane.data = face.pixels[slot].get();
  if (plane.data == nullptr) return kErrorNoMemory;
  BK_Point moved[12];
  // The plane begins at the corner of the box, so the points move by the same amount; `rect` tells
  // the caller where the mask belongs in the picture.
  for (int i = 0; i < 12; ++i) moved[i] = {points[i].x - rect.left, points[i].y - rect.top};
  *out = {plane.data, plane.pitch, rect};
  return BK_FillPolygonMask(nullptr, &plane, moved, 12, 255);
}

}  // namespace

STAND_IN const VersionInfo* SkinMask_GetVersion() {
  static constexpr VersionInfo version = {1, 0, 0, 0, "Belvista skin mask (stand-in)", "", ""};
  return &version;
}
// The context is nothing but a block that holds the memory handle, which SkinMask_Destroy needs to
// give the block back where it came from.
STAND_IN Result SkinMask_Create(TMemHandle memory, SkinMaskContext** out) {
  TMemHandle* block = static_cast<TMemHandle*>(TMemAlloc(memory, sizeof memory));
  if (block == nullptr) return kErrorNoMemory;
  *block = memory;
  *out = reinterpret_cast<SkinMaskContext*>(block);
  return 0;
}
STAND_IN void SkinMask_Destroy(SkinMaskContext* context) {
  // The handle is read out of the block before the call that frees it.
  if (context != nullptr) TMemFree(*reinterpret_cast<TMemHandle*>(context), context);
}
// Faces are ignored here and for video: skin is judged by colour alone, without anything kept
// between frames.
STAND_IN Result SkinMask_ProcessImage(SkinMaskContext*, const SkinMaskImage* image, const SkinMaskFaces*,
                                      SkinMaskPlane* mask) {
  return MarkSkin(image, mask);
}
STAND_IN Result SkinMask_ProcessVideo(SkinMaskContext*, const SkinMaskImage* image, const SkinMaskFaces*,
                                      SkinMaskPlane* mask) {
  return MarkSkin(image, mask);
}
STAND_IN Result SkinMask_ProcessColorImage(SkinMaskContext*, const SkinMaskImage* image, SkinMaskPlane* mask) {
  return MarkSkin(image, mask);
}
STAND_IN Result SkinMask_ProcessColorVideo(SkinMaskContext*, const SkinMaskImage* image, SkinMaskPlane* mask) {
  return MarkSkin(image, mask);
}
STAND_IN Result SkinMask_SegCreate(TMemHandle, SkinSegHandle** out) {
  *out = nullptr;
  return kErrorNotThere;  // the callers then find skin by colour
}
STAND_IN Result SkinMask_SegProcess(SkinSegHandle*, const ImageDesc*, const ImageDesc*, const EngineFaceList*) {
  return kErrorNotThere;
}
STAND_IN void SkinMask_SegRelease(SkinSegHandle*) {}

// Exactly 122 points are taken, as many as `face` holds. Fractions are cut off: 12.9 becomes 12.
STAND_IN Result MK_SetFaceLandmarks(MakeupContext*, const float (*points)[2], int64_t count) {
  if (points == nullptr) return kErrorInvalidArgument;
  if (count != 122) return kErrorBadPoint;
  for (int i = 0; i < 122; ++i) {
    face.points[i] = {SaturatingTruncate<int32_t>(points[i][0]), SaturatingTruncate<int32_t>(points[i][1])};
  }
  return 0;
}
// Landmarks 57 to 68 and 69 to 80. If the first outline fails, the second is not drawn and
// `second` stays as it was.
STAND_IN Result MK_GetEyeMasks(MakeupContext*, MkMask* first, MkMask* second) {
  const Result result = DrawOutline(0, 57, first);
  return result != 0 ? result : DrawOutline(1, 69, second);
}
STAND_IN Result MK_GetMouthMask(MakeupContext*, MkMask* mouth) { return DrawOutline(2, 93, mouth); }
