#include "features/salon/salon.h"

#include <algorithm>
#include <iterator>

#include "features/salon/steps.h"
#include "imgconv/mt/work_context.h"

namespace {

constexpr VersionInfo kVersion = {12523, 1, 0, 47, "Salon 1.0.12523.47", "2026", "Belvista whole-portrait retouch"};

// Those the application's photos arrive in; all others are laid out anew before.
bool IsKnown(uint32_t format) {
  constexpr uint32_t kFormats[] = {BELVISTA_BGR888, BELVISTA_YUYV, BELVISTA_NV12, BELVISTA_NV21};
  return std::find(std::begin(kFormats), std::end(kFormats), format) != std::end(kFormats);
}

}  // namespace

struct Dulcamar_Handle {
  TMemHandle memory = nullptr;
  TaskPoolWorkContext* cpus = nullptr;  // keeps them switched on
  BK_ThreadPool* pool = nullptr;
  int64_t level = 0;
};

const VersionInfo* Dulcamar_GetVersion() { return &kVersion; }

Result Dulcamar_Create(TMemHandle memory, Dulcamar_Handle** out) {
  if (out == nullptr) return kErrorInvalidArgument;
  *out = Make<Dulcamar_Handle>(memory).release();
  if (*out == nullptr) return kErrorNoMemory;
  (*out)->memory = memory;
  (*out)->cpus = TaskPool_CreateWorkContext(nullptr);
  return BK_ThreadsInit(memory, &(*out)->pool);
}

void Dulcamar_Destroy(Dulcamar_Handle* handle) {
  if (handle == nullptr) return;
  if (handle->cpus != nullptr) TaskPool_DestroyWorkContext(nullptr, handle->cpus);
  BK_ThreadsUninit(handle->pool);
  Unmake(handle->memory, handle);
}

Result Dulcamar_SetLevel(Dulcamar_Handle* handle, int64_t level) {
  if (handle == nullptr) return kErrorInvalidArgument;
  handle->level = level;
  return kOk;
}

Result Dulcamar_Process(Dulcamar_Handle* handle, const ImageDesc* source, const ImageDesc* mask, const void*,
                        int64_t face_count, const Dulcamar_LandmarkSet* landmarks, const Dulcamar_EyeDiscs* eyes,
                        const ImageDesc* destination, const uint8_t* model, int64_t model_size) {
  for (const void* needed :
       {static_cast<const void*>(handle), static_cast<const void*>(source), static_cast<const void*>(mask),
        static_cast<const void*>(destination), static_cast<const void*>(landmarks), static_cast<const void*>(eyes)})
    if (needed == nullptr) return kErrorInvalidArgument;
  if (!IsKnown(source->format) || !IsKnown(destination->format) || mask->format != BELVISTA_GREY)
    return kErrorUnsupportedFormat;
  if (source->width != destination->width || source->height != destination->height) return kErrorInvalidArgument;
  for (const ImageDesc* picture : {source, mask, destination})
    if (picture->plane[0] == nullptr || picture->width < 1 || picture->height < 1) return kErrorInvalidArgument;
  const BK_Plane skin = {mask->plane[0], mask->pitch[0], mask->width, mask->height, {0, 0, mask->width, mask->height}};
  return salon::Dulcamar_Run({handle->memory, handle->pool, *source, *destination, skin, face_count, landmarks, eyes,
                              handle->level, model, model_size});
}
