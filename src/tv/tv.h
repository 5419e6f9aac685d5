// Matrices and pictures for face reshaping: reference-counted, viewed without copying, and resized.
//
// Unlike the rest of the library, tv reports failures by throwing an ErrorCode. Whoever calls it from a plain module
// catches that at the module's edge.
//
// Not there yet: whatever would have to work throws ErrorCode::NotImplemented.
#pragma once

#include <cstddef>
#include <cstdint>

#include "belvista/belvista.h"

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
void* alignedAlloc(size_t bytes);
void alignedFree(void* block);
using AllocHook = void* (*)(void* context, size_t bytes);
using FreeHook = void (*)(void* context, void* block);
void setMemoryManager(AllocHook alloc, FreeHook free, void* context);
void releaseMemoryManager();

struct Range {
  int32_t start, end;  // half open; INT_MIN and INT_MAX for all
};

struct Rect {
  int32_t x, y, width, height;
};

// A two-dimensional array that owns a shared buffer or lies over foreign memory. Point sets are float matrices of two
// columns, a point a row.
struct Mat {
  int32_t* refcount = nullptr;  // null: nothing owned
  int32_t flags = 0;            // bits 0 to 2 depth, 3 to 6 channels - 1, 0x4000 rows with gaps, 0x10000 none
  int32_t rows = 0, cols = 0;
  int32_t step = 0;  // bytes from row to row
  uint8_t* data = nullptr;

  void create(int rows, int cols, int type, bool allow_transposed = false);
  void wrap(int rows, int cols, int type, void* data, int step = -1);
  Mat rangeView(Range rows, Range cols) const;
  Mat roiView(Rect rect) const;
  void copyTo(Mat& other) const;
  void setTo(uint8_t value);
  void release();
};
void transpose(Mat& out, const Mat& in);
void pointBounds(const Mat& points, float bounds[4]);  // smallest x, y, largest x, y

// A picture of up to four planes in one of the public pixel formats.
struct FourccBuffer {
  int32_t* refcount = nullptr;
  int32_t format = 0, width = 0, height = 0;
  int32_t pitch[4] = {};
  uint8_t* plane[4] = {};

  void create(int width, int height, int format);
  void fromImageDesc(const ImageDesc& image);  // over the caller's planes
  FourccBuffer roi(int x, int y, int width, int height) const;
  Mat planeMat(int plane) const;
  void copyTo(FourccBuffer& other) const;
  void resizeTo(FourccBuffer& other, int width, int height) const;
};

struct ParallelTask {
  void (*body)(int index, void* argument);
};
// Runs the body for each index from begin to end - 1, on the caller and up to three workers.
void parallelFor(int begin, int end, const ParallelTask* task, void* argument);
int getNumThreads();  // in how many bands a caller cuts its work; 1 for now

}  // namespace tv
