/*
 * Repacks whole pictures held in one buffer, where plane addresses follow from width and height
 * alone. Each entry point checks its arguments before it touches a byte, then leaves the pixels to
 * the library's row and plane routines.
 */
#include "imgconv/extras/tight.h"

#include "imgconv/convert.h"
#include "imgconv/rows.h"
#include "platform/result.h"

namespace {

// Null is tested first, so a null buffer with a bad size still gives kErrorGeneral.
int32_t Check(const uint8_t* source, const uint8_t* destination, int64_t width, int64_t height, int64_t least) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  return width < least || height < least ? kErrorInvalidArgument : kOk;
}

}  // namespace

int32_t imgconv::SwapTightRgb(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height) {
  if (const int32_t refused = Check(source, destination, width, height, 1); refused != kOk) return refused;
  using imgconv::Order;
  const imgconv::RepackRow swap = imgconv::FindRepackRow(Order::kRgb, Order::kBgr);
  for (int64_t y = 0; y < height; ++y) swap(source + y * 3 * width, destination + y * 3 * width, width, 255);
  return kOk;
}

int32_t imgconv::TightYuyvToI420(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height) {
  if (const int32_t refused = Check(source, destination, width, height, 2); refused != kOk) return refused;
  // The source pitch, 2 * width, has to fit in 32 bits.
  if (width > INT32_MAX / 2) return kErrorInvalidArgument;
  // Odd sides round down: 5 x 3 gives 15 luma bytes and 2 for each chroma plane, so U starts at 15
  // and V at 17.
  const int64_t luma = int64_t{width} * height, chroma = int64_t{width / 2} * (height / 2);
  const ImageDesc from = {BELVISTA_YUYV, width, height, 0, {const_cast<uint8_t*>(source)}, {2 * width}};
  ImageDesc to = {BELVISTA_I420,
                  width,
                  height,
                  0,
                  {destination, destination + luma, destination + luma + chroma},
                  {width, width / 2, width / 2}};
  return CVT_ConvertDirect(&from, &to, 255);
}

int32_t imgconv::TightI420ToNv12(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height) {
  if (const int32_t refused = Check(source, destination, width, height, 2); refused != kOk) return refused;
  imgconv::CopyPlane(source, width, destination, width, {width, height});
  const int64_t samples = width / 2 * (height / 2);
  const uint8_t* u = source + width * height;
  // Chroma rows have no gaps, so the whole plane is joined as one run.
  imgconv::JoinPairs(u, u + samples, destination + width * height, samples);
  return kOk;
}
