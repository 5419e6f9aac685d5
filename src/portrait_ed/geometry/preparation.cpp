#include <algorithm>

#include "face/landmarks.h"
#include "portrait_ed/geometry/measures.h"
#include "portrait_ed/names.h"

namespace portrait_ed {

using namespace face::landmarks;
namespace {

// The far corner of the mouth with its neighbours, the inner corner among them.
constexpr std::initializer_list<int> kFarMouthCorner = {94, 93, 105, 104, 103};

// Covering of the built points: from two points' values, in this order.
struct ShelterRow {
  uint8_t out, a, b;
  float share;
};
constexpr ShelterRow shelterInterpolationTable[] = {
    {122, 42, 47, 0.5f},   {123, 122, 115, 0.5f}, {124, 42, 81, 0.5f},   {125, 47, 92, 0.5f},   {126, 42, 122, 0.5f},
    {127, 124, 123, 0.5f}, {128, 81, 115, 0.5f},  {129, 82, 116, 0.5f},  {130, 83, 117, 0.5f},  {131, 84, 118, 0.5f},
    {132, 122, 47, 0.5f},  {133, 123, 125, 0.5f}, {134, 115, 92, 0.5f},  {135, 116, 91, 0.5f},  {136, 117, 90, 0.5f},
    {137, 118, 89, 0.5f},  {138, 118, 85, 0.5f},  {139, 118, 88, 0.5f},  {140, 93, 9, 0.25f},   {141, 94, 94, 0.25f},
    {142, 95, 86, 0.25f},  {143, 96, 119, 0.25f}, {144, 97, 87, 0.25f},  {145, 98, 98, 0.25f},  {146, 99, 27, 0.25f},
    {147, 100, 23, 0.25f}, {148, 101, 21, 0.25f}, {149, 102, 18, 0.25f}, {150, 103, 15, 0.25f}, {151, 104, 13, 0.25f},
    {152, 102, 17, 0.66f}, {153, 102, 18, 0.66f}, {154, 102, 19, 0.66f}, {155, 0, 57, 0.5f},    {156, 155, 57, 0.5f},
    {157, 63, 82, 0.5f},   {158, 83, 84, 0.5f},   {159, 86, 84, 0.5f},   {160, 93, 94, 0.5f},   {161, 66, 157, 0.5f},
    {162, 161, 158, 0.5f}, {163, 162, 84, 0.5f},  {164, 163, 159, 0.5f}, {173, 2, 2, 0},        {174, 4, 4, 0},
    {175, 5, 5, 0},        {176, 7, 7, 0},        {165, 161, 67, 0.5f},  {166, 165, 162, 0.5f}, {167, 166, 163, 0.5f},
    {168, 164, 167, 0.5f}, {169, 173, 165, 0.5f}, {170, 174, 166, 0.5f}, {171, 175, 167, 0.5f}, {172, 176, 168, 0.5f},
    {177, 36, 75, 0.5f},   {178, 177, 75, 0.5f},  {179, 69, 91, 0.5f},   {180, 90, 89, 0.5f},   {181, 88, 89, 0.5f},
    {182, 98, 99, 0.5f},   {183, 78, 179, 0.5f},  {184, 183, 180, 0.5f}, {185, 89, 184, 0.5f},  {186, 185, 181, 0.5f},
    {187, 77, 183, 0.5f},  {188, 184, 187, 0.5f}, {189, 185, 188, 0.5f}, {190, 189, 186, 0.5f}, {195, 34, 34, 0},
    {196, 33, 33, 0},      {197, 31, 31, 0},      {198, 30, 30, 0},      {191, 187, 195, 0.5f}, {192, 188, 196, 0.5f},
    {193, 189, 197, 0.5f}, {194, 190, 198, 0.5f},
};

// To the picture's border: positive inside, negative outside.
float borderDistance(Point2f p, int width, int height) {
  return std::min({p.x, p.y, float(width) - p.x, float(height) - p.y});
}

// A quarter sine: 0 up to `none`, 1 from `full` on.
double sineRise(double value, double none, double full) {
  return std::sin(linearStep((value - none) / (full - none)) * 1.5707963267948966);
}

struct BorderGroup {
  std::initializer_list<std::pair<int, int>> runs;  // first and last row
  double none, full;
};

double borderWeight(const Point2f* dense, int width, int height, const BorderGroup& group) {
  float nearest = std::numeric_limits<float>::max();
  for (const auto& [first, last] : group.runs) {
    for (int i = first; i <= last; ++i) nearest = std::min(nearest, borderDistance(dense[i], width, height));
  }
  return sineRise(ratioTo(meanBridgeSegmentLength(dense), nearest), group.none, group.full);
}

}  // namespace

int classifyRotation(const Point2f* p, int* variant, const float pose[3]) {
  *variant = -1;
  const double unit = meanBridgeSegmentLength(p), yaw = positiveYawRatio(p);
  if (yaw < 0.27) {
    const Polyline chin = gatherRun(p, kChin - 2, kChin + 2);
    const double lip_to_chin = ratioTo(unit, distanceToPolyline(chin, p[kLowerLipBottom]));
    if (lip_to_chin < 0.35 || (lip_to_chin < 0.6 && std::abs(pose[2]) > 22)) *variant = 0;
    return 0;
  }
  const double cheek_to_nose = gapRatio85(p);
  // A head turned by 15 degrees shows both corners of the mouth, even where the far eye comes close to the nose.
  const double least_gap = yaw < 0.5 ? 0.1 : 0.2;
  if (yaw < 0.67 && gapRatio63(p) > least_gap && cheek_to_nose > 0.1 &&
      ratioTo(unit, smallestDistance(gatherRun(p, kJaw[7], kJaw[16]), gatherPoints(p, kFarMouthCorner))) > 0.15) {
    return 1;
  }
  const bool nose_before_cheek = distanceToPolyline(gatherRun(p, kJaw[4], kJaw[10]), p[kNoseTip]) > 0;
  return nose_before_cheek && yaw < 0.85 && cheek_to_nose > -2 ? 2 : 3;
}

double contourClearanceRatio(const Point2f* p, FaceMeasures& face) {
  const double room = smallestDistance(gatherRun(p, kJaw[7], kJaw[15]), gatherPoints(p, kFarMouthCorner));
  face.lastContourClearanceRatio = ratioTo(meanBridgeSegmentLength(p), room);
  return face.lastContourClearanceRatio;
}

void extendShelterFlags(float* extended) {
  for (const ShelterRow& row : shelterInterpolationTable) {
    extended[row.out] = extended[row.a] + (extended[row.b] - extended[row.a]) * row.share;
  }
}

void regionShelterRatios(float out[4], const float* extended) {
  constexpr Run kRegions[4] = {kNose, {kJaw[14], 9}, {kMouthLeft, 18}, {155, 44}};  // the last: cheeks
  for (int region = 0; region < 4; ++region) {
    double sum = 0;
    for (int i = 0; i < kRegions[region].count; ++i) sum += extended[kRegions[region][i]];
    out[region] = float(sum / kRegions[region].count);
  }
}

void applyBorderClearanceFactors(float factors[kFactorCount], const Point2f* dense, int width, int height) {
  auto weight = [&](std::initializer_list<std::pair<int, int>> runs, double none = 0.6, double full = 1.3) {
    return borderWeight(dense, width, height, {runs, none, full});
  };
  const double chin = weight({{kChin - 2, kChin + 2}});
  const float whole = float(std::min({weight({{kJaw1, kChin}}), chin, weight({{kChin + 1, kJaw2}})}));
  factors[kChinLengthen] *= float(chin);
  factors[kLipPlump] *= float(weight({{93, 94}, {98, 100}, {104, 104}}));
  factors[kForeheadLengthen] *= float(weight({{273, 273}, {275, 275}, {277, 279}, {281, 281}, {283, 283}}, 0.1, 0.6));
  factors[kChinSlender] *= float(weight({{4, 32}}));
  factors[kChinAdjustment] *= float(weight({{10, 25}, {230, 245}}));
  for (Factor factor : {kCheekSlender, kFaceShrink, kFaceSlender, kAutoFaceReshape}) factors[factor] *= whole;
}

void computeImageBorderWeights(const Point2f* dense, int width, int height, FaceMeasures& face) {
  const float near = float(distance(dense[kChin], dense[kChin + 1]));
  for (int i = 0; i < kDenseCount; ++i) {
    const float room = borderDistance(dense[i], width, height);
    float weight = 0;
    if (room > near) weight = room > 2.5f * near ? 1 : (room - near) / (2 * near);
    face.imageBorderWeights[i] = weight;
  }
}

}  // namespace portrait_ed
