// The colour of the largest face at full light and in the dark, with the pixels it is taken from; and the skin analysis
// of every face that is large enough.
#include <algorithm>
#include <cstdio>

#include "corvane/corvane.h"
#include "features/facecolor/context.h"
#include "tools/common/frames.h"
#include "tools/gallery/gallery.h"

namespace {

// The photo in less light, in per cent.
Picture Dimmed(const Picture& photo, int light) {
  Picture out = photo;
  for (uint8_t& byte : out.bgr) byte = static_cast<uint8_t>(byte * light / 100);
  return out;
}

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
Picture Measured(const Picture& photo, const FaceColorContext& context) {
  Picture out = photo;
  const int64_t face = facecolor::LargestFace(context), scale = context.work_scale;
  OwnedPlane mask(nullptr, context.skin_mask->width, context.skin_mask->height);
  static_cast<void>(facecolor::FaceColor_FaceSkinMask(context, face, mask.get()));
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

// Prints the scores of every face that is large enough, and shows its marks: fine ones red, coarse ones blue.
void ShowAnalysis(const Picture& photo, const OwnedImage& frame, FaceColorContext* context, Sheet* sheet) {
  std::vector<Tile> tiles;
  for (int64_t i = 0; i < context->face_count; ++i) {
    facecolor::FaceScores scores;
    facecolor::JudgedSkin judged;
    const Result result = facecolor::FaceColor_EstimateFace(context, i, *frame, *context->face_mask, &scores, &judged);
    std::printf("face %d: under the eyes %d", static_cast<int>(i), static_cast<int>(scores.under_eyes));
    if (result != 0 || !judged.marks) {
      std::printf("; %s\n", result != 0 ? "failed" : "too small for more");
      continue;
    }
    std::printf(", skin %d, texture %d, lines %d, regions", static_cast<int>(scores.skin),
                static_cast<int>(scores.texture), static_cast<int>(scores.lines));
    for (const int64_t level : scores.region_levels) std::printf(" %d", static_cast<int>(level));
    std::printf("\n");
    const BK_Rect& box = judged.box;
    Picture part = Crop(photo, box.left, box.top, box.right - box.left, box.bottom - box.top);
    for (int y = 0; y < part.height; ++y) {
      for (int x = 0; x < part.width; ++x) {
        const int64_t row = y * judged.marks->height / part.height, column = x * judged.marks->width / part.width;
        const uint8_t mark = judged.marks->data[row * judged.marks->pitch + column];
        uint8_t* pixel = part.at(x, y);
        if (mark == 0) std::for_each(pixel, pixel + 3, [](uint8_t& byte) { byte /= 2; });
        if (mark == 100) pixel[2] = 255;
        if (mark == 90) pixel[0] = 255;
      }
    }
    tiles.push_back({Shrink(part, 640), "marks"});
  }
  if (!tiles.empty()) sheet->Row(std::move(tiles));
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
  const FaceColorFaces faces = {rects.data(), rolls.data(), points.data(), static_cast<int64_t>(rects.size())};
  FaceColorContext* context = nullptr;
  static_cast<void>(FaceColor_Init(nullptr, 0x100010, &context));
  Sheet sheet;
  std::printf("light  colour    brightness\n");
  for (const int light : {100, 65, 10, 6}) {
    const Picture photo = Dimmed(task.photo, light);
    const OwnedImage frame = FrameOf(photo.bgr, photo.width, photo.height);
    const ImageDesc desc = BK_ImageToExternalDesc(frame.get());
    uint32_t colour = 0;
    FaceColorResult out = {};
    out.colour = &colour;
    Result result = FaceColor_SetFrame(context, &desc, &faces);
    if (result == 0) result = FaceColor_Process(context, &desc, &out);
    const int brightness = static_cast<int>(((colour >> 16) + (colour >> 8 & 255) + (colour & 255)) / 3);
    std::printf("%4d%%  0x%06X  %d%s\n", light, colour, brightness, result == 0 ? "" : "  (failed)");
    if (result != 0) continue;
    char label[40];
    std::snprintf(label, sizeof label, "%06X, %d", colour, brightness);
    constexpr int kSide = 360;
    sheet.Row({{Shrink(photo, kSide), std::string("light ").append(std::to_string(light))},
               {Shrink(Enlarged(*context->skin_mask, context->work_scale, photo), kSide), "skin"},
               {Shrink(Enlarged(*context->face_mask, context->work_scale, photo), kSide), "faces"},
               {Shrink(Measured(photo, *context), kSide), "measured"},
               {Picture(120, 120, colour), label}});
    if (light == 100) ShowAnalysis(photo, frame, context, &sheet);
  }
  FaceColor_Uninit(context);
  return sheet.Write(task.out);
}
