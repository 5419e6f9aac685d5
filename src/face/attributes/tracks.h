// Ages and genders through a video: a thread estimates the faces of one frame while the camera goes on, and each face
// is followed as a track, so that its values settle and stay.
#pragma once

#include <atomic>
#include <cstdint>

#include "belvista/belvista.h"
#include "imgconv/task_pool.h"
#include "platform/memory.h"

struct FaceAttrContext;

struct FaceAttr_Track {
  int32_t phase = 0;  // a settled face is looked at again every third time
  int32_t box[4] = {};
  float age = 0, gender = -1;
  bool stable = false;
  int32_t samples = 0;  // a new face gets five estimates before its values count
  int32_t ages[5] = {}, genders[5] = {};
};

namespace face {

struct Tracks {
  int32_t count = 0;
  FaceAttr_Track track[50];
};

}  // namespace face

// The track whose face lies where `box` does, or -1.
int32_t FaceAttr_MatchTrack(const face::Tracks& tracks, const int32_t box[4]);

namespace face {

// Takes a new estimate into a track.
void AddSample(FaceAttr_Track* track, int32_t age, int32_t gender);

struct AgeVideo {
  enum State : int32_t { kIdle, kRunning, kFinished };
  std::atomic<int32_t> state{kIdle};  // what the job reads and writes is its own while it runs
  TaskThread thread = 0;

  MemBlock<uint8_t> pixels;
  ImageDesc frame{};
  int32_t count = 0, box[50][4], code[50], eyes[4][50];

  Tracks previous;   // of the last finished job
  Tracks published;  // what calls report
  int32_t faces_before = 0;
  bool discard = false;  // everybody has left since the job began

  void Wait();  // for the job, if one runs; its results stay
};

}  // namespace face
