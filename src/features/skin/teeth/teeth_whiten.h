// Teeth whitening: brightens the teeth of each face and draws their colour from yellow towards neutral.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct TeethParams {
  const int64_t* levels = nullptr;
};

const VersionInfo* TeethWhiten_GetVersion();
// 0 to 100, an entry for each face; the array stays the caller's and must outlive the process call.
Result TeethWhiten_SetLevels(CorvaneContext* context, const int64_t* levels);
// Works on `destination`, which holds the picture already; both images are normally the same.
Result TeethWhiten_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
