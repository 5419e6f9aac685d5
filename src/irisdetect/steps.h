// The steps of the search, in their order. Both eyes are turned until the line between them is level, and scaled to one
// working size. There every edge votes for the centres it may belong to (a Hough transform), the best radii around the
// favourites are paired over both eyes, and each circle has to look like an iris.
#pragma once

#include <array>

#include "irisdetect/irisdetect.h"

namespace irisdetect {

inline constexpr int kOne = 0x10000;        // sines and scales are in 16.16
inline constexpr int kWorkingSize = 200;    // of the larger eye with its margin
inline constexpr int kLargestRadius = 300;  // larger circles do not fit into an eye's plane
inline constexpr int kFewestPixels = 50;    // of an area that may hold a centre

struct Point {
  int64_t x, y;
};

struct Box {
  int64_t left, top, right, bottom;
  Point Middle() const { return {(left + right) >> 1, (top + bottom) >> 1}; }
};

// ---- working_frame.cpp: where the eyes are ----

struct WorkingFrame {
  int64_t sine = 0, cosine = kOne, scale = kOne, inverse = kOne;

  Point ToPicture(int64_t x, int64_t y) const;
  int64_t ToPicture(int64_t length) const { return (length * inverse + kOne / 2) >> 16; }
};

struct Radii {
  int64_t least, most;
  int Last() const { return static_cast<int>(most < kLargestRadius ? most : kLargestRadius); }
};

// From the left corner along the upper lid to the right corner, in the middle, and back along the lower lid.
using Outline = MemBlock<Point>;

struct Layout {
  WorkingFrame frame;
  Outline outlines[2];             // in the working frame
  Box in_picture[2], in_frame[2];  // the eyes with a margin
  int64_t eye_width[2];            // without it, in the working frame
  Radii radii;                     // that an iris may have there
};
Result LayOut(TMemHandle memory, const Eye eyes[2], Layout* out);

// ---- eye_plane.cpp: what one eye looks like ----

struct Edge {
  int16_t x, y, gx, gy;  // the gradient points from bright to dark
};

struct EyePlane {
  Point origin;                // of its first pixel in the working frame
  int width, height;           // also the pitches
  MemBlock<uint32_t> colours;  // blue in the lowest byte, green, red; contrast stretched
  MemBlock<uint8_t> mask;      // 1 between the lids
  MemBlock<Edge> edges;        // between the lids, steep ones only: lids and their shadows lie flat
  int64_t edge_count;
};
// Without a mask the layout's outline is the eye.
Result ReadEye(TMemHandle memory, const pixels::View& picture, const Layout& layout, int index, const MkMask& mask,
               EyePlane* out);

// The values that a tenth and nine tenths of all pixels don't reach.
struct ValueRange {
  int low = 0, high = 255;
  // `low` becomes 0 and `high` becomes `top`; held to 0 to 255.
  int Stretch(int value, int top) const;
};
using Histogram = std::array<int32_t, 256>;
ValueRange MiddleOf(const Histogram& counts, int64_t total);

// ---- centres.cpp: where the iris may be centred ----

struct CentreArea {
  int64_t pixels;  // 0: none
  int x, y;        // where its votes weigh most
  kit::Rect box;
};
using CentreAreas = std::array<CentreArea, 2>;  // the largest first
Result FindCentreAreas(TMemHandle memory, const EyePlane& eye, const Radii& radii, CentreAreas* out);

// ---- radii.cpp: which circle it is ----

// How well a circle is backed by edges that run along it.
struct Rim {
  int x, y;  // its centre
  uint32_t contrast, pixels;
  uint64_t Weight() const { return uint64_t{contrast} * pixels; }
};
using Rims = std::array<Rim, kLargestRadius + 1>;  // the best for each radius

Result FindRims(TMemHandle memory, const EyePlane& eye, const CentreAreas& areas, const Radii& radii, Rims* out);
// The two radii, at most 4 apart, that are backed best; 0 and 0 where nothing is.
std::array<int, 2> PairRadii(const Rims& first, const Rims& second, const Radii& radii);
bool LooksLikeIris(const EyePlane& eye, const Rim& rim, int radius);

}  // namespace irisdetect
