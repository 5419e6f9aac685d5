// The editor behind portrait_ed.h: what all faces share, and what is known of each face.
//
// prepareFaces measures the faces and lays a template over each; renderFaces moves and draws them. Whatever fails below
// throws tv::ErrorCode.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "platform/workers.h"
#include "portrait_ed/auto_reshape/models.h"
#include "portrait_ed/geometry/preparation.h"
#include "portrait_ed/modifiers/modifiers.h"
#include "portrait_ed/names.h"
#include "portrait_ed/portrait_ed.h"
#include "portrait_ed/warp/deformer.h"
#include "portrait_ed/warp/upsampling.h"

namespace portrait_ed {

// How a face is mirrored so that all turn to one side. Left and right landmarks trade places, too.
enum class Flip { kNone = -1, kDown = 0, kAcross = 1 };

struct FaceState {
  tv::Mat inputLandmarks;      // as given; a preview knows the face by them
  tv::Mat landmarks;           // steadied in previews
  tv::Mat canonicalLandmarks;  // mirrored by `flip`, as all points below
  Flip flip = Flip::kNone;
  float pose[3] = {};              // roll, yaw by the landmarks, adjusted pitch; degrees
  bool useReshapeWeights = false;  // automatic reshaping moves the jaw and the mouth only
  LandmarkSmoother stabilizer;
  AutoReshapeState autoReshape;

  int rotationClass = -1, variant = -1;
  tv::RefPtr<PredefinedDeformer> deformer;
  tv::RefPtr<PredefinedDeformerData> deformerData;

  Eigen::Matrix2f toNormalizedMatrix;  // points as rows: (x, y) * matrix + offset lies over the mean face
  Eigen::RowVector2f toNormalizedOffset;
  tv::Mat densePoints, contourPoints;
  FaceMeasures measures;
  float featureGain[kFactorCount], secondaryGain[kFactorCount];
};

class PortraitEditor {
 public:
  PortraitEditor();  // throws cereal::Exception when the templates can't be read

  AutoReshapeModels autoModels;
  ShapeModifierSet modifiers;
  std::array<std::string, kFactorCount> shapeNames, lightNames;
  tv::RefPtr<Upsampling> upsampling = tv::makeRef<Upsampling>();
  std::array<tv::RefPtr<PredefinedDeformer>, 5> deformers;  // for classes 0 to 3, and for a face that looks down

  // Of the last preparation.
  int imageWidth = 0, imageHeight = 0;
  bool preview = false;
  std::vector<tv::RefPtr<FaceState>> faces;

 private:
  platform::WorkerLease lease_;  // keeps the workers from loop to loop
};

int prepareFaces(PortraitEditor* editor, const FaceInput* in, int mode);
int renderFaces(PortraitEditor* editor, ImageDesc* dst, const ImageDesc* src, const FaceLevels* levels,
                int render_version);

// Fades the levels by what the face allows, and adds the key of the modifier that fits the face.
void prepareRenderLevels(FaceState& face, const PortraitEditor& editor, ParamMap& params);
// Moves one face by its levels and draws it.
void buildRenderModifiers(FaceState& face, PortraitEditor& editor, tv::FourccBuffer& dst, const tv::FourccBuffer& src,
                          ParamMap& params, int render_version);
// There and back: from the picture to the canonical frame, and from there to the picture.
tv::Mat flipFacePoints(Flip flip, const tv::Mat& points, int width, int height);

// Logs the text as an error and answers kInvalidArgument.
int refuse(const std::string& text, int line = __builtin_LINE());

}  // namespace portrait_ed
