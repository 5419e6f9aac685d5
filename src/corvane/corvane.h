// The composite beauty context: one for each stream of pictures. It knows the current frame, its faces, and where skin,
// eyes, mouths and brows are; the skin, eye and brow features work on it and have no handles of their own.
//
// Order: Corvane_Init once; for each frame Corvane_SetInput, Corvane_PrepareMasks and Corvane_MeasureBrightness, then
// the features' setters and process calls; Corvane_Uninit. A context is used from one thread at a time.
//
// Masks are small: the frame's size divided by `work_scale`. Coordinates of faces are pixels of the frame.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "corvane/brow_warp.h"
#include "corvane/feature_settings.h"
#include "corvane/skin_mask.h"
#include "corvane/skin_samples.h"
#include "kit/image.h"
#include "kit/thread_pool.h"
#include "kit/tone_curves.h"
#include "makeup/regions.h"
#include "platform/memory.h"
#include "platform/result.h"
#include "skinmask/skinmask.h"

inline constexpr int kErrorNoFaceForMasks = -905;

namespace corvane {
struct Store;
}

// Bits of the mode word.
inline constexpr uint64_t kCorvaneFaceless = 0x10;        // frames may come without faces; necks do not fade
inline constexpr uint64_t kCorvaneVideo = 0x10000;        // a video stream: smaller masks, values smoothed over frames
inline constexpr uint64_t kCorvaneGuidedMask = 0x100000;  // with faceless: skin by segmentation; else: by faces

// Irises of one face. Radius 0: not known.
struct CorvaneEyeRecord {
  int32_t x0, y0, x1, y1;
  int32_t radius0, radius1;
};

// The faces of a frame. Every array has `count` entries or is null; all stay the caller's.
struct CorvaneFaceInput {
  const int32_t (*rects)[4];          // left, top, right, bottom
  const int64_t* roll;                // degrees
  const int64_t* values;              // one more value a face
  const kit::LandmarkSet* landmarks;  // 122 points a face
  const CorvaneEyeRecord* eye_records;
  int64_t count;          // more than 10 are left out
  MakeupContext* makeup;  // draws eye and mouth regions; may be null
};

struct CorvaneContext {
  TMemHandle mem_mgr = nullptr;
  MakeupContext* makeup = nullptr;           // not owned
  SkinMaskContext* skin_mask_ctx = nullptr;  // video only
  SkinSegHandle* segmentation = nullptr;     // made when first needed
  BK_ThreadPool* pool = nullptr;
  uint64_t mode = 0;
  BK_Image image = {};  // the frame; its pixels are the caller's
  int64_t global_param = 1;

  // Faces of the frame: copies, valid until the next Corvane_SetInput. Null when the input had none.
  int64_t face_count = 0;
  int64_t* face_roll = nullptr;  // degrees, a multiple of 30
  int64_t* face_values = nullptr;
  int32_t (*face_rects)[4] = nullptr;  // left, top, right, bottom
  kit::LandmarkSet* face_landmarks = nullptr;
  CorvaneEyeRecord* eye_records = nullptr;

  // Masks, from Corvane_PrepareMasks on. 0 is no skin, 255 is skin.
  int64_t face_planes_valid = 0;  // 1: each face has a plane of its own
  BK_Plane skin_mask = {};
  BK_Plane net_mask = {};   // as the segmentation network gave it, else like skin_mask before it is smoothed
  BK_Plane copy_mask = {};  // the skin mask before necks were faded
  BK_Plane face_planes[10] = {};
  BK_Plane body_mask = {};  // skin outside the faces
  int64_t work_scale = 0;   // frame pixels to a mask pixel, each way; 0: not chosen yet

  const void* engine_data = nullptr;  // not owned

  int64_t dark_level = -1;  // 0: true blacks in the frame, 100: its darkest parts are grey; -1: not measured
  int64_t dark_level_prev = -1;

  corvane::FeatureSettingsStore settings;

  corvane::Store* store = nullptr;  // the memory behind the pointers above
};

// After a failure *out may still hold a context: hand it to Corvane_Uninit.
Result Corvane_Init(TMemHandle memory, uint64_t mode, CorvaneContext** out);
void Corvane_Uninit(CorvaneContext* context);
const VersionInfo* Corvane_GetVersion();
const VersionInfo* Corvane_GetSkinMaskVersion();

// Installs a frame with its faces and forgets the masks of the one before. The frame's pixels must stay until the next.
Result Corvane_SetInput(CorvaneContext* context, const EngineImage* image, const CorvaneFaceInput* faces,
                        const void* engine_data);
// Builds the frame's masks; later calls for the same frame only fill the views, which are grey pictures that stay the
// context's. `makeup` (kept), `image` (null: the frame), and both views may be null.
Result Corvane_PrepareMasks(CorvaneContext* context, MakeupContext* makeup, const EngineImage* image,
                            EngineImage* skin_view, EngineImage* net_view);
Result Corvane_SetGlobalParam(CorvaneContext* context, int64_t value);
// Measures dark_level, once for each frame. `image` (null: the frame) and `out` may be null.
Result Corvane_MeasureBrightness(CorvaneContext* context, const EngineImage* image, int64_t* out);
void Corvane_ChooseWorkScale(int64_t width, int64_t height, CorvaneContext* context);

// ---- Masks by level ---------------------------------------------------------------------------------------------
// Levels: 0 to 100 for each face; null is 100 for all.

// 1 when a level is above 0 (without faces the first one decides).
int64_t BK_AnyLevelPositive(const int64_t* levels, int64_t count);
// Scales the levels so that the largest becomes 100; returns the largest. `out` may be null.
int64_t BK_NormalizeLevels(const int64_t* in, int64_t* out, int64_t count);
// The skin of all faces, each by its level. `mask` has the size of copy_mask. All levels 0 leave it as it is.
Result Corvane_BuildLevelMask(CorvaneContext* context, BK_Plane* mask, const int64_t* levels);

// ---- Regions cut out of a mask ----------------------------------------------------------------------------------
// `k` is the frame's size divided by the mask's, 1 to 32.

Result Corvane_EyeRegionMask(CorvaneContext* context, BK_Plane* mask, int64_t k, const int64_t* levels);
Result Corvane_MouthRegionMask(CorvaneContext* context, BK_Plane* mask, int64_t k, const int64_t* levels);
// Brows, for smoothing and (a little wider) for skin tone.
Result Corvane_SoftenBrowMask(CorvaneContext* context, const BK_Image* image, BK_Plane* mask, int64_t k,
                              const int64_t* levels);
Result Corvane_ToneBrowMask(CorvaneContext* context, const BK_Image* image, BK_Plane* mask, int64_t k,
                            const int64_t* levels);
// A: the wings of the nose, B: the nose, C: the jaw line.
Result Corvane_ExcludeRegionA(CorvaneContext* context, const BK_Image* image, BK_Plane* mask, int64_t k,
                              const int64_t* levels);
Result Corvane_ExcludeRegionB(CorvaneContext* context, const BK_Image* image, BK_Plane* mask, int64_t k,
                              const int64_t* levels);
Result Corvane_ExcludeRegionC(CorvaneContext* context, const BK_Image* image, BK_Plane* mask, int64_t k,
                              const int64_t* levels);

// ---- Regions of one face ----------------------------------------------------------------------------------------

// Masks of both brows at 1/k of the frame; each plane's rectangle says where it lies. The caller frees both planes.
// `flag` 1 makes them a little larger.
Result Corvane_BrowMasks(CorvaneContext* context, const BK_Image* image, int64_t k, BK_Plane* first, BK_Plane* second,
                         int64_t face, int64_t level, int64_t flag = 0);
// One brow at full level: `which` 1 is brow 1 of face/landmarks.h, 0 the other. `flag` as above; 2 follows the hair
// more closely.
Result BK_BrowRegionMask(TMemHandle memory, const BK_Image* image, const kit::LandmarkSet* landmarks, int64_t k,
                         BK_Plane* out, int64_t which, int64_t flag);
// The makeup engine's masks, which stay the engine's.
Result BK_GetEyeMasks(MakeupContext* makeup, const kit::LandmarkSet* landmarks, MkMask* first, MkMask* second);
Result BK_GetFaceRegionMask(MakeupContext* makeup, const kit::LandmarkSet* landmarks, MkMask* mouth);
// Fills the 95 points, not their count.
void BK_ToFacePoints95(const float (*landmarks)[2], BK_FacePoints95* out);

// ---- Skin colour ------------------------------------------------------------------------------------------------
// Colours are Y << 16 | U << 8 | V.

// Mean colour of the largest face under the skin mask. `histogram` (luma, 256 bins) may be null.
Result Corvane_EstimateSkinColour(CorvaneContext* context, const BK_Image* image, uint32_t* colour,
                                  uint32_t* histogram);
// The same for one face under another mask of the working size.
Result Corvane_FaceMaskColour(CorvaneContext* context, const BK_Image* image, const BK_Plane* mask, uint32_t* colour,
                              int64_t face, uint32_t* histogram);
// Mean colour of the largest face's bare skin: without brows, eyes, nostrils and mouth.
Result Corvane_SkinToneColour(CorvaneContext* context, const BK_Image* image, uint32_t* colour);

// Mean luma of the largest face; 140 when there is nothing to measure. Reads rects, landmarks and count.
Result BK_EstimateFaceBrightness(TMemHandle memory, const BK_Image* image, const CorvaneFaceInput* faces,
                                 uint32_t* out);

// ---- Image records ----------------------------------------------------------------------------------------------

BK_Image BK_ImageFromEngineDesc(const EngineImage* image);
ImageDesc BK_ImageToExternalDesc(const BK_Image* image);
// Converts between any two formats of pictures of one size. The second argument is not used.
Result BK_ConvertImageExt(TMemHandle memory, const void* unused, const BK_Image* source, BK_Image* destination);
