// Foundation: draws the skin of every face towards one colour.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct FoundationParams {
  uint32_t colour = 0xABD7EF;  // red in bits 0 to 7
  const int64_t* levels = nullptr;
  uint32_t mode = 0;
};

const VersionInfo* Foundation_GetVersion();
// `colour`: red in bits 0 to 7, green in 8 to 15, blue in 16 to 23. `levels`: 0 to 100, an entry for each face; the
// array stays the caller's. `mode` 0 is the usual one.
Result Foundation_SetParams(CorvaneContext* context, uint32_t colour, const int64_t* levels, uint32_t mode);
Result Foundation_Process(CorvaneContext* context, const EngineImage* image);  // in place
