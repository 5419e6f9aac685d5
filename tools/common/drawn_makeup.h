// Drawn makeup: a template for every feature that takes one, good enough to be worn. For the gallery, tests and
// benchmarks; src/makeup/template.h has the rules that all templates follow.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

#include "tools/common/config_writer.h"

namespace drawn_makeup {

struct Spot {
  double x, y;
};
inline Spot operator+(Spot a, Spot b) { return {a.x + b.x, a.y + b.y}; }
inline Spot operator-(Spot a, Spot b) { return {a.x - b.x, a.y - b.y}; }
inline Spot operator*(double s, Spot a) { return {s * a.x, s * a.y}; }
inline Spot Unit(Spot a) { return 1 / std::hypot(a.x, a.y) * a; }

// ---- Curves -------------------------------------------------------------------------------------------------------

// A smooth step: 0 up to `from`, 1 beyond `to`.
inline double Step(double from, double to, double x) {
  const double t = std::clamp((x - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}
inline double Bell(double x) { return std::exp(-x * x); }
// Straight lines between the points, constant outside.
inline double Through(double x, std::initializer_list<Spot> points) {
  const Spot* p = points.begin();
  if (x <= p->x) return p->y;
  for (; p + 1 != points.end(); ++p)
    if (x < p[1].x) return p->y + (x - p->x) / (p[1].x - p->x) * (p[1].y - p->y);
  return p->y;
}
// Hairs differ: evenly spread values from -0.5 to 0.5, in four ways.
inline double Vary(int i, int way) {
  constexpr double kSteps[] = {0.6180, 0.7549, 0.5698, 0.8192};
  const double value = (i + 1) * kSteps[way];
  return value - std::floor(value) - 0.5;
}
inline std::vector<Spot> Bend(Spot a, Spot control, Spot b) {
  constexpr int kParts = 14;
  std::vector<Spot> line;
  for (int i = 0; i <= kParts; ++i) {
    const double t = static_cast<double>(i) / kParts;
    line.push_back((1 - t) * (1 - t) * a + 2 * t * (1 - t) * control + t * t * b);
  }
  return line;
}

// ---- Ink ----------------------------------------------------------------------------------------------------------

// Black shapes on white, drawn four times as large.
class Sheet {
 public:
  Sheet(int width, int height)
      : width_(width), height_(height), ink_(static_cast<size_t>(width * height * kFine * kFine)) {}

  // A closed shape, with all fine pixels that it touches.
  void Fill(const std::vector<Spot>& outline) {
    for (int row = 0; row < height_ * kFine; ++row) {
      const double y = (row + 0.5) / kFine;
      std::vector<double> crossings;
      for (size_t i = 0; i < outline.size(); ++i) {
        const Spot &a = outline[i], &b = outline[(i + 1) % outline.size()];
        if ((a.y > y) != (b.y > y)) crossings.push_back(a.x + (y - a.y) / (b.y - a.y) * (b.x - a.x));
      }
      std::sort(crossings.begin(), crossings.end());
      for (size_t i = 0; i + 1 < crossings.size(); i += 2) {
        const int first = std::max(static_cast<int>(std::floor(crossings[i] * kFine)), 0);
        const int last = std::min(static_cast<int>(std::floor(crossings[i + 1] * kFine)), width_ * kFine - 1);
        for (int x = first; x <= last; ++x) ink_[static_cast<size_t>(row * width_ * kFine + x)] = 1;
      }
    }
  }
  void Hair(const std::vector<Spot>& line, double root, double tip) {
    std::vector<Spot> outline(2 * line.size());
    for (size_t i = 0; i < line.size(); ++i) {
      const Spot way = Unit(line[std::min(i + 1, line.size() - 1)] - line[i > 0 ? i - 1 : 0]);
      const double t = static_cast<double>(i) / static_cast<double>(line.size() - 1);
      const Spot side = (root + (tip - root) * t) / 2 * Spot{-way.y, way.x};
      outline[i] = line[i] + side;
      outline[outline.size() - 1 - i] = line[i] - side;
    }
    Fill(outline);
  }

  // `blur`: sigma in pixels; `strength`: of full ink.
  ConfigWriter::Material Print(std::vector<int32_t> points, double blur = 0, double strength = 1) const {
    std::vector<double> page(static_cast<size_t>(width_ * height_));
    for (size_t i = 0; i < ink_.size(); ++i) {
      const size_t x = i % static_cast<size_t>(width_ * kFine) / kFine,
                   y = i / static_cast<size_t>(width_ * kFine) / kFine;
      page[y * static_cast<size_t>(width_) + x] += ink_[i] / static_cast<double>(kFine * kFine);
    }
    if (blur > 0) page = Blurred(Blurred(page, 1, blur), width_, blur);
    std::vector<uint8_t> plane;
    for (const double ink : page) plane.push_back(static_cast<uint8_t>(std::lround(255 - 255 * strength * ink)));
    return {17, width_, height_, {std::move(plane)}, std::move(points)};
  }

 private:
  static constexpr int kFine = 4;

  // Along rows (step 1) or columns. Nothing is drawn near the edges, so they need no care.
  static std::vector<double> Blurred(const std::vector<double>& page, int step, double sigma) {
    const int reach = static_cast<int>(3 * sigma) + 1;
    std::vector<double> weights, out(page.size());
    double sum = 0;
    for (int i = -reach; i <= reach; ++i) sum += weights.emplace_back(std::exp(-i * i / (2 * sigma * sigma)));
    const auto size = static_cast<int>(page.size());
    for (int at = reach * step; at < size - reach * step; ++at)
      for (int i = -reach; i <= reach; ++i)
        out[static_cast<size_t>(at)] +=
            page[static_cast<size_t>(at + i * step)] * weights[static_cast<size_t>(i + reach)] / sum;
    return out;
  }

  int width_, height_;
  std::vector<uint8_t> ink_;
};

// ---- Along a lid --------------------------------------------------------------------------------------------------

constexpr double kLidWidth = 400;  // between the corners

// The line from the outer corner (u = 0) to the inner one (1) through the key points, and its directions.
struct Lid {
  double corners, arch;  // rows
  std::vector<int32_t> points() const {
    const auto y = static_cast<int32_t>(corners), middle = static_cast<int32_t>(arch);
    return {200, y, 400, middle, 600, y};
  }
  Spot At(double u) const { return {200 + kLidWidth * u, corners + 4 * (arch - corners) * u * (1 - u)}; }
  Spot Outwards(double u) const { return Unit(At(u - 0.005) - At(u + 0.005)); }  // along the lid
  Spot Away(double u) const {                                                    // from the eye
    const Spot along = Outwards(u), side = {-along.y, along.x};
    return (side.y < 0) == (arch < corners) ? side : -1 * side;
  }
  // The shape between two lines, each a function of u.
  template <typename One, typename Other>
  static std::vector<Spot> Between(double from, double to, One one, Other other) {
    constexpr int kParts = 80;
    std::vector<Spot> outline;
    for (int i = 0; i <= kParts; ++i) outline.push_back(one(from + (to - from) * i / kParts));
    for (int i = kParts; i >= 0; --i) outline.push_back(other(from + (to - from) * i / kParts));
    return outline;
  }
};
constexpr Lid kUpperLid = {340, 260}, kLowerLid = {120, 160};

inline ConfigWriter::Material Lashes() {
  Sheet sheet(800, 480);
  const Lid& lid = kUpperLid;
  for (int i = 0; i < 46; ++i) {
    const double u = 0.93 * (i + 0.5 + 0.7 * Vary(i, 0)) / 46;
    const double length =
        88 * Through(u, {{0, .75}, {.12, 1}, {.3, .95}, {.55, .72}, {.8, .45}, {1, .2}}) * (0.93 + 0.3 * Vary(i, 1));
    const double lean = Through(u, {{0, 1.15}, {.25, .75}, {.5, .3}, {.75, -.05}, {1, -.35}}) + 0.24 * Vary(i, 2);
    const Spot root = lid.At(u), along = lid.Outwards(u), away = lid.Away(u);
    sheet.Hair(Bend(root, root + length / 2 * Unit(0.4 * away + (0.9 * lean + 0.35) * along),
                    root + length * Unit(away + lean * along)),
               4.4 * (1 + 0.3 * Vary(i, 3)), 0.5);
  }
  sheet.Fill(Lid::Between(
      0, 0.9, [&](double u) { return lid.At(u) + 1.5 * lid.Away(u); },
      [&](double u) { return lid.At(u) - lid.Away(u); }));
  return sheet.Print(lid.points());
}

inline ConfigWriter::Material LowerLashes() {
  Sheet sheet(800, 420);
  for (int i = 0; i < 26; ++i) {
    const double u = 0.04 + 0.74 * (i + 0.5 + 0.6 * Vary(i, 0)) / 26;
    const double length = 120 * Through(u, {{0, .8}, {.2, 1}, {.45, .8}, {.8, .45}}) * (0.9 + 0.4 * Vary(i, 1));
    const double lean = 0.5 - 0.75 * u + 0.1 * Vary(i, 2);
    const Spot root = kLowerLid.At(u) + Spot{0, 20};
    sheet.Hair(Bend(root, root + length * Spot{-lean / 4, 0.55}, root + length * Spot{-lean, 1}), 4, 0.8);
  }
  return sheet.Print(kLowerLid.points(), 0, 0.65);  // full ink looks harsh below the eye
}

inline ConfigWriter::Material Liner() {
  Sheet sheet(800, 480);
  const Lid& lid = kUpperLid;
  const auto upper = [&](double u) {
    return lid.At(u) + kLidWidth * Through(u, {{.14, .052}, {.35, .041}, {.7, .022}, {.95, .004}}) * lid.Away(u);
  };
  const Spot wing = lid.At(0) + Spot{-88, -48};
  const auto below_middle = [](Spot a, Spot b) { return 0.5 * (a + b) + Spot{0, 8}; };
  std::vector<Spot> outline;
  for (int i = 0; i <= 80; ++i) outline.push_back(upper(0.95 - 0.81 * i / 80));
  for (const auto& side : {std::pair{outline.back(), wing}, {wing, lid.At(0)}})
    for (const Spot& spot : Bend(side.first, below_middle(side.first, side.second), side.second))
      outline.push_back(spot);
  for (int i = 0; i <= 80; ++i) {
    const double u = 0.95 * i / 80;
    outline.push_back(lid.At(u) - 4 * (1 - u) * lid.Away(u));
  }
  sheet.Fill(outline);
  return sheet.Print(lid.points(), 1.6);
}

inline ConfigWriter::Material LowerLiner() {
  Sheet sheet(800, 420);
  sheet.Fill(Lid::Between(
      0, 0.66,
      [](double u) {
        return kLowerLid.At(u) + Spot{0, 8};
      },
      [](double u) {
        return kLowerLid.At(u) + Spot{0, kLidWidth * Through(u, {{0, .10}, {.12, .12}, {.66, .02}})};
      }));
  return sheet.Print(kLowerLid.points(), 4, 0.4);
}

// ---- Areas --------------------------------------------------------------------------------------------------------

// A plane whose pixels are `value` (0 to 255) of their column and row.
inline std::vector<uint8_t> Plane(int width, int height, const std::function<double(double, double)>& value) {
  std::vector<uint8_t> plane;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      plane.push_back(static_cast<uint8_t>(std::lround(std::clamp(value(x, y), 0.0, 255.0))));
  return plane;
}

// Three layers: the lid, its depth, and a light on it.
inline ConfigWriter::Material EyeShadow() {
  constexpr int kWidth = 480, kHeight = 320;
  struct Place {
    double u, h, edge;  // along the lid, above it, and how far it's covered
  };
  const auto place = [](double x, double y) -> Place {
    const double u = (x - 130) / 240, v = (210 - y) / 240;
    const double h = u < 0 ? v + 0.55 * u : u > 1 ? v - 0.4 * (u - 1) : v - u * (1 - u);
    // Down to the corners' line, so that a closed lid is covered.
    return {u, h, u > 0 && u < 1 ? Step(-.03, .03, v) : Step(-.06, .03, h)};
  };
  const auto lid = [&](double x, double y) {
    const Place p = place(x, y);
    return 255 * p.edge * Step(-.16, .14, p.u) * (1 - Step(.84, 1.03, p.u)) * (1 - Step(.03, .29, p.h));
  };
  const auto depth = [&](double x, double y) {
    const Place p = place(x, y);
    const double fold = Bell((p.h - .165 + .05 * std::abs(p.u - .35)) / .055);
    return 255 * p.edge *
           std::max(Bell((p.u - .08) / .15) * Bell((p.h - .06) / .09),
                    0.75 * fold * Step(-.12, .12, p.u) * (1 - Step(.35, .85, p.u)));
  };
  const auto light = [&](double x, double y) {
    const Place p = place(x, y);
    return 255 * p.edge * Bell((p.u - .56) / .16) * Bell((p.h - .045) / .06);
  };
  return {19,
          kWidth,
          kHeight,
          {Plane(kWidth, kHeight, lid), Plane(kWidth, kHeight, depth), Plane(kWidth, kHeight, light)},
          {130, 210, 250, 150, 370, 210, 250, 258}};
}

inline ConfigWriter::Material Blush() {
  const double c = std::cos(25 * M_PI / 180), s = std::sin(25 * M_PI / 180);
  const auto value = [c, s](double x, double y) {
    const double dx = x - 159, dy = y - 150, a = dx * c + dy * s, b = dy * c - dx * s;
    const double q = std::pow(a / (a < 0 ? 77 : 57), 2) + std::pow(b / 45, 2);
    return 170 * std::max(0.0, std::exp(-1.2 * q) - 0.0082) / 0.9918;
  };
  return {17, 270, 285, {Plane(270, 285, value)}, {87, 178, 141, 49, 192, 233}};
}

// In colour B, G, R, and alpha.
inline ConfigWriter::Material Crease() {
  constexpr int kWidth = 360, kHeight = 200;
  std::vector<uint8_t> colours;
  for (int i = 0; i < kWidth * kHeight; ++i) colours.insert(colours.end(), {88, 98, 132});
  const auto alpha = [](double x, double y) {
    const double u = (x - 60) / 240, along = std::clamp((u + 0.1) / 1.12, 0.0, 1.0);
    const double d = (140 - y) / 240 - 0.8 * u * (1 - u) - 0.115 * std::pow(std::sin(M_PI * along), 0.6);
    return 230 * std::max(Bell(d / .018), 0.4 * Bell(d / (d > 0 ? .055 : .02))) * Step(-.1, .12, u) *
           (1 - Step(.8, .99, u));
  };
  return {52, kWidth, kHeight, {std::move(colours), Plane(kWidth, kHeight, alpha)}, {60, 140, 180, 92, 300, 140}};
}

// ---- Irises -------------------------------------------------------------------------------------------------------

// A square plane whose pixels are `value` of the distance from the middle (1 at the edge) and the angle.
inline std::vector<uint8_t> Disc(int side, const std::function<double(double, double)>& value) {
  const double middle = side / 2.0;
  return Plane(side, side, [&](double x, double y) {
    const double dx = x + 0.5 - middle, dy = y + 0.5 - middle;
    return value(std::hypot(dx, dy) / middle, std::atan2(dy, dx));
  });
}
// The iris's threads, -1 to 1. Finer ones glitter when they are reduced.
inline double Threads(double r, double angle) {
  return (0.35 * std::cos(9 * angle + 1 + r) + 0.45 * std::cos(17 * angle + 2 - 2 * r) +
          0.6 * std::cos(29 * angle + 3 + 2 * r) + 0.5 * std::cos(43 * angle + 4 - r)) /
         1.9;
}

inline ConfigWriter::Material EyeColour() {
  const auto value = [](double r, double angle) {
    return 255 - Step(.28, .42, r) * (1 - Step(.82, .98, r)) * (165 + 40 * Threads(r, angle));
  };
  return {17, 128, 128, {Disc(128, value)}, {}};
}

// Named "green actual": a lens that shows its own colours at their full size.
inline ConfigWriter::Material Lens() {
  constexpr int kSide = 128;
  constexpr double kColours[3][3] = {{82, 153, 178}, {107, 158, 115}, {26, 36, 20}};  // B, G, R: pupil, middle, rim
  std::vector<uint8_t> channels[3], colours;
  for (int c = 0; c < 3; ++c)
    channels[c] = Disc(kSide, [&](double r, double angle) {
      const double rim = Step(.80, .97, r), middle = Step(.34, .62, r);
      const double inside = kColours[0][c] * (1 - middle) + kColours[1][c] * middle;
      return (inside * (1 - rim) + kColours[2][c] * rim) * (0.85 + 0.22 * Threads(r, angle) * (1 - rim));
    });
  for (size_t i = 0; i < channels[0].size(); ++i)
    for (const auto& channel : channels) colours.push_back(channel[i]);
  const auto alpha = [](double r, double) { return 180 * Step(.30, .42, r) * (1 - Step(.94, 1, r)); };
  return {
      53, kSide, kSide, {std::move(colours), Disc(kSide, alpha), Disc(kSide, [](double, double) { return 0; })}, {}};
}

inline ConfigWriter::Material CatchLight() {
  return {17, 64, 64, {Disc(64, [](double r, double) { return 190 * (1 - Step(.25, 1, r)); })}, {}};
}

}  // namespace drawn_makeup
