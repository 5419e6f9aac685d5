// Skin masks: for every pixel, whether it is skin. Smoothing, tone, foundation and the removal of blemishes touch only
// what these masks show. Three ways lead to one:
//   by colour       a table of skin colours; any frame, video too           SkinMask_ProcessColorImage, …ColorVideo
//   by network      a segmentation network; whole still pictures            SkinMask_SegCreate, …Process, …Release
//   round a face    colours learned from the face itself, then a graph cut  SkinMask_ProcessImage, …ProcessVideo
// A context serves one thread at a time, with one exception: still images whose mask is the caller's may be processed
// side by side on one context.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "pixels/codes.h"
#include "platform/memory.h"
#include "platform/result.h"

// Results of this component, beside kErrorInvalidArgument (a size, or no skin at all) and kErrorNoMemory.
inline constexpr Result kSkinMaskFlatFace = -4000;          // a video face without width
inline constexpr Result kSkinMaskFlatFrame = -4001;         // a video frame far wider than high; a cut without skin
inline constexpr Result kSkinMaskInvalidParameter = -4002;  // sizes that do not fit together
inline constexpr Result kSkinMaskNullPointer = -4003;
inline constexpr Result kSkinMaskUnsupportedFormat = -4004;
inline constexpr Result kSkinMaskNoFace = -4005;
inline constexpr Result kSkinMaskTooLarge = -4007;  // more pixels than a graph cut takes
inline constexpr Result kSkinMaskTooManyFaces = -4008;
inline constexpr Result kSkinMaskWrongMask = -4009;  // the caller's mask does not fit the image

struct SkinMaskContext;  // serves one stream; keeps the state that smooths masks from frame to frame
struct SkinSegHandle;    // the segmentation network

struct SkinMaskImage {
  int32_t format;  // SkinMaskFormat
  int32_t width, height;
  uint8_t* plane[4];
  int32_t pitch[4];
};

// A mask of the image's size divided by one whole number. Null data asks the component for a mask of its own choice.
struct SkinMaskPlane {
  uint8_t* data;
  int32_t pitch, width, height;
};

struct SkinMaskPointSet {
  const int32_t (*points)[2];  // image pixels, in the order of BK_FacePoints95
  int32_t count;               // 95, or 0 for a face without landmarks
};

struct SkinMaskFaces {
  const int32_t (*rects)[4];       // left, top, right, bottom in image pixels
  const int64_t* rolls;            // degrees; null: all upright
  const SkinMaskPointSet* points;  // may be null for still images
  int64_t count;                   // at most 20
};

const VersionInfo* SkinMask_GetVersion();
Result SkinMask_Create(TMemHandle memory, SkinMaskContext** out);
void SkinMask_Destroy(SkinMaskContext* context);
// Around each given face.
Result SkinMask_ProcessImage(SkinMaskContext* context, const SkinMaskImage* image, const SkinMaskFaces* faces,
                             SkinMaskPlane* mask);
Result SkinMask_ProcessVideo(SkinMaskContext* context, const SkinMaskImage* image, const SkinMaskFaces* faces,
                             SkinMaskPlane* mask);
// By colour alone.
Result SkinMask_ProcessColorImage(SkinMaskContext* context, const SkinMaskImage* image, SkinMaskPlane* mask);
Result SkinMask_ProcessColorVideo(SkinMaskContext* context, const SkinMaskImage* image, SkinMaskPlane* mask);
// By the segmentation network. `out` may receive a handle also when SegCreate fails: release it in every case.
// `mask` is grey, of any size. The first roll angle of `faces` turns the picture upright, also when their count is 0;
// heads that lie otherwise are looked at once more.
Result SkinMask_SegCreate(TMemHandle memory, SkinSegHandle** out);
Result SkinMask_SegProcess(SkinSegHandle* handle, const ImageDesc* image, const ImageDesc* mask,
                           const EngineFaceList* faces);
void SkinMask_SegRelease(SkinSegHandle* handle);
