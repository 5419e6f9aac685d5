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

constexpr int kTile = 640;

// The part of the photo with its longer side at kTile pixels.
Picture TileOf(const Picture& photo, const kit::Rect& box) {
  const Picture part = Crop(photo, box.left, box.top, box.right - box.left, box.bottom - box.top);
  const int side = std::max({part.width, part.height, 1});
  return Shrink(side < kTile ? Enlarge(part, (kTile + side - 1) / side) : part, kTile);
}

// Calls paint(pixel, value, on_outline) for each pixel of the tile, which `plane` covers. On an outline a neighbour has
// another value.
template <typename Paint>
void ForEachValue(const BK_Plane& plane, Picture* tile, Paint&& paint) {
  const auto value = [&](int x, int y) {
    const int64_t column = std::clamp(x, 0, tile->width - 1) * plane.width / tile->width;
    const int64_t row = std::clamp(y, 0, tile->height - 1) * plane.height / tile->height;
    return plane.data[row * plane.pitch + column];
  };
  for (int y = 0; y < tile->height; ++y) {
    for (int x = 0; x < tile->width; ++x) {
      const uint8_t own = value(x, y);
      const bool on_outline =
          value(x - 1, y) != own || value(x + 1, y) != own || value(x, y - 1) != own || value(x, y + 1) != own;
      paint(tile->at(x, y), own, on_outline);
    }
  }
}

void SetColour(uint8_t* pixel, uint32_t rgb) {
  for (int i = 0; i < 3; ++i) pixel[i] = static_cast<uint8_t>(rgb >> 8 * i);
}

// What isn't judged gets darker. Outlines: fine marks red, coarse ones blue; lines of the forehead yellow, between
// brows and cheeks green, of a smile cyan; the bands under the eyes magenta.
void DrawJudged(const facecolor::JudgedSkin& judged, Picture* tile) {
  ForEachValue(*judged.marks, tile, [](uint8_t* pixel, uint8_t mark, bool on_outline) {
    if (mark == 0) std::for_each(pixel, pixel + 3, [](uint8_t& byte) { byte /= 2; });
    if (on_outline && mark == 100) SetColour(pixel, 0xFF0000);
    if (on_outline && mark == 90) SetColour(pixel, 0x0000FF);
  });
  ForEachValue(*judged.lines, tile, [](uint8_t* pixel, uint8_t line, bool on_outline) {
    constexpr uint32_t kColours[] = {0, 0xFFFF00, 0x00FF00, 0x00FFFF};
    if (on_outline && line != 0) SetColour(pixel, kColours[line]);
  });
  const kit::Rect& box = judged.box;
  const double scale = static_cast<double>(tile->width) / (box.right - box.left);
  for (const MemBlock<kit::Point>& band : judged.bands) {
    for (int64_t i = 0; i < band.size(); ++i) {
      const kit::Point a = band[i], b = band[(i + 1) % band.size()];
      DrawLine(tile, (a.x - box.left) * scale, (a.y - box.top) * scale, (b.x - box.left) * scale,
               (b.y - box.top) * scale, 0xFF00FF);
    }
  }
}

// Prints the scores of every face, and shows what they come from.
void ShowAnalysis(const Picture& photo, const OwnedImage& frame, FaceColorContext* context, Sheet* sheet) {
  std::vector<Tile> tiles;
  for (int64_t i = 0; i < context->face_count; ++i) {
    facecolor::FaceScores scores;
    facecolor::JudgedSkin judged;
    std::string label, regions = "regions";
    if (context->points[i].count != 95) {
      label = "no landmarks";
    } else if (facecolor::FaceColor_EstimateFace(context, i, *frame, *context->face_mask, &scores, &judged) != kOk) {
      label = "failed";
    } else if (!judged.marks) {
      label = "too small";
    } else {
      label = "skin " + std::to_string(scores.skin) + ", texture " + std::to_string(scores.texture) + ", lines " +
              std::to_string(scores.lines) + ", under the eyes " + std::to_string(scores.under_eyes);
      for (const int64_t level : scores.region_levels) regions += " " + std::to_string(level);
    }
    const bool complete = static_cast<bool>(judged.marks);
    std::printf("face %d: %s%s\n", static_cast<int>(i), label.c_str(), complete ? (", " + regions).c_str() : "");
    const auto& [left, top, right, bottom] = context->rects[i];
    Picture tile = TileOf(photo, complete ? judged.box : kit::Rect{left, top, right, bottom});
    if (complete) DrawJudged(judged, &tile);
    constexpr int kSecondLine = 20;
    Picture labelled(tile.width, tile.height + kSecondLine);
    if (complete) DrawText(&labelled, 0, 0, regions);
    Paste(&labelled, tile, 0, kSecondLine);
    tiles.push_back({std::move(labelled), label});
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
