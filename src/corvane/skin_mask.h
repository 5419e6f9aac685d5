// Skin masks of a frame: 0 is no skin, 255 is skin. All masks of one call have the same size, the frame's divided by a
// whole number. Each way of making them sets the mask's rectangle to the whole plane.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"
#include "skinmask/skinmask.h"

// Chooses the way by the mode word of CorvaneContext. `copy` (may be null) receives the finished mask, `scratch` the
// raw mask of the segmentation network, `per_face` (may be null) a mask for each face; *per_face_filled tells whether
// it did. `segmentation` keeps the network between calls; null: one for this call.
Result BK_BuildSkinMask(TMemHandle memory, SkinMaskContext* handle, const BK_Image* image, const int32_t (*rects)[4],
                        int64_t count, const int64_t* rolls, const BK_FacePoints95* points, int64_t scale_x,
                        int64_t scale_y, BK_Plane* copy, BK_Plane* mask, BK_Plane* scratch, BK_Plane* per_face,
                        uint64_t mode, int64_t* per_face_filled, SkinSegHandle** segmentation = nullptr);

// By the faces. With `handle` the mask is smoothed over the frames of a video; without one, `still` may lend a context
// for still images. `rolls`, `points`, `per_face` and `flag` may be null.
Result BK_SkinMaskByFaces(TMemHandle memory, SkinMaskContext* handle, const BK_Image* image, const int32_t (*rects)[4],
                          int64_t count, const int64_t* rolls, const BK_FacePoints95* points, BK_Plane* mask,
                          BK_Plane* per_face, int64_t* flag = nullptr, SkinMaskContext* still = nullptr);
// By the colour table. `handle` and `still` as above.
Result BK_SkinMaskByColour(TMemHandle memory, SkinMaskContext* handle, const BK_Image* image, BK_Plane* mask,
                           SkinMaskContext* still = nullptr);
// By the segmentation network, which sees every face upright. `rects` and `rolls` may be null.
Result BK_SkinMaskByCnn(TMemHandle memory, const BK_Image* image, const int32_t (*rects)[4], int64_t count,
                        const int64_t* rolls, BK_Plane* mask, SkinSegHandle** segmentation = nullptr);
// By growing from skin colours sampled in each face.
Result BK_SkinMaskFromFaceColour(TMemHandle memory, const BK_Image* image, const int32_t (*rects)[4], int64_t count,
                                 const int64_t* rolls, const BK_FacePoints95* points, int64_t scale_x, int64_t scale_y,
                                 BK_Plane* mask);
// Lets the edges of a mask follow the picture.
Result BK_RefineSkinMask(TMemHandle memory, const BK_Image* image, const BK_Plane* in, BK_Plane* out, int64_t radius);
