// The shipped portrait with its landmarks, turned, tilted and enlarged, as the skin masks take it.
#pragma once

#ifdef BELVISTA_PHOTOS

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "corvane/corvane.h"
#include "skinmask/skinmask.h"
#include "source_dir.h"
#include "tools/common/frames.h"
#include "tools/common/picture.h"

// Holds a picture with its landmarks, face rectangle and roll, and derives new photos in which all
// of these still agree. The turning, tilting, enlarging and cropping methods each hand Mapped a
// pair of opposite functions: one carries landmarks and rectangle forward, the other finds the old
// pixel for each new one. Mapped copies the roll unchanged, so a method that rotates sets it
// afterwards. The source photo is never altered, so calls can be chained. Portrait loads the
// starting photo from disk, and LargePortrait scales it without going through Mapped.
struct FacePhoto {
  Picture picture;
  std::array<std::array<float, 2>, 122> points;
  std::array<int32_t, 4> rect;
  int64_t roll = 0;

  // `map` takes a place in this photo to one in the new photo of this size, `back` the other way.
  template <typename Map, typename Back>
  FacePhoto Mapped(int width, int height, Map&& map, Back&& back) const {
    FacePhoto out = *this;
    out.picture = Picture(width, height);
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Going from new pixels back to old ones leaves no holes. The nearest pixel is taken, and
        // places outside the photo repeat its edge.
        const auto [u, v] = back(x, y);
        const int column = std::clamp(static_cast<int>(std::lround(u)), 0, picture.width - 1);
        const int row = std::clamp(static_cast<int>(std::lround(v)), 0, picture.height - 1);
        std::copy_n(picture.at(column, row), 3, out.picture.at(x, y));
      }
    }
    for (auto& p : out.points) p = map(p[0], p[1]);
    const auto a = map(static_cast<float>(rect[0]), static_cast<float>(rect[1]));
    const auto b = map(static_cast<float>(rect[2]), static_cast<float>(rect[3]));
    // A turn can swap which corner is left or upper, so the smaller and larger values are sorted
    // out again.
    out.rect = {static_cast<int32_t>(std::min(a[0], b[0])), static_cast<int32_t>(std::min(a[1], b[1])),
                static_cast<int32_t>(std::max(a[0], b[0])), static_cast<int32_t>(std::max(a[1], b[1]))};
    return out;
  }
  using Place = std::array<float, 2>;
  // Turned by quarters, so that the top of the head points left, down and right.
  FacePhoto Turned(int quarters) const {
    // Each call makes one quarter turn and leaves the rest to the next, ending only at 0, so
    // `quarters` must not be negative.
    if (quarters == 0) return *this;
    const auto side = static_cast<float>(picture.height - 1);
    FacePhoto out = Mapped(
        picture.height, picture.width,
        [&](float x, float y) {
          return Place{y, side - x};
        },
        [&](int x, int y) {
          return Place{side - static_cast<float>(y), static_cast<float>(x)};
        });
    // Three quarters give 270, and a fourth comes back to 0.
    out.roll = (roll + 90) % 360;
    return out.Turned(quarters - 1);
  }
  // About the face's middle; the rectangle then goes round the landmarks.
  FacePhoto Tilted(int degrees) const {
    // Positive degrees turn the same way as Turned: at 90, c is 0 and s is 1, so an offset (dx,
    // dy) from the middle becomes (dy, -dx).
    const float angle = static_cast<float>(degrees) * 3.14159265f / 180, c = std::cos(angle), s = std::sin(angle);
    const float cx = static_cast<float>(rect[0] + rect[2]) / 2, cy = static_cast<float>(rect[1] + rect[3]) / 2;
    FacePhoto out = Mapped(
        picture.width, picture.height,
        [&](float x, float y) {
          return Place{cx + c * (x - cx) + s * (y - cy), cy - s * (x - cx) + c * (y - cy)};
        },
        [&](int x, int y) {
          const float dx = static_cast<float>(x) - cx, dy = static_cast<float>(y) - cy;
          return Place{cx + c * dx - s * dy, cy + s * dx + c * dy};
        });
    // Set, not added to, so the photo tilted is taken to have roll 0.
    out.roll = degrees;
    // Two tilted corners no longer bound the face, so Mapped's rectangle is dropped. This one
    // starts inside out and grows with each landmark; the + 1 puts right and bottom past the
    // point, 57.8 giving 57 to 58.
    out.rect = {INT32_MAX, INT32_MAX, 0, 0};
    for (const auto& p : out.points) {
      const auto x = static_cast<int32_t>(p[0]), y = static_cast<int32_t>(p[1]);
      out.rect = {std::min(out.rect[0], x), std::min(out.rect[1], y), std::max(out.rect[2], x + 1),
                  std::max(out.rect[3], y + 1)};
    }
    return out;
  }
  FacePhoto Enlarged(int factor) const {
    const auto f = static_cast<float>(factor);
    return Mapped(
        picture.width * factor, picture.height * factor,
        [&](float x, float y) {
          return Place{f * x, f * y};
        },
        [&](int x, int y) {
          // Half a pixel in and out works from pixel centres: at factor 2, columns 0 and 1 fall at
          // -0.25 and 0.25 and both round to 0, so each old pixel becomes an even block.
          return Place{(static_cast<float>(x) + 0.5f) / f - 0.5f, (static_cast<float>(y) + 0.5f) / f - 0.5f};
        });
  }
  // The window may reach beyond the photo, where edge pixels fill it; landmarks outside it are
  // kept, even with negative places.
  FacePhoto Cropped(int left, int top, int width, int height) const {
    const auto x0 = static_cast<float>(left), y0 = static_cast<float>(top);
    return Mapped(
        width, height,
        [&](float x, float y) {
          return Place{x - x0, y - y0};
        },
        [&](int x, int y) {
          return Place{static_cast<float>(x) + x0, static_cast<float>(y) + y0};
        });
  }
};

inline FacePhoto Portrait() {
  FacePhoto photo;
  if (!ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &photo.picture).empty()) std::abort();
  std::ifstream file(BELVISTA_SOURCE_DIR "/data/portrait/portrait-154.csv");
  std::string line;
  // The first line is skipped unread.
  std::getline(file, line);
  for (auto& p : photo.points) {
    std::getline(file, line);
    // The leading number is read but not counted, hence 2. A file that did not open leaves `line`
    // empty and ends here too.
    if (std::sscanf(line.c_str(), "%*d,%f,%f", &p[0], &p[1]) != 2) std::abort();
  }
  // In pixels of this very picture, as left, top, right, bottom; the roll stays 0.
  photo.rect = {178, 88, 273, 177};
  return photo;
}

// As a camera still: enlarged smoothly, the points with it.
inline FacePhoto LargePortrait(int scale) {
  FacePhoto photo = Portrait();
  photo.picture = Enlarge(photo.picture, scale);
  // Landmarks scale about pixel centres: at scale 4, place 0 moves to 1.5, the middle of new
  // pixels 0 to 3.
  for (auto& point : photo.points)
    for (float& at : point) at = static_cast<float>(scale) * (at + 0.5f) - 0.5f;
  // The rectangle's sides are edges, not centres, so they are simply multiplied: 178 becomes 712
  // at scale 4.
  for (int32_t& at : photo.rect) at *= scale;
  return photo;
}

#endif
