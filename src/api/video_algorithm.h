// The object for preview and recording frames: settings here, frames through the pipeline.
#pragma once

#include "api/algorithm_object.h"
#include "api/video_pipeline.h"
#include "engine/engine.h"
#include "platform/memory.h"

class Belvista_Video_Algorithm_Imp final : public AlgorithmObject<Belvista_Video_Algorithm> {
 public:
  explicit Belvista_Video_Algorithm_Imp(std::span<const VideoStage> stages = VideoStages());
  ~Belvista_Video_Algorithm_Imp() override;

  int32_t Init() override;
  int32_t Uninit() override;
  // Reads a configuration buffer; of its features, this object takes skin smoothing and skin tone.
  int32_t SetModel(const uint8_t* buffer, int32_t size, int32_t kind) override;
  int32_t Process(const ImageDesc* source, ImageDesc* destination, FaceList* faces_in, FaceList* faces_out,
                  FaceAttrList* attributes, uint32_t orientation) override;
  void SetDefaultLevelTable(const DefaultLevelTable* table) override;
  void SetMode(int32_t) override {}  // frames are always smoothed the same way
  int32_t SetReserved(int64_t) override;
  int32_t ResetPipeline() override;

 private:
  Belvista_Video_Pipeline pipeline_;
  DefaultLevelTable levels_ = {};                           // under settings_mutex_
  std::shared_ptr<const MemBlock<uint8_t>> configuration_;  // likewise
};
