// Video frames one at a time, on the caller's thread and with faces that are followed from frame to frame. The video
// object doesn't work this way (its pipeline follows no faces); this is the road for an application that can wait.
#pragma once

#include <memory>

#include "api/face_analysis.h"
#include "api/video_pipeline.h"
#include "engine/engine.h"

class VideoFrameRoad {
 public:
  explicit VideoFrameRoad(std::unique_ptr<FaceAnalysis> faces = MakeVideoFaceAnalysis()) : faces_(std::move(faces)) {}
  ~VideoFrameRoad() { Uninit(); }
  VideoFrameRoad(const VideoFrameRoad&) = delete;
  VideoFrameRoad& operator=(const VideoFrameRoad&) = delete;

  int32_t Init();
  void Uninit();
  // Retouches a frame of one of the engine's own formats in place. kErrorNoFace without a face, unless `faceless`.
  int32_t ProcessFrame(const ImageDesc& frame, const VideoRequest& request, bool faceless, FaceList* faces_out,
                       FaceAttrList* attributes);

 private:
  std::unique_ptr<FaceAnalysis> faces_;
  EngineContext* engine_ = nullptr;
};
