// Configuration buffers: features with their levels, colours and materials, as a sequence of tagged entries of
// little-endian words.
#pragma once

#include <cstdint>

#include "engine/engine.h"

inline constexpr int kErrorBadConfigEntry = -1508;

// Clears `settings` and reads the buffer into it. Materials go into the engine's templates, to which the settings then
// point; they stay until an entry of the same kind brings another one. 0: read to its end (or empty: nothing changes);
// -4: no engine or settings; kErrorBadConfigEntry: an entry is damaged or cannot be read, what came before it holds.
Result Nimbrel_ParseConfig(EngineContext* engine, FeatureSettings* settings, const uint8_t* buffer, int64_t size);
// Null for a null template.
const char* Nimbrel_GetTemplateName(const EngineContext* engine, const MakeupTemplate* material);
