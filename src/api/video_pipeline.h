// Frames on their way through the video object. Each frame lies in a slot and passes one stage after the other, each on
// a thread of its own, while the application already brings the next one:
//
//   Start, Submit for each frame, Stop
//
// Submit returns the frame that came in one call before (two with three slots). All operations come from one thread
// at a time.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "api/caller_picture.h"
#include "belvista/belvista.h"
#include "engine/engine.h"
#include "platform/memory.h"

// What the application wants for a frame.
struct VideoRequest {
  FeatureSettings asked = {};
  DefaultLevelTable levels = {};
  std::shared_ptr<const MemBlock<uint8_t>> configuration;  // for makeup; may be null
  uint32_t orientation = 0;
};

// One frame with all that its stages need to know.
struct VideoFrame {
  ImageDesc picture = {};  // the part with whole chroma samples: the engine's own formats as they came, others as 0x802
  VideoRequest request;
  EngineFaceList faces = {};  // at most four
  LandmarkSet landmarks[4] = {};
  FeatureSettings preset = {};  // what the level table gives the frame's faces
  FaceAttrList attributes = {};
  int32_t result = 0;  // of the first stage that failed
};

struct VideoStage {
  const char* name;
  Result (*run)(EngineContext* engine, VideoFrame& frame);
};
// Skin, then face reshaping; between them makeup when asked for, which takes a third slot.
std::span<const VideoStage> VideoStages(bool makeup = false);

// Levels of the application's table for one face. The columns are for children, men and others.
void ApplyLevelTable(const DefaultLevelTable& table, int face, int column, FeatureSettings* settings);

class Belvista_Video_Pipeline {
 public:
  explicit Belvista_Video_Pipeline(std::span<const VideoStage> stages);  // at most three
  ~Belvista_Video_Pipeline() { Stop(); }
  Belvista_Video_Pipeline(const Belvista_Video_Pipeline&) = delete;
  Belvista_Video_Pipeline& operator=(const Belvista_Video_Pipeline&) = delete;

  int32_t Start();  // 5: runs already; kPublicThreadFailed; kErrorNoMemory
  int32_t Stop();   // 5: doesn't run
  bool running() const { return slots_ != 0; }

  // The pictures have passed CheckPictures. Size and format of the first frame hold until Stop.
  int32_t Submit(const ImageDesc& source, const ImageDesc& destination, const EngineFaceList& faces,
                 FaceList* faces_out, FaceAttrList* attributes, const VideoRequest& request);
  void Reset();  // the frames now on their way are dropped: the application gets as many of its next ones unretouched

 private:
  static constexpr uint32_t kMostSlots = 3, kMostStages = 3;

  struct FrameSlot {
    VideoFrame frame;
    ImageDesc own = {};     // the frame as it came; one of the engine's own formats is retouched here
    ImageDesc before = {};  // others: as 0x802, beside the retouched one
    MemBlock<uint8_t> own_pixels, before_pixels, after_pixels;
    size_t stage = 0;     // whose turn it is; the number of stages when the frame is done
    uint32_t number = 0;  // of the frame
    bool filled = false;
  };

  void WorkerMain(size_t stage);
  int32_t Fill(FrameSlot* slot, const ImageDesc& source);
  int32_t HandOut(const FrameSlot& slot, const ImageDesc& destination);

  const std::span<const VideoStage> stages_;
  std::mutex mutex_;                               // of the slots' turns and of stop_
  std::condition_variable turn_[kMostStages + 1];  // of each stage, and of Submit
  bool stop_ = false;
  FrameSlot slot_[kMostSlots];
  uint32_t slots_ = 0, frames_ = 0, unretouched_ = 0;
  uint32_t format_ = 0;
  int32_t width_ = 0, height_ = 0;
  std::vector<std::thread> threads_;
  std::vector<EngineContext*> engines_;
  Bridge bridge_;
};
