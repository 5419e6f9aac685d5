// Conversion, merging and resizing of a 12-megapixel picture, one thread, against libyuv and OpenCV in the same run.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <functional>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>
#include <vector>

#include "imgconv/convert.h"
#include "imgconv/resize/resize.h"
#include "measure.h"

namespace {

// Times conversions, a merge of changed pixels, a threaded conversion and plane resizes as pairs
// of loops with one name, ending in /ours and /peer. Picture holds a synthetic image in one
// buffer, and Shared keeps one full-size Picture per format. The measuring functions build their
// loops and pass them through Compare. Those loops may outlive the function that made them, so
// they capture descriptors and shared pointers by value, while main's own loops capture by
// reference and run before main returns.
constexpr int kWidth = 4000, kHeight = 3000;

// A picture with soft gradients and some noise.
class Picture {
 public:
  // The first pass over the planes sums their sizes; the second sets the pointers once bytes_ has
  // its final size, as a later resize could move the buffer. Planes lie back to back. A copied
  // Picture would still point at the first one's buffer.
  Picture(uint32_t format, int width = kWidth, int height = kHeight) {
    desc = {format, width, height, 0, {}, {}};
    size_t size = 0;
    for (int p = 0; p < imgconv::PlaneCount(format); ++p) {
      const imgconv::PlaneSize plane = imgconv::PayloadOf(format, width, height, p);
      desc.pitch[p] = static_cast<int32_t>(plane.row_bytes);
      size += static_cast<size_t>(plane.row_bytes * plane.rows);
    }
    bytes_.resize(size);
    std::mt19937 random(1);
    // The gradient rises by 1 every 5000 bytes and wraps at 256: byte 1,300,000 gives 260 plus
    // noise, stored as 4 plus noise. The fixed seed gives pictures of the same format and size
    // equal bytes.
    for (size_t i = 0; i < size; ++i) bytes_[i] = static_cast<uint8_t>(i / 5000 + random() % 16);
    uint8_t* next = bytes_.data();
    for (int p = 0; p < imgconv::PlaneCount(format); ++p) {
      desc.plane[p] = next;
      next += desc.pitch[p] * imgconv::PayloadOf(format, width, height, p).rows;
    }
  }
  ImageDesc desc;
  uint8_t* plane(int p) const { return desc.plane[p]; }
  int pitch(int p) const { return desc.pitch[p]; }

 private:
  std::vector<uint8_t> bytes_;
};

using Loop = std::function<void()>;

void Compare(const std::string& name, const Loop& ours, const Loop& peer) {
  Measure(name + "/ours", ours);
  Measure(name + "/peer", peer);
}

// The peer's pictures are made once and shared.
const Picture& Shared(uint32_t format) {
  // Held by pointer so that references given out earlier stay valid when the vector grows.
  static std::vector<std::unique_ptr<Picture>> pictures;
  for (const auto& picture : pictures)
    if (picture->desc.format == format) return *picture;
  pictures.push_back(std::make_unique<Picture>(format));
  return *pictures.back();
}

void MeasurePair(uint32_t from, uint32_t to, const std::string& peer_name, const Loop& peer) {
  char name[80];
  std::snprintf(name, sizeof name, "0x%x to 0x%x against %s", from, to, peer_name.c_str());
  const ImageDesc source = Shared(from).desc;
  // A copy of the descriptor, not of the pixels. The loop is mutable because it passes its
  // captured copy as a non-const destination.
  ImageDesc destination = Shared(to).desc;
  Compare(
      name, [=]() mutable { Must(CVT_ConvertDirect(&source, &destination, 255)); }, peer);
}

void MeasureResize(int from_width, int from_height, int width, int height) {
  const auto source = std::make_shared<Picture>(BELVISTA_GREY, from_width, from_height);
  const auto target = std::make_shared<Picture>(BELVISTA_GREY, width, height);
  // 5 * width elements of two bytes are the 10 * width bytes named in the call: 7360 elements and
  // 14,720 bytes for a width of 1472.
  const auto work = std::make_shared<std::vector<uint16_t>>(5 * width);
  char name[80];
  std::snprintf(name, sizeof name, "plane %d x %d to %d x %d", from_width, from_height, width, height);
  Compare(
      name,
      [=] {
        Must(RSZ_ResizePlaneBilinear(work->data(), 10 * width, source->plane(0), from_width, from_height, from_width,
                                     target->plane(0), width, height, width));
      },
      [=] {
        const cv::Mat from(from_height, from_width, CV_8U, source->plane(0));
        // to already has the size and type of the result, so cv::resize writes into target instead
        // of allocating.
        cv::Mat to(height, width, CV_8U, target->plane(0));
        cv::resize(from, to, to.size(), 0, 0, cv::INTER_LINEAR);
      });
}

// A tenth of the picture changed by the retouch. In place nothing has to be copied.
void MeasureMerge(bool in_place) {
  const auto before = std::make_shared<Picture>(BELVISTA_NV21), after = std::make_shared<Picture>(BELVISTA_NV21);
  // 1200 rows of 1000 pixels are 1.2 of 12 million. An XOR with 3 alters each of these luma bytes,
  // 16 to 19 for one, while the colour plane stays equal in before and after.
  for (int y = 900; y < 2100; ++y)
    for (int x = 1500; x < 2500; ++x) after->plane(0)[y * kWidth + x] ^= 3;
  const ImageDesc source = Shared(BELVISTA_BGR888).desc;
  const auto target = std::make_shared<Picture>(BELVISTA_BGR888);
  Compare(
      std::string("merge into 0x201") + (in_place ? " in place" : "") + " against NV21ToRGB24",
      [=] {
        Must(imgconv::MergeChange(nullptr, in_place ? &target->desc : &source, &before->desc, &after->desc,
                                  &target->desc));
      },
      [=] {
        libyuv::NV21ToRGB24(after->plane(0), kWidth, after->plane(1), kWidth, target->plane(0), 3 * kWidth, kWidth,
                            kHeight);
      });
}

void MeasureThreads() {
  const ImageDesc source = Shared(BELVISTA_NV21).desc;
  ImageDesc destination = Shared(BELVISTA_BGR888).desc;
  ImgConvContext* context = CVT_Create(nullptr);  // lives as long as the program
  Compare(
      "0x802 to 0x201 on four workers against one",
      [=]() mutable { Must(CVT_Convert(context, &source, &destination, nullptr)); },
      [=]() mutable { Must(CVT_ConvertDirect(&source, &destination, 255)); });
}

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  const Picture &nv21 = Shared(BELVISTA_NV21), &i420 = Shared(BELVISTA_I420), &bgr = Shared(BELVISTA_BGR888),
                &bgra = Shared(BELVISTA_BGRA8888);
  // libyuv names channels from the high byte of a little-endian word, so its ARGB lies in memory
  // as B, G, R, A.
  const Loop to_argb = [&] {
    libyuv::NV21ToARGB(nv21.plane(0), kWidth, nv21.plane(1), kWidth, bgra.plane(0), 4 * kWidth, kWidth, kHeight);
  };
  const Loop from_argb = [&] {
    libyuv::ARGBToNV21(bgra.plane(0), 4 * kWidth, nv21.plane(0), kWidth, nv21.plane(1), kWidth, kWidth, kHeight);
  };
  const Loop to_i420 = [&] {
    libyuv::NV21ToI420(nv21.plane(0), kWidth, nv21.plane(1), kWidth, i420.plane(0), kWidth, i420.plane(1), kWidth / 2,
                       i420.plane(2), kWidth / 2, kWidth, kHeight);
  };
  MeasurePair(0x802, 0x305, "NV21ToARGB", to_argb);
  MeasurePair(0x802, 0x302, "NV21ToARGB", to_argb);
  MeasurePair(0x802, 0x201, "NV21ToRGB24", [&] {
    libyuv::NV21ToRGB24(nv21.plane(0), kWidth, nv21.plane(1), kWidth, bgr.plane(0), 3 * kWidth, kWidth, kHeight);
  });
  MeasurePair(0x201, 0x802, "RGB24ToI420", [&] {
    libyuv::RGB24ToI420(bgr.plane(0), 3 * kWidth, i420.plane(0), kWidth, i420.plane(1), kWidth / 2, i420.plane(2),
                        kWidth / 2, kWidth, kHeight);
  });
  MeasurePair(0x302, 0x802, "ARGBToNV21", from_argb);
  MeasurePair(0x305, 0x802, "ARGBToNV21", from_argb);
  MeasurePair(0x802, 0x601, "NV21ToI420", to_i420);
  // The peer runs the opposite way here, over the same number of pixels.
  MeasurePair(0x601, 0x802, "NV21ToI420", to_i420);
  MeasureMerge(false);
  MeasureMerge(true);
  MeasureThreads();
  // Reductions by about 2.7, by 4, by 7.8 across and 5.9 down, and by 2, then one enlargement.
  MeasureResize(kWidth, kHeight, 1472, 1120);
  MeasureResize(kWidth, kHeight, 1000, 750);
  MeasureResize(kWidth, kHeight, 512, 512);
  MeasureResize(kWidth, kHeight, 2000, 1500);
  MeasureResize(512, 512, kWidth, kHeight);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
