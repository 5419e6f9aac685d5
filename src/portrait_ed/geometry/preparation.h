// Measures of one face, taken once for each picture: how far it is turned, what covers it, how near it is to the
// picture's border, and how much of each feature it may therefore get.
//
// Landmarks are float matrices of 122 rows and two columns, dense points of 288. `pose` is the adjusted one of the
// face's preparation: roll, yaw, pitch in degrees. Sizes are those of the whole picture.
#pragma once

#include <vector>

#include "portrait_ed/names.h"
#include "portrait_ed/types.h"
#include "tv/tv.h"

namespace portrait_ed {

// Below 0 when the nose is nearer to the contour at the image's right.
double yawRatio(const Point2f* points);
// Trades the rows of left and right; coordinates stay. Also for one column with a value for each landmark.
void mirrorLandmarks(tv::Mat& out, const tv::Mat& in);
// Class 0 (frontal) to 3; `variant` 0 for a frontal face that looks down, else -1.
int classifyRotation(const tv::Mat& landmarks, int* variant, const float pose[3]);
double contourClearanceRatio(const tv::Mat& landmarks, FaceMeasures& face);
void extendShelterFlags(tv::Mat& out, const tv::Mat& column, int unused);
void regionShelterRatios(float out[4], const tv::Mat& extended);
void applyBorderClearanceFactors(float factors[kFactorCount], const tv::Mat& dense, int width, int height);
void computeImageBorderWeights(const tv::Mat& dense, int width, int height, FaceMeasures& face);
void gateLevelsByFace(float factors[kFactorCount], const tv::Mat& landmarks, int width, int height,
                      const float pose[3]);

tv::Mat matSubtract(const tv::Mat& a, const tv::Mat& b);
tv::Mat matAdd(const tv::Mat& a, const tv::Mat& b);
tv::Mat matScale(const tv::Mat& a, float factor);

// Steadies the landmarks of one face over the frames of a video.
class LandmarkSmoother {
 public:
  // False when the face is new or has jumped: then there is nothing smoothed.
  bool update(const tv::Mat& landmarks);
  tv::Mat smoothed;

 private:
  std::vector<Point2f> history_;
  double scale_ = 0;
  Point2f anchor_ = {};
};

}  // namespace portrait_ed
