// A good request for two faces through every call of the skin masks, damaged four bytes a blow.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "nn/gpu/picture_net.h"
#include "skinmask/skinmask.h"

namespace {

// A person's landmarks; the face lies in kRect.
constexpr uint8_t kPoints[95][2] = {
    {13, 35},  {13, 46},  {13, 56}, {14, 67}, {17, 77}, {22, 87},  {28, 95},  {36, 103}, {45, 109}, {55, 111},
    {66, 110}, {75, 105}, {84, 98}, {92, 91}, {97, 82}, {102, 72}, {104, 61}, {106, 50}, {107, 40}, {22, 25},
    {27, 24},  {33, 23},  {40, 24}, {46, 26}, {51, 29}, {46, 28},  {40, 25},  {34, 24},  {28, 25},  {68, 29},
    {73, 26},  {80, 25},  {87, 25}, {94, 26}, {98, 28}, {92, 27},  {86, 26},  {79, 26},  {73, 29},  {28, 35},
    {31, 33},  {34, 32},  {38, 32}, {42, 33}, {45, 35}, {47, 38},  {44, 38},  {40, 38},  {37, 38},  {34, 38},
    {31, 37},  {71, 39},  {74, 36}, {77, 35}, {81, 34}, {85, 34},  {88, 36},  {91, 38},  {88, 40},  {85, 40},
    {81, 41},  {78, 40},  {74, 40}, {54, 35}, {52, 48}, {48, 54},  {42, 59},  {44, 64},  {51, 67},  {63, 68},
    {70, 65},  {73, 61},  {67, 55}, {65, 48}, {64, 35}, {34, 73},  {39, 72},  {50, 73},  {57, 74},  {64, 74},
    {75, 75},  {80, 76},  {73, 84}, {63, 89}, {56, 90}, {50, 88},  {40, 82},  {37, 74},  {47, 75},  {57, 76},
    {67, 76},  {77, 77},  {67, 83}, {56, 84}, {46, 82}};
// Left, top, right and bottom: the landmarks run from 13 to 107 across and from 23 to 111 down.
constexpr int32_t kRect[4] = {12, 22, 107, 111};

// What the caller says. Only the picture's size is held to what the buffers below have.
struct Request {
  // These fields fill 16 words (4 + 2 + 2 + 8), which Damage counts on with its `% 16`. It also
  // copies the whole object as 32-bit words, so a member of another size, or one put before
  // `points`, changes what a blow hits.
  int32_t width = 121, height = 124, scale = 2, count = 2, known[2] = {95, 95}, roll[2] = {}, rects[2][4];
  int32_t points[2][95][2];

  // The second face is a smaller one, before a part of the first.
  Request() {
    // Halving and shifting turns 12, 22, 107, 111 into 56, 61, 103, 105, still inside the 121 by
    // 124 picture. The landmarks below go the same way and so stay in their rectangle.
    for (int i = 0; i < 4; ++i) rects[0][i] = kRect[i], rects[1][i] = kRect[i] / 2 + 50;
    for (int i = 0; i < 95; ++i)
      for (int k = 0; k < 2; ++k) points[0][i][k] = kPoints[i][k], points[1][i][k] = kPoints[i][k] / 2 + 50;
  }
  // Blows add up freely on a copy in words, and limits are applied once at the end. Up to three
  // bytes left over are ignored.
  void Damage(const uint8_t* data, size_t size) {
    uint32_t words[sizeof(Request) / 4];
    std::memcpy(words, this, sizeof words);
    for (; size >= 4; data += 4, size -= 4) {
      // Half of the blows go to the first words: the landmarks are many.
      uint32_t& word = words[data[0] < 128 ? data[0] % 16 : (data[0] | data[1] << 8) % std::size(words)];
      // The fourth byte is a signed step, so 255 takes one off; adding it to an unsigned word
      // wraps instead of overflowing. From 250 on, the four bytes themselves become the word: 6,
      // 0, 250, 0 sets roll[0] to 16384006 on a little-endian machine.
      if (data[2] < 250)
        word += static_cast<uint32_t>(static_cast<int8_t>(data[3]));
      else
        std::memcpy(&word, data, sizeof word);
    }
    std::memcpy(this, words, sizeof words);
    // The planes are filled from these sizes, so they need a floor of 1 and a ceiling, and `scale`
    // is a divisor.
    width = std::clamp(width, 1, 256), height = std::clamp(height, 1, 256), scale = std::clamp(scale, 1, 4);
    // Held only from above, since `rects` and `points` have room for two faces of 95 points.
    // Negative counts still reach the calls, as do wild rolls, rectangles and landmarks.
    count = std::min(count, 2);
    for (int32_t& points_known : known) points_known = std::min(points_known, 95);
  }
};

// Groups of samples that a plane repeats, and how many pixels one covers.
struct Plane {
  // One letter for each byte, so the length is also the bytes in a group.
  std::string_view group;
  // Zero `pixels` marks a plane the format lacks and ends the filling loop.
  int32_t pixels, rows;
};
// The fuzzer picks a row with `% 7`, so that number must follow the table's length.
constexpr struct {
  int32_t format;
  Plane planes[3];
} kFormats[] = {{kSkinMaskYuyv, {{"yuyv", 2, 1}}},
                {kSkinMaskNv21, {{"y", 1, 1}, {"vu", 2, 2}}},
                {kSkinMaskNv12, {{"y", 1, 1}, {"uv", 2, 2}}},
                {kSkinMaskI420, {{"y", 1, 1}, {"u", 2, 2}, {"v", 2, 2}}},
                {kSkinMaskNv16, {{"y", 1, 1}, {"uv", 2, 1}}},
                {kSkinMaskI422, {{"y", 1, 1}, {"u", 2, 1}, {"v", 2, 1}}},
                {kSkinMaskYuv444, {{"yuv", 1, 1}}}};

// Skin in an oval, with eyes and mouth, before a wall.
uint8_t SampleAt(char component, int32_t x, int32_t y) {
  const int32_t dx = x - 60, dy = y - 62;
  // About (60, 62), the oval reaches just under 45 pixels sideways and 50 up or down.
  const bool skin = 25 * dx * dx + 20 * dy * dy < 25 * 45 * 45;
  // Mirroring by abs(dx) gives both eyes from one test, centred 20 pixels to each side; the mouth
  // is centred 28 below the middle.
  const bool dark =
      (std::abs(std::abs(dx) - 20) < 8 && std::abs(dy + 8) < 3) || (std::abs(dx) < 14 && std::abs(dy - 28) < 4);
  // The remainder adds a grain of 0 to 8, so flat areas are not quite flat.
  if (component == 'y') return static_cast<uint8_t>((skin ? dark ? 60 : 165 : 90) + (x * 7 + y * 13) % 9);
  return skin ? component == 'u' ? 108 : 152 : 128;
}

// Stands in for the network's run: the first input's bytes come back as floats, unscaled. The
// 64-bit counter keeps the product from overflowing.
Result FirstRow(int32_t width, int32_t height, const uint8_t* const* pictures, float* out) {
  for (int64_t i = 0; i < int64_t{width} * height; ++i) out[i] = pictures[0][i];
  return 0;
}

void AnyCode(Result) {}  // refused or not: nothing may break

// All four calls share one context, so whatever one leaves in it meets the next. The second round
// passes an empty plane in place of the caller's buffer.
void TryMasks(const SkinMaskImage& image, const SkinMaskFaces& faces, const SkinMaskPlane& own, bool video) {
  SkinMaskContext* context = nullptr;
  if (SkinMask_Create(nullptr, &context) != 0) return;
  for (const SkinMaskPlane& wanted : {own, SkinMaskPlane{}}) {
    SkinMaskPlane mask = wanted;
    AnyCode((video ? SkinMask_ProcessColorVideo : SkinMask_ProcessColorImage)(context, &image, &mask));
    // The call before had a pointer to `mask` and may have changed it, so it is set afresh.
    mask = wanted;
    AnyCode((video ? SkinMask_ProcessVideo : SkinMask_ProcessImage)(context, &image, &faces, &mask));
  }
  SkinMask_Destroy(context);
}

void TryNetwork(const SkinMaskImage& image, const SkinMaskPlane& own, int32_t roll) {
  nn::SetPictureNetDouble(FirstRow);
  SkinSegHandle* segmentation = nullptr;
  AnyCode(SkinMask_SegCreate(nullptr, &segmentation));
  const uint32_t code = image.format == kSkinMaskNv21   ? BELVISTA_NV21
                        : image.format == kSkinMaskNv12 ? BELVISTA_NV12
                        : image.format == kSkinMaskYuyv ? BELVISTA_YUYV
                                                        : BELVISTA_BGR888;
  const ImageDesc source = {
      code, image.width, image.height, 0, {image.plane[0], image.plane[1]}, {image.pitch[0], image.pitch[1]}};
  const ImageDesc grey = {BELVISTA_GREY, own.width, own.height, 0, {own.data}, {own.pitch}};
  EngineFaceList list = {};
  list.roll[0] = roll;
  // BGR888 is also the fallback for formats without a code here. Only yuv444 goes on under it,
  // having the same three bytes a pixel in one plane; for the others just create and release run.
  if (code != BELVISTA_BGR888 || image.format == kSkinMaskYuv444)
    AnyCode(SkinMask_SegProcess(segmentation, &source, &grey, &list));
  SkinMask_SegRelease(segmentation);
}

}  // namespace

// The first byte picks the format, the way and video or still; the rest are blows on the request.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 1) return 0;
  Request request;
  request.Damage(data + 1, size - 1);
  const auto& format = kFormats[data[0] % 7];
  // Every plane in a buffer of its own, so that the sanitiser sees its end.
  std::vector<uint8_t> planes[3];
  SkinMaskImage image = {format.format, request.width, request.height, {}, {}};
  for (int i = 0; i < 3 && format.planes[i].pixels > 0; ++i) {
    const auto& [group, pixels, rows] = format.planes[i];
    const auto length = static_cast<int32_t>(group.size());
    // Rounded up to whole groups: 121 pixels of yuyv take 61 groups, 244 bytes.
    image.pitch[i] = (request.width + pixels - 1) / pixels * length;
    // Rows round down, so a picture one pixel high has no row in a half-height plane.
    for (int32_t y = 0; y < request.height / rows; ++y)
      for (int32_t x = 0; x < image.pitch[i]; ++x)
        planes[i].push_back(
            SampleAt(group[static_cast<size_t>(x % length)], x / length * pixels + x % length / 2, y * rows));
    // The extra byte keeps even a plane without rows from being empty, so its pointer is not null.
    planes[i].push_back(0);
    // Taken only after the last push_back, which may move the buffer.
    image.plane[i] = planes[i].data();
  }
  const int32_t width = request.width / request.scale, height = request.height / request.scale;
  const auto pitch = static_cast<int32_t>(BK_Align4(width));
  // Width 1 at scale 4 gives a mask 0 wide; the added byte still leaves a buffer to point to.
  std::vector<uint8_t> pixels(static_cast<size_t>(pitch) * height + 1);
  const SkinMaskPlane own = {pixels.data(), pitch, width, height};
  if (data[0] >= 224) {  // the network's way costs far more, and looks at no face
    TryNetwork(image, own, request.roll[0]);
    return 0;
  }
  const int64_t rolls[2] = {request.roll[0], request.roll[1]};
  const SkinMaskPointSet sets[2] = {{request.points[0], request.known[0]}, {request.points[1], request.known[1]}};
  // Below 224 the remainder by 7 and this bit are independent: each of the 14 pairs of format and
  // mode comes from 16 first bytes.
  TryMasks(image, {request.rects, rolls, sets, request.count}, own, data[0] / 7 % 2 != 0);
  return 0;
}
