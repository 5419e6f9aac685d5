#include "tv/tv.h"

namespace tv {
namespace {

[[noreturn]] void NotThere() { throw ErrorCode::NotImplemented; }

}  // namespace

void* alignedAlloc(size_t) { NotThere(); }
void alignedFree(void*) {}
void setMemoryManager(AllocHook, FreeHook, void*) { NotThere(); }
void releaseMemoryManager() {}

void Mat::create(int, int, int, bool) { NotThere(); }
void Mat::wrap(int, int, int, void*, int) { NotThere(); }
Mat Mat::rangeView(Range, Range) const { NotThere(); }
Mat Mat::roiView(Rect) const { NotThere(); }
void Mat::copyTo(Mat&) const { NotThere(); }
void Mat::setTo(uint8_t) { NotThere(); }
void Mat::release() {}
void transpose(Mat&, const Mat&) { NotThere(); }
void pointBounds(const Mat&, float[4]) { NotThere(); }

void FourccBuffer::create(int, int, int) { NotThere(); }
void FourccBuffer::fromImageDesc(const ImageDesc&) { NotThere(); }
FourccBuffer FourccBuffer::roi(int, int, int, int) const { NotThere(); }
Mat FourccBuffer::planeMat(int) const { NotThere(); }
void FourccBuffer::copyTo(FourccBuffer&) const { NotThere(); }
void FourccBuffer::resizeTo(FourccBuffer&, int, int) const { NotThere(); }

void parallelFor(int, int, const ParallelTask*, void*) { NotThere(); }
int getNumThreads() { return 1; }

}  // namespace tv
