#include "portrait_ed/modifiers/modifiers.h"

#include "tv/check.h"

namespace portrait_ed {
namespace {

[[noreturn]] void NotThere() { tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented); }

}  // namespace

void ShapeModifierSet::reset() { NotThere(); }
void ShapeModifierSet::registerAll() { NotThere(); }
bool ShapeModifierSet::applyAll(tv::Mat&, const ParamMap&, const FaceMeasures&) const { NotThere(); }

}  // namespace portrait_ed
