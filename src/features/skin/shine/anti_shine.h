// Shine removal: takes oily highlights off the skin.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct AntiShineParams {
  const int64_t* levels = nullptr;
  int64_t strength = 50;
};

const VersionInfo* AntiShine_GetVersion();
// 0 to 100, an entry for each face; the array stays the caller's and must outlive the process call.
Result AntiShine_SetLevels(CorvaneContext* context, const int64_t* levels);
Result AntiShine_SetStrength(CorvaneContext* context, int64_t strength);  // 0 is off; larger treats larger regions
// Copies `source` to `destination` first when these are different images.
Result AntiShine_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
