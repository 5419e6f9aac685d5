// Any sizes, rectangles, rolls and landmarks through every call of the skin masks.
#include <cstring>
#include <vector>

#include "nn/gpu/picture_net.h"
#include "skinmask/skinmask.h"

namespace {

class Input {
 public:
  Input(const uint8_t* data, size_t size) : data_(data), size_(size) {}
  template <typename T>
  T Take() {
    T value = {};
    const size_t bytes = size_ < sizeof value ? size_ : sizeof value;
    std::memcpy(&value, data_, bytes);
    data_ += bytes, size_ -= bytes;
    return value;
  }
  // Mostly small numbers, sometimes any.
  int32_t Number(int32_t limit) {
    const auto kind = Take<uint8_t>();
    return kind == 255 ? Take<int32_t>() : Take<int16_t>() % (limit + 1);
  }
  void Fill(std::vector<uint8_t>* bytes) {
    for (size_t i = 0; i < bytes->size(); ++i) {
      (*bytes)[i] = size_ > 0 ? static_cast<uint8_t>(data_[i % size_] + i / size_) : static_cast<uint8_t>(i);
    }
  }

 private:
  const uint8_t* data_;
  size_t size_;
};

Result FirstRow(int32_t width, int32_t height, const uint8_t* const* pictures, float* out) {
  for (int64_t i = 0; i < int64_t{width} * height; ++i) out[i] = pictures[0][i];
  return 0;
}

void AnyCode(Result) {}  // refused or not: nothing may break

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Input input(data, size);
  constexpr int32_t kFormats[] = {kSkinMaskYuyv, kSkinMaskNv21, kSkinMaskNv12,  kSkinMaskI420,
                                  kSkinMaskNv16, kSkinMaskI422, kSkinMaskYuv444};
  const int32_t format = kFormats[input.Take<uint8_t>() % 7];
  const int32_t width = input.Take<uint8_t>() + 1, height = input.Take<uint8_t>() + 1;
  const int32_t scale = input.Take<uint8_t>() % 4 + 1, count = input.Take<uint8_t>() % 4;
  int32_t rects[4][4];
  int64_t rolls[4];
  int32_t points[4][95][2];
  SkinMaskPointSet sets[4];
  constexpr int32_t kCounts[] = {0, 95, 95, 16, 4, 94};
  for (int i = 0; i < 4; ++i) {
    for (int32_t& side : rects[i]) side = input.Number(300);
    rolls[i] = input.Take<uint8_t>() == 255 ? input.Take<int64_t>() : input.Take<uint16_t>() % 360;
    const int32_t spread = input.Take<uint8_t>(), x = input.Number(300), y = input.Number(300);
    for (auto& p : points[i]) {
      p[0] = static_cast<int32_t>(static_cast<uint32_t>(x) + input.Take<uint8_t>() * spread / 255);
      p[1] = static_cast<int32_t>(static_cast<uint32_t>(y) + input.Take<uint8_t>() * spread / 255);
    }
    sets[i] = {points[i], kCounts[input.Take<uint8_t>() % 6]};
  }
  // Every plane in a buffer of its own, so that the sanitiser sees its end.
  const int32_t half = (width + 1) / 2;
  std::vector<uint8_t> planes[3];
  SkinMaskImage image = {format, width, height, {}, {}};
  const int32_t pitches[3] = {format == kSkinMaskYuv444 ? 3 * width
                              : format == kSkinMaskYuyv ? 4 * half
                                                        : width,
                              format == kSkinMaskI420 || format == kSkinMaskI422 ? half : 2 * half, half};
  for (int i = 0; i < 3; ++i) {
    const int32_t rows = i > 0 && format >= kSkinMaskNv21 && format <= kSkinMaskI420 ? height / 2 : height;
    planes[i].resize(static_cast<size_t>(pitches[i]) * rows + 1);
    input.Fill(&planes[i]);
    image.plane[i] = planes[i].data();
    image.pitch[i] = pitches[i];
  }

  SkinMaskContext* context = nullptr;
  if (SkinMask_Create(nullptr, &context) != 0) return 0;
  const SkinMaskFaces faces = {rects, rolls, sets, count};
  const int32_t mask_width = width / scale, mask_height = height / scale;
  std::vector<uint8_t> pixels(static_cast<size_t>(BK_Align4(mask_width)) * mask_height + 1);
  const SkinMaskPlane own = {pixels.data(), static_cast<int32_t>(BK_Align4(mask_width)), mask_width, mask_height};
  for (const SkinMaskPlane& wanted : {own, SkinMaskPlane{}}) {
    SkinMaskPlane mask = wanted;
    AnyCode(SkinMask_ProcessColorImage(context, &image, &mask));
    mask = wanted;
    AnyCode(SkinMask_ProcessColorVideo(context, &image, &mask));
    mask = wanted;
    AnyCode(SkinMask_ProcessImage(context, &image, &faces, &mask));
  }
  for (int frame = 0; frame < 3; ++frame) {
    SkinMaskPlane mask = own;
    AnyCode(SkinMask_ProcessVideo(context, &image, &faces, &mask));
  }
  SkinMask_Destroy(context);
  if (count != 0) return 0;  // the network's way costs far more, and looks at no face

  nn::SetPictureNetDouble(FirstRow);
  SkinSegHandle* segmentation = nullptr;
  AnyCode(SkinMask_SegCreate(nullptr, &segmentation));
  const uint32_t code = format == kSkinMaskNv21   ? BELVISTA_NV21
                        : format == kSkinMaskNv12 ? BELVISTA_NV12
                        : format == kSkinMaskYuyv ? BELVISTA_YUYV
                                                  : BELVISTA_BGR888;
  const ImageDesc source = {code, width, height, 0, {image.plane[0], image.plane[1]}, {image.pitch[0], image.pitch[1]}};
  const ImageDesc grey = {BELVISTA_GREY, mask_width, mask_height, 0, {pixels.data()}, {own.pitch}};
  EngineFaceList list = {};
  list.roll[0] = rolls[0];
  if (code != BELVISTA_BGR888 || format == kSkinMaskYuv444)
    AnyCode(SkinMask_SegProcess(segmentation, &source, &grey, &list));
  SkinMask_SegRelease(segmentation);
  return 0;
}
