// Under the eyes: Depouch lightens and smooths the bags, LyingSilkworm brings out the small roll of the lower lid.
//
// Each frame: the setters, then the process call of the same feature. Arrays have an entry for each face, stay the
// caller's and must outlive the process call. Both process calls copy `source` to `destination` first when these are
// different images.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct DepouchParams {
  const int64_t* levels = nullptr;
  const int64_t* modes = nullptr;  // 1: lift the region and smooth it; 0: smooth softly and correct the colour
};

struct SilkwormParams {
  const int64_t* levels = nullptr;
};

const VersionInfo* Depouch_GetVersion();
Result Depouch_SetLevels(CorvaneContext* context, const int64_t* levels);  // 0 to 100
// 1: the region is lifted and smoothed; 0: softer smoothing and a correction of the colour.
Result Depouch_SetModes(CorvaneContext* context, const int64_t* modes);
Result Depouch_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);

const VersionInfo* LyingSilkworm_GetVersion();
Result LyingSilkworm_SetLevels(CorvaneContext* context, const int64_t* levels);  // 0 to 100
Result LyingSilkworm_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
