// The whole-portrait retouch by a network on the GPU engine, whose weights come from the application's model buffer.
//
// Order: Dulcamar_Create, Dulcamar_SetLevel, Dulcamar_Process, Dulcamar_Destroy, once for each picture.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "platform/memory.h"
#include "platform/result.h"

struct Dulcamar_Handle;

struct Dulcamar_LandmarkSet {
  const float (*points)[2];  // in the source's pixels
  int64_t count;
};

// A disc on each eye, in the source's pixels.
struct Dulcamar_EyeDiscs {
  int32_t x1, y1, x2, y2;
  int64_t radius1, radius2;
};

const VersionInfo* Dulcamar_GetVersion();
Result Dulcamar_Create(TMemHandle memory, Dulcamar_Handle** out);
void Dulcamar_Destroy(Dulcamar_Handle* handle);
Result Dulcamar_SetLevel(Dulcamar_Handle* handle, int64_t level);
// `mask`: the grey skin mask of any size. `model`: the part of the application's buffer that is this module's. Source
// and destination may be one picture.
Result Dulcamar_Process(Dulcamar_Handle* handle, const ImageDesc* source, const ImageDesc* mask, const void* unused,
                        int64_t face_count, const Dulcamar_LandmarkSet* landmarks, const Dulcamar_EyeDiscs* eyes,
                        const ImageDesc* destination, const uint8_t* model, int64_t model_size);
