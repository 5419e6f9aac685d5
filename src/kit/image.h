// The records that all picture work stands on, and their memory.
//
//   BK_Image   a picture in a BK_PixelFormat
//   BK_Plane   8 bits a pixel: a mask (0 outside, 255 inside) or one channel
//   BK_Buffer  a plane of typed elements
//
// Records are plain views: copy them freely, and free only what an allocating call filled. OwnedImage, OwnedPlane and
// OwnedBuffer free by themselves. Codes: 0 done; kErrorInvalidArgument, kErrorUnsupportedFormat, kErrorOtherWidth
// (sizes differ), kErrorNoMemory. A side of 0 is a valid empty record.
#pragma once

#include <cstdint>
#include <utility>

#include "belvista/belvista.h"
#include "pixels/codes.h"
#include "platform/memory.h"
#include "platform/result.h"

// ---- Records ---------------------------------------------------------------------------------------------------

namespace kit {

struct Point {
  int32_t x, y;
};

struct Rect {
  int32_t left, top, right, bottom;  // right and bottom exclusive
};

// Elements of a BK_Buffer. Bits 4 to 7 are their size in bytes.
enum Element : uint32_t {
  kU8 = 0x10,
  kS8 = 0x110,
  kU16 = 0x20,
  kS16 = 0x120,
  kU32 = 0x40,
  kS32 = 0x140,
  kF32 = 0x340,
};

}  // namespace kit

struct BK_PointList {
  kit::Point* points;
  int64_t count;
};

// Grey and packed pictures have their pixels at `buffer`, with pitch[0]; planar colour pictures at plane[0] to
// plane[2]. A picture with an allocation of its own keeps it in `buffer`; a planar view has none there.
struct BK_Image {
  int32_t width, height;
  uint32_t format;  // BK_PixelFormat
  uint32_t reserved;
  int32_t pitch[4];  // bytes from one row to the next
  uint8_t* plane[4];
  uint8_t* buffer;
};

// The same picture with an engine format number (pixels/formats.h) in place of the format.
struct EngineImage : BK_Image {};

struct BK_Buffer {
  uint8_t* data;
  uint32_t code;  // kit::Element
  int32_t width, height;
  int32_t stride;  // elements from one row to the next
};

struct BK_Plane {
  uint8_t* data;
  int64_t pitch;  // bytes from one row to the next
  int64_t width, height;
  kit::Rect rect;  // the part that matters; mask operations stay inside it and keep it up to date
};

// ---- Faces -----------------------------------------------------------------------------------------------------

namespace kit {

struct LandmarkSet {
  const float (*points)[2];  // x, y in pixels
  int64_t count;
};

}  // namespace kit

// Part of one face's 122 landmarks, as integers: 0, 2, ... 36 of the contour, then 37 to 112.
struct BK_FacePoints95 {
  kit::Point points[95];
  int64_t count;  // 95, or 0 for a face without landmarks
};

// The faces of a picture with what the tracker adds. Angles in degrees; roll is 0 to 359.
struct EngineFaceList {
  FaceRect rect[10];
  int64_t count;
  int64_t roll[10], yaw[10], pitch[10];
  int64_t valid[10];  // 1: the tracker is sure of this face
};

// ---- Memory ----------------------------------------------------------------------------------------------------

inline int64_t BK_Align4(int64_t v) { return (v + 3) & ~int64_t{3}; }

// Pitches are the row's bytes rounded up to a multiple of 4. Planar pictures come with their planes set.
Result BK_AllocImage(TMemHandle memory, BK_Image* image, uint32_t format, int32_t width, int32_t height);
void BK_FreeImage(TMemHandle memory, BK_Image* image);
// A buffer whose `data` is set already is taken as it is.
Result BK_AllocBuffer(TMemHandle memory, BK_Buffer* buffer, uint32_t code, int32_t width, int32_t height);
void BK_FreeBuffer(TMemHandle memory, BK_Buffer* buffer);
Result BK_PlaneAlloc(TMemHandle memory, BK_Plane* plane, int64_t width, int64_t height);
void BK_PlaneFree(TMemHandle memory, BK_Plane* plane);

namespace kit {

// Owns a record and its pixels. False when there was no memory or the format is unknown.
template <typename Record, auto Allocate, auto Free>
class Owned {
 public:
  Owned() = default;
  explicit Owned(TMemHandle memory) : memory_(memory) {}  // empty, for a call that fills the record
  template <typename... Size>
  explicit Owned(TMemHandle memory, Size... size) : memory_(memory) {
    static_cast<void>(Allocate(memory, &record_, size...));  // a failure leaves the record empty
  }
  ~Owned() { Free(memory_, &record_); }
  Owned(Owned&& other) noexcept { swap(other); }
  Owned& operator=(Owned&& other) noexcept {
    Owned moved(std::move(other));
    swap(moved);
    return *this;
  }

  explicit operator bool() const {
    if constexpr (requires { record_.data; }) {
      return record_.data != nullptr;
    } else {
      return record_.buffer != nullptr;
    }
  }
  Record* get() { return &record_; }
  const Record* get() const { return &record_; }
  Record* operator->() { return &record_; }
  const Record* operator->() const { return &record_; }
  Record& operator*() { return record_; }
  const Record& operator*() const { return record_; }

 private:
  void swap(Owned& other) noexcept {
    std::swap(memory_, other.memory_);
    std::swap(record_, other.record_);
  }

  TMemHandle memory_ = nullptr;
  Record record_ = {};
};

}  // namespace kit

using OwnedImage = kit::Owned<BK_Image, BK_AllocImage, BK_FreeImage>;      // (memory, format, width, height)
using OwnedBuffer = kit::Owned<BK_Buffer, BK_AllocBuffer, BK_FreeBuffer>;  // (memory, element code, width, height)
using OwnedPlane = kit::Owned<BK_Plane, BK_PlaneAlloc, BK_PlaneFree>;      // (memory, width, height)

// ---- Pictures --------------------------------------------------------------------------------------------------

// Sets the planes of a planar picture that has only its buffer. Harmless when they are set.
Result BK_NormalizeImage(BK_Image* image);
// Copies the pixels between pictures of one format, over the source's size.
Result BK_CopyImage(const BK_Image* source, BK_Image* destination);
// Makes the header a view whose pixel (0, 0) is the old pixel (x, y); width and height stay. Chroma needs even steps.
void BK_OffsetImage(BK_Image* image, int64_t x, int64_t y);
// The part inside `rect` as a view. Left and top are even where chroma is shared.
BK_Image PartOf(const BK_Image& image, const kit::Rect& rect);
// One pixel as first component << 16 | second << 8 | third, in the format's own order.
uint32_t BK_GetPixel(const BK_Image* image, int64_t x, int64_t y);
void BK_SetPixel(const BK_Image* image, int64_t x, int64_t y, uint32_t value);
// The width rounded up to what whole groups of pixels need.
int64_t BK_AlignWidthForFormat(uint32_t format, int64_t width);
// Nothing when both pointers are the same.
void BK_CopyRows(void* destination, int64_t destination_pitch, const void* source, int64_t source_pitch,
                 int64_t row_bytes, int64_t rows);

// ---- Views -----------------------------------------------------------------------------------------------------
// Nothing is allocated. A source that is null or of another kind gives a record of zeros.

// The header moved to element (x, y); width and height stay.
BK_Buffer BK_BufferViewAt(const BK_Buffer* buffer, int64_t x, int64_t y);
BK_Buffer BK_BufferViewRect(const BK_Buffer* buffer, kit::Point top_left, kit::Point bottom_right);
BK_Plane BK_BufferToPlane(const BK_Buffer* buffer);  // 8-bit buffers only
BK_Buffer BK_PlaneToBuffer(const BK_Plane* plane);
BK_Buffer BK_GrayImageToBuffer(const BK_Image* image);
BK_Image BK_BufferToGrayImage(const BK_Buffer* buffer);
void BK_PlaneAsGrayImage(const BK_Plane* plane, BK_Image* out);  // other fields of `out` stay
BK_Plane BK_LumaPlaneOfImage(const BK_Image* image);             // grey and 4:2:0 pictures
BK_Plane BK_PlaneSubView(const BK_Plane* plane, int64_t left, int64_t top, int64_t right, int64_t bottom);
