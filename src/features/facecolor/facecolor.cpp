#include "features/facecolor/facecolor.h"

#include <algorithm>
#include <cmath>

#include "face/landmarks.h"
#include "features/facecolor/context.h"
#include "pixels/formats.h"

BK_Image facecolor::FaceColor_ImageFromDesc(const ImageDesc& desc) {
  BK_Image image = {};
  image.width = desc.width;
  image.height = desc.height;
  const pixels::Layout* layout = pixels::LayoutOfCaller(desc.format);
  if (layout == nullptr || layout->kit == 0) {
    image.format = desc.format;
    return image;
  }
  image.format = layout->kit;
  if (!layout->planar || layout->components == 1) {
    image.buffer = desc.plane[0];
    image.pitch[0] = desc.pitch[0];
    return image;
  }
  for (int i = 0; i < layout->planes; ++i) {
    image.plane[i] = desc.plane[i];
    image.pitch[i] = desc.pitch[i];
  }
  return image;
}

namespace {

// False for points that no picture can have.
bool TakePoints(const FaceColorPoints& from, BK_FacePoints95* out) {
  constexpr float kFarthest = 100000;
  if (from.points == nullptr || (from.count != 95 && from.count != 122 && from.count != 154)) return false;
  for (int i = 0; i < 95; ++i) {
    const float* point = from.points[from.count == 95 ? i : face::landmarks::From95(i)];
    if (!(std::fabs(point[0]) <= kFarthest && std::fabs(point[1]) <= kFarthest)) return false;
    out->points[i] = {static_cast<int32_t>(point[0]), static_cast<int32_t>(point[1])};
  }
  out->count = 95;
  return true;
}

void ForgetFrame(FaceColorContext* context) {
  context->image = {};
  context->face_count = 0;
  context->rects.reset();
  context->rolls.reset();
  context->points.reset();
  context->skin_mask = {};
  context->face_mask = {};
}

bool CopyFaces(const FaceColorFaces& faces, FaceColorContext* context) {
  const int64_t count = faces.faceCount;
  if (faces.rects != nullptr) {
    context->rects = MemBlock<int32_t[4]>(context->memory, count);
    if (!context->rects) return false;
    static_assert(sizeof(FaceRect) == sizeof(int32_t[4]));
    TMemCpy(context->rects.get(), faces.rects, count * static_cast<int64_t>(sizeof(FaceRect)));
  }
  if (faces.rolls != nullptr) {
    context->rolls = MemBlock<int64_t>(context->memory, count);
    if (!context->rolls) return false;
    std::copy_n(faces.rolls, count, context->rolls.get());
  }
  if (faces.landmarkSets != nullptr) {
    context->points = MemBlock<BK_FacePoints95>::Zeroed(context->memory, count);
    if (!context->points) return false;
    for (int64_t i = 0; i < count; ++i) {
      if (!TakePoints(faces.landmarkSets[i], &context->points[i])) context->points[i].count = 0;
    }
  }
  return true;
}

}  // namespace

Result FaceColor_Init(TMemHandle memory, uint64_t mode, FaceColorContext** out) {
  if (out == nullptr) return kErrorInvalidArgument;
  *out = nullptr;
  FaceColorContext* context = Make<FaceColorContext>(memory).release();
  if (context == nullptr) return kErrorNoMemory;
  context->memory = memory;
  context->mode = mode;
  *out = context;
  return mode & facecolor::kVideo ? SkinMask_Create(memory, &context->video_masks) : Result(kOk);
}

void FaceColor_Uninit(FaceColorContext* context) {
  if (context == nullptr) return;
  if (context->video_masks != nullptr) SkinMask_Destroy(context->video_masks);
  if (context->still_masks != nullptr) SkinMask_Destroy(context->still_masks);
  if (context->pool != nullptr) BK_ThreadsUninit(context->pool);
  Unmake(context->memory, context);
}

Result FaceColor_SetFrame(FaceColorContext* context, const ImageDesc* image, const FaceColorFaces* faces) {
  if (context == nullptr || image == nullptr || faces == nullptr || faces->faceCount < 0) return kErrorInvalidArgument;
  ForgetFrame(context);
  context->image = facecolor::FaceColor_ImageFromDesc(*image);
  if (faces->faceCount == 0) return kOk;
  if (!CopyFaces(*faces, context)) {
    ForgetFrame(context);
    return kErrorNoMemory;
  }
  context->face_count = faces->faceCount;
  return kOk;
}
