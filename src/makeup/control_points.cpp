// Pictures held by control points: moving least squares, and thin-plate splines.
#include <algorithm>
#include <cmath>
#include <complex>

#include "kit/fast_math.h"
#include "makeup/template_modes.h"
#include "platform/saturate.h"

namespace {

using Spot = std::complex<double>;
Spot SpotOf(MkPoint p) { return {p.x, p.y}; }

// Takes each point `from` onto its `to`.
class Deformation {
 public:
  Deformation(const MkPoint* from, const MkPoint* to, int64_t count, uint32_t kind)
      : from_(from), to_(to), count_(count), kind_(kind) {}

  Result Fit(TMemHandle memory) { return kind_ == kWarpThinPlate ? FitPlate(memory) : Result(kOk); }
  Spot At(Spot p) const { return kind_ == kWarpThinPlate ? OnPlate(p) : Moved(p); }

 private:
  // Points count by the inverse square of their distance from p.
  Spot Moved(Spot p) const {
    constexpr double kFlat = 1e-9;
    const auto weight = [&](int64_t i) { return 1 / std::norm(SpotOf(from_[i]) - p); };
    Spot centre, target;
    double sum = 0;
    for (int64_t i = 0; i < count_; ++i) {
      if (SpotOf(from_[i]) == p) return SpotOf(to_[i]);
      const double w = weight(i);
      sum += w, centre += w * SpotOf(from_[i]), target += w * SpotOf(to_[i]);
    }
    centre /= sum, target /= sum;
    double xx = 0, xy = 0, yy = 0;
    Spot across, down;  // how the targets go with x and y
    for (int64_t i = 0; i < count_; ++i) {
      const Spot a = SpotOf(from_[i]) - centre, b = SpotOf(to_[i]) - target;
      const double w = weight(i);
      xx += w * a.real() * a.real(), xy += w * a.real() * a.imag(), yy += w * a.imag() * a.imag();
      across += w * a.real() * b, down += w * a.imag() * b;
    }
    const Spot way = p - centre, turn = across - Spot(0, 1) * down;
    const double size = xx + yy, area = xx * yy - xy * xy;
    if (size == 0 || turn == 0.0) return target + way;
    if (kind_ == kWarpRigid) return target + way * turn / std::abs(turn);
    // Points on one line say nothing about the direction across it.
    if (kind_ == kWarpSimilarity || area < kFlat * size * size) return target + way * turn / size;
    return target + ((yy * way.real() - xy * way.imag()) * across + (xx * way.imag() - xy * way.real()) * down) / area;
  }

  static float Kernel(Spot way) {
    const auto square = static_cast<float>(SaturatingTruncate<int32_t>(std::norm(way)));
    return square < 2 ? 0 : square * BK_FastLog(square);
  }
  Result FitPlate(TMemHandle memory) {
    const int64_t side = count_ + 3;
    if (side > 256) return kErrorInvalidArgument;
    auto matrix = MemBlock<float>::Zeroed(memory, side * side);
    plate_ = MemBlock<Spot>::Zeroed(memory, side);
    if (!matrix || !plate_) return kErrorNoMemory;
    for (int64_t i = 0; i < count_; ++i) {
      for (int64_t j = 0; j < count_; ++j) matrix[i * side + j] = Kernel(SpotOf(from_[i]) - SpotOf(from_[j]));
      const float linear[3] = {1, from_[i].x, from_[i].y};
      for (int64_t j = 0; j < 3; ++j) matrix[i * side + count_ + j] = matrix[(count_ + j) * side + i] = linear[j];
    }
    BK_InvertMatrix(matrix.get(), matrix.get(), side);
    for (int64_t i = 0; i < side; ++i)
      for (int64_t j = 0; j < count_; ++j) plate_[i] += static_cast<double>(matrix[i * side + j]) * SpotOf(to_[j]);
    // Points on one spot or one line have no plate.
    for (int64_t i = 0; i < count_; ++i)
      if (!(std::abs(OnPlate(SpotOf(from_[i])) - SpotOf(to_[i])) < 1)) return kErrorInvalidArgument;
    return kOk;
  }
  Spot OnPlate(Spot p) const {
    const Spot* const linear = plate_.get() + count_;
    Spot sum = linear[0] + p.real() * linear[1] + p.imag() * linear[2];
    for (int64_t i = 0; i < count_; ++i) sum += static_cast<double>(Kernel(SpotOf(from_[i]) - p)) * plate_[i];
    return sum;
  }

  const MkPoint *from_, *to_;
  int64_t count_;
  uint32_t kind_;
  MemBlock<Spot> plate_;
};

// Where the picture's border comes to lie, and the points themselves.
MkRect BoundsOf(const MkImage& source, const Deformation& onto, const MkPoint* to, int64_t count, bool plate) {
  static constexpr int32_t kFarthest = 1 << 28;
  MkRect box = {kFarthest, kFarthest, -kFarthest, -kFarthest};
  const auto add = [&](Spot p) {
    const auto whole = [plate](double at) {
      return std::clamp(SaturatingTruncate<int32_t>(plate ? std::round(at) : at), -kFarthest, kFarthest);
    };
    const int32_t x = whole(p.real()), y = whole(p.imag());
    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), std::max(box.bottom, y)};
  };
  for (int32_t x = 0; x < source.width; ++x) add(onto.At(Spot(x, 0))), add(onto.At(Spot(x, source.height - 1)));
  for (int32_t y = 0; y < source.height; ++y) add(onto.At(Spot(0, y))), add(onto.At(Spot(source.width - 1, y)));
  if (plate) return box;
  for (int64_t i = 0; i < count; ++i) add(SpotOf(to[i]));
  return {box.left - 1, box.top - 1, box.right + 1, box.bottom + 1};
}

struct Pixels {
  uint8_t* data;
  int64_t pitch, samples, width, height;

  Pixels(const MkImage& image, int64_t samples_a_pixel)
      : data(image.plane[0]),
        pitch(image.pitch[0]),
        samples(samples_a_pixel),
        width(image.width),
        height(image.height) {}
  uint8_t* At(int64_t x, int64_t y) const { return data + y * pitch + x * samples; }
  uint8_t* At(MkPoint p) const {  // null outside
    const bool inside = p.x >= 0 && p.y >= 0 && p.x < static_cast<float>(width) && p.y < static_cast<float>(height);
    return inside ? At(SaturatingTruncate<int64_t>(p.x), SaturatingTruncate<int64_t>(p.y)) : nullptr;
  }
  // The outermost pixels count as ground.
  void Read(Spot p, uint8_t* out) const {
    const double x = p.real(), y = p.imag();
    if (!(x >= 1 && y >= 1 && x + 1 < static_cast<double>(width) && y + 1 < static_cast<double>(height))) return;
    const auto column = static_cast<int64_t>(x), row = static_cast<int64_t>(y);
    const double fx = x - static_cast<double>(column), fy = y - static_cast<double>(row);
    const uint8_t *const top = At(column, row), *const below = top + pitch;
    for (int64_t i = 0; i < samples; ++i)
      out[i] = SaturatingTruncate<uint8_t>((1 - fy) * ((1 - fx) * top[i] + fx * top[i + samples]) +
                                           fy * ((1 - fx) * below[i] + fx * below[i + samples]));
  }
};

}  // namespace

Result MK_WarpTemplateMesh(TMemHandle memory, const MkImage* source, MkImage* out, MkPoint* origin, const MkPoint* from,
                           const MkPoint* to, int64_t count, uint8_t fill, uint32_t kind) {
  *out = {};
  *origin = {};
  if (kind > kWarpThinPlate) return kOk;
  if (count < 1) return kErrorInvalidArgument;
  const bool grey = source->format == MK_FMT_GREY, plate = kind == kWarpThinPlate;
  if (!grey && source->format != MK_FMT_PACKED6 && source->format != MK_FMT_PACKED7) return kErrorUnsupportedFormat;
  Deformation onto(from, to, count, kind), back(to, from, count, kind);
  TRY(onto.Fit(memory));
  TRY(back.Fit(memory));
  const MkRect box = BoundsOf(*source, onto, to, count, plate);
  if (box.left >= box.right || box.top >= box.bottom) return kOk;
  TRY(MK_AllocImage(memory, out, source->format, kit::Width(box), kit::Height(box)));
  *origin = {static_cast<float>(box.left), static_cast<float>(box.top)};
  TRY(MK_FillImage(out, fill));
  const Pixels read(*source, grey ? 1 : 3), write(*out, grey ? 1 : 3);
  for (int32_t y = 0; y < out->height; ++y)
    for (int32_t x = 0; x < out->width; ++x) read.Read(back.At(Spot(box.left + x, box.top + y)), write.At(x, y));
  if (plate) return kOk;
  // The points' own pixels stay as they are.
  for (int64_t i = 0; i < count; ++i) {
    const uint8_t* const pixel = read.At(from[i]);
    uint8_t* const place = write.At(to[i] - *origin);
    for (int64_t j = 0; place != nullptr && j < read.samples; ++j) place[j] = pixel != nullptr ? pixel[j] : fill;
  }
  return kOk;
}
