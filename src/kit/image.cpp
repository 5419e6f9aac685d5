#include "kit/image.h"

#include <algorithm>

#include "kit/layout.h"

namespace {

constexpr int64_t kMaxBytes = INT32_MAX;

// Rows that hold whole groups of pixels. Pairs of chroma have the luma's pitch.
int64_t AlignedPitch(const pixels::Layout& layout, int plane, int64_t width) {
  if (layout.planes == 2) plane = 0;
  const int64_t group = layout.component[0].period;
  return BK_Align4(pixels::RowBytes(layout, plane, layout.planar ? width : (width + group - 1) / group * group));
}

// Allocates width x height elements; the block is never null for a side of 0.
void* AllocateRows(TMemHandle memory, int64_t pitch, int64_t height) {
  if (pitch < 0 || height < 0 || pitch > kMaxBytes || height > kMaxBytes || pitch * height > kMaxBytes) return nullptr;
  return TMemAlloc(memory, pitch * height);
}

int64_t ElementBytes(uint32_t code) { return code >> 4 & 15; }

}  // namespace

void BK_CopyRows(void* destination, int64_t destination_pitch, const void* source, int64_t source_pitch,
                 int64_t row_bytes, int64_t rows) {
  if (destination == source) return;
  auto* to = static_cast<uint8_t*>(destination);
  const auto* from = static_cast<const uint8_t*>(source);
  for (int64_t y = 0; y < rows; ++y) TMemCpy(to + y * destination_pitch, from + y * source_pitch, row_bytes);
}

int64_t BK_AlignWidthForFormat(uint32_t format, int64_t width) {
  if (width < 0) return 0;
  constexpr uint32_t planar = 1u << 28;
  const int64_t group = format == kKitY8U4V4 ? 8 : format == kKitYuv || (format & planar) != 0 ? 4 : 2;
  return (width + group - 1) / group * group;
}

// ---- Pictures ----

Result BK_AllocImage(TMemHandle memory, BK_Image* image, uint32_t format, int32_t width, int32_t height) {
  if (image == nullptr) return kErrorInvalidArgument;
  *image = {};
  image->width = width;
  image->height = height;
  image->format = format;
  const pixels::Layout* layout = kit::LayoutOf(format);
  if (layout == nullptr) return kErrorUnsupportedFormat;
  if (width < 0 || height < 0) return kErrorNoMemory;
  int64_t bytes = 0;
  for (int i = 0; i < layout->planes; ++i) {
    bytes += AlignedPitch(*layout, i, width) * pixels::Rows(*layout, i, height);
    if (bytes > kMaxBytes) return kErrorNoMemory;
  }
  image->buffer = static_cast<uint8_t*>(TMemAlloc(memory, bytes));
  if (image->buffer == nullptr) return kErrorNoMemory;
  image->pitch[0] = static_cast<int32_t>(AlignedPitch(*layout, 0, width));
  return layout->planes > 1 ? BK_NormalizeImage(image) : Result(kOk);
}

void BK_FreeImage(TMemHandle memory, BK_Image* image) {
  if (image == nullptr || image->buffer == nullptr) return;
  TMemFree(memory, image->buffer);
  image->buffer = nullptr;
  std::fill(image->plane, image->plane + 4, nullptr);
}

Result BK_NormalizeImage(BK_Image* image) {
  if (image == nullptr) return kErrorInvalidArgument;
  constexpr uint32_t planar = 1u << 28;
  if ((image->format & planar) == 0 || image->plane[0] != nullptr) return kOk;
  const pixels::Layout* layout = kit::LayoutOf(image->format);
  if (layout == nullptr) return kErrorUnsupportedFormat;
  if (image->buffer == nullptr) return kOk;
  uint8_t* next = image->buffer;
  for (int i = 0; i < layout->planes; ++i) {
    if (layout->planes == 3) image->pitch[i] = static_cast<int32_t>(AlignedPitch(*layout, i, image->width));
    if (layout->planes == 2) image->pitch[i] = image->pitch[0];
    image->plane[i] = next;
    next += image->pitch[i] * pixels::Rows(*layout, i, image->height);
  }
  return kOk;
}

Result BK_CopyImage(const BK_Image* source, BK_Image* destination) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  if (source == destination) return kOk;
  if (source->format != destination->format) return kErrorUnsupportedFormat;
  const pixels::View from = kit::PixelsOf(*source), to = kit::PixelsOf(*destination);
  if (from.layout == nullptr || to.layout == nullptr) return kErrorUnsupportedFormat;
  const int64_t width = std::min(from.width, to.width), height = std::min(from.height, to.height);
  for (int i = 0; i < from.layout->planes; ++i)
    BK_CopyRows(to.plane[i], to.pitch[i], from.plane[i], from.pitch[i], pixels::RowBytes(*from.layout, i, width),
                pixels::Rows(*from.layout, i, height));
  return kOk;
}

void BK_OffsetImage(BK_Image* image, int64_t x, int64_t y) {
  const pixels::Layout* layout = kit::LayoutOf(image->format);
  if (layout == nullptr) return;
  if (layout->planes == 1) {
    const int64_t step = y * image->pitch[0] + pixels::RowBytes(*layout, 0, x);
    if (image->buffer != nullptr) image->buffer += step;
    if (image->plane[0] != nullptr) image->plane[0] += step;
    return;
  }
  static_cast<void>(BK_NormalizeImage(image));  // its format is known
  image->buffer = nullptr;
  for (int i = 0; i < layout->planes; ++i)
    if (image->plane[i] != nullptr)
      image->plane[i] += pixels::Rows(*layout, i, y) * image->pitch[i] + pixels::RowBytes(*layout, i, x);
}

BK_Image PartOf(const BK_Image& image, const kit::Rect& rect) {
  BK_Image part = image;
  BK_OffsetImage(&part, rect.left, rect.top);
  part.width = rect.right - rect.left;
  part.height = rect.bottom - rect.top;
  return part;
}

uint32_t BK_GetPixel(const BK_Image* image, int64_t x, int64_t y) {
  return image != nullptr ? pixels::ReadPixel(kit::PixelsOf(*image), x, y) : 0;
}

void BK_SetPixel(const BK_Image* image, int64_t x, int64_t y, uint32_t value) {
  if (image != nullptr) pixels::WritePixel(kit::PixelsOf(*image), x, y, value);
}

// ---- Buffers and planes ----

Result BK_AllocBuffer(TMemHandle memory, BK_Buffer* buffer, uint32_t code, int32_t width, int32_t height) {
  if (buffer == nullptr) return kErrorInvalidArgument;
  buffer->code = code;
  buffer->width = width;
  buffer->height = height;
  if (buffer->data != nullptr) return kOk;
  const int64_t stride = BK_Align4(width);
  buffer->data = static_cast<uint8_t*>(AllocateRows(memory, stride * ElementBytes(code), height));
  if (buffer->data == nullptr) return kErrorNoMemory;
  buffer->stride = static_cast<int32_t>(stride);
  return kOk;
}

void BK_FreeBuffer(TMemHandle memory, BK_Buffer* buffer) {
  if (buffer == nullptr) return;
  TMemFree(memory, buffer->data);
  buffer->data = nullptr;
}

Result BK_PlaneAlloc(TMemHandle memory, BK_Plane* plane, int64_t width, int64_t height) {
  if (plane == nullptr) return kErrorInvalidArgument;
  const int64_t pitch = width > kMaxBytes ? -1 : BK_Align4(width);
  plane->data = static_cast<uint8_t*>(AllocateRows(memory, pitch, height));
  if (plane->data == nullptr) return kErrorNoMemory;
  *plane = {plane->data, pitch, width, height, {}};
  return kOk;
}

void BK_PlaneFree(TMemHandle memory, BK_Plane* plane) {
  if (plane == nullptr) return;
  TMemFree(memory, plane->data);
  plane->data = nullptr;
}

// ---- Views ----

namespace {

BK_Plane WholePlane(uint8_t* data, int64_t pitch, int64_t width, int64_t height) {
  return {data, pitch, width, height, {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)}};
}

}  // namespace

BK_Buffer BK_BufferViewAt(const BK_Buffer* buffer, int64_t x, int64_t y) {
  if (buffer == nullptr) return {};
  BK_Buffer view = *buffer;
  view.data += (x + y * buffer->stride) * ElementBytes(buffer->code);
  return view;
}

BK_Buffer BK_BufferViewRect(const BK_Buffer* buffer, kit::Point top_left, kit::Point bottom_right) {
  if (buffer == nullptr) return {};
  const int32_t x = std::max(top_left.x, 0), y = std::max(top_left.y, 0);
  BK_Buffer view = BK_BufferViewAt(buffer, x, y);
  view.width = std::min(bottom_right.x, buffer->width) - x;
  view.height = std::min(bottom_right.y, buffer->height) - y;
  return view;
}

BK_Plane BK_BufferToPlane(const BK_Buffer* buffer) {
  if (buffer == nullptr || buffer->code != kit::kU8) return {};
  return {buffer->data, buffer->stride, buffer->width, buffer->height, {}};
}

BK_Buffer BK_PlaneToBuffer(const BK_Plane* plane) {
  if (plane == nullptr) return {};
  return {plane->data, kit::kU8, static_cast<int32_t>(plane->width), static_cast<int32_t>(plane->height),
          static_cast<int32_t>(plane->pitch)};
}

BK_Buffer BK_GrayImageToBuffer(const BK_Image* image) {
  if (image == nullptr || image->format != kKitGrey) return {};
  return {kit::PixelsOf(*image).plane[0], kit::kU8, image->width, image->height, image->pitch[0]};
}

BK_Image BK_BufferToGrayImage(const BK_Buffer* buffer) {
  BK_Image image = {};
  if (buffer == nullptr || buffer->code != kit::kU8) return image;
  const BK_Plane plane = BK_BufferToPlane(buffer);
  BK_PlaneAsGrayImage(&plane, &image);
  return image;
}

void BK_PlaneAsGrayImage(const BK_Plane* plane, BK_Image* out) {
  if (plane == nullptr || out == nullptr) return;
  out->width = static_cast<int32_t>(plane->width);
  out->height = static_cast<int32_t>(plane->height);
  out->format = kKitGrey;
  out->pitch[0] = static_cast<int32_t>(plane->pitch);
  out->buffer = plane->data;
}

BK_Plane BK_LumaPlaneOfImage(const BK_Image* image) {
  if (image == nullptr) return {};
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr || !pixels.layout->planar || !pixels.layout->yuv) return {};
  if (pixels.layout->components > 1 && pixels.layout->chroma_y == 0) return {};
  return WholePlane(pixels.plane[0], pixels.pitch[0], image->width, image->height);
}

BK_Plane BK_PlaneSubView(const BK_Plane* plane, int64_t left, int64_t top, int64_t right, int64_t bottom) {
  if (plane == nullptr) return {};
  return WholePlane(plane->data + left + top * plane->pitch, plane->pitch, right - left, bottom - top);
}
