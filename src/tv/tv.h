// Matrices and pictures for face reshaping: shared, viewed without copying, and resized.
//
// Unlike the rest of the library, tv reports failures by throwing an ErrorCode. Whoever calls it from a plain module
// catches that at the module's edge. Headers belong to one thread; threads may share what lies below them.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

#include "belvista/belvista.h"

namespace pixels {
struct Layout;
}

namespace tv {

// Numbers of the texts that errorString gives.
enum class ErrorCode : int32_t {
  None = 0,
  InsufficientMemory = 3,
  BadArgument = 4,
  NotSupported = 24,
  UnsupportedFormat = 25,
  NotImplemented = 26,
  AssertionFailed = 28,
  BadInvokeLogic = 29,
};
const char* errorString(int code);  // of an unknown code: until the thread asks again

// Blocks of 16-byte alignment, from the hooks that the editors' first user installed, else from the heap.
void* alignedAlloc(size_t bytes);  // never null
void alignedFree(void* block);
using AllocHook = void* (*)(void* context, size_t bytes);
using FreeHook = void (*)(void* context, void* block);
void setMemoryManager(AllocHook alloc, FreeHook free, void* context);
void releaseMemoryManager();

// For containers and shared objects whose memory comes from alignedAlloc.
template <typename T>
struct Allocator {
  using value_type = T;
  Allocator() = default;
  template <typename U>
  Allocator(const Allocator<U>&) {}
  T* allocate(size_t count) {
    static_assert(alignof(T) <= 16);
    return static_cast<T*>(alignedAlloc(count * sizeof(T)));
  }
  void deallocate(T* block, size_t) { alignedFree(block); }
  template <typename U>
  bool operator==(const Allocator<U>&) const {
    return true;
  }
};

// The last owner destroys the object.
template <typename T>
using RefPtr = std::shared_ptr<T>;
template <typename T, typename... Arguments>
RefPtr<T> makeRef(Arguments&&... arguments) {
  return std::allocate_shared<T>(Allocator<T>(), std::forward<Arguments>(arguments)...);
}

struct Range {
  int32_t start, end;  // half open; INT_MIN and INT_MAX for all
  static constexpr Range all() { return {INT_MIN, INT_MAX}; }
};

struct Rect {
  int32_t x, y, width, height;
};

// Element types of a Mat: depth + 8 * (channels - 1).
enum Type : int32_t { kU8 = 0, kS8, kU16, kS16, kS32, kF32, kF64, kU8x2 = 8, kS32x2 = 12, kU8x3 = 16, kU8x4 = 24 };

// A two-dimensional array that shares an owned buffer or lies over foreign memory. Copies share; the last one frees.
// Point sets are float matrices of two columns, one point per row.
struct Mat {
  int32_t* refcount = nullptr;  // null: nothing owned
  int32_t flags = 0;            // bits 0 to 2 depth, 3 to 6 channels - 1, 0x4000 rows with gaps, 0x10000 none
  int32_t rows = 0, cols = 0;
  int32_t step = 0;  // bytes from row to row
  uint8_t* data = nullptr;

  Mat() = default;
  Mat(int rows, int cols, int type) { create(rows, cols, type); }
  Mat(const Mat& other);
  Mat(Mat&& other) noexcept { swap(other); }
  Mat& operator=(Mat other) noexcept { return swap(other), *this; }
  ~Mat() { release(); }
  void swap(Mat& other) noexcept;

  int type() const { return flags & 0x7f; }
  int depth() const { return flags & 7; }
  int channels() const { return (flags >> 3 & 15) + 1; }
  int elementSize() const;  // bytes of all channels
  bool isContinuous() const { return (flags & 0x4000) == 0; }
  bool isNone() const { return (flags & 0x10000) != 0; }
  bool empty() const { return data == nullptr; }
  template <typename T>
  T* row(int64_t y = 0) const {
    return reinterpret_cast<T*>(data + y * step);
  }

  // Keeps the buffer when the shape stays; foreign memory can't change its shape. New elements have no value yet.
  void create(int rows, int cols, int type, bool allow_transposed = false);
  void wrap(int rows, int cols, int type, void* data, int step = -1);
  Mat rangeView(Range rows, Range cols) const;
  Mat roiView(Rect rect) const;
  void copyTo(Mat& other) const;
  Mat clone() const;
  void setTo(uint8_t value);  // every byte
  void release();
};
// `out` shares a vector's buffer; everything else is copied.
void transpose(Mat& out, const Mat& in);
void pointBounds(const Mat& points, float bounds[4]);  // smallest x, y, largest x, y

// The matrix itself, once its depth is the one named; a matrix without elements always passes.
Mat matAs16U(const Mat& mat);
Mat matAs32S(const Mat& mat);
Mat matAs32F(const Mat& mat);
// Stand for no matrix at all.
Mat makeEmptyMat32S();
Mat makeEmptyMat32F();
Mat cloneAsFloatMat(const Mat& mat);

// A picture in one of 16 of the caller's pixel formats. Copies share; the last one frees.
struct FourccBuffer {
  int32_t* refcount = nullptr;
  int32_t format = 0, width = 0, height = 0;
  int32_t pitch[4] = {};
  uint8_t* plane[4] = {};

  FourccBuffer() = default;
  FourccBuffer(const FourccBuffer& other);
  FourccBuffer(FourccBuffer&& other) noexcept { swap(other); }
  FourccBuffer& operator=(FourccBuffer other) noexcept { return swap(other), *this; }
  ~FourccBuffer() { release(); }
  void swap(FourccBuffer& other) noexcept;

  void create(int width, int height, int format);
  void fromImageDesc(const ImageDesc& image);  // over the caller's planes
  // Where chroma is shared, x and y are even.
  FourccBuffer roi(int x, int y, int width, int height) const;
  Mat planeMat(int plane) const;  // over the planes; doesn't keep them alive
  void copyTo(FourccBuffer& other) const;
  FourccBuffer clone() const;
  // Draws a part of the picture into `other`, which doesn't share its planes.
  void resize(double x, double y, double part_width, double part_height, FourccBuffer& other, int width,
              int height) const;
  // The whole picture; a plain copy when the sizes are equal.
  void resizeTo(FourccBuffer& other, int width, int height) const;
  void release();

  // Pitches (multiples of 16) and rows of the planes; answers their bytes together.
  static int64_t computeLayout(int format, int width, int height, int32_t pitch[4], int32_t rows[4]);
  static int planeBitsPerPixel(int format, int plane);
};
const pixels::Layout& formatLayout(int format);  // of one of the 16
int planeCount(int format);
int planeElementSize(int format, int plane);  // bytes of a sample, or of a pair or pixel
Mat imageDescToMat(const ImageDesc& image);   // plane 0, over the caller's memory

struct ParallelTask {
  void (*body)(int index, void* argument);  // must not throw
};
// Runs the body for each index from begin to end - 1, on the caller and up to three workers. One loop of the process
// has the workers; loops inside it or beside it run on their own thread. Whoever runs many loops holds a
// platform::WorkerLease meanwhile, else each loop starts its threads anew.
void parallelFor(int begin, int end, const ParallelTask* task, void* argument);
int getNumThreads();  // in how many bands a caller cuts its work
int getPossibleCpuCount();

// Cuts `count` items into bands and runs body(first, end) for each: `most` bands, or fewer.
template <typename Body>
void parallelBands(int count, int most, Body&& body) {
  struct Work {
    std::remove_reference_t<Body>* body;
    int64_t count, bands;
  } work = {&body, count, std::max(1, std::min({count, most, getNumThreads()}))};
  const ParallelTask task = {[](int band, void* argument) {
    const Work& w = *static_cast<const Work*>(argument);
    const auto edge = [&w](int64_t i) { return static_cast<int>((w.count * i + w.bands / 2) / w.bands); };
    (*w.body)(edge(band), edge(band + 1));
  }};
  parallelFor(0, static_cast<int>(work.bands), &task, &work);
}

}  // namespace tv
