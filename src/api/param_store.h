// Features by public number (FeatureId): levels, colours and templates of a FeatureSettings record.
//
// Unknown numbers are ignored and read 0. A face above 9 is face 0. Levels above 100 become 100; negative levels stay.
#pragma once

#include <cstdint>
#include <span>

#include "belvista/belvista.h"
#include "engine/settings.h"

struct EngineContext;

class Belvista_ParamStore {
 public:
  Belvista_ParamStore() { Reset(); }

  void Reset() { FeatureSettings_Reset(&settings_); }
  FeatureSettings* Settings() { return &settings_; }
  const FeatureSettings* Settings() const { return &settings_; }
  uint32_t* Values() { return values_; }  // of numbers 243 to 245

  void SetLevel(int32_t feature_id, int32_t level, uint32_t face);
  int32_t GetLevel(int32_t feature_id, uint32_t face) const;

  void SetColor(int32_t feature_id, uint32_t colour);
  uint32_t GetColor(int32_t feature_id) const;
  void SetColors(int32_t feature_id, const FeatureColors* colours);
  int32_t GetColors(int32_t feature_id, FeatureColors* colours) const;  // 2 without a record, else 0

  // The address of a MakeupTemplate, which stays the caller's.
  void SetData(int32_t feature_id, uint64_t value);

  // Parses a configuration buffer into `out`, which is reset first. 2 without a buffer.
  static int32_t LoadConfig(EngineContext* engine, FeatureSettings* out, const uint8_t* buffer, int32_t size);
  // Takes over what `source` holds for the listed features. Flag 1: colours and templates only.
  void ImportSupported(const FeatureSettings* source, std::span<const int32_t> ids, uint32_t flags);

 private:
  FeatureSettings settings_;
  uint32_t values_[3] = {};
};
