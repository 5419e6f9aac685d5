#include "engine/config.h"

#include <cstdlib>

#include "engine/context.h"

// A decoder that takes its picture's size from the data, and sometimes fails.
static int64_t Decode(TMemHandle memory, const uint8_t* data, int64_t length, uint8_t** plane, int64_t* width,
                      int64_t* height, int64_t* bits) {
  if (length < 3 || data[0] == 0) return -1;
  *width = data[0] & 15;
  *height = data[1] & 15;
  *bits = data[2] & 24;
  *plane = static_cast<uint8_t*>(TMemAlloc(memory, 1024));
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static EngineContext* engine = [] {
    EngineContext* made = nullptr;
    if (Nimbrel_Create(nullptr, &made, nullptr, 0) != kOk) std::abort();
    made->image_decoder = Decode;
    return made;
  }();
  FeatureSettings settings;
  static_cast<void>(Nimbrel_ParseConfig(engine, &settings, data, static_cast<int64_t>(size)));  // refused or not
  return 0;
}
