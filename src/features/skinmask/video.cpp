// Skin round each face of a video. Everything happens in a working frame 360 pixels wide; a face that was found before
// starts from its last mask and its colours so far.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "features/skinmask/clean_up.h"
#include "features/skinmask/context.h"
#include "features/skinmask/face_mask.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/rows.h"
#include "platform/saturate.h"

namespace skinmask {
namespace {

constexpr int64_t kWorkWidth = 360, kSlots = VideoState::kSlots;

int32_t Truncate(float value) { return SaturatingTruncate<int32_t>(value); }

void Forget(VideoSlot* slot) {
  slot->memory = {};
  slot->accepted = false;
}

void ForgetAll(SkinMaskContext* context) {
  for (VideoSlot& slot : context->video.slots) {
    Forget(&slot);
    slot.kept = {};
  }
  context->video.any_accepted = false;
  context->video.last_merged = {};
  context->video.last_union = {};
  context->last_colour_mask = {};
}

// A rectangle in a picture that begins at `origin` and has one pixel for `scale`.
BK_Rect MapRect(const BK_Rect& r, BK_Point origin, float scale, int64_t width, int64_t height) {
  const auto map = [scale](int32_t at, int32_t from) {
    return Truncate(static_cast<float>(int64_t{at} - from) / scale);
  };
  return {ClampInto(map(r.left, origin.x), width), ClampInto(map(r.top, origin.y), height),
          static_cast<int32_t>(std::clamp<int64_t>(map(r.right, origin.x), 0, width)),
          static_cast<int32_t>(std::clamp<int64_t>(map(r.bottom, origin.y), 0, height))};
}

// ---- One face ----

// What one frame brings for one face.
struct FaceFrame {
  const Frame& frame;
  Face face;  // in frame pixels
  BK_Rect region;
  FacePicture picture;
  Face mapped;  // in the picture's pixels, without landmarks
};

// The last frame's mask, moved as far as the face has moved.
OwnedPlane MoveLastMask(TMemHandle memory, const FaceFrame& in, const VideoState& state, const VideoSlot& slot,
                        int64_t work_height) {
  const BK_Plane& last = *state.last_merged;
  const auto frame_width = static_cast<float>(in.frame.width);
  const BK_Rect from = MapRect(in.region, {}, frame_width / static_cast<float>(last.width), last.width, last.height);
  const BK_Rect now = MapRect(in.face.rect, {}, frame_width / static_cast<float>(kWorkWidth), kWorkWidth, work_height);
  const float ratio = static_cast<float>(kWorkWidth) / static_cast<float>(last.width);
  const float step = static_cast<float>(from.right - from.left) / static_cast<float>(in.picture.width());
  const auto moved = [&](int32_t now0, int32_t now1, int32_t then0, int32_t then1) -> int64_t {
    const float centre = static_cast<float>(now0 + now1) / (2 * ratio);
    return std::min(Truncate(centre - static_cast<float>((then0 + then1) / 2)) * 2 / 3, Truncate(10 * step));
  };
  const BK_Rect& then = slot.memory.rect;
  const int64_t dx = moved(now.left, now.right, then.left, then.right);
  const int64_t dy = moved(now.top, now.bottom, then.top, then.bottom), step16 = Truncate(step * 65536);
  OwnedPlane mask(memory, in.picture.width(), in.picture.height());
  if (!mask) return mask;
  for (int64_t y = 0; y < mask->height; ++y) {
    const uint8_t* row = last.data + ClampInto(from.top + (y * step16 >> 16) - dy, last.height) * last.pitch;
    uint8_t* to = mask->data + y * mask->pitch;
    for (int64_t x = 0; x < mask->width; ++x) {
      to[x] = row[ClampInto(from.left + (x * step16 >> 16) - dx, last.width)] > 120 ? 255 : 0;
    }
  }
  return mask;
}

// From the moved mask, in up to three steps while it still changes much.
Result Follow(TMemHandle memory, const FaceFrame& in, const ColourCounts& known, OwnedPlane last, BK_Plane* mask) {
  if (!last) return kErrorNoMemory;
  MarkFaceColour(in.picture, in.mapped, mask);
  ColourCounts colours(memory, in.picture, *mask);
  if (!colours) return kErrorNoMemory;
  colours.Join(known);
  for (int pass = 0; pass < 3; ++pass) {
    Result result = CutBand(memory, in.picture, *last, colours, mask);
    if (result == 0) result = RemoveLooseRegions(memory, in.mapped, KeepRegions::kWithinFace, mask);
    if (result != 0) return result;
    int64_t changed = 0, skin = 0;
    for (int64_t y = 0; y < mask->height; ++y) {
      const uint8_t *now = mask->data + y * mask->pitch, *then = last->data + y * last->pitch;
      for (int64_t x = 0; x < mask->width; ++x) {
        changed += std::abs(now[x] - then[x]);
        skin += now[x] == 255;
      }
    }
    if (changed <= 30 * skin) break;
    BK_PlaneCopy(mask, last.get());
  }
  return 0;
}

// A sound mask fills a fair part of the face and does not spread over its surroundings.
bool IsSound(const BK_Plane& mask, const BK_Rect& face, int64_t roll) {
  int64_t count[3][3] = {};  // above, beside, below; left, within, right
  int64_t total = 0;
  for (int64_t y = 0; y < mask.height; ++y) {
    const uint8_t* row = mask.data + y * mask.pitch;
    const int v = y < face.top ? 0 : y == face.top || y == face.bottom ? -1 : y < face.bottom ? 1 : 2;
    for (int64_t x = 0; x < mask.width; ++x) {
      if (row[x] != 255) continue;
      ++total;
      const int h = x < face.left ? 0 : x == face.left || x == face.right ? -1 : x < face.right ? 1 : 2;
      if (v >= 0 && h >= 0) ++count[v][h];
    }
  }
  const int64_t area = (int64_t{face.right} - face.left) * (int64_t{face.bottom} - face.top);
  const int64_t above = count[0][1], left = count[1][0], inside = count[1][1], right = count[1][2], below = count[2][1];
  // The neck's side does not count.
  const int64_t neck[4] = {below, right, above, left};
  const int64_t outside = above + left + right + below - neck[kSoundTurns.Of(roll)];
  return total >= area / 5 &&
         total <= SaturatingTruncate<int64_t>(0.95 * static_cast<double>(mask.width * mask.height)) &&
         inside >= area / 8 && outside <= inside;
}

// Keeps the larger value of both masks; `part` is the mask's place in the plane.
void Merge(const BK_Plane& mask, const BK_Rect& part, BK_Plane* to) {
  if (part.right <= part.left) return;
  const int64_t step = Truncate(256 / (static_cast<float>(part.right - part.left) / static_cast<float>(mask.width)));
  for (int64_t y = part.top; y < part.bottom; ++y) {
    const int64_t row = (128 + (y - part.top) * step) >> 8;
    if (row >= mask.height) break;
    uint8_t* out = to->data + y * to->pitch;
    for (int64_t x = part.left; x < part.right; ++x) {
      const int64_t column = (128 + (x - part.left) * step) >> 8;
      if (column >= mask.width) break;
      out[x] = std::max(out[x], mask.data[row * mask.pitch + column]);
    }
  }
}

Result FindFace(SkinMaskContext* context, const Frame& frame, const Face& face, VideoSlot* slot, BK_Plane* plane) {
  const TMemHandle memory = context->memory;
  VideoState& state = context->video;
  const int64_t size = FaceSize(face);
  if (size < 1) return kSkinMaskFlatFace;
  const BK_Rect region = FaceRegion(face.rect, face.roll, frame.width, frame.height, 20);
  const float work_scale = static_cast<float>(frame.width) / static_cast<float>(plane->width);
  const float scale = SampleScale(region, size, face.roll, work_scale);
  const Sampler sampler(frame, region, scale);
  if (sampler.width() < 1 || sampler.height() < 1) return kErrorInvalidArgument;
  FaceFrame in = {frame, face, region, FacePicture(memory, sampler), {}};
  OwnedPlane mask(memory, sampler.width(), sampler.height());
  if (!in.picture || !mask) return kErrorNoMemory;
  in.mapped.rect = MapRect(face.rect, {region.left, region.top}, scale, mask->width, mask->height);
  in.mapped.roll = face.roll;

  const bool known = slot->accepted && slot->memory.seen && slot->memory.colours && state.last_merged;
  const Result result = known ? Follow(memory, in, slot->memory.colours,
                                       MoveLastMask(memory, in, state, *slot, plane->height), mask.get())
                              : FindFaceSkin(memory, in.picture, in.mapped, Source::kVideo, mask.get());
  if (result != 0) return result;
  if (IsSound(*mask, in.mapped.rect, face.roll)) {
    ColourCounts colours(memory, in.picture, *mask);
    if (!colours) return kErrorNoMemory;
    if (slot->memory.colours) colours.AddFaded(slot->memory.colours);
    slot->memory.colours = std::move(colours);
    slot->accepted = state.any_accepted = true;
  } else {
    Forget(slot);
  }
  Merge(*mask, MapRect(region, {}, work_scale, plane->width, plane->height), plane);
  return 0;
}

// ---- All faces ----

// Gives each face the memory of the slot that was nearest to it in the last frame. A face only looks at slots from its
// own number on, up to the first that saw no face.
void MatchFaces(const Face* faces, int64_t count, int64_t work_height, VideoState* state) {
  if (!state->slots[0].memory.seen) return;
  std::array<int64_t, kSlots> taken_from;
  taken_from.fill(-1);
  std::array<bool, kSlots> taken = {};
  const BK_Plane& last = *state->last_merged;
  const auto rescaled = [&](const BK_Rect& r) -> BK_Rect {
    const int64_t fx = kWorkWidth * 256 / last.width, fy = work_height * 256 / last.height;
    const auto by = [](int32_t v, int64_t f) { return static_cast<int32_t>(v * f >> 8); };
    return {by(r.left, fx), by(r.top, fy), by(r.right, fx), by(r.bottom, fy)};
  };
  for (int64_t i = 0; i < count && state->last_merged; ++i) {
    const BK_Rect& face = faces[i].rect;
    int64_t nearest = -1, least = 100000;
    for (int64_t j = i; j < kSlots && state->slots[j].memory.seen; ++j) {
      if (taken[j]) continue;
      const BK_Rect slot = rescaled(state->slots[j].memory.rect);
      const int64_t apart = std::abs(slot.left - face.left) + std::abs(slot.top - face.top) +
                            std::abs(slot.right - face.right) + std::abs(slot.bottom - face.bottom);
      if (apart < least) nearest = j, least = apart;
    }
    if (nearest < 0) continue;
    const BK_Rect slot = rescaled(state->slots[nearest].memory.rect);
    const int64_t dx = (face.left + face.right) / 2 - (slot.left + slot.right) / 2;
    const int64_t dy = (face.top + face.bottom) / 2 - (slot.top + slot.bottom) / 2;
    if ((faces[i].width() + faces[i].height()) / 3 <= IntegerRoot(dx * dx + dy * dy)) continue;
    taken[nearest] = true;
    taken_from[i] = nearest;
  }
  for (int64_t j = 0; j < kSlots; ++j) {
    if (!taken[j]) Forget(&state->slots[j]);
  }
  // A face never takes from a slot before its own, so moving upwards loses nothing.
  for (int64_t i = 0; i < kSlots; ++i) {
    FaceMemory memory;
    if (taken_from[i] >= 0) memory = std::move(state->slots[taken_from[i]].memory);
    state->slots[i].memory = std::move(memory);
    state->slots[i].accepted &= taken_from[i] >= 0;
  }
}

// True while the landmarks barely move, against the size of the face.
bool IsStill(const SkinMaskPointSet& now, const BK_Point* last) {
  if (now.points == nullptr || now.count != 95) return true;
  const auto moved = [&](int i) {
    return std::abs(double{1} * now.points[i][0] - last[i].x) + std::abs(double{1} * now.points[i][1] - last[i].y);
  };
  const float dx = static_cast<float>(now.points[18][0]) - static_cast<float>(now.points[0][0]);
  const float dy = static_cast<float>(now.points[18][1]) - static_cast<float>(now.points[0][1]);
  const double size = double{BK_FastSqrt(dx * dx + dy * dy)} + 0.01;
  double all = 0.01;
  for (int i = 0; i < 95; ++i) all += moved(i);
  if (all / size > double{0.7f}) return false;
  for (int i = 0; i <= 18; i += 3) {
    if (moved(i) / size > double{0.08f}) return false;
  }
  return true;
}

// True when the new mask differs much from the kept one round the face.
bool HasChanged(const BK_Plane& kept, const BK_Plane& mask, BK_Rect box) {
  const int32_t half_width = (box.right - box.left) / 2, half_height = (box.bottom - box.top) / 2;
  box = {box.left - half_width, box.top - half_height, box.right + half_width, box.bottom + half_height};
  BK_RectClip(&box, 0, 0, mask.width, mask.height);
  int64_t skin = 0, changed = 0;
  for (int64_t y = box.top; y < box.bottom; ++y) {
    for (int64_t x = box.left; x < box.right; ++x) {
      const int now = mask.data[y * mask.pitch + x];
      skin += now >= 61;
      changed += std::abs(kept.data[y * kept.pitch + x] - now);
    }
  }
  return changed > 40 * skin;
}

void MergeMax(const BK_Plane& from, BK_Plane* to) {
  for (int64_t y = 0; y < to->height; ++y) {
    uint8_t* row = to->data + y * to->pitch;
    kit::LargerOfRows(row, from.data + y * from.pitch, to->width, row);
  }
}

// Blends with the frames before. A frame of another size is left as it is and forgotten.
Result BlendUnion(TMemHandle memory, BK_Plane* now, OwnedPlane* last) {
  if (!*last) {
    *last = OwnedPlane(memory, now->width, now->height);
    if (!*last) return kErrorNoMemory;
    BK_PlaneCopy(now, last->get());
  } else if ((*last)->width == now->width && (*last)->height == now->height) {
    BlendWithLast((*last)->data, (*last)->pitch, now->data, now->pitch, now->width, now->height);
  } else {
    *last = {};
  }
  return 0;
}

// The last row and column of the source are never reached; what would fall on them stays 0.
void Enlarge(BK_ThreadPool* pool, const BK_Plane& from, const SkinMaskPlane& to) {
  const int64_t step = Truncate(static_cast<float>(from.width) / static_cast<float>(to.width) * 256);
  BK_RunStripes(pool, to.height, 1, [&](int64_t, int64_t top, int64_t bottom) -> Result {
    for (int64_t y = top; y < bottom; ++y) {
      const int64_t row = (y * step + 128) >> 8;
      if (row >= from.height - 1) break;
      for (int64_t x = 0; x < to.width; ++x) {
        const int64_t column = (x * step + 128) >> 8;
        if (column >= from.width - 1) break;
        to.data[y * to.pitch + x] = from.data[row * from.pitch + column];
      }
    }
    return 0;
  });
}

// The caller's face as it is, without landmarks.
Face PlainFace(const SkinMaskFaces& faces, int64_t i) {
  Face face = {};
  const int32_t* r = faces.rects[i];
  face.rect = {r[0], r[1], r[2], r[3]};
  face.roll = RollOf(faces, i);
  return face;
}

// The first frame decides whether masks are the caller's or the context's.
Result PrepareMask(SkinMaskContext* context, const Frame& frame, const Face* faces, int64_t count, int64_t work_height,
                   SkinMaskPlane* mask) {
  VideoState& state = context->video;
  if (state.started ? state.callers_mask : mask->data != nullptr) {
    if (mask->data == nullptr) return kSkinMaskWrongMask;
    if (const Result result = CheckMask(frame, *mask, false); result != 0) return result;
    state.callers_mask = true;
  } else {
    int64_t widest = 0;
    for (int64_t i = 0; i < count; ++i) widest = std::max(widest, faces[i].width());
    const Result result = LendMaskForFaces(context, kWorkWidth, work_height, widest, mask);
    if (result != 0) return result;
  }
  state.started = true;
  ClearMask(*mask);
  return 0;
}

}  // namespace
}  // namespace skinmask

using namespace skinmask;

Result SkinMask_ProcessVideo(SkinMaskContext* context, const SkinMaskImage* image, const SkinMaskFaces* faces,
                             SkinMaskPlane* mask) {
  if (image == nullptr || faces == nullptr || mask == nullptr) return kSkinMaskNullPointer;
  if (faces->count < 1) {
    ForgetAll(context);
    return kSkinMaskNoFace;
  }
  if (faces->rects == nullptr || faces->points == nullptr) return kSkinMaskNullPointer;
  Frame frame;
  Result result = OpenFrame(image, FormatSet::kFrames, &frame);
  if (result != 0) return result;
  if (faces->count > kSlots) return kSkinMaskTooManyFaces;
  const int64_t count = faces->count, work_height = frame.height * kWorkWidth / frame.width;
  if (work_height < 1) return kSkinMaskFlatFrame;

  const TMemHandle memory = context->memory;
  VideoState& state = context->video;
  MemBlock<Face> scaled(memory, count);  // in the working frame
  if (!scaled) return kErrorNoMemory;
  const int64_t fx = Truncate(1024 / (static_cast<float>(frame.width) / static_cast<float>(kWorkWidth)));
  const int64_t fy = Truncate(1024 / (static_cast<float>(frame.height) / static_cast<float>(work_height)));
  for (int64_t i = 0; i < count; ++i) {
    const int32_t* r = faces->rects[i];
    scaled[i] = {};
    scaled[i].rect = {ClampInto(r[0] * fx >> 10, kWorkWidth), ClampInto(r[1] * fy >> 10, work_height),
                      ClampInto(r[2] * fx >> 10, kWorkWidth), ClampInto(r[3] * fy >> 10, work_height)};
  }
  result = PrepareMask(context, frame, scaled.get(), count, work_height, mask);
  if (result != 0) return result;

  MatchFaces(scaled.get(), count, work_height, &state);
  OwnedPlane merged(memory, kWorkWidth, work_height);
  if (!merged) return kErrorNoMemory;
  BK_PlaneFill(merged.get(), 0);
  std::array<OwnedPlane, kSlots> planes;
  Result failure = 0;
  int64_t done = 0;
  for (int64_t i = 0; i < count; ++i) {
    planes[i] = OwnedPlane(memory, kWorkWidth, work_height);
    if (!planes[i]) return kErrorNoMemory;
    BK_PlaneFill(planes[i].get(), 0);
    result = FindFace(context, frame, PlainFace(*faces, i), &state.slots[i], planes[i].get());
    if (result == 0) {
      ++done;
      MergeMax(*planes[i], merged.get());
    } else {
      Forget(&state.slots[i]);
      if (failure == 0) failure = result;
    }
  }
  if (done == 0) return failure;

  if (state.any_accepted) {
    for (int64_t i = 0; i < kSlots; ++i) {
      FaceMemory& known = state.slots[i].memory;
      known.seen = i < count && state.slots[i].accepted;
      if (known.seen) known.rect = scaled[i].rect;
    }
    state.last_merged = std::move(merged);
  } else {
    ForgetAll(context);
  }
  // A face that holds still keeps its mask, so that the borders don't flicker.
  for (int64_t i = 0; i < count; ++i) {
    VideoSlot& slot = state.slots[i];
    const int32_t* r = faces->rects[i];
    const auto scale = [fx](int32_t at) {
      constexpr int64_t kFar = 1 << 24;
      return static_cast<int32_t>(std::clamp(at * fx >> 10, -kFar, kFar));
    };
    const bool keeps = slot.kept && slot.kept->width == kWorkWidth && slot.kept->height == work_height &&
                       IsStill(faces->points[i], slot.landmarks) &&
                       !HasChanged(*slot.kept, *planes[i], {scale(r[0]), scale(r[1]), scale(r[2]), scale(r[3])});
    if (!keeps) slot.kept = std::move(planes[i]);
  }
  for (int64_t i = 0; i < count; ++i) {
    const SkinMaskPointSet& set = faces->points[i];
    if (set.points == nullptr) {
      for (VideoSlot& slot : state.slots) std::fill_n(slot.landmarks, 95, BK_Point{});
      continue;
    }
    for (int64_t p = 0; p < std::clamp(set.count, 0, 95); ++p) {
      state.slots[i].landmarks[p] = {set.points[p][0], set.points[p][1]};
    }
  }

  OwnedPlane together(memory, kWorkWidth, work_height);
  if (!together) return kErrorNoMemory;
  BK_PlaneCopy(state.slots[0].kept.get(), together.get());
  for (int64_t i = 1; i < count; ++i) MergeMax(*state.slots[i].kept, together.get());
  result = BlendUnion(memory, together.get(), &state.last_union);
  if (result != 0) return result;
  Enlarge(context->pool, *together, *mask);
  return 0;
}
