#include "engine/config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static EngineContext* engine = [] {
    EngineContext* made = nullptr;
    Nimbrel_Create(nullptr, &made, nullptr, 0);
    return made;
  }();
  FeatureSettings settings;
  Nimbrel_ParseConfig(engine, &settings, data, static_cast<int64_t>(size));
  return 0;
}
