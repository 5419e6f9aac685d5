#include "face/attributes/align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "face/orientation.h"
#include "platform/saturate.h"

namespace {

// Part of a colour that a chroma sample adds. The sum is limited after the interpolation.
constexpr std::array<int32_t, 256> ChromaTable(double factor) {
  std::array<int32_t, 256> table{};
  for (int i = 0; i < 256; ++i) table[static_cast<size_t>(i)] = static_cast<int32_t>(factor * (i - 128));
  return table;
}
constexpr auto kBlueOfU = ChromaTable(1.773), kGreenOfU = ChromaTable(-0.344), kGreenOfV = ChromaTable(-0.714),
               kRedOfV = ChromaTable(1.4025);

struct Colour {
  double part[3];
};

struct Picture {
  explicit Picture(const pixels::View& view)
      : part(view.Parts()),
        yuv(face::KindOf(view) == face::PixelKind::kYuv),
        width(static_cast<int32_t>(view.width)),
        height(static_cast<int32_t>(view.height)) {}
  std::array<pixels::Samples, 3> part;
  bool yuv;
  int32_t width, height;
};

Colour ColourAt(const Picture& picture, int32_t x, int32_t y, int32_t channels) {
  const uint8_t a = picture.part[0].at(x, y);
  if (picture.yuv) {
    if (channels == 1) return {{static_cast<double>(a)}};
    const uint8_t u = picture.part[1].at(x, y), v = picture.part[2].at(x, y);
    return {{static_cast<double>(a + kBlueOfU[u]), static_cast<double>(a + kGreenOfU[u] + kGreenOfV[v]),
             static_cast<double>(a + kRedOfV[v])}};
  }
  const uint8_t green = picture.part[1].at(x, y), red = picture.part[2].at(x, y);
  if (channels == 1) return {{0.299 * red + 0.587 * green + 0.114 * a}};
  return {{static_cast<double>(a), static_cast<double>(green), static_cast<double>(red)}};
}

// A place between two samples; outside the picture its border goes on.
struct Place {
  Place(double at, int32_t count) {
    const double whole = std::floor(at);
    first = SaturatingTruncate<int32_t>(std::clamp<double>(whole, 0, count - 1));
    second = whole >= 0 && whole < count - 1 ? first + 1 : first;
    part = first != second ? at - whole : 0;
  }
  int32_t first, second;
  double part;
};

void SamplePixel(const Picture& picture, double x, double y, int32_t channels, uint8_t* out) {
  const Place column(x, picture.width), row(y, picture.height);
  const Colour a = ColourAt(picture, column.first, row.first, channels);
  const Colour b = ColourAt(picture, column.second, row.first, channels);
  const Colour c = ColourAt(picture, column.first, row.second, channels);
  const Colour d = ColourAt(picture, column.second, row.second, channels);
  for (int32_t i = 0; i < channels; ++i) {
    const double top = (1 - column.part) * a.part[i] + column.part * b.part[i];
    const double bottom = (1 - column.part) * c.part[i] + column.part * d.part[i];
    out[i] = SaturatingTruncate<uint8_t>(top + row.part * (bottom - top));
  }
}

// The inverse tangent of a ratio of whole numbers, in degrees.
double Degrees(int64_t up, int64_t across, float sign) {
  const auto angle =
      static_cast<float>(std::atan(static_cast<double>(static_cast<float>(up) / static_cast<float>(across))));
  return static_cast<double>(angle * (sign * 180)) / std::numbers::pi;
}

}  // namespace

int32_t face::EyeAngle(uint32_t any_code, const face::EyePair& e) {
  const uint32_t code = LT_MapOrientationCode(any_code);
  const bool across = code == 1 || code == 4;  // the eyes lie side by side
  // The eye from which the angle is measured: the right one, the upper, the lower or the left one.
  const bool a_first = code == 1 ? e.ax >= e.bx : code == 2 ? e.ay <= e.by : code == 3 ? e.ay >= e.by : e.ax <= e.bx;
  const int64_t right = static_cast<int64_t>(e.ax) - e.bx, down = static_cast<int64_t>(e.ay) - e.by;
  const int64_t dx = a_first ? right : -right, dy = a_first ? down : -down;
  constexpr double kOffset[] = {0, 0, 90, 270, 180};
  if (code < 1 || code > 4 || (dx == 0 && dy == 0)) return 0;
  return SaturatingTruncate<int32_t>((across ? Degrees(dy, dx, -1) : Degrees(dx, dy, 1)) + kOffset[code]);
}

bool FaceAttr_AlignFace(const pixels::View& view, uint32_t code, const face::EyePair& eyes, FAN_Image* image,
                        const face::FaceCut& cut) {
  TMemSet(image->data, 0, static_cast<int64_t>(image->pitch) * image->rows);
  const double distance = std::hypot(static_cast<double>(eyes.bx) - eyes.ax, static_cast<double>(eyes.by) - eyes.ay);
  if (distance == 0 || view.layout == nullptr) return false;
  if (image->channels != 1 && image->channels != 3) return false;
  const double angle = face::EyeAngle(code, eyes) * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
  const double step_x = cut.across * distance / cut.width, step_y = cut.down * distance / cut.height;
  const auto middle = [](int32_t a, int32_t b) { return static_cast<double>((static_cast<int64_t>(a) + b) / 2); };
  const double x = middle(eyes.ax, eyes.bx), y = middle(eyes.ay, eyes.by);
  // Where the eyes' middle lies in the image.
  const float margin = static_cast<float>(image->rows - cut.height) / static_cast<float>(cut.height) / 2;
  const int32_t column = image->columns / 2;
  const auto row =
      SaturatingTruncate<int32_t>((margin + cut.eyes / cut.down) * static_cast<float>(image->rows) / (2 * margin + 1));
  const Picture picture(view);
  for (int32_t i = 0; i < image->rows; ++i) {
    uint8_t* out = image->data + static_cast<int64_t>(i) * image->pitch;
    for (int32_t j = 0; j < image->columns; ++j, out += image->channels) {
      const double u = (j - column) * step_x, v = (i - row) * step_y;
      SamplePixel(picture, x + c * u + s * v, y - s * u + c * v, image->channels, out);
    }
  }
  return true;
}
