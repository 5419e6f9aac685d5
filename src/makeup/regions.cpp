#include "makeup/regions.h"

#include <algorithm>

#include "kit/mask.h"
#include "makeup/outlines.h"
#include "pixels/view.h"
#include "platform/saturate.h"

namespace {

void Answer(const OwnedMask& mask, MkMask* out) {
  if (out != nullptr) *out = *mask;
}

Result CheckMouth(const MakeupContext* context) {
  if (context == nullptr) return kErrorInvalidArgument;
  return context->mouthKind == 4 ? kOk : kErrorNoFaceSet;
}

Result GetEyeMask(MakeupContext* context, int eye, MkMask* out) {
  MkCurve& outline = context->eyeOutlines[eye];
  int64_t& upper = context->eyeOutlineUpper[eye];
  if (outline.size() == 0) TRY(MK_BuildEyeOutline(context->mem, context->eyeQuads[eye], &outline, &upper));
  if (!context->eyeMasks[eye]) TRY(MK_FillEyeMask(context->mem, outline, upper, &context->eyeMasks[eye]));
  Answer(context->eyeMasks[eye], out);
  return kOk;
}

Result GetBrowCurve(MakeupContext* context, int brow, MkCurve* out) {
  if (out == nullptr) return kOk;
  *out = {};
  MkCurve& curve = context->browCurves[brow];
  if (curve.size() == 0) TRY(MK_BuildSplineCurve(context->mem, context->browPoints[brow], 3, &curve));
  MkCurve copy(context->mem, curve.size());
  if (!copy) return kErrorNoMemory;
  std::copy(curve.begin(), curve.end(), copy.begin());
  *out = std::move(copy);
  return kOk;
}

}  // namespace

Result MK_GetEyeMasks(MakeupContext* context, MkMask* first, MkMask* second) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (context->faceValid == 0) return kErrorNoFaceSet;
  TRY(GetEyeMask(context, 0, first));
  return GetEyeMask(context, 1, second);
}

Result MK_GetMouthMask(MakeupContext* context, MkMask* mouth) {
  TRY(CheckMouth(context));
  if (!context->mouthMask) {
    TRY(MK_BuildMouthOutlines(context));
    TRY(MK_FillOutlineRing(context->mem, context->mouthOutlines[0], nullptr, false, &context->mouthMask));
  }
  Answer(context->mouthMask, mouth);
  return kOk;
}

Result MK_GetMouthInnerMask(MakeupContext* context, MkMask* out) {
  TRY(CheckMouth(context));
  if (!context->innerMouthMask) {
    TRY(MK_BuildMouthOutlines(context));
    TRY(MK_FillInnerOutline(context->mem, context->mouthOutlines[1], MK_IsMouthClosed(context),
                            &context->innerMouthMask));
  }
  Answer(context->innerMouthMask, out);
  return kOk;
}

Result MK_GetBrowCurves(MakeupContext* context, MkCurve* left, MkCurve* right) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (context->faceValid == 0) return kErrorNoFaceSet;
  TRY(GetBrowCurve(context, 0, left));
  return GetBrowCurve(context, 1, right);
}

// ---- Brightness ----

namespace {

constexpr int64_t kUnknownBrightness = 140, kMostSamples = 48000;

// The face's contour on a plane of every step-th pixel.
Result DrawFace(TMemHandle memory, const MkPoint contour[9], const MkImage& image, int64_t step, BK_Plane* face) {
  BK_PlaneFill(face, 0);
  kit::Point points[9];
  std::transform(contour, contour + 9, points, [&](MkPoint p) -> kit::Point {
    const auto place = [step](float at, int32_t side) {
      return SaturatingTruncate<int32_t>(std::clamp(at, 0.0f, static_cast<float>(side)) / static_cast<float>(step));
    };
    return {place(p.x, image.width), place(p.y, image.height)};
  });
  return BK_FillPolygonMask(memory, face, points, 9, 255);
}

// The mean without the darkest hundredth.
int64_t MeanOf(const int64_t histogram[256], int64_t count) {
  int first = 0;
  for (int64_t below = histogram[0]; first < 255 && static_cast<float>(below) <= static_cast<float>(count) * 0.01f;)
    below += histogram[++first];
  int64_t sum = 0, rest = 0;
  for (int value = first; value < 256; ++value) {
    sum += value * histogram[value];
    rest += histogram[value];
  }
  return rest > 0 ? sum / rest : kUnknownBrightness;
}

}  // namespace

Result MK_MeasureFaceRegion(MakeupContext* context, const MkImage* image, int64_t* out) {
  if (context == nullptr || image == nullptr || out == nullptr) return kErrorInvalidArgument;
  *out = kUnknownBrightness;
  constexpr uint32_t kServed[] = {MK_FMT_NV21, MK_FMT_NV12,    MK_FMT_I420,   MK_FMT_YUYV,
                                  MK_FMT_GREY, MK_FMT_PACKED6, MK_FMT_PACKED7};
  if (std::find(std::begin(kServed), std::end(kServed), image->format) == std::end(kServed))
    return kErrorUnsupportedFormat;
  const pixels::View view = kit::PixelsOf(*image);
  if (view.layout == nullptr) return kErrorInvalidArgument;
  int64_t step = 1;
  while ((image->width / step) * (image->height / step) > kMostSamples) ++step;
  const int64_t width = image->width / step, height = image->height / step;
  if (width < 1 || height < 1) return kOk;
  OwnedPlane face(context->mem, width, height);
  MemBlock<uint8_t> row(context->mem, 3 * width);
  if (!face || !row) return kErrorNoMemory;
  TRY(DrawFace(context->mem, context->faceContour, *image, step, face.get()));

  const int components = view.layout->yuv ? 1 : 3;
  int64_t histogram[256] = {}, count = 0;
  for (int64_t y = 0; y < height; ++y) {
    for (int c = 0; c < components; ++c) pixels::LoadRow(view, c, 0, y * step, step, width, row.get() + c * width);
    for (int64_t x = 0; x < width; ++x) {
      if (face->data[y * face->pitch + x] == 0) continue;
      int sum = 0;
      for (int c = 0; c < components; ++c) sum += row[c * width + x];
      ++histogram[sum / components];
      ++count;
    }
  }
  *out = MeanOf(histogram, count);
  return kOk;
}
