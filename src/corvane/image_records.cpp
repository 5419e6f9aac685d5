// The way between the engine's, the kit's and the caller's picture records.

#include "corvane/corvane.h"
#include "imgconv/convert.h"
#include "kit/layout.h"

BK_Image BK_ImageFromEngineDesc(const EngineImage* image) {
  if (image == nullptr) return {};
  BK_Image out = *image;
  const pixels::Layout* layout = pixels::LayoutOfEngine(static_cast<int32_t>(image->format));
  if (layout != nullptr) out.format = layout->kit;
  return out;
}

ImageDesc BK_ImageToExternalDesc(const BK_Image* image) {
  ImageDesc out = {};
  if (image == nullptr) return out;
  out.width = image->width;
  out.height = image->height;
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr || pixels.layout->caller == 0) return out;
  out.format = pixels.layout->caller;
  for (int i = 0; i < pixels.layout->planes; ++i) {
    out.plane[i] = pixels.plane[i];
    out.pitch[i] = static_cast<int32_t>(pixels.pitch[i]);
  }
  return out;
}

Result BK_ConvertImageExt(TMemHandle memory, const void*, const BK_Image* source, BK_Image* destination) {
  if (source == nullptr || destination == nullptr || source->width != destination->width ||
      source->height != destination->height) {
    return kErrorInvalidArgument;
  }
  const ImageDesc from = BK_ImageToExternalDesc(source);
  ImageDesc to = BK_ImageToExternalDesc(destination);
  ImgConvContext* context = CVT_Create(memory);
  if (context == nullptr) return kErrorInvalidArgument;
  const Result result = imgconv::ConvertAny(context, &from, &to);
  CVT_Destroy(memory, context);
  return result;
}
