// The feature pass of the engine, one block at a time.
#include <cstdio>

#include "engine/settings.h"
#include "tools/gallery/gallery.h"

int RunFeatures(const Task&) {
  for (const BlockRow& block : SettingsBlocks()) std::printf("%s\n", block.name);
  return 0;
}
