// The tracker's state, shared by its still and its video half.
#pragma once

#include <cstdint>

#include "face/detector/detector.h"
#include "face/tracking/regress.h"
#include "face/tracking/tracker.h"
#include "imgconv/task_pool.h"

inline constexpr int kLtContexts = 5;  // faces measured at the same time

struct LT_FaceList {
  int32_t count = 0;
  int32_t box[kLtMaxFaces][4] = {};  // left, top, right, bottom
  uint32_t code[kLtMaxFaces] = {};
};

struct LT_FaceResult {
  int32_t status;  // 0: found
  float roll, yaw, pitch;
  float hidden[226];
  face::Point points[226];
};

namespace face {

// What follows the faces of a video.
struct VideoState {
  LT_FaceList previous;             // the last frame's faces
  int32_t track[kLtMaxFaces] = {};  // their numbers
  int32_t next_track = 0;
  int32_t status = kLtFaceLost;  // the last frame's result: after a failure the detector runs
  int32_t forced_way = 0;        // 1 to 4: how the first face lay, for the next detection; 0: the caller says
  int32_t frame = 0;
  int32_t frames_without = 10;
};

}  // namespace face

struct LT_Context {
  TMemHandle memory = nullptr;
  void* reserved = nullptr;
  int32_t max_faces = 0;
  uint32_t mode = 1;
  FaceDetector* detector = nullptr;
  Made<LT_WorkContext> contexts[kLtContexts];  // the first always; the others with the first group or video
  TaskPool* pool = nullptr;                    // made with the second context
  LT_FaceResult results[kLtMaxFaces] = {};
  face::VideoState video;

  ~LT_Context();
};

// Runs the detector on the picture, on a still with a second look. `code` 0 to 8 as in FD_Detect.
Result LT_DetectFaces(LT_Context* tracker, const ImageDesc& picture, uint32_t code, face::RunKind kind,
                      LT_FaceList* found);
// Measures every face of a list into the tracker's results, several side by side. Of a video's frame only five.
void LT_RegressFaces(LT_Context* tracker, const ImageDesc& picture, const LT_FaceList& faces, face::RunKind kind);

namespace face {

// Makes contexts up to `count`; returns how many there are.
int32_t NeedContexts(LT_Context* tracker, int32_t count);

// Appends a measured face to the output.
void WriteFace(const LT_FaceResult& face, const int32_t box[4], int32_t track, LT_FrameResult* out);

Result ProcessVideo(LT_Context* tracker, const ImageDesc& picture, uint32_t code, LT_FrameResult* out);

}  // namespace face
