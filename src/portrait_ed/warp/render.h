// Draws a reshaped face: every pixel below the moved mesh comes from where its triangle was before.
#pragma once

#include "portrait_ed/warp/upsampling.h"
#include "tv/tv.h"

namespace portrait_ed {

// `dst` holds a copy of `src`, or is it. `light_map` lies in the pixels of the template, as its vertices do; it is read
// only with `light`. `shape`: the mesh has moved. `level`: nodes lie 1 << level pixels apart; below 0 the renderer
// chooses and stores it. 0 maps every pixel by itself.
void renderWarp(tv::FourccBuffer& dst, const tv::FourccBuffer& src, const tv::Mat& light_map, const tv::Mat& triangles,
                const tv::Mat& new_vertices, const tv::Mat& init_vertices, const tv::Mat& template_vertices,
                bool preview, bool shape, bool light, bool sharpen, int* level,
                const tv::RefPtr<Upsampling>& upsampler);

// Gives back the edge that resampling took: a plane of 1, 3 or 4 bytes a pixel, the fourth left alone. The last two
// columns and rows stay.
void sharpenWarpEdges(const tv::Mat& plane);

// Darkening and brightening by value.
struct LightCurves {
  uint8_t dark[256], bright[256];
};
const LightCurves& lightCurves();

}  // namespace portrait_ed
