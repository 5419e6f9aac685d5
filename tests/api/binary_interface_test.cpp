// Applications are compiled against the order of the interface's functions: slots 0 and 1 destroy the object, the rest
// follow as listed here.
#include <gtest/gtest.h>

#include <cstring>

#include "belvista/belvista.h"

namespace {

int called = 0;

class Recorder : public Belvista_Video_Algorithm {
  uint32_t AddRef() override { return called = 2; }
  uint32_t Release() override { return called = 3; }
  int32_t Init() override { return called = 4; }
  int32_t Uninit() override { return called = 5; }
  const VersionInfo* GetVersion() override { return called = 6, nullptr; }
  int32_t SetModel(const uint8_t*, int32_t, int32_t) override { return called = 7; }
  void SetFeatureLevel(int32_t, int32_t) override { called = 8; }
  int32_t GetFeatureLevel(int32_t) override { return called = 9; }
  void SetFaceFeatureLevels(int32_t, FeatureLevels*) override { called = 10; }
  int32_t GetFaceFeatureLevels(int32_t, FeatureLevels*) override { return called = 11; }
  void SetFeatureColor(int32_t, uint32_t) override { called = 12; }
  uint32_t GetFeatureColor(int32_t) override { return called = 13; }
  int32_t Process(const ImageDesc*, ImageDesc*, FaceList*, FaceList*, FaceAttrList*, uint32_t) override {
    return called = 14;
  }
  void SetDefaultLevelTable(const DefaultLevelTable*) override { called = 15; }
  void SetFeatureColors(int32_t, const FeatureColors*) override { called = 16; }
  int32_t GetFeatureColors(int32_t, FeatureColors*) override { return called = 17; }
  void SetFeatureData(int32_t, uint64_t) override { called = 18; }
  void SetMode(int32_t) override { called = 19; }
  int32_t SetReserved(int64_t) override { return called = 20; }
  bool IsFeatureSupported(int32_t) override { return called = 21, true; }
  int32_t ResetPipeline() override { return called = 22; }
};

TEST(BinaryInterface, FunctionsKeepTheirSlots) {
  Recorder recorder;
  Belvista_Video_Algorithm* object = &recorder;
  using AnyFunction = intptr_t (*)(void*, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
  AnyFunction* table;
  std::memcpy(&table, static_cast<const void*>(object), sizeof table);
  for (int slot = 2; slot <= 22; ++slot) {
    table[slot](object, 0, 0, 0, 0, 0);
    EXPECT_EQ(called, slot);
  }
}

}  // namespace
