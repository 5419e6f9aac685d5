// The ways of skin smoothing that SkinSoften_Process chooses from. Pictures come normalised and with even sides, and
// the context's masks are prepared, except for SkinSoften_VideoLutPath, which needs none. All change `destination` in
// place.
#pragma once

#include "corvane/corvane.h"
#include "corvane/open_pictures.h"
#include "features/skin/smoothing/skin_soften.h"
#include "features/skin/tone/skin_tone.h"

// ---- Photos

// Bands of structures from coarse to fine, each smoothed by itself, guided by the shaded meshes when there are face
// records. Haar steps for luma only; with face records, also for colours.
Result SkinSoften_StillSmoothHaar(CorvaneContext* context, const SkinSoftenFaceInfo* faces, const BK_Image* source,
                                  const BK_Image* destination);
// Laplacian steps, with blotches of colour evened out as well.
Result SkinSoften_StillSmoothLaplacian(CorvaneContext* context, const SkinSoftenFaceInfo* faces, const BK_Image* source,
                                       const BK_Image* destination);

// The three steps of the other two ways. The first takes grey or kKitBgr pictures.
Result SkinSoften_StillRegionSmooth(CorvaneContext* context, BK_Image* image);
Result SkinSoften_SharpenFaces(CorvaneContext* context, BK_Plane* luma);
Result SkinSoften_StillEdgeSmooth(CorvaneContext* context, const BK_Image* image, BK_Plane* luma);

// ---- Video: luma only, by the level of face 0

// One table lookup a pixel. Kind 0 compares with a box mean, kind 1 with an edge-preserving one.
Result SkinSoften_VideoLutPath(CorvaneContext* context, BK_Plane* luma, int64_t kind);
// Moves flat areas of the skin's box to their local mean. kErrorNoSkinSample without skin.
Result SkinSoften_VideoVariancePath(CorvaneContext* context, const BK_Image* image, BK_Plane* luma);
// Table lookup and edge-preserving smoothing at half size.
Result SkinSoften_VideoHaarPath(CorvaneContext* context, BK_Plane* luma);

namespace skin_soften {

inline bool IsFrame(uint32_t format) {
  return format == kKitNv21 || format == kKitNv12 || format == kKitI420 || format == kKitYuyv;
}

inline int64_t SmoothingLevel(const CorvaneContext& context, int64_t face) {
  return context.settings.Of<SkinSoftenParams>().levels != nullptr
             ? corvane::PercentOf(context.settings.Of<SkinSoftenParams>().levels, face)
             : 0;
}

// What skin tone leaves to video smoothing: both 0 unless it did.
struct ToneValues {
  int64_t brightness = 0, shadow_depth = 0;
};
inline ToneValues HandedOverTone(const CorvaneContext& context) {
  const SkinToneParams& tone = context.settings.Of<SkinToneParams>();
  return tone.softenHandOver == 1 ? ToneValues{tone.brightness, tone.shadowDepth} : ToneValues{};
}

}  // namespace skin_soften
