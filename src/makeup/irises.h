// Where the irises of one face are, and the part of each that shows between the lids. Circles come from the tracker
// (QIRIS_SetEyeInfo). The picture itself is not searched yet: without circles both irises count as not found.
#pragma once

#include "makeup/context.h"

// Answers for irises that were not found; added up for both.
inline constexpr int kFirstIrisMissing = 0x1000, kSecondIrisMissing = 0x2000;

// Also turns the context's eye transforms to the face. Outputs may be null, and are written whenever there are circles.
Result QIRIS_FindCircles(MakeupContext* context, IrisCircle* first, IrisCircle* second);
// The eye masks inside the circles, each over its circle's box. They stay the context's.
Result QIRIS_Detect(MakeupContext* context, MkMask* first, MkMask* second);
