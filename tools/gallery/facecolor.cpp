// The colour of the largest face at full light and in the dark, with the pixels it is taken from; and the skin analysis
// of every face that is large enough.
#include <algorithm>
#include <array>
#include <cstdio>

#include "features/facecolor/context.h"
#include "kit/convert.h"
#include "tools/gallery/gallery.h"

namespace {

struct Frame {
  Frame(const Picture& photo, int light)
      : picture(photo), pixels(nullptr, BK_FMT_NV21, photo.width & ~1, photo.height & ~1) {
    for (uint8_t& byte : picture.bgr) byte = static_cast<uint8_t>(byte * light / 100);
    BK_Image bgr = {};
    bgr.width = pixels->width;
    bgr.height = pixels->height;
    bgr.format = BK_FMT_BGR;
    bgr.pitch[0] = picture.pitch();
    bgr.buffer = picture.bgr.data();
    BK_ConvertImage(&bgr, pixels.get());
  }
  ImageDesc Desc() const {
    ImageDesc desc = {BELVISTA_NV21, pixels->width, pixels->height, 0, {}, {}};
    std::copy_n(pixels->plane, 2, desc.plane);
    std::copy_n(pixels->pitch, 2, desc.pitch);
    return desc;
  }

  Picture picture;
  OwnedImage pixels;
};

// The mask at 1/scale of the picture, at its size.
Picture Enlarged(const BK_Plane& mask, int64_t scale, const Picture& size) {
  Picture out(size.width, size.height, 0);
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < out.width; ++x) {
      const int64_t mx = std::min(x / scale, mask.width - 1), my = std::min(y / scale, mask.height - 1);
      std::fill_n(out.at(x, y), 3, mask.data[my * mask.pitch + mx]);
    }
  }
  return out;
}

// Paints the measured pixels green.
Picture Measured(const Frame& frame, const FaceColorContext& context) {
  Picture out = frame.picture;
  const int64_t face = facecolor::LargestFace(context), scale = context.work_scale;
  OwnedPlane mask(nullptr, context.skin_mask->width, context.skin_mask->height);
  facecolor::FillMeasuringMask(context, face, mask.get());
  const int32_t whole[4] = {0, 0, out.width, out.height};
  const int32_t* rect = face >= 0 ? context.rects[face] : whole;
  for (int y = std::max(rect[1], 0); y < std::min(rect[3], out.height); ++y) {
    for (int x = std::max(rect[0], 0); x < std::min(rect[2], out.width); ++x) {
      const int64_t mx = std::min(x / scale, mask->width - 1), my = std::min(y / scale, mask->height - 1);
      if (mask->data[my * mask->pitch + mx] < facecolor::kMeasured) continue;
      uint8_t* pixel = out.at(x, y);
      pixel[1] = static_cast<uint8_t>((pixel[1] + 255) / 2);
    }
  }
  return out;
}

}  // namespace

int RunFaceColor(const Task& task) {
  std::vector<FaceRect> rects;
  std::vector<int64_t> rolls;
  std::vector<FaceColorPoints> points;
  for (const GalleryFace& face : task.faces) {
    rects.push_back(face.box);
    rolls.push_back((face.roll + 45) / 90 % 4 * 90);
    points.push_back({face.points, 154});
  }
  const size_t count = rects.size();
  const FaceColorFaces faces = {rects.data(), rolls.data(), points.data(), static_cast<int64_t>(count)};
  FaceColorContext* context = nullptr;
  FaceColor_Init(nullptr, 0x100010, &context);
  Sheet sheet;
  std::printf("light  colour    brightness\n");
  for (const int light : {100, 65, 10, 6}) {
    const Frame frame(task.photo, light);
    const ImageDesc desc = frame.Desc();
    uint32_t colour = 0;
    std::vector<int64_t> scores(count), lines(count), eyes(count), texture(count);
    std::vector<std::array<int64_t, 5>> levels(count);
    FaceColorResult out = {};
    out.colour = &colour;
    if (light == 100) {
      out.skinScore = scores.data();
      out.lineScore = lines.data();
      out.underEyeScore = eyes.data();
      out.textureScore = texture.data();
      out.regionLevels = reinterpret_cast<int64_t(*)[5]>(levels.data());
    }
    Result result = FaceColor_SetFrame(context, &desc, &faces);
    if (result == 0) result = FaceColor_Process(context, &desc, &out);
    const int brightness = static_cast<int>(((colour >> 16) + (colour >> 8 & 255) + (colour & 255)) / 3);
    std::printf("%4d%%  0x%06X  %d%s\n", light, colour, brightness, result == 0 ? "" : "  (failed)");
    if (result != 0) continue;
    for (size_t i = 0; light == 100 && i < count; ++i) {
      std::printf("face %d: skin %d, texture %d, lines %d, under the eyes %d, regions", static_cast<int>(i),
                  static_cast<int>(scores[i]), static_cast<int>(texture[i]), static_cast<int>(lines[i]),
                  static_cast<int>(eyes[i]));
      for (const int64_t level : levels[i]) std::printf(" %d", static_cast<int>(level));
      std::printf("\n");
    }
    char label[40];
    std::snprintf(label, sizeof label, "%06X, %d", colour, brightness);
    constexpr int kSide = 360;
    sheet.Row({{Shrink(frame.picture, kSide), std::string("light ").append(std::to_string(light))},
               {Shrink(Enlarged(*context->skin_mask, context->work_scale, frame.picture), kSide), "skin"},
               {Shrink(Enlarged(*context->face_mask, context->work_scale, frame.picture), kSide), "faces"},
               {Shrink(Measured(frame, *context), kSide), "measured"},
               {Picture(120, 120, colour), label}});
  }
  FaceColor_Uninit(context);
  return sheet.Write(task.out);
}
