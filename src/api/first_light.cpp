// The two objects as far as copying the picture.
#include <atomic>
#include <cstring>

#include "belvista/belvista.h"
#include "platform/result.h"

namespace {

const VersionInfo kVersion = {12523, 6, 0, 480104, "Belvista 6.0.12523.480104", __DATE__, "Belvista"};

template <typename Interface>
class Copier : public Interface {
 public:
  uint32_t AddRef() override { return ++references_; }
  uint32_t Release() override {
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }
  int32_t Init() override { return kOk; }
  int32_t Uninit() override { return kOk; }
  const VersionInfo* GetVersion() override { return &kVersion; }
  int32_t SetModel(const uint8_t*, int32_t, int32_t) override { return kPublicNotInitialised; }
  void SetFeatureLevel(int32_t, int32_t) override {}
  int32_t GetFeatureLevel(int32_t) override { return 0; }
  void SetFaceFeatureLevels(int32_t, FeatureLevels*) override {}
  int32_t GetFaceFeatureLevels(int32_t, FeatureLevels*) override { return 0; }
  void SetFeatureColor(int32_t, uint32_t) override {}
  uint32_t GetFeatureColor(int32_t) override { return 0; }
  int32_t Process(const ImageDesc* source, ImageDesc* destination, FaceList*, FaceList* faces, FaceAttrList* attributes,
                  uint32_t) override {
    if (source == nullptr || destination == nullptr) return kPublicInvalidArgument;
    if (faces != nullptr) *faces = {};
    if (attributes != nullptr) *attributes = {};
    if (source->format != BELVISTA_BGR888 || destination->format != source->format) return kPublicCannotProcess;
    for (int y = 0; y < source->height && source->plane[0] != destination->plane[0]; ++y)
      std::memcpy(destination->plane[0] + static_cast<ptrdiff_t>(y) * destination->pitch[0],
                  source->plane[0] + static_cast<ptrdiff_t>(y) * source->pitch[0], static_cast<size_t>(source->width) * 3);
    return kOk;
  }
  void SetDefaultLevelTable(const DefaultLevelTable*) override {}
  void SetFeatureColors(int32_t, const FeatureColors*) override {}
  int32_t GetFeatureColors(int32_t, FeatureColors*) override { return 0; }
  void SetFeatureData(int32_t, uint64_t) override {}
  void SetMode(int32_t) override {}
  int32_t SetReserved(int64_t) override { return kPublicNotInitialised; }
  bool IsFeatureSupported(int32_t) override { return false; }

 private:
  std::atomic<uint32_t> references_{1};
};

class VideoCopier : public Copier<Belvista_Video_Algorithm> {
 public:
  int32_t ResetPipeline() override { return kOk; }
};

}  // namespace

int32_t Create_Belvista_Image_Algorithm(int32_t type, Belvista_Image_Algorithm** out) {
  if (type != 0 || out == nullptr) return kPublicInvalidArgument;
  *out = new Copier<Belvista_Image_Algorithm>;
  return kOk;
}

int32_t Create_Belvista_Video_Algorithm(int32_t type, Belvista_Video_Algorithm** out) {
  if (type != 0 || out == nullptr) return kPublicInvalidArgument;
  *out = new VideoCopier;
  return kOk;
}
