// A drawn face for tests and the gallery: an ellipse of skin on blue with dark brows and irises and red lips. Every
// pixel is known, and so are its 122 landmarks.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

// On a canvas of 512 x 512.
inline constexpr float kCanonicalFace[122][2] = {
    {130.3f, 182.8f}, {131.2f, 197.4f}, {132.3f, 211.8f}, {133.7f, 226.2f}, {135.7f, 240.5f}, {138.5f, 254.9f},
    {142.1f, 268.9f}, {146.5f, 282.7f}, {151.9f, 296.2f}, {158.1f, 309.2f}, {165.3f, 321.8f}, {173.5f, 333.8f},
    {182.7f, 345.1f}, {192.8f, 355.4f}, {203.8f, 364.9f}, {215.5f, 373.4f}, {228.2f, 380.5f}, {241.7f, 385.6f},
    {256.0f, 387.5f}, {270.3f, 385.6f}, {283.8f, 380.5f}, {296.5f, 373.4f}, {308.2f, 364.9f}, {319.2f, 355.4f},
    {329.3f, 345.1f}, {338.5f, 333.8f}, {346.7f, 321.8f}, {353.9f, 309.2f}, {360.1f, 296.2f}, {365.5f, 282.7f},
    {369.9f, 268.9f}, {373.5f, 254.9f}, {376.3f, 240.5f}, {378.3f, 226.2f}, {379.7f, 211.8f}, {380.8f, 197.4f},
    {381.7f, 182.8f}, {158.2f, 154.8f}, {175.1f, 143.5f}, {187.7f, 137.8f}, {202.0f, 137.6f}, {218.1f, 145.8f},
    {231.5f, 156.5f}, {219.1f, 156.4f}, {202.9f, 149.6f}, {188.7f, 148.9f}, {176.1f, 151.7f}, {280.5f, 156.5f},
    {293.9f, 145.8f}, {310.0f, 137.6f}, {324.3f, 137.8f}, {336.9f, 143.5f}, {353.8f, 154.8f}, {335.9f, 151.7f},
    {323.3f, 148.9f}, {309.1f, 149.6f}, {292.9f, 156.4f}, {178.0f, 182.8f}, {185.5f, 177.9f}, {193.0f, 174.3f},
    {200.7f, 173.3f}, {208.4f, 175.8f}, {216.2f, 180.9f}, {224.0f, 187.3f}, {215.7f, 189.4f}, {207.6f, 190.7f},
    {199.7f, 190.8f}, {192.2f, 189.2f}, {185.0f, 186.3f}, {288.0f, 187.3f}, {295.8f, 180.9f}, {303.6f, 175.8f},
    {311.3f, 173.3f}, {319.0f, 174.3f}, {326.5f, 177.9f}, {334.0f, 182.8f}, {327.0f, 186.3f}, {319.8f, 189.2f},
    {312.3f, 190.8f}, {304.4f, 190.7f}, {296.3f, 189.4f}, {239.3f, 188.2f}, {239.2f, 211.6f}, {235.4f, 233.2f},
    {223.8f, 251.7f}, {226.3f, 264.7f}, {241.1f, 269.0f}, {270.9f, 269.0f}, {285.7f, 264.7f}, {288.2f, 251.7f},
    {276.6f, 233.2f}, {272.8f, 211.6f}, {272.7f, 188.2f}, {211.9f, 305.7f}, {227.4f, 299.2f}, {242.3f, 294.5f},
    {256.0f, 296.7f}, {269.7f, 294.5f}, {284.6f, 299.2f}, {300.1f, 305.7f}, {289.4f, 318.6f}, {275.0f, 328.7f},
    {256.0f, 332.4f}, {237.0f, 328.7f}, {222.6f, 318.6f}, {217.8f, 306.9f}, {237.0f, 305.4f}, {256.0f, 306.9f},
    {275.0f, 305.4f}, {294.2f, 306.9f}, {275.0f, 314.1f}, {256.0f, 315.1f}, {237.0f, 314.1f}, {200.5f, 183.2f},
    {311.5f, 183.2f}, {256.0f, 180.2f}, {256.0f, 202.5f}, {256.0f, 224.9f}, {256.0f, 247.2f}, {256.0f, 271.8f},
    {201.0f, 182.0f}, {311.0f, 182.0f},
};

// The landmark on the other side of the face.
inline int TwinOf(int point) {
  const auto apart = [point](int other) {
    return std::hypot(512 - kCanonicalFace[point][0] - kCanonicalFace[other][0],
                      kCanonicalFace[point][1] - kCanonicalFace[other][1]);
  };
  int twin = 0;
  for (int i = 1; i < 122; ++i) twin = apart(i) < apart(twin) ? i : twin;
  return twin;
}

class DrawnPicture {
 public:
  using Points = std::array<std::array<float, 2>, 122>;
  struct Ellipse {
    double x, y, radius_x, radius_y;
    bool Contains(double px, double py) const {
      const double dx = (px - x) / radius_x, dy = (py - y) / radius_y;
      return dx * dx + dy * dy <= 1;
    }
  };
  static constexpr uint32_t kBackground = 0x3050B0, kSkin = 0xD8A080, kBrow = 0x3C2820, kLips = 0xB03840;

  DrawnPicture(int w, int h) : width(w), height(h), bgr(static_cast<size_t>(w) * h * 3) {
    for (int y = 0; y < h; ++y) {
      for (int x = 0; x < w; ++x) Set(x, y, kBackground);
    }
  }

  // Places the canvas with its corner at (x, y), enlarged by `scale`.
  void AddFace(double x, double y, double scale, uint32_t skin_colour = kSkin) {
    Points& p = points.emplace_back();
    for (int i = 0; i < 122; ++i) {
      p[i] = {static_cast<float>(x + scale * kCanonicalFace[i][0]),
              static_cast<float>(y + scale * kCanonicalFace[i][1])};
    }
    const Ellipse ellipse = {x + scale * 256, y + scale * 235, scale * 135, scale * 158};
    skin.push_back(ellipse);
    Fill(ellipse, skin_colour);
    FillPolygon(p, 37, 10, kBrow);
    FillPolygon(p, 47, 10, kBrow);
    for (const auto& [outline, centre] : {std::pair{57, 120}, std::pair{69, 121}}) {
      FillPolygon(p, outline, 12, 0xF0F0F0);
      Fill({p[centre][0], p[centre][1], scale * 8, scale * 8}, 0x402818);
    }
    FillPolygon(p, 93, 12, kLips);
    rects.push_back({static_cast<int>(x + scale * 121), static_cast<int>(y + scale * 130),
                     static_cast<int>(x + scale * 391), static_cast<int>(y + scale * 393)});
  }

  uint32_t At(int x, int y) const {
    const uint8_t* pixel = &bgr[(static_cast<size_t>(y) * width + x) * 3];
    return static_cast<uint32_t>(pixel[2] << 16 | pixel[1] << 8 | pixel[0]);
  }
  void Set(int x, int y, uint32_t rgb) {
    uint8_t* pixel = &bgr[(static_cast<size_t>(y) * width + x) * 3];
    pixel[0] = static_cast<uint8_t>(rgb);
    pixel[1] = static_cast<uint8_t>(rgb >> 8);
    pixel[2] = static_cast<uint8_t>(rgb >> 16);
  }
  void Fill(const Ellipse& e, uint32_t rgb) {
    ForBox(e.x - e.radius_x, e.y - e.radius_y, e.x + e.radius_x, e.y + e.radius_y, [&](int x, int y) {
      if (e.Contains(x, y)) Set(x, y, rgb);
    });
  }

  int width, height;
  std::vector<uint8_t> bgr;  // rows without gaps
  std::vector<Points> points;
  std::vector<Ellipse> skin;
  std::vector<std::array<int32_t, 4>> rects;  // left, top, right, bottom, as a face detector gives them

 private:
  template <typename Pixel>
  void ForBox(double left, double top, double right, double bottom, Pixel&& pixel) {
    const int x1 = std::min(static_cast<int>(std::ceil(right)) + 1, width);
    const int y1 = std::min(static_cast<int>(std::ceil(bottom)) + 1, height);
    for (int y = std::max(static_cast<int>(top), 0); y < y1; ++y) {
      for (int x = std::max(static_cast<int>(left), 0); x < x1; ++x) pixel(x, y);
    }
  }
  void FillPolygon(const Points& p, int first, int count, uint32_t rgb) {
    float box[4] = {1e9f, 1e9f, -1e9f, -1e9f};
    for (int i = first; i < first + count; ++i) {
      box[0] = std::min(box[0], p[i][0]), box[1] = std::min(box[1], p[i][1]);
      box[2] = std::max(box[2], p[i][0]), box[3] = std::max(box[3], p[i][1]);
    }
    ForBox(box[0], box[1], box[2], box[3], [&](int x, int y) {
      bool inside = false;
      for (int i = 0, j = count - 1; i < count; j = i++) {
        const auto &a = p[first + i], &b = p[first + j];
        const float row = static_cast<float>(y);
        if ((a[1] > row) != (b[1] > row) &&
            static_cast<float>(x) < (b[0] - a[0]) * (row - a[1]) / (b[1] - a[1]) + a[0]) {
          inside = !inside;
        }
      }
      if (inside) Set(x, y, rgb);
    });
  }
};
