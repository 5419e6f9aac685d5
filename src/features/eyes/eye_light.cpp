// A faint glow in the iris, as from a window or a lamp.
#include "features/eyes/eye_light.h"

#include <algorithm>

#include "features/eyes/eye_region.h"
#include "features/eyes/eyes.h"
#include "features/eyes/pair.h"
#include "kit/buffer.h"
#include "kit/fast_math.h"
#include "kit/resize.h"
#include "platform/outcome.h"

using eyes::EyeRegion;
using eyes::Row;

namespace {

constexpr VersionInfo kVersion = {0, 1, 1, 26, "EyeLight 1.1.0.26", "2026", "Belvista eye lighting"};

// Mean luma where the weight is strong; -1 when it is nowhere.
int32_t IrisLuma(const BK_Plane& weight, const BK_Image& yuv) {
  int64_t sum = 0, count = 0;
  for (int64_t y = 0; y < weight.height; ++y)
    for (int64_t x = 0; x < weight.width; ++x)
      if (Row(weight, y)[x] >= 128) sum += yuv.buffer[y * yuv.pitch[0] + 3 * x], ++count;
  return count > 0 ? static_cast<int32_t>(sum / count) : -1;
}

// The texture's blue, green and red.
Result SplitTexture(TMemHandle memory, const BK_Image& texture, OwnedBuffer channels[3]) {
  for (int i = 0; i < 3; ++i) {
    channels[i] = OwnedBuffer(memory, kit::kU8, texture.width, texture.height);
    if (!channels[i]) return kErrorNoMemory;
  }
  return BK_SplitChannels(&texture, channels[0].get(), channels[1].get(), channels[2].get());
}

// Screen blend, with the light's middle at the iris's centre.
void Blend(const EyeRegion& eye, const BK_Plane& light, const BK_Plane& weight, float strength, const BK_Plane& plane) {
  const int64_t left = eye.iris.centre.x - eye.iris.radius, top = eye.iris.centre.y - eye.iris.radius;
  const int64_t right = std::min(left + light.width, plane.width), bottom = std::min(top + light.height, plane.height);
  for (int64_t y = std::max<int64_t>(top, 0); y < bottom; ++y)
    for (int64_t x = std::max<int64_t>(left, 0); x < right; ++x) {
      const int32_t amount = static_cast<int32_t>(strength * static_cast<float>(Row(weight, y)[x]));
      uint8_t& value = Row(plane, y)[x];
      const int32_t lit = 255 - ((255 - value) * (255 - Row(light, y - top)[x - left]) >> 8);
      if (amount != 0) value = static_cast<uint8_t>((amount * lit + value * (256 - amount)) >> 8);
    }
}

Result EyeLight_RenderEye(CorvaneContext* context, const EyeRegion& eye, int64_t level, float* gain) {
  const TMemHandle memory = context->mem_mgr;
  const int64_t radius = eye.iris.radius;
  if (kit::RectIsEmpty(eye.rect) || radius < 1 || 2 * std::min(eye.mask.width, eye.mask.height) < 3 * radius)
    return kOk;
  eyes::EyeColours colours(memory, eye.view);
  OwnedPlane weight(memory, eye.mask.width, eye.mask.height), light(memory, 2 * radius, 2 * radius);
  if (!weight || !light) return kErrorNoMemory;
  TRY(colours.Read());
  TRY(eyes::IrisWeight(memory, eye, weight.get()));
  const int32_t luma = IrisLuma(*weight, colours.yuv());
  if (luma < 0) return kErrorGeneral;

  const float fade = context->dark_level > 0 ? BK_FastExp(-static_cast<float>(context->dark_level) / 50.0f) : 1.0f;
  float strength = static_cast<float>(level) / 100.0f * 0.6f;
  if (context->mode & kCorvaneVideo) {
    *gain = eyes::NextGain(luma, *gain);
    strength *= 0.8f * std::max(fade, 0.2f) * *gain;
  } else {
    strength *= std::max(fade, 0.25f);
  }
  OwnedBuffer texture[3];
  TRY(SplitTexture(memory, context->settings.Of<EyeLightParams>().texture, texture));
  for (int channel = 0; channel < 3; ++channel) {
    const BK_Buffer& from = *texture[channel];
    BK_ResizePlaneQ8(from.data, from.stride, from.width, from.height, light->data, light->pitch, light->width,
                     light->height, 1);
    Blend(eye, *light, *weight, strength, colours.Plane(channel));
  }
  return colours.WriteBack(*weight);
}

}  // namespace

float eyes::NextGain(int32_t luma, float last) {
  const float gain = 0.3f + 0.7f * static_cast<float>(std::clamp(luma, 10, 35) - 10) / 25.0f;
  return last < 0 ? gain : (last + gain) / 2;
}

const VersionInfo* EyeLight_GetVersion() { return &kVersion; }

Result EyeLight_SetLevels(CorvaneContext* context, const int64_t* levels) {
  if (levels == nullptr) return kErrorInvalidArgument;
  return corvane::Set(context, &EyeLightParams::levels, levels);
}

Result EyeLight_SetMode(CorvaneContext* context, int64_t mode) {
  if (mode < 0 || mode > 1) return kErrorInvalidArgument;
  return corvane::Set(context, &EyeLightParams::mode, mode);
}

Result EyeLight_SetTextures(CorvaneContext* context, const EngineImage* first, const EngineImage* second,
                            const EngineImage* third) {
  if (context == nullptr || first == nullptr || second == nullptr || third == nullptr) return kErrorInvalidArgument;
  context->settings.Of<EyeLightParams>().texture = BK_ImageFromEngineDesc(first);
  return kOk;
}

Result EyeLight_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination) {
  if (context == nullptr || source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  EyeLightParams& params = context->settings.Of<EyeLightParams>();
  if (params.levels == nullptr || params.texture.width < 1 || params.texture.height < 1) return kErrorInvalidArgument;
  BK_Image frame;
  TRY(eyes::OpenFrame(source, destination, &frame));
  Outcome outcome;
  eyes::ForFaces(*context, [&](int64_t face) {
    const int64_t level = corvane::PercentOf(params.levels, face);
    MkMask masks[2] = {};
    if (level < 1) return;
    const Result outlined = BK_GetEyeMasks(context->makeup, &context->face_landmarks[face], &masks[0], &masks[1]);
    if (outlined == kErrorNoMemory) outcome.Add(outlined);
    if (outlined != kOk) return;  // light needs an iris
    for (int eye = 0; eye < 2; ++eye) {
      const EyeRegion region = eyes::CutEye(frame, masks[eye], eyes::IrisOf(*context, face, eye));
      const int64_t seen = eyes::SeenLevel(level, *context, eye);
      if (seen > 0) outcome.Add(EyeLight_RenderEye(context, region, seen, &params.gain[face]));
    }
  });
  return outcome.result();
}
