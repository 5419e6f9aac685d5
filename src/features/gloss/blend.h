// Light brought into the picture: layers on the canvas, enlarged and blended row by row.
#pragma once

#include "features/gloss/regions.h"
#include "kit/thread_pool.h"

namespace gloss {

enum class Light {
  kShade,          // darkens luma
  kShine,          // lifts colours along a curve
  kGlow,           // the same, but luma by less: skin gets paler rather than lighter
  kShadeColoured,  // towards the layer's own colour
  kShineColoured,
  kTexture,  // fine light and dark, by three rules after one another
};

struct LightLayer {
  Light light;
  // How strong the light is at each pixel: where this is 0, the picture stays. Then blue, green and red of a coloured
  // layer, or the texture.
  BK_Plane planes[4];
  uint32_t levels[3];  // 0 to 100; only texture has three
};

// The curve that the light lifts colours along.
Result BuildLightCurve(TMemHandle memory, Light light, uint8_t curve[256]);

// For pictures in 4:2:0 with chroma pairs and packed 4:2:2. Without memory the picture stays as it is.
Result SkinGloss_BlendLayers(TMemHandle memory, BK_ThreadPool* pool, const pixels::View& picture, const Canvas& canvas,
                             const LightLayer& layer, const uint8_t curve[256]);

}  // namespace gloss
