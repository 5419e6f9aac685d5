// Where the irises of one face are, and the part of each that shows between the lids. Circles come from the tracker
// (QIRIS_SetEyeInfo); without them the picture is searched, once for a frame. Codes of the search, kNoFirstIris among
// them, are passed on, and leave no circles.
#pragma once

#include "irisdetect/irisdetect.h"
#include "makeup/context.h"

// Also turns the context's eye transforms to the face. Outputs may be null, and are written whenever there are circles.
Result QIRIS_FindCircles(MakeupContext* context, IrisCircle* first, IrisCircle* second);
// The eye masks inside the circles, each over its circle's box. They stay the context's.
Result QIRIS_Detect(MakeupContext* context, MkMask* first, MkMask* second);
