#include "portrait_ed/geometry/preparation.h"

#include "tv/check.h"

namespace portrait_ed {
namespace {

[[noreturn]] void NotThere() { tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented); }

}  // namespace

double yawRatio(const Point2f*) { NotThere(); }
void mirrorLandmarks(tv::Mat&, const tv::Mat&) { NotThere(); }
int classifyRotation(const tv::Mat&, int*, const float[3]) { NotThere(); }
double contourClearanceRatio(const tv::Mat&, FaceMeasures&) { NotThere(); }
void extendShelterFlags(tv::Mat&, const tv::Mat&, int) { NotThere(); }
void regionShelterRatios(float[4], const tv::Mat&) { NotThere(); }
void applyBorderClearanceFactors(float[33], const tv::Mat&, int, int) { NotThere(); }
void computeImageBorderWeights(const tv::Mat&, int, int, FaceMeasures&) { NotThere(); }
void gateLevelsByFace(float[33], const tv::Mat&, int, int, const float[3]) { NotThere(); }
tv::Mat matSubtract(const tv::Mat&, const tv::Mat&) { NotThere(); }
tv::Mat matAdd(const tv::Mat&, const tv::Mat&) { NotThere(); }
tv::Mat matScale(const tv::Mat&, float) { NotThere(); }
bool LandmarkSmoother::update(const tv::Mat&) { NotThere(); }

}  // namespace portrait_ed
