#include "portrait_ed/points/points.h"

#include "tv/check.h"

namespace portrait_ed {
namespace {

[[noreturn]] void NotThere() { tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented); }

}  // namespace

void buildDenseLandmarks(tv::Mat&, const tv::Mat&, int, int) { NotThere(); }
void buildSensePoints(tv::Mat&, const tv::Mat&, int, int, bool, tv::Mat&, const tv::Mat&) { NotThere(); }

}  // namespace portrait_ed
