// Both circles of each iris: the tracker's, which the engine uses, and what the search finds without it.
#include "makeup/irises.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "tools/common/frames.h"
#include "tools/common/makeup.h"
#include "tools/gallery/engine_run.h"

namespace {

constexpr uint32_t kTrackerColour = 0xFFE000, kSearchColour = 0x00E0FF;

struct Irises {
  IrisCircle tracker[2] = {}, search[2] = {};
  Result found = kOk;  // by the search
  MkPoint eyes[2][4];  // corner, upper lid, corner, lower lid
  double EyeWidth(int eye) const {
    const MkPoint along = eyes[eye][2] - eyes[eye][0];
    return std::max(std::hypot(along.x, along.y), 1.0f);
  }
};

Irises FindIrises(const BK_Image& frame, const GalleryFace& face, const EyeRecord& tracked) {
  Irises out;
  out.tracker[0] = {tracked.x1, tracked.y1, tracked.radius1};
  out.tracker[1] = {tracked.x2, tracked.y2, tracked.radius2};
  const OwnedMakeup makeup;
  const ImageDesc image = MakeupPictureOf(frame);
  out.found = MK_SetImage(makeup.get(), &image);
  if (out.found == kOk) out.found = MK_SetFaceLandmarks(makeup.get(), face.points, 122);
  if (out.found == kOk) out.found = QIRIS_FindCircles(makeup.get(), &out.search[0], &out.search[1]);
  for (int eye = 0; eye < 2; ++eye) std::copy_n(makeup.get()->eyeQuads[eye], 4, out.eyes[eye]);
  return out;
}

void Print(const Irises& irises, int eye) {
  const IrisCircle &tracker = irises.tracker[eye], &search = irises.search[eye];
  const double width = irises.EyeWidth(eye);
  std::printf("  eye %d, %.0f wide: tracker (%d, %d) radius %d, search ", eye + 1, width, static_cast<int>(tracker.x),
              static_cast<int>(tracker.y), static_cast<int>(tracker.radius));
  if (irises.found != kOk) {
    const int64_t missing = eye == 0 ? kNoFirstIris : kNoSecondIris;
    if (irises.found < 0)
      std::printf("failed: %d\n", static_cast<int>(irises.found));
    else
      std::printf("%s\n", (irises.found & missing) != 0 ? "finds none" : "leaves it out, the other is missing");
    return;
  }
  std::printf("(%d, %d) radius %d, %.3f eye widths away\n", static_cast<int>(search.x), static_cast<int>(search.y),
              static_cast<int>(search.radius), std::hypot(search.x - tracker.x, search.y - tracker.y) / width);
}

// Large enough to see on which side of the rim a line runs: the wider eye gets up to 480 pixels.
struct CloseUp {
  CloseUp(const Picture& photo, const Irises& irises, int eye) {
    const MkPoint middle = (irises.eyes[eye][0] + irises.eyes[eye][2]) / 2;
    const int reach = static_cast<int>(0.65 * irises.EyeWidth(eye)) + 2;
    zoom = std::clamp(static_cast<int>(480 / std::max(irises.EyeWidth(0), irises.EyeWidth(1))), 1, 16);
    left = static_cast<int>(middle.x) - reach;
    top = static_cast<int>(middle.y) - reach * 2 / 3;
    picture = Enlarge(Crop(photo, left, top, 2 * reach, reach * 4 / 3), zoom);
  }
  void Draw(const IrisCircle& circle, uint32_t colour) {
    for (int i = 0; i < 1440; ++i) {
      const double angle = i * 3.14159265358979 / 720;
      DrawDot(&picture, (circle.x + std::cos(angle) * circle.radius - left + 0.5) * zoom - 0.5,
              (circle.y + std::sin(angle) * circle.radius - top + 0.5) * zoom - 0.5, 0.7, colour);
    }
  }

  int left, top, zoom;
  Picture picture;
};

}  // namespace

int RunIrises(const Task& task) {
  EngineRun run(task);
  if (!run.problem().empty()) {
    std::fprintf(stderr, "%s\n", run.problem().c_str());
    return 1;
  }
  run.Retouch(run.Settings());
  const OwnedImage frame = FrameOf(task.photo.bgr, task.photo.width, task.photo.height);
  Sheet sheet;
  sheet.Heading("yellow: tracker, blue: search");
  for (int i = 0; i < run.engine().face_count; ++i) {
    const Irises irises = FindIrises(*frame, task.faces[static_cast<size_t>(i)], run.engine().eye_records[i]);
    std::printf("%s, face %d\n", task.name.c_str(), i);
    std::vector<Tile> tiles;
    for (int eye = 0; eye < 2; ++eye) {
      Print(irises, eye);
      CloseUp close(task.photo, irises, eye);
      tiles.push_back({close.picture, "eye " + std::to_string(eye + 1)});
      close.Draw(irises.tracker[eye], kTrackerColour);
      if (irises.found == kOk) close.Draw(irises.search[eye], kSearchColour);
      tiles.push_back({close.picture, irises.found == kOk ? "both circles" : "search: not found"});
    }
    sheet.Row(std::move(tiles));
  }
  return sheet.Write(task.out);
}
