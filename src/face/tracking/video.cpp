// Faces through a video: measured on every frame, looked for when one was lost and on every tenth.
#include <algorithm>

#include "face/box.h"
#include "face/tracking/context.h"
#include "face/tracking/points.h"
#include "platform/saturate.h"

namespace {

constexpr int32_t kLevelFar = 5, kLevelNear = 3;  // of the detector

int32_t Whole(float value) { return SaturatingTruncate<int32_t>(value); }

// Which way up a face is, by its roll in degrees: the codes of the detector.
uint32_t WayOf(float roll) {
  return roll >= -45 && roll <= 45 ? 1 : roll > 45 && roll <= 135 ? 2 : roll < -45 && roll > -135 ? 3 : 4;
}

Result Detect(LT_Context* tracker, const ImageDesc& picture, uint32_t code, LT_FaceList* found) {
  const face::VideoState& video = tracker->video;
  const bool far = video.status == 0 ? video.frame % 20 == 0 : video.frames_without % 2 == 0;
  FD_SetLevel(tracker->detector, far ? kLevelFar : kLevelNear);
  return LT_DetectFaces(tracker, picture, code, face::kVideo, found);
}

// The faces of the last frame, then those found now that none of them accounts for.
LT_FaceList Merge(LT_Context* tracker, const LT_FaceList& found) {
  face::VideoState& video = tracker->video;
  LT_FaceList merged = video.previous;
  bool claimed[kLtMaxFaces] = {};
  for (int32_t i = 0; i < video.previous.count; ++i)
    for (int32_t j = 0; j < found.count; ++j)
      claimed[j] |= face::OverlapOf(video.previous.box[i], found.box[j]).joined > 0.3f;
  for (int32_t j = 0; j < found.count && merged.count < tracker->max_faces; ++j) {
    if (claimed[j]) continue;
    const int32_t k = merged.count++;
    std::copy_n(found.box[j], 4, merged.box[k]);
    merged.code[k] = found.code[j];
    video.track[k] = video.next_track++;
  }
  return merged;
}

// The square round a face, from its landmarks.
void LT_BoxFromLandmarks(const face::Point points[226], int32_t box[4]) {
  face::Point targets[kLtTemplatePoints], templates[kLtTemplatePoints], corners[4];
  for (int i = 0; i < kLtTemplatePoints; ++i) {
    targets[i] = points[kLtTemplate[i].landmark];
    templates[i] = kLtTemplate[i].at;
  }
  const face::Similarity fit = LT_FitSimilarity(targets, templates, nullptr, nullptr, 0, kLtTemplatePoints - 1);
  LT_ApplyAffine(corners, kLtTemplateBox, 4, face::MapOf(fit));
  const auto [left, right] =
      std::minmax({Whole(corners[0].x), Whole(corners[1].x), Whole(corners[2].x), Whole(corners[3].x)});
  const auto [top, bottom] =
      std::minmax({Whole(corners[0].y), Whole(corners[1].y), Whole(corners[2].y), Whole(corners[3].y)});
  const int64_t half = Whole(face::Distance(corners[0], corners[1])) / 2;
  const int64_t x = (static_cast<int64_t>(left) + right) / 2, y = (static_cast<int64_t>(top) + bottom) / 2;
  const int64_t sides[4] = {x - half, y - half, x + half, y + half};
  for (int i = 0; i < 4; ++i) box[i] = static_cast<int32_t>(std::clamp<int64_t>(sides[i], INT32_MIN, INT32_MAX));
}

struct Tracked {
  int32_t result;  // of the merged list
  int32_t box[4];
};

// Drops a face that lies on an earlier one.
int32_t DropDoubles(Tracked* faces, int32_t count) {
  Tracked all[kLtMaxFaces];
  std::copy_n(faces, count, all);
  int32_t kept = 0;
  for (int32_t i = 0; i < count; ++i) {
    const auto same = [&](const Tracked& earlier) { return face::OverlapOf(earlier.box, all[i].box).joined > 0.9f; };
    if (std::none_of(all, all + i, same)) faces[kept++] = all[i];
  }
  return kept;
}

// What the next frame starts from.
void Remember(LT_Context* tracker, const LT_FrameResult& out) {
  face::VideoState& video = tracker->video;
  const LT_FaceList before = video.previous;
  int32_t track_before[kLtMaxFaces];
  std::copy_n(video.track, kLtMaxFaces, track_before);
  for (int32_t i = 0; i < out.count; ++i) {
    const uint32_t way = WayOf(out.roll[i]);
    if (video.forced_way == 0) video.forced_way = static_cast<int32_t>(way);
    video.previous.code[i] = way;
    video.track[i] = out.track[i];
    for (int32_t j = 0; j < before.count; ++j) {
      if (!(face::OverlapOf(out.box[i], before.box[j]).joined > 0.6f)) continue;
      video.track[i] = track_before[j];
      if (before.code[j] != 0) video.previous.code[i] = before.code[j];
    }
    std::copy_n(out.box[i], 4, video.previous.box[i]);
  }
  video.previous.count = out.count;
}

}  // namespace

Result face::ProcessVideo(LT_Context* tracker, const ImageDesc& picture, uint32_t code, LT_FrameResult* out) {
  face::VideoState& video = tracker->video;
  video.frame = video.frame > 99999 ? 1 : video.frame + 1;

  LT_FaceList found;
  Result detection = kOk;
  if (video.status != 0 || (video.frame % 10 == 0 && tracker->max_faces != 1))
    detection = Detect(tracker, picture, code, &found);
  const LT_FaceList merged = Merge(tracker, found);
  if (merged.count == 0) {
    ++video.frames_without;
    video.status = static_cast<int32_t>(detection != kOk ? detection : Result(kLtNoFace));
    return kLtNoFace;
  }
  LT_RegressFaces(tracker, picture, merged, face::kVideo);
  video.status = merged.count == 1 ? tracker->results[0].status : 0;

  Tracked faces[kLtMaxFaces];
  int32_t count = 0;
  for (int32_t k = 0; k < merged.count; ++k) {
    if (tracker->results[k].status != 0) continue;
    faces[count].result = k;
    LT_BoxFromLandmarks(tracker->results[k].points, faces[count++].box);
  }
  count = DropDoubles(faces, count);
  for (int32_t i = 0; i < count; ++i)
    face::WriteFace(tracker->results[faces[i].result], faces[i].box, video.track[faces[i].result], out);
  Remember(tracker, *out);
  if (count == 0 && video.status == 0) video.status = kLtFaceLost;  // of several faces none was one
  video.frames_without = count > 0 ? 0 : video.frames_without + 1;
  return video.status;
}
