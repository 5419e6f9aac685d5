/*
 * Reports ages and genders at the camera's pace while the slow estimates run on a thread, one
 * frame at a time. A call first collects a finished job, then hands its frame to a new one if none
 * is running, and answers from the published tracks by matching boxes. The job works on its own
 * copy of frame and faces and on `previous`; calls read `published` meanwhile. The atomic state
 * passes ownership between the two sides, so its changes must come after the data they announce.
 */
#include "face/attributes/tracks.h"

#include <algorithm>
#include <numeric>

#include "face/attributes/estimate.h"
#include "imgconv/formats.h"
#include "platform/saturate.h"

namespace {

constexpr float kKeep = 0.9659363f;  // of a settled face's values when a new estimate comes in

// The edges belong to the box: from 10 to 19 is 10 wide.
int64_t Area(int64_t left, int64_t top, int64_t right, int64_t bottom) {
  return (right - left + 1) * (bottom - top + 1);
}

// On the job's thread: every face of the frame becomes a track.
void FaceAttr_WorkerRun(FaceAttrContext* context) {
  face::AgeVideo& video = context->video;
  const pixels::View view = face::LookAt(video.frame);
  // `stable` counts the faces with a settled track. It must be complete before the second loop,
  // which decides by it.
  int32_t match[kFaceAttrMost], stable = 0;
  for (int32_t i = 0; i < video.count; ++i) {
    match[i] = FaceAttr_MatchTrack(video.previous, video.box[i]);
    stable += match[i] >= 0 && video.previous.track[match[i]].stable;
  }
  // Built anew: a face without a match starts a fresh track, and a track that no face matched is
  // dropped.
  face::Tracks next;
  next.count = video.count;
  for (int32_t i = 0; i < video.count; ++i) {
    FaceAttr_Track& track = next.track[i];
    if (match[i] >= 0) track = video.previous.track[match[i]];
    std::copy_n(video.box[i], 4, track.box);
    // Unsettled faces are estimated in every job. Settled ones get their turn only when no
    // unsettled face is present and their phase is 0.
    if (!track.stable || (stable == video.count && track.phase == 0)) {
      face::Estimate estimate;
      if (video.code[i] != 0)
        estimate = FaceAttr_EstimateFace(context, view, static_cast<uint32_t>(video.code[i]),
                                         {video.eyes[0][i], video.eyes[1][i], video.eyes[2][i], video.eyes[3][i]});
      // An estimate with a negative gender is not taken as a sample.
      if (estimate.gender >= 0) face::AddSample(&track, estimate.age, estimate.gender);
    }
    if (track.stable) track.phase = (track.phase + 1) % 3;
  }
  video.previous = next;
  // Must come last: once a call sees kFinished, it takes over `previous`.
  video.state = face::AgeVideo::kFinished;
}

void* Routine(void* context) {
  FaceAttr_WorkerRun(static_cast<FaceAttrContext*>(context));
  return nullptr;
}

// Copies frame and faces, so that the caller may go on.
Result HandOver(FaceAttrContext* context, const ImageDesc& picture, const FaceAttr_FaceInput& faces,
                const int32_t* const eyes[4]) {
  // Called only while no job runs, since it overwrites what the job reads.
  face::AgeVideo& video = context->video;
  if (!imgconv::IsComplete(picture)) return kFaceInvalidArgument;
  ImageDesc& frame = video.frame;
  // With the same format and size, the block of the last frame is used again.
  if (frame.format != picture.format || frame.width != picture.width || frame.height != picture.height) {
    frame = {picture.format, picture.width, picture.height, 0, {}, {}};
    int64_t bytes = 0, start[4] = {};
    for (int p = 0; p < imgconv::PlaneCount(picture.format); ++p) {
      const imgconv::PlaneSize size = imgconv::PayloadOf(picture.format, picture.width, picture.height, p);
      frame.pitch[p] = static_cast<int32_t>(size.row_bytes);
      // Planes lie behind each other without padding: if the first has 480 rows of 640 bytes, the
      // second starts at 307200.
      start[p] = bytes;
      bytes += size.row_bytes * size.rows;
    }
    video.pixels.reset();
    video.pixels = MemBlock<uint8_t>(context->memory, bytes);
    if (!video.pixels) {
      // Forgets the new size; otherwise the next call would find it unchanged and copy into planes
      // that don't exist.
      frame = {};
      return kFaceNoMemory;
    }
    for (int p = 0; p < imgconv::PlaneCount(picture.format); ++p) frame.plane[p] = video.pixels.get() + start[p];
  }
  imgconv::CopyRows(picture, frame);
  video.count = faces.count;
  for (int32_t i = 0; i < faces.count; ++i) {
    std::copy_n(faces.box[i], 4, video.box[i]);
    video.code[i] = faces.code[i];
    for (int k = 0; k < 4; ++k) video.eyes[k][i] = eyes[k][i];
  }
  return kOk;
}

// Joins a job that has ended and takes over what it found.
void Collect(face::AgeVideo* video) {
  if (video->state != face::AgeVideo::kFinished) return;
  video->Wait();
  video->state = face::AgeVideo::kIdle;
  // The faces left while the job ran, so its tracks must not be matched to whoever comes next.
  if (video->discard) video->previous.count = 0;
  video->published = video->previous;
}

}  // namespace

void face::AgeVideo::Wait() {
  if (thread != 0) TaskPool_JoinThread(thread);
  // Makes a second call harmless, as a thread may be joined only once.
  thread = 0;
}

// Only the track with the nearest middle is tested for overlap; if it fails, no other is tried.
int32_t FaceAttr_MatchTrack(const face::Tracks& tracks, const int32_t face[4]) {
  const auto middle = [](const int32_t* box, int axis) {
    return (static_cast<int64_t>(box[axis]) + box[axis + 2]) / 2;
  };
  int32_t best = -1;
  double least = 0;
  for (int32_t i = 0; i < tracks.count; ++i) {
    const int32_t* box = tracks.track[i].box;
    const auto dx = static_cast<double>(middle(box, 0) - middle(face, 0)),
               dy = static_cast<double>(middle(box, 1) - middle(face, 1));
    const double distance = dx * dx + dy * dy;
    // Of two tracks equally near, the first stays.
    if (best < 0 || distance < least) best = i, least = distance;
  }
  if (best < 0) return -1;
  const int32_t* box = tracks.track[best].box;
  const int32_t left = std::max(box[0], face[0]), top = std::max(box[1], face[1]), right = std::min(box[2], face[2]),
                bottom = std::min(box[3], face[3]);
  if (right <= left || bottom <= top) return -1;
  const int64_t common = Area(left, top, right, bottom);
  // The overlap must exceed a quarter of the track's box and half of the face's. For two boxes of
  // 100 by 100, a shift by 40 leaves 6000 of 10000 and matches; a shift by 50 leaves exactly 5000
  // and doesn't.
  const bool same =
      common > Area(box[0], box[1], box[2], box[3]) >> 2 && common > Area(face[0], face[1], face[2], face[3]) >> 1;
  return same ? best : -1;
}

void face::AddSample(FaceAttr_Track* track, int32_t age, int32_t gender) {
  if (track->stable) {
    // After about 20 estimates half of the old value is left, so a settled gender of 1 needs about
    // that many zeros in a row to fall to 0.5.
    const double keep = kKeep;
    track->age = static_cast<float>(keep * track->age + (1 - keep) * age);
    track->gender = static_cast<float>(keep * track->gender + (1 - keep) * gender);
    return;
  }
  // `samples` stays below 5 here, because the fifth sample settles the track and later ones take
  // the branch above.
  track->ages[track->samples] = age;
  track->genders[track->samples++] = gender;
  if (track->samples < 5) return;
  const auto [least, most] = std::minmax_element(track->ages, track->ages + 5);
  // The lowest and highest age are left out: 20, 31, 30, 33, 60 give (174 - 80) / 3 = 31, in whole
  // numbers.
  track->age = static_cast<float>((std::accumulate(track->ages, track->ages + 5, 0) - *least - *most) / 3);
  // With genders of 0 and 1, three ones out of five decide for 1.
  track->gender = std::accumulate(track->genders, track->genders + 5, 0) > 2 ? 1.0f : 0.0f;
  track->stable = true;
  track->phase = 0;
}

Result FaceAttr_EstimateWithLandmarks(TMemHandle, FaceAttrContext* context, const ImageDesc* picture,
                                      const FaceAttr_FaceInput* faces, const int32_t* ax, const int32_t* ay,
                                      const int32_t* bx, const int32_t* by, FaceAttr_Result* result) {
  const int32_t* const eyes[4] = {ax, ay, bx, by};
  TRY(face::CheckCall(context, picture, faces, eyes, result));
  face::AgeVideo& video = context->video;
  // A face without a match keeps age 0 and gender -1. An unsettled track holds the same values, so
  // it reports no more than that.
  std::fill_n(context->age, faces->count, 0);
  std::fill_n(context->gender, faces->count, -1);
  *result = {context->age, context->gender, faces->count};
  // Must precede Collect, which looks at `discard` when it takes over a finished job.
  if (faces->count == 0 && video.faces_before > 0) {
    video.published.count = 0;
    video.discard = true;
  }
  video.faces_before = faces->count;
  Collect(&video);

  Result started = kOk;
  if (video.state == face::AgeVideo::kIdle && faces->count > 0) {
    TRY(HandOver(context, *picture, *faces, eyes));
    // Set before the thread starts: a quick job could otherwise finish first, and its kFinished
    // would be overwritten.
    video.state = face::AgeVideo::kRunning;
    video.discard = false;
    video.thread = TaskPool_StartThread(Routine, context);
    if (video.thread == 0) {
      // No thread will ever report kFinished, so the state goes back and a later call can try
      // again.
      video.state = face::AgeVideo::kIdle;
      started = kFaceNoMemory;
    }
  }
  for (int32_t i = 0; i < faces->count; ++i) {
    // The published tracks come from an earlier frame, so faces are found by position and not by
    // index.
    const int32_t match = FaceAttr_MatchTrack(video.published, faces->box[i]);
    if (match < 0) continue;
    context->age[i] = SaturatingRound<int32_t>(video.published.track[match].age);
    context->gender[i] = SaturatingRound<int32_t>(video.published.track[match].gender);
  }
  return started;
}
