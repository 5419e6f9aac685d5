// The object for still pictures.
#pragma once

#include <atomic>
#include <memory>

#include "api/algorithm_object.h"
#include "api/caller_picture.h"
#include "api/face_analysis.h"
#include "engine/engine.h"
#include "platform/memory.h"

class Belvista_Image_Algorithm_Imp final : public AlgorithmObject<Belvista_Image_Algorithm> {
 public:
  explicit Belvista_Image_Algorithm_Imp(std::unique_ptr<FaceAnalysis> faces);
  ~Belvista_Image_Algorithm_Imp() override;

  int32_t Init() override;
  int32_t Uninit() override;
  int32_t SetModel(const uint8_t* buffer, int32_t size, int32_t kind) override;
  int32_t Process(const ImageDesc* source, ImageDesc* destination, FaceList* faces_in, FaceList* faces_out,
                  FaceAttrList* attributes, uint32_t orientation) override;
  void SetDefaultLevelTable(const DefaultLevelTable* table) override;
  void SetMode(int32_t mode) override;
  int32_t SetReserved(int64_t value) override;

 private:
  // What one picture gets.
  struct Plan {
    FaceFindings found;
    FeatureSettings settings;
    bool retouch = false;  // else the picture stays as it is
  };

  int32_t MakeEngine();
  void PointAtGlossPlanes();
  int32_t MakePlan(const ImageDesc& picture, uint32_t orientation, Plan* plan);
  int32_t Retouch(ImageDesc picture, const Plan& plan);  // in place

  int32_t ProcessDirect(const ImageDesc& source, const ImageDesc& destination, uint32_t orientation, Plan* plan);
  int32_t ProcessConverted(const ImageDesc& source, const ImageDesc& destination, uint32_t orientation, Plan* plan);
  int32_t ProcessAcross(const ImageDesc& source, const ImageDesc& destination, uint32_t orientation, Plan* plan);

  std::unique_ptr<FaceAnalysis> faces_;
  std::shared_ptr<const void> device_;  // of the networks, held open from Init to Uninit
  Bridge bridge_;
  MemBlock<uint8_t> model_;
  GlossTemplate gloss_work_ = {};  // three planes inside the model buffer
  DefaultLevelTable wanted_ = {};  // under settings_mutex_
  std::atomic<uint32_t> flags_{kFrameStill};
  std::atomic<bool> initialised_{false};
};
