// The plain ways of smoothing video.
#include "features/skin/smoothing/paths.h"
#include "features/skin/smoothing/tone_table.h"

using namespace skin_soften;

Result SkinSoften_VideoLutPath(CorvaneContext* context, BK_Plane* luma, int64_t kind) {
  const ToneValues tone = HandedOverTone(*context);
  return SkinSoften_LutSmooth(context->mem_mgr, context->pool, luma, LevelOf(*context, 0), tone.brightness,
                              tone.shadow_depth, kind);
}
