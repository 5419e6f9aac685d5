// Where the irises of one face are: circles given by the tracker or found in the picture, and the part of each that
// shows between the lids. Not there yet: every call answers kErrorNotThere.
#pragma once

#include "makeup/context.h"

Result QIRIS_FindCircles(MakeupContext* context, IrisCircle* first, IrisCircle* second);
Result QIRIS_Detect(MakeupContext* context, MkMask* first, MkMask* second);  // stay the context's
