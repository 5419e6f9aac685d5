// The landmark tracker: finds the faces of a picture, 226 points on each, and how each head is turned.
//
//   LT_Context* tracker = nullptr;
//   LT_FrameResult* faces = nullptr;
//   LT_Init(memory, &tracker, &faces, 10, nullptr);
//   LT_SetMode(memory, tracker, 2);                            // before each still: every part refined,
//   LT_SetDetectScale(tracker, 16);                            // the detector that stills use
//   LT_Process(memory, tracker, &picture, 0, code, faces);     // faces->... holds until the next call
//   LT_Uninit(memory, &tracker, &faces);
//
// One caller thread at a time. Nothing of the picture is kept.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "face/codes.h"
#include "platform/memory.h"

struct LT_Context;

// Beside kOk (done, at least one face), kFaceInvalidArgument and kFaceNoMemory.
inline constexpr int32_t kLtNoImage = 0xF007;   // no picture, or a pixel format the tracker cannot read
inline constexpr int32_t kLtFaceLost = 0xF008;  // the landmark networks see no face where the detector saw one
inline constexpr int32_t kLtNoFace = 0xF009;    // nobody in the picture
inline constexpr int32_t kLtDetector = 0xF00A;  // plus 16 times the detector's code

inline constexpr int32_t kLtMaxFaces = 10;
inline constexpr int32_t kLtPoints = 226;

// Everything known about the faces of one picture, arrays with a place for each of ten faces. Coordinates are the
// picture's pixels, angles degrees. The tracker owns it.
//
// The 226 points: contour 0..36 (chin 18); brows 37..56 and 57..76; eyes 77..100 and 101..124; nose 125..147 and
// 190..193; mouth 148..187; pupils 188 and 189; irises 194..209 and 210..225. The face on the picture's left comes
// first.
struct LT_FrameResult {
  // Left, top, right, bottom: a square with the nose root at 17 % of its height and the chin at 93 %; on video a good
  // tenth of its height further up, so that the chin lies below it.
  int32_t (*box)[4];
  int32_t count;
  float (*points)[226][2];
  float (*points197)[197][2];
  float (*points154)[154][2];
  float* roll;           // 90: the chin points to the picture's right; -180 to 180
  float* yaw;            // positive: the nose is turned to the picture's right
  float* pitch;          // positive: the chin is raised; a plain frontal portrait reads about -8
  float (*hidden)[226];  // how likely a point is hidden, 0 to 1; from 0.5 it counts as hidden
  float (*hidden197)[197];
  float (*hidden154)[154];
  int32_t* track;  // follows a face through a video; -1 on stills
  float* score;    // 0
  float* further;  // 0
};

struct LT_Version {
  uint32_t major, minor, build, revision;
  char version[50];
  char date[20];
  char notice[80];
};

const LT_Version* LT_GetVersion();

// `reserved` may be null, or a block of the same memory manager: the tracker's once this answers 0, freed by LT_Uninit.
// After a failure both pointers are null.
Result LT_Init(TMemHandle memory, LT_Context** tracker, LT_FrameResult** result, int32_t max_faces, void* reserved);
int32_t LT_Uninit(TMemHandle memory, LT_Context** tracker, LT_FrameResult** result);  // 0; both pointers become null

// 0: the main network's points alone; 1: eyes and mouth refined; 2: also pupils, irises, nose and brows.
int32_t LT_SetMode(TMemHandle memory, LT_Context* tracker, uint32_t mode);
// How far the detector shrinks the picture: 16 for stills. The networks exist for 14 to 29.
int32_t LT_SetDetectScale(LT_Context* tracker, int32_t scale);

// `video` 0: a still, all faces found afresh. 1: the next frame of a stream.
// `code`: 3 to 6 for a picture whose faces stand upright, lie with the chin to the right, to the left or are upside
// down; 7 to 11 when each may lie its own way. With 7 to 10, who lies upside down on somebody else has to be surely a
// face.
Result LT_Process(TMemHandle memory, LT_Context* tracker, const ImageDesc* picture, uint32_t video, int32_t code,
                  LT_FrameResult* result);

// The 154 points that the features work on, picked from the 226: 113 and 114 are the middles of the eyes.
void LT_PickPoints154(const float points[226][2], float picked[154][2]);
