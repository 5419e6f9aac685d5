// The analysis of one face's skin, step by step. All planes have the working size, and points are in its pixels.
#pragma once

#include <algorithm>

#include "corvane/marks.h"
#include "face/landmarks.h"
#include "features/facecolor/context.h"
#include "kit/geometry.h"

namespace facecolor {

// Moved away from `other` by a part of their distance.
inline kit::Point Beyond(kit::Point p, kit::Point other, int32_t divisor) { return p + (p - other) / divisor; }

struct FacePoints {
  kit::Point at[95];
  const kit::Point& operator[](int landmark) const { return at[face::landmarks::In95(landmark)]; }
};

enum class Clamp { kNo, kYes };
void FillPolygon(BK_Plane* plane, std::initializer_list<kit::Point> corners, uint8_t value, Clamp clamp = Clamp::kYes);

// Clears `mask` outside the jaw line and a disc over the forehead.
Result FaceColor_JawRegionMask(TMemHandle memory, const FacePoints& points, bool wide_forehead, BK_Plane* mask);
// The same with an even jaw line, and without brows, eyes, nose and mouth.
Result FaceColor_BareSkinMask(TMemHandle memory, const FacePoints& points, BK_Plane* mask);

enum class MarkKind { kFine, kCoarse, kFaint };
// 255 on marks of `contrast` that are darker than their surroundings.
Result FaceColor_DetectMarks(TMemHandle memory, const BK_Plane& contrast, MarkKind kind, int64_t roll, BK_Plane* marks);

// Each from 60 to 100.
struct SkinScores {
  int64_t skin, texture;
};
// Leaves 100 on fine marks, 90 on other coarse marks, 255 elsewhere in the region and 0 outside it in `fine`.
Result FaceColor_SkinScore(TMemHandle memory, const BK_Plane& region, BK_Plane* fine, BK_Plane* coarse,
                           SkinScores* out);
// `counted` (may be null) gets the lines that count, as JudgedSkin has them.
Result ScoreLines(TMemHandle memory, const BK_Plane& grey, const BK_Plane& face, const FacePoints& points, int64_t roll,
                  int64_t* out, BK_Plane* counted);
// `bands` (may be null) gets the outline of the band under each eye.
Result FaceColor_UnderEyeScore(TMemHandle memory, const BK_Image& image, const kit::Point points[95], int64_t* out,
                               MemBlock<kit::Point>* bands);
// How many coarse marks forehead, nose, both cheeks and chin have: 0 (none) to 4. `labels` is 255 in the face.
void GradeRegions(const FacePoints& points, const BK_Plane& marks, BK_Plane* labels, int64_t levels[5]);

}  // namespace facecolor
