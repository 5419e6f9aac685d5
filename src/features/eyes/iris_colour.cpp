// Another eye colour, and lenses. Both lay a template over each iris, the stronger the brighter the eyes are.
#include <algorithm>

#include "features/eyes/eyes.h"
#include "features/eyes/iris_walk.h"
#include "makeup/irises.h"
#include "makeup/setters.h"

namespace eyes {
namespace {

using Iris = MakeupContext::Iris;

Yuv YuvOf(uint32_t red, uint32_t green, uint32_t blue) { return Yuv::FromRgb(red << 16 | green << 8 | blue); }

// How far pixels are from the middle of an iris's box, squared; `reach` is that of its corners.
struct Distance {
  explicit Distance(const MkRect& box)
      : middle_x((int64_t{box.left} + box.right) >> 1),
        middle_y((int64_t{box.top} + box.bottom) >> 1),
        reach(std::max<int64_t>(Square(kit::Height(box) / 2) + Square(kit::Width(box) / 2), 1)) {}
  int64_t operator()(int64_t x, int64_t y) const { return Square(x - middle_x) + Square(y - middle_y); }
  static int64_t Square(int64_t v) { return v * v; }

  int64_t middle_x, middle_y, reach;
};

struct Picture {
  Picture(TMemHandle owner, uint32_t format, int32_t width, int32_t height) : memory(owner) {
    result = MK_AllocImage(memory, &image, format, width, height);
  }
  ~Picture() { MK_FreeImage(memory, &image); }
  Picture(const Picture&) = delete;
  Picture& operator=(const Picture&) = delete;

  TMemHandle memory;
  MkImage image = {};
  Result result = kOk;
};

// A template plane in the size of an iris, `bytes` a pixel. Smaller, every pixel is the mean of what it covers: single
// pixels of a fine pattern would glitter, and those at the edges would leave specks around the iris.
void Fit(const MkImage& shape, int plane, MkImage* out, int64_t bytes) {
  const int64_t width = out->width, height = out->height;
  if (width > shape.width || height > shape.height) {
    MkImage source = shape;
    source.format = out->format;
    source.plane[0] = shape.plane[plane], source.pitch[0] = shape.pitch[plane];
    return MK_ResizeImage(&source, out, 0);
  }
  for (int64_t y = 0; y < height; ++y)
    for (int64_t i = 0; i < width * bytes; ++i) {
      const int64_t x = i / bytes, left = x * shape.width / width, right = (x + 1) * shape.width / width;
      const int64_t top = y * shape.height / height, bottom = (y + 1) * shape.height / height;
      int64_t sum = 0;
      for (int64_t row = top; row < bottom; ++row)
        for (int64_t column = left; column < right; ++column)
          sum += shape.plane[plane][row * shape.pitch[plane] + column * bytes + i % bytes];
      const int64_t count = (right - left) * (bottom - top);
      out->plane[0][y * out->pitch[0] + i] = static_cast<uint8_t>((sum + count / 2) / count);
    }
}

// ---- Eye colour ---------------------------------------------------------------------------------------------------

// Where the pattern is dark the iris takes the colour; where it is white it turns grey.
void Tint(const pixels::View& frame, const MkMask& iris, const MkImage& pattern, const Yuv& tint, int64_t strength) {
  const MkRect& box = iris.rect;
  const Distance distance(box);
  ForBox(frame, box, [&](int64_t x, int64_t y, Yuv* colour) {
    const int64_t t = pattern.plane[0][(y - box.top) * pattern.pitch[0] + x - box.left];
    const int64_t near = WeightAt(iris, x, y) * distance.reach / (distance(x, y) + distance.reach);
    const int64_t alpha = near * strength / 256;
    const auto mix = [alpha](int64_t from, int64_t to) { return (to * alpha + (256 - alpha) * from + 128) >> 8; };
    const auto chroma = [t](int64_t c) { return (t * 128 + c * (256 - t) + 128) >> 8; };
    colour->y = mix(colour->y, std::min<int64_t>(((256 - t) * tint.y + 256 * colour->y + 128) >> 8, 255));
    colour->u = mix(colour->u, chroma(tint.u));
    colour->v = mix(colour->v, chroma(tint.v));
  });
}

Result ColourIrises(const MakeupContext& context, const MkImage& frame, const MkMask (&irises)[2]) {
  const Iris& look = context.eyeColour;
  const MkImage& shape = look.shape.image;
  if (shape.format == 0) return kErrorNoTemplate;
  const pixels::View view = FrameView(frame);
  if (view.layout == nullptr) return kErrorUnsupportedFormat;
  for (int eye = 0; eye < 2; ++eye) ToneIris(view, irises[eye], context.eyeOpen[eye]);
  const int64_t brightness = MK_MeanEyeLuma(&frame, irises, context.eyeTransforms[0]);
  if (shape.format != MK_FMT_GREY) return kErrorOtherTemplate;
  const int64_t strength = std::min<int64_t>((brightness / 2 + 128) * look.level / 100, 180);
  const Yuv tint = YuvOf(look.colour & 255, look.colour >> 8 & 255, look.colour >> 16 & 255);
  for (int eye = 0; eye < 2; ++eye) {
    const MkRect& box = irises[eye].rect;
    Picture pattern(context.mem, MK_FMT_GREY, kit::Width(box), kit::Height(box));
    TRY(pattern.result);
    Fit(shape, 0, &pattern.image, 1);
    for (int64_t y = 0; eye == 1 && y < pattern.image.height; ++y) {
      uint8_t* const row = pattern.image.plane[0] + y * pattern.image.pitch[0];
      std::reverse(row, row + pattern.image.width);
    }
    Tint(view, irises[eye], pattern.image, tint, strength * context.eyeOpen[eye] / 256);
  }
  return kOk;
}

// ---- Lenses -------------------------------------------------------------------------------------------------------

// The template's colours, with as much of the look's colour as its weights say.
void Dye(const MkImage& lens, const uint8_t* weights, int64_t pitch, uint32_t colour, MkImage* out) {
  for (int64_t y = 0; y < lens.height; ++y)
    for (int64_t i = 0; i < 3 * int64_t{lens.width}; ++i) {
      const int64_t weight = weights == nullptr ? 0 : weights[y * pitch + i / 3];
      const int64_t dye = colour >> (16 - 8 * (i % 3)) & 255, own = lens.plane[0][y * lens.pitch[0] + i];
      out->plane[0][y * out->pitch[0] + i] = static_cast<uint8_t>((dye * weight + (255 - weight) * own) / 255);
    }
}

void Cover(const pixels::View& frame, const MkMask& iris, const MkImage& lens, const MkImage& alpha, int64_t strength,
           bool actual_size) {
  const MkRect& box = iris.rect;
  const Distance distance(box);
  ForBox(frame, box, [&](int64_t x, int64_t y, Yuv* colour) {
    const int64_t column = x - box.left, row = y - box.top, own = alpha.plane[0][row * alpha.pitch[0] + column];
    const int64_t weight = own * WeightAt(iris, x, y) / 255 * strength / 256;
    const uint8_t* const bgr = lens.plane[0] + row * lens.pitch[0] + 3 * column;
    Yuv to = YuvOf(bgr[2], bgr[1], bgr[0]);
    if (!actual_size) to.y = to.y * distance(x, y) / distance.reach;
    const auto mix = [weight](int64_t from, int64_t target) {
      return (target * weight + (256 - weight) * from + 128) >> 8;
    };
    *colour = {mix(colour->y, to.y), mix(colour->u, to.u), mix(colour->v, to.v)};
  });
}

// `dyed` has the lens's colours; its alpha is the template's, if that has any.
Result PutIn(const MakeupContext& context, const pixels::View& frame, const MkMask& iris, const MkImage& dyed,
             int64_t strength) {
  const Iris& look = context.contactLens;
  const MkImage& shape = look.shape.image;
  const MkFixedTransform& along = context.eyeTransforms[1];
  const int32_t width = kit::Width(iris.rect), height = kit::Height(iris.rect);
  Picture lens(context.mem, MK_FMT_PACKED7, width, height), alpha(context.mem, MK_FMT_GREY, width, height);
  TRY(lens.result);
  TRY(alpha.result);
  Fit(dyed, 0, &lens.image, 3);
  TRY(MK_RotateImage(context.mem, &lens.image, along.sin, along.cos, 0xFFFFFF));
  if (shape.format == MK_FMT_PACKED7_ALPHA_5) {
    Fit(shape, 1, &alpha.image, 1);
    TRY(MK_RotateImage(context.mem, &alpha.image, along.sin, along.cos, 0xFFFFFF));
  } else {
    TRY(MK_FillImage(&alpha.image, 255));
  }
  Cover(frame, iris, lens.image, alpha.image, strength, look.actualSize != 0);
  return kOk;
}

Result PutInLenses(const MakeupContext& context, const MkImage& frame, const MkMask (&irises)[2]) {
  const Iris& look = context.contactLens;
  const MkImage& shape = look.shape.image;
  const int64_t level = 6 * look.level / 8;
  if (level < 1) return kOk;
  if (shape.format == 0) return kErrorNoTemplate;
  int weights = 0;  // the plane that says where the look's colour goes; 0: none does
  if (shape.format == MK_FMT_PACKED7_ALPHA)
    weights = 1;
  else if (shape.format == MK_FMT_PACKED7_ALPHA_5)
    weights = 2;
  else if (shape.format != MK_FMT_PACKED7)
    return kErrorOtherTemplate;
  const pixels::View view = FrameView(frame);
  if (view.layout == nullptr) return kErrorUnsupportedFormat;
  Picture dyed(context.mem, MK_FMT_PACKED7, shape.width, shape.height);
  TRY(dyed.result);
  Dye(shape, weights > 0 ? shape.plane[weights] : nullptr, shape.pitch[weights], look.colour, &dyed.image);
  const int64_t brightness = MK_MeanEyeLuma(&frame, irises, context.eyeTransforms[0]);
  const int64_t strength = std::min<int64_t>(2 * ((brightness / 2 + 128) * level / 100), 256);
  for (int eye = 0; eye < 2; ++eye)
    TRY(PutIn(context, view, irises[eye], dyed.image, strength * context.eyeOpen[eye] / 256));
  return kOk;
}

// ---- Both ---------------------------------------------------------------------------------------------------------

template <typename Draw>
Result Process(MakeupContext* context, const ImageDesc* image, Iris MakeupContext::*look, Draw draw) {
  if (context == nullptr || image == nullptr) return kErrorInvalidArgument;
  if ((context->*look).level < 1) return kOk;
  MkMask irises[2];
  TRY(QIRIS_Detect(context, &irises[0], &irises[1]));
  return draw(*context, MK_ToInternalImage(image), irises);
}

constexpr VersionInfo kColourVersion = {0, 1, 3, 1, "EyeColor 1.3.0.1", "2026", "Belvista eye colour"};
constexpr VersionInfo kLensVersion = {0, 1, 3, 3, "ContactLens 1.3.0.3", "2026", "Belvista lenses"};

}  // namespace
}  // namespace eyes

using eyes::Iris;

const VersionInfo* EyeColor_GetVersion() { return &eyes::kColourVersion; }
Result EyeColor_SetLevel(MakeupContext* context, int64_t level) {
  return makeup::Set(context, &MakeupContext::eyeColour, &Iris::level, level);
}
Result EyeColor_SetColor(MakeupContext* context, uint32_t colour) {
  return makeup::Set(context, &MakeupContext::eyeColour, &Iris::colour, colour);
}
Result EyeColor_SetTemplate(MakeupContext* context, const MakeupTemplate* shape) {
  return makeup::SetShape(context, &MakeupContext::eyeColour, &Iris::shape, shape);
}
Result EyeColor_Process(MakeupContext* context, ImageDesc* image) {
  return eyes::Process(context, image, &MakeupContext::eyeColour, eyes::ColourIrises);
}

const VersionInfo* ContactLens_GetVersion() { return &eyes::kLensVersion; }
Result ContactLens_SetLevel(MakeupContext* context, int64_t level) {
  return makeup::Set(context, &MakeupContext::contactLens, &Iris::level, level);
}
Result ContactLens_SetColor(MakeupContext* context, uint32_t colour) {
  return makeup::Set(context, &MakeupContext::contactLens, &Iris::colour, colour);
}
Result ContactLens_SetTemplate(MakeupContext* context, const MakeupTemplate* shape, int64_t actual_size) {
  TRY(makeup::SetShape(context, &MakeupContext::contactLens, &Iris::shape, shape));
  return makeup::Set(context, &MakeupContext::contactLens, &Iris::actualSize, actual_size);
}
Result ContactLens_Process(MakeupContext* context, ImageDesc* image) {
  return eyes::Process(context, image, &MakeupContext::contactLens, eyes::PutInLenses);
}
