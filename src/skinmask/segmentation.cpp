// Skin by the segmentation network: the whole picture at 512 x 512, upright by its first face.
#include <algorithm>
#include <iterator>
#include <new>

#include "data/embedded.h"
#include "imgconv/convert.h"
#include "imgconv/mt/work_context.h"
#include "imgconv/resize/resize.h"
#include "nn/gpu/picture_net.h"
#include "skinmask/frame.h"

struct SkinSegHandle {
  TMemHandle memory = nullptr;
  nn::PictureNet net;
  TaskPoolWorkContext* cpus = nullptr;  // keeps them switched on
};

namespace {

constexpr int32_t kSide = 512, kPixels = kSide * kSide;
constexpr int32_t kWorkBytes = 18 * kSide;  // enough for each resizer at this size

ImageDesc WorkPicture(uint32_t format, int32_t bytes_per_pixel, uint8_t* pixels) {
  return {format, kSide, kSide, 0, {pixels}, {bytes_per_pixel * kSide}};
}

// ---- To blue, green, red at 512 x 512 ----

Result ResizeSemiPlanar(TMemHandle memory, const ImageDesc& source, ImageDesc* bgr) {
  ImageDesc small;
  const MemBlock<uint8_t> pixels = imgconv::MakeWorkPicture(memory, kSide, kSide, &small);
  MemBlock<uint8_t> work(memory, kWorkBytes);
  if (!pixels || !work) return kErrorNoMemory;
  small.format = source.format;
  const int32_t result = source.format == BELVISTA_NV21
                             ? RSZ_ResizeImageByFormat(work.get(), kWorkBytes, &source, &small, 0, 0, kSide)
                             : RSZ_ResizeSemiPlanar(work.get(), kWorkBytes, &source, &small);
  return result != 0 ? result : CVT_ConvertDirect(&small, bgr, 255);
}

Result ShrinkYuyv(TMemHandle memory, const ImageDesc& source, ImageDesc* bgr) {
  const SkinMaskImage image = {kSkinMaskYuyv, source.width, source.height, {source.plane[0]}, {source.pitch[0]}};
  pixels::View frame;
  if (skinmask::OpenFrame(&image, skinmask::FormatSet::kFrames, &frame) != 0) return kErrorInvalidArgument;
  const skinmask::Sampler sampler(frame, kSide, kSide);
  MemBlock<int32_t> columns(memory, sampler.ColumnCount());
  MemBlock<uint8_t> pixels(memory, 2 * kPixels);
  if (!columns || !pixels) return kErrorNoMemory;
  sampler.FindColumns(columns.get());
  const int32_t *luma = columns.get(), *chroma = luma + kSide;
  uint8_t* to = pixels.get();
  for (int32_t y = 0; y < kSide; ++y) {
    const skinmask::Sampler::Row from = sampler.RowAt(y);
    for (int32_t pair = 0; pair < kSide / 2; ++pair, to += 4) {
      to[0] = from.y[luma[2 * pair]];
      to[1] = from.u[chroma[pair]];
      to[2] = from.y[luma[2 * pair + 1]];
      to[3] = from.v[chroma[pair]];
    }
  }
  const ImageDesc small = WorkPicture(BELVISTA_YUYV, 2, pixels.get());
  return CVT_ConvertDirect(&small, bgr, 255);
}

void ShrinkBgr(const ImageDesc& source, uint8_t* to) {
  for (int64_t y = 0; y < kSide; ++y) {
    const uint8_t* row = source.plane[0] + y * source.height / kSide * source.pitch[0];
    for (int64_t x = 0; x < kSide; ++x, to += 3) std::copy_n(row + x * source.width / kSide * 3, 3, to);
  }
}

// Every pixel of the source fills its cell of the result, drawn towards its neighbours on the right and below.
void EnlargeBgr(const ImageDesc& source, uint8_t* to) {
  for (int64_t y = 0; y < source.height; ++y) {
    const uint8_t* upper = source.plane[0] + y * source.pitch[0];
    const uint8_t* lower = y + 1 < source.height ? upper + source.pitch[0] : upper;
    const int64_t top = y * kSide / source.height, rows = (y + 1) * kSide / source.height - top;
    for (int64_t x = 0; x < source.width; ++x) {
      const int64_t left = x * kSide / source.width, columns = (x + 1) * kSide / source.width - left;
      const int64_t here = 3 * x, next = x + 1 < source.width ? here + 3 : here;
      for (int64_t j = 0; j < rows; ++j) {
        for (int64_t i = 0; i < columns; ++i) {
          uint8_t* pixel = to + ((top + j) * kSide + left + i) * 3;
          for (int64_t c = 0; c < 3; ++c) {
            const int64_t above = upper[here + c] * (columns - i) + upper[next + c] * i;
            const int64_t below = lower[here + c] * (columns - i) + lower[next + c] * i;
            pixel[c] = static_cast<uint8_t>((above * (rows - j) + below * j) / (columns * rows));
          }
        }
      }
    }
  }
}

Result ToWorkingSize(TMemHandle memory, const ImageDesc& source, uint8_t* pixels) {
  if (source.width < 2 || source.height < 2) return kErrorInvalidArgument;
  if (source.plane[0] == nullptr) return kErrorGeneral;
  ImageDesc bgr = WorkPicture(BELVISTA_BGR888, 3, pixels);
  const bool larger = kSide > source.width || kSide > source.height;
  switch (source.format) {
    case BELVISTA_NV21:
    case BELVISTA_NV12:
      return ResizeSemiPlanar(memory, source, &bgr);
    case BELVISTA_BGR888:
      larger ? EnlargeBgr(source, pixels) : ShrinkBgr(source, pixels);
      return 0;
    case BELVISTA_YUYV: {
      if (!larger) return ShrinkYuyv(memory, source, &bgr);
      MemBlock<uint8_t> colours(memory, int64_t{3} * source.width * source.height);
      if (!colours) return kErrorNoMemory;
      ImageDesc same = {BELVISTA_BGR888, source.width, source.height, 0, {colours.get()}, {3 * source.width}};
      if (const Result result = CVT_ConvertDirect(&source, &same, 255); result != 0) return result;
      EnlargeBgr(same, pixels);
      return 0;
    }
    default:  // 0x502 has no way to colours
      return kErrorInvalidArgument;
  }
}

// ---- Quarter turns ----

// How often a picture must be turned clockwise to stand upright.
int TurnsOf(int64_t roll) { return roll < 46 || roll > 315 ? 0 : roll <= 135 ? 1 : roll <= 225 ? 2 : 3; }

// Square pictures of kSide, one to three quarters clockwise.
template <int kBytes>
void Turn(const uint8_t* source, int turns, uint8_t* to) {
  constexpr int64_t kRow = kBytes * kSide, kLast = kSide - 1;
  const int64_t start = turns == 1 ? kLast * kRow : turns == 2 ? kLast * kRow + kLast * kBytes : kLast * kBytes;
  const int64_t along = turns == 1 ? -kRow : turns == 2 ? -kBytes : kRow;  // from pixel to pixel of a row
  const int64_t down = turns == 1 ? kBytes : turns == 2 ? -kRow : -kBytes;
  constexpr int64_t kBlock = 32;  // keeps both pictures' lines in the cache
  for (int64_t top = 0; top < kSide; top += kBlock) {
    for (int64_t left = 0; left < kSide; left += kBlock) {
      for (int64_t y = top; y < top + kBlock; ++y) {
        const uint8_t* from = source + start + y * down + left * along;
        uint8_t* pixel = to + y * kRow + left * kBytes;
        for (int64_t x = 0; x < kBlock; ++x, from += along, pixel += kBytes) std::copy_n(from, kBytes, pixel);
      }
    }
  }
}

// 255 where skin scores at least as high as the background. False for scores that no sound network gives.
bool MarkSkin(const float* scores, uint8_t* mask) {
  const float *background = scores, *skin = scores + kPixels;
  int32_t unsound = 0;
  for (int32_t i = 0; i < kPixels; ++i) {
    const float nothing = (background[i] - background[i]) + (skin[i] - skin[i]);  // not for infinity and NaN
    unsound |= nothing == 0 ? 0 : 1;
    mask[i] = background[i] > skin[i] ? 0 : 255;
  }
  return unsound == 0;
}

Result SkinMask_SegRun(SkinSegHandle* handle, const ImageDesc& source, const ImageDesc& destination, int turns) {
  const TMemHandle memory = handle->memory;
  MemBlock<uint8_t> picture(memory, 3 * kPixels), turned(memory, turns != 0 ? 3 * kPixels : 0);
  if (!picture || !turned) return kErrorNoMemory;
  Result result = ToWorkingSize(memory, source, picture.get());
  if (result != 0) return result;
  if (turns != 0) Turn<3>(picture.get(), turns, turned.get());

  auto scores = MemBlock<float>::Zeroed(memory, 2 * kPixels);
  const int32_t work_bytes = 12 * std::clamp(destination.width, 0, INT32_MAX / 12);
  MemBlock<uint8_t> work(memory, work_bytes);
  if (!scores || !work) return kErrorNoMemory;
  result = handle->net.Run(kSide, kSide, {turns != 0 ? turned.get() : picture.get()}, scores.get());
  if (result != 0) return result;
  uint8_t* mask = picture.get();  // has served
  if (!MarkSkin(scores.get(), mask)) return kErrorGeneral;
  if (turns != 0) {
    Turn<1>(mask, 4 - turns, turned.get());
    mask = turned.get();
  }
  return RSZ_ResizePlaneBilinear(work.get(), work_bytes, mask, kSide, kSide, kSide, destination.plane[0],
                                 destination.width, destination.height, destination.pitch[0]);
}

}  // namespace

Result SkinMask_SegCreate(TMemHandle memory, SkinSegHandle** out) {
  void* block = TMemAlloc(memory, sizeof(SkinSegHandle));
  *out = block != nullptr ? new (block) SkinSegHandle : nullptr;
  if (block == nullptr) return kErrorNoMemory;
  SkinSegHandle* handle = *out;
  handle->memory = memory;
  const EmbeddedBytes description = EmbeddedFile("networks/skin_seg.proto");
  const EmbeddedBytes weights = EmbeddedFile("networks/skin_seg.param");
  static constexpr float kMean[3] = {128, 128, 128};
  const Result result =
      handle->net.Create(description.data, static_cast<int64_t>(description.size), weights.data,
                         static_cast<int64_t>(weights.size), {{"data", 3, 1, kMean, nullptr}}, {"clftopout", 2});
  if (result == 0) handle->cpus = TaskPool_CreateWorkContext(nullptr);
  return result;
}

Result SkinMask_SegProcess(SkinSegHandle* handle, const ImageDesc* image, const ImageDesc* mask,
                           const EngineFaceList* faces) {
  if (handle == nullptr || image == nullptr || mask == nullptr || faces == nullptr) return kErrorInvalidArgument;
  constexpr uint32_t kSources[] = {BELVISTA_BGR888, BELVISTA_YUYV, kFormatYvyu, BELVISTA_NV12, BELVISTA_NV21};
  if (std::find(std::begin(kSources), std::end(kSources), image->format) == std::end(kSources) ||
      mask->format != BELVISTA_GREY) {
    return kErrorUnsupportedFormat;
  }
  return SkinMask_SegRun(handle, *image, *mask, TurnsOf(faces->roll[0]));
}

void SkinMask_SegRelease(SkinSegHandle* handle) {
  if (handle == nullptr) return;
  if (handle->cpus != nullptr) TaskPool_DestroyWorkContext(nullptr, handle->cpus);
  const TMemHandle memory = handle->memory;
  handle->~SkinSegHandle();
  TMemFree(memory, handle);
}
