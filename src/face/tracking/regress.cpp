#include "face/tracking/regress.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "data/embedded.h"
#include "face/orientation.h"
#include "face/tracking/tracker.h"
#include "face/tracking/warp.h"
#include "platform/saturate.h"

using face::Net;

face::ModelData face::LoadModelData() {
  const EmbeddedBytes shapes = EmbeddedFile("tables/mean_shapes.bin"), pose = EmbeddedFile("tables/pose.bin");
  if (shapes.size < face::kShapePoints * sizeof(face::Point) || pose.size < 3 * 190 * sizeof(float)) return {};
  return {reinterpret_cast<const face::Point*>(shapes.data), reinterpret_cast<const float*>(pose.data)};
}

namespace {

constexpr double kPi = std::numbers::pi;

// How much larger than the points a crop is. The 29 points of a new face reach farther out than the 226, so the main
// network sees a face at the same size from the first frame on.
constexpr float kNewMargin = 1.25f, kKnownMargin = 1.5f;

// Sees the face's box and finds out how the face lies in it; gives the crop's box.
bool LT_InitFromBox(LT_WorkContext& c, const pixels::View& picture, face::Box* box) {
  constexpr int32_t kSide = 64;
  const auto wide = [](double value) { return SaturatingTruncate<int32_t>(value); };
  const face::Box region = {wide(box->left - 0.15 * box->width), wide(box->top - 0.15 * box->height),
                            wide(1.3 * box->width), wide(1.3 * box->height)};
  constexpr double kTurns[] = {0, 0, 3 * kPi / 2, kPi / 2, kPi};
  const double turn = kTurns[c.code];
  const face::Map to_picture =
      LT_ComposeAffine(LT_ScaleMap(region, kSide, kSide), LT_RotationAboutCentre(kSide, kSide, turn));
  LT_WarpGrey(c.part, kSide, picture, to_picture);
  if (LT_IsDark(c.part, kSide * kSide)) face::Brighten(c.part, kSide * kSide);
  face::Network& net = c.net(Net::kInitial);
  if (!net.Run(c.part)) return false;

  face::Point points[29];
  const float* o = net.output(0);
  const face::Point* mean = c.data.shapes + face::kShapeInitial;
  for (int i = 0; i < 29; ++i)
    points[i] = face::Apply(to_picture, {o[2 * i] + 0.5f * mean[i].x, o[2 * i + 1] + 0.5f * mean[i].y});
  if (!face::AllFinite(points, 29)) return false;
  c.angle = static_cast<float>(std::remainder(LT_AxisAngle(points[27], points[3]) - turn, 2 * kPi));
  *box = LT_BoxAroundPoints(points, 29, kNewMargin);
  return true;
}

// The crop follows the face's last points, unless they jumped in size.
void LT_InitFromHistory(const LT_WorkContext& c, face::Box* box) {
  *box = LT_BoxAroundPoints(c.history[0], 226, kKnownMargin);
  const double ratio = static_cast<double>(box->width) / c.crop.width;
  if (!(ratio <= 2 && ratio >= 0.5)) *box = c.crop;
}

void LT_CropFace(LT_WorkContext& c, const pixels::View& picture, const face::Box& box) {
  c.crop = box;
  c.to_picture = LT_ComposeAffine(
      LT_ScaleMap(box, kLtCrop, kLtCrop),
      LT_ComposeAffine(face::QuarterTurn(kLtCrop, kLtCrop, c.code), LT_RotationAboutCentre(kLtCrop, kLtCrop, c.angle)));
  LT_WarpGrey(c.face, kLtCrop, picture, c.to_picture);
  if (LT_IsDark(c.face, kLtCrop * kLtCrop)) face::Brighten(c.face, kLtCrop * kLtCrop);
}

bool LT_MainNet(LT_WorkContext& c) {
  face::Network& net = c.net(Net::kMain);
  if (!net.Run(c.face)) return false;
  const float *offsets = net.output(0), *verdict = net.output(1);  // no face, face
  const float most = std::max(verdict[0], verdict[1]);
  const float no = std::exp(verdict[0] - most), yes = std::exp(verdict[1] - most);
  c.score = yes / (no + yes);
  const bool plain = c.kind == face::kStill && c.score < 0.4f;
  const face::Point* mean = c.data.shapes + face::kShapeMain;
  for (int i = 0; i < 226; ++i) {
    c.working[i] = {2 * mean[i].x, 2 * mean[i].y};
    if (!plain) c.working[i].x += offsets[2 * i], c.working[i].y += offsets[2 * i + 1];
  }
  std::copy_n(net.output(2), 226, c.hidden);
  return std::isfinite(c.score) && face::AllFinite(c.working, 226);
}

}  // namespace

void face::LoseFace(LT_WorkContext& c) {
  c.tracking = false;
  c.good_frames = 0;
  ++c.lost_frames;
}

int32_t LT_RegressFace(LT_WorkContext& c, const pixels::View& picture, const face::Box& face_box, uint32_t code,
                       face::RunKind kind) {
  c.kind = kind;
  if (kind == face::kStill) c.tracking = false;
  if (!c.tracking) c.code = LT_MapOrientationCode(code);  // a followed face's angle goes with the code it began with
  if (c.code < 1 || c.code > 4) c.code = 1;
  face::Box box = face_box;
  bool seen = true;
  if (c.tracking)
    LT_InitFromHistory(c, &box);
  else
    seen = LT_InitFromBox(c, picture, &box);
  if (seen && box.width >= 1 && box.height >= 1) {
    LT_CropFace(c, picture, box);
    seen = LT_MainNet(c);
  } else {
    seen = false;
  }
  if (seen) {
    face::RefineParts(c, picture);
    LT_FixCrossedEyelids(c.working);
    LT_MapBackAndSmooth(c);
    seen = face::AllFinite(c.points, 226);
  }
  if (seen)
    LT_FinishFace(c);
  else
    face::LoseFace(c);
  std::move_backward(c.history[0], c.history[2], c.history[2] + 226);
  std::copy_n(c.points, 226, c.history[0]);
  return c.lost_frames > 0 ? kLtFaceLost : 0;
}
