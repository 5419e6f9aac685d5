// The guided filters of skin smoothing.
#include <algorithm>

#include "kit/box_mean.h"
#include "kit/box_sums.h"
#include "kit/guided_filter.h"
#include "kit/line_rows.h"
#include "kit/resize.h"
#include "platform/saturate.h"

namespace {

using kit::BoxProducts;
using kit::BoxSamples;
using kit::BoxSums;

constexpr int64_t kMaxRadius = 127;

struct Bytes {
  const uint8_t* data;
  int64_t pitch;
};

template <int kMaps>
struct Coefficients {
  OwnedBuffer small[kMaps], full[kMaps];

  bool Allocate(TMemHandle memory, int32_t small_width, int32_t small_height, int32_t width, int32_t height) {
    for (int i = 0; i < kMaps; ++i) {
      small[i] = OwnedBuffer(memory, kit::kS16, small_width, small_height);
      if (!small[i]) return false;
    }
    width_ = width;
    height_ = height;
    return true;
  }
  int16_t* Row(int map, int64_t y) { return reinterpret_cast<int16_t*>(small[map]->data) + y * small[map]->stride; }
  // Means over the window, then the picture's size.
  Result Spread(TMemHandle memory, int64_t radius) {
    for (int i = 0; i < kMaps; ++i) {
      TRY(BK_BoxMeanBuffer(memory, nullptr, small[i].get(), small[i].get(), radius));
      if (small[i]->width == width_ && small[i]->height == height_) {
        full[i] = std::move(small[i]);
        continue;
      }
      full[i] = OwnedBuffer(memory, kit::kS16, width_, height_);
      if (!full[i]) return kErrorNoMemory;
      TRY(BK_ResizeBuffer(memory, small[i].get(), full[i].get(), 2));
    }
    return 0;
  }
  const int16_t* FullRow(int map, int64_t y) const {
    return reinterpret_cast<const int16_t*>(full[map]->data) + y * full[map]->stride;
  }

 private:
  int32_t width_ = 0, height_ = 0;
};

// The factor by which the picture is reduced for the coefficients. They can be enlarged two or four times, and less
// than four reduced columns would not come back at the picture's width.
int64_t ReductionOf(int64_t radius, int64_t s, int64_t width, int64_t height) {
  const int64_t k = radius < s ? std::min<int64_t>(radius, 2) : s;
  return width < 4 * k || height < k ? 1 : k;
}

// How the input is explained by the guide in each window: x = a * g + b, with a in 256ths.
Result Explain(TMemHandle memory, const BK_Buffer& guide, const BK_Buffer& in, int64_t radius, float eps,
               Coefficients<2>* out) {
  const int64_t width = in.width, height = in.height;
  const kit::BoxWindow window = {radius, radius};
  const int64_t bytes = BoxSums<BoxProducts>::WorkBytes(width, window);
  MemBlock<uint8_t> work(memory, 4 * bytes);
  if (!work) return kErrorNoMemory;
  const auto samples = [&](const BK_Buffer& plane, int i) {
    return BoxSums<BoxSamples<uint8_t>, uint16_t>({plane.data, plane.stride}, width, height, window,
                                                  kit::BoxEdge::kRepeat, work.get() + i * bytes);
  };
  const auto products = [&](const BK_Buffer& plane, int i) {
    return BoxSums<BoxProducts>({guide.data, plane.data, guide.stride, plane.stride}, width, height, window,
                                kit::BoxEdge::kRepeat, work.get() + i * bytes);
  };
  auto sum_g = samples(guide, 0), sum_x = samples(in, 1);
  auto sum_gg = products(guide, 2), sum_gx = products(in, 3);
  for (int64_t y = 0; y < height; ++y) {
    const kit::LineSums sums = {sum_g.Row(y), sum_x.Row(y), sum_gg.Row(y), sum_gx.Row(y)};
    kit::FitLine(sums, window.side() * window.side(), eps, width, out->Row(0, y), out->Row(1, y));
  }
  return kOk;
}

// The plane at 1/k of its size, or the plane itself.
Result Reduce(TMemHandle memory, const BK_Buffer& plane, int64_t k, OwnedBuffer* own, BK_Buffer* out) {
  *out = plane;
  if (k < 2) return kOk;
  *own = OwnedBuffer(memory, kit::kU8, static_cast<int32_t>(plane.width / k), static_cast<int32_t>(plane.height / k));
  if (!*own) return kErrorNoMemory;
  *out = **own;
  return BK_ResizeBuffer(memory, &plane, own->get(), 0);
}

}  // namespace

Result BK_FastGuidedFilterB(TMemHandle memory, const BK_Buffer* guide, const BK_Plane* mask, const BK_Buffer* in,
                            BK_Buffer* out, int64_t radius, int64_t s, int64_t level, float eps) {
  if (guide == nullptr || in == nullptr || out == nullptr) return kErrorInvalidArgument;
  if (radius < 1 || radius > kMaxRadius || !(eps > 0) || (s != 1 && s != 2 && s != 4)) return kErrorInvalidArgument;
  if (level <= 0) return kOk;
  const int64_t k = ReductionOf(radius, s, in->width, in->height), small_radius = radius / k;
  OwnedBuffer own_guide, own_in;
  BK_Buffer small_guide, small_in;
  TRY(Reduce(memory, *guide, k, &own_guide, &small_guide));
  TRY(Reduce(memory, *in, k, &own_in, &small_in));
  Coefficients<2> coefficients;
  if (!coefficients.Allocate(memory, small_in.width, small_in.height, out->width, out->height)) return kErrorNoMemory;
  TRY(Explain(memory, small_guide, small_in, small_radius, eps, &coefficients));
  TRY(coefficients.Spread(memory, small_radius));
  OwnedPlane weights;
  if (mask != nullptr) {
    weights = OwnedPlane(memory, out->width, out->height);
    if (!weights) return kErrorNoMemory;
    TRY(BK_ResizePlane(memory, nullptr, mask, weights.get(), 2));
  }
  const auto strength = static_cast<int32_t>(std::min<int64_t>(level, 100) * 256 / 100);
  for (int64_t y = 0; y < out->height; ++y) {
    kit::FollowLine(coefficients.FullRow(0, y), coefficients.FullRow(1, y), guide->data + y * guide->stride,
                    in->data + y * in->stride, mask != nullptr ? weights->data + y * weights->pitch : nullptr, strength,
                    out->width, out->data + y * out->stride);
  }
  return kOk;
}

namespace {

// I explained by itself and by P: i = a * i + b * p + c, with a and b in 256ths. Means are in 256ths, too.
Result ExplainByTwo(TMemHandle memory, const BK_Plane& i_plane, const BK_Plane& p_plane, const BK_Plane& weights,
                    int64_t radius, float eps, Coefficients<3>* out) {
  const int64_t width = i_plane.width, height = i_plane.height;
  const kit::BoxWindow window = {radius, radius};
  const int64_t bytes = BoxSums<BoxProducts>::WorkBytes(width, window), area = window.side() * window.side();
  MemBlock<uint8_t> work(memory, 5 * bytes);
  if (!work) return kErrorNoMemory;
  const auto samples = [&](const BK_Plane& plane, int i) {
    return BoxSums<BoxSamples<uint8_t>, uint16_t>({plane.data, plane.pitch}, width, height, window,
                                                  kit::BoxEdge::kRepeat, work.get() + i * bytes);
  };
  const auto products = [&](const BK_Plane& a, const BK_Plane& b, int i) {
    return BoxSums<BoxProducts>({a.data, b.data, a.pitch, b.pitch}, width, height, window, kit::BoxEdge::kRepeat,
                                work.get() + i * bytes);
  };
  auto sum_i = samples(i_plane, 0), sum_p = samples(p_plane, 1);
  auto sum_ii = products(i_plane, i_plane, 2), sum_pp = products(p_plane, p_plane, 3);
  auto sum_ip = products(i_plane, p_plane, 4);
  const auto mean = [area](uint64_t sum) {
    return static_cast<int64_t>((sum + static_cast<uint64_t>(area / 2)) / static_cast<uint64_t>(area));
  };
  for (int64_t y = 0; y < height; ++y) {
    const uint32_t *i = sum_i.Row(y), *p = sum_p.Row(y), *ii = sum_ii.Row(y), *pp = sum_pp.Row(y), *ip = sum_ip.Row(y);
    const uint8_t* weight = weights.data + y * weights.pitch;
    for (int64_t x = 0; x < width; ++x) {
      const int64_t mean_i = mean(uint64_t{256} * i[x]), mean_p = mean(uint64_t{256} * p[x]);
      const auto variance_i = static_cast<float>(std::max<int64_t>(mean(ii[x]) - (mean_i * mean_i >> 16), 0));
      const auto variance_p = static_cast<float>(std::max<int64_t>(mean(pp[x]) - (mean_p * mean_p >> 16), 0));
      const int64_t covariance = mean(ip[x]) - (mean_p * mean_i >> 16);
      const auto a11 = static_cast<int64_t>(variance_i + eps * eps / (variance_i + 1));
      const auto a22 = static_cast<int64_t>(variance_p + static_cast<float>(weight[x] + 1) * (0.15f * eps));
      const int64_t determinant = a11 * a22 - covariance * covariance;
      float alpha = 0, beta = 0;
      if (determinant > 0) {
        const auto all = static_cast<float>(determinant);
        alpha = static_cast<float>(static_cast<int64_t>(variance_i) * a22 - covariance * covariance) / all;
        beta = static_cast<float>(covariance * (a11 - static_cast<int64_t>(variance_i))) / all;
      }
      const float rest = static_cast<float>(mean_i) * (1 - alpha) - beta * static_cast<float>(mean_p);
      out->Row(0, y)[x] = static_cast<int16_t>(SaturatingTruncate<int32_t>(alpha * 256));
      out->Row(1, y)[x] = static_cast<int16_t>(SaturatingTruncate<int32_t>(beta * 256));
      out->Row(2, y)[x] = static_cast<int16_t>((SaturatingTruncate<int32_t>(rest) + 128) >> 8);
    }
  }
  return kOk;
}

}  // namespace

Result BK_FastGuidedFilterA(TMemHandle memory, const BK_Plane* i, const BK_Plane* p, const BK_Plane* w, BK_Plane* d,
                            int64_t radius, int64_t s, int64_t level, float eps) {
  if (i == nullptr || p == nullptr || w == nullptr || d == nullptr || radius < 1 || radius > kMaxRadius || !(eps > 0))
    return kErrorInvalidArgument;
  const int64_t width = i->width, height = i->height, k = ReductionOf(radius, s, width, height);
  if (width != p->width || height != p->height || width != d->width || height != d->height)
    return kErrorInvalidArgument;
  if (level <= 0) return kOk;
  if (k != 1 && k != 2 && k != 4) return kErrorInvalidArgument;
  OwnedPlane small[3];
  const BK_Plane* planes[3] = {i, p, w};
  for (int n = 0; n < 3; ++n) {
    if (planes[n]->width == width / k && planes[n]->height == height / k) continue;
    small[n] = OwnedPlane(memory, width / k, height / k);
    if (!small[n]) return kErrorNoMemory;
    TRY(BK_ResizePlane(memory, nullptr, planes[n], small[n].get(), 2));
    planes[n] = small[n].get();
  }
  Coefficients<3> coefficients;
  if (!coefficients.Allocate(memory, static_cast<int32_t>(width / k), static_cast<int32_t>(height / k),
                             static_cast<int32_t>(width), static_cast<int32_t>(height)))
    return kErrorNoMemory;
  const int64_t small_radius = radius / k * k;
  TRY(ExplainByTwo(memory, *planes[0], *planes[1], *planes[2], small_radius, eps, &coefficients));
  TRY(coefficients.Spread(memory, small_radius));
  const auto strength = static_cast<int32_t>(level >= 100 ? 255 : level * 255 / 100);
  for (int64_t y = 0; y < height; ++y) {
    const int16_t *a = coefficients.FullRow(0, y), *b = coefficients.FullRow(1, y), *c = coefficients.FullRow(2, y);
    const uint8_t *row_i = i->data + y * i->pitch, *row_p = p->data + y * p->pitch;
    uint8_t* to = d->data + y * d->pitch;
    for (int64_t x = 0; x < width; ++x) {
      const int32_t q = Byte(((a[x] * row_i[x] + b[x] * row_p[x] + 128) >> 8) + c[x]);
      to[x] = static_cast<uint8_t>((to[x] * (256 - strength) + strength * q + 128) >> 8);
    }
  }
  return kOk;
}
