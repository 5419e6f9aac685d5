// Where a face's features lie to each other, over plain arrays of points: turns of the head, room beside a feature, and
// the bodies of geometry/preparation.h.
//
// Ratios are in units, the unit being the mean length of the nose bridge's three parts. On a face whose bridge has no
// length every ratio is kNoRoom, which closes all gates. Landmarks are those of face/landmarks.h.
#pragma once

#include "face/landmarks.h"
#include "portrait_ed/geometry/lines.h"
#include "portrait_ed/geometry/preparation.h"

namespace portrait_ed {

using face::landmarks::Run, face::landmarks::kLandmarks;

inline constexpr double kNoRoom = -1e30;

double meanBridgeSegmentLength(const Point2f* points);
inline double ratioTo(double unit, double distance) { return unit > 1e-12 ? distance / unit : kNoRoom; }

// yawRatio (-1 to 1, positive where the nose nears the image-left cheek), but not below 0.
double positiveYawRatio(const Point2f* points);
// What a turned head leaves of its far side: from the nose to the inner eye corner (landmark 63), and from the cheek to
// the nose (85).
double gapRatio63(const Point2f* points);
double gapRatio85(const Point2f* points);

// Is an upper lid nearer than a tenth of the unit to its brow, or beyond it?
bool browTooClose(const Point2f* points);

// Weights from 0 to 1: upper lids well below their brows, open eyes, lips that aren't thin.
float clearanceWeight59(const Point2f* points);
float clearanceWeight71(const Point2f* points);
float gapWeight60(const Point2f* points);
float gapWeight72(const Point2f* points);
float clearanceWeight95(const Point2f* points);
float clearanceWeight101(const Point2f* points);
float minClearanceWeight(const Point2f* points);  // of both lips

// The preparation of a face.
int classifyRotation(const Point2f* landmarks, int* variant, const float pose[3]);
double contourClearanceRatio(const Point2f* landmarks, FaceMeasures& face);
// Covering of the landmarks, and behind them of the points built up to the cheeks, which is worked out here.
inline constexpr int kShelterCount = 199;
void extendShelterFlags(float values[kShelterCount]);
void regionShelterRatios(float out[4], const float values[kShelterCount]);
void applyBorderClearanceFactors(float factors[kFactorCount], const Point2f* dense, int width, int height);
void computeImageBorderWeights(const Point2f* dense, int width, int height, FaceMeasures& face);
void gateLevelsByFace(float factors[kFactorCount], const Point2f* landmarks, int width, int height,
                      const float pose[3]);

// Left for right, for Point2f and float. From kShelterCount rows on, the built points up to the cheeks change places,
// too.
template <typename T>
void mirrorRows(T* rows, int count);

}  // namespace portrait_ed
