// What the image and the video object have in common: references, version, levels and colours by feature number.
#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>
#include <span>

#include "api/param_store.h"
#include "belvista/belvista.h"
#include "engine/engine.h"

// Fills the version record and logs it under the object's name, with the engine's when there is one.
const VersionInfo* DescribeLibrary(const char* object, bool with_engine, VersionInfo* version);

// Levels stand twice: as the application asked, and as they were last used. Setters write both, getters read the
// second, and every picture starts from the first. Setters may run while another thread is inside Process.
template <typename Interface>
class AlgorithmObject : public Interface {
 public:
  uint32_t AddRef() final { return ++references_; }
  uint32_t Release() final {
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

  const VersionInfo* GetVersion() final {
    std::lock_guard lock(work_mutex_);
    return DescribeLibrary(name_, engine_ != nullptr, &version_);
  }

  void SetFeatureLevel(int32_t id, int32_t level) final {
    for (uint32_t face = 0; face < faces_; ++face)
      Write(id, [&](Belvista_ParamStore& store) { store.SetLevel(id, level, face); });
  }
  int32_t GetFeatureLevel(int32_t id) final {
    return Read(id, [&](const Belvista_ParamStore& store) { return store.GetLevel(id, 0); });
  }
  void SetFaceFeatureLevels(int32_t id, FeatureLevels* levels) final {
    if (levels == nullptr) return;
    levels->count = std::min(levels->count, faces_);
    for (uint32_t face = 0; face < levels->count; ++face)
      Write(id,
            [&](Belvista_ParamStore& store) { store.SetLevel(id, static_cast<int32_t>(levels->level[face]), face); });
  }
  int32_t GetFaceFeatureLevels(int32_t id, FeatureLevels* levels) final {
    if (levels == nullptr) return 0;
    levels->count = faces_;
    for (uint32_t face = 0; face < faces_; ++face)
      levels->level[face] =
          static_cast<uint32_t>(Read(id, [&](const Belvista_ParamStore& store) { return store.GetLevel(id, face); }));
    return 0;
  }

  void SetFeatureColor(int32_t id, uint32_t colour) final {
    Write(id, [&](Belvista_ParamStore& store) { store.SetColor(id, colour); });
  }
  uint32_t GetFeatureColor(int32_t id) final {
    return Read(id, [&](const Belvista_ParamStore& store) { return store.GetColor(id); });
  }
  void SetFeatureColors(int32_t id, const FeatureColors* colours) final {
    Write(id, [&](Belvista_ParamStore& store) { store.SetColors(id, colours); });
  }
  int32_t GetFeatureColors(int32_t id, FeatureColors* colours) final {
    if (colours != nullptr) colours->count = 0;  // of a feature that the object lacks
    return Read(id, [&](const Belvista_ParamStore& store) { return store.GetColors(id, colours); });
  }
  void SetFeatureData(int32_t id, uint64_t value) final {
    Write(id, [&](Belvista_ParamStore& store) { store.SetData(id, value); });
  }
  bool IsFeatureSupported(int32_t id) final {
    return std::find(supported_.begin(), supported_.end(), id) != supported_.end();
  }

 protected:
  AlgorithmObject(const char* name, std::span<const int32_t> supported, uint32_t faces)
      : supported_(supported), name_(name), faces_(faces) {}

  const std::span<const int32_t> supported_;
  std::mutex settings_mutex_;  // held only to copy settings; after work_mutex_ when both are needed
  Belvista_ParamStore asked_, used_;
  std::mutex work_mutex_;            // of everything that makes, uses or frees the object's modules
  EngineContext* engine_ = nullptr;  // the image object's own; the video object's, for its configuration buffer

 private:
  template <typename Change>
  void Write(int32_t id, Change&& change) {
    if (!IsFeatureSupported(id)) return;
    std::lock_guard lock(settings_mutex_);
    change(asked_);
    change(used_);
  }
  template <typename Query>
  auto Read(int32_t id, Query&& query) -> decltype(query(used_)) {
    if (!IsFeatureSupported(id)) return 0;
    std::lock_guard lock(settings_mutex_);
    return query(used_);
  }

  const char* const name_;
  const uint32_t faces_;
  std::atomic<uint32_t> references_{1};
  VersionInfo version_ = {};
};
