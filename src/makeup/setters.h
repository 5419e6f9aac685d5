// What the setters of all makeup do: refuse a missing context, and keep a value in a feature's block of it.
#pragma once

#include <algorithm>
#include <type_traits>

#include "makeup/context.h"

namespace makeup {

template <typename Block, typename Value>
Result Set(MakeupContext* context, Block MakeupContext::*block, Value Block::*field,
           std::type_identity_t<Value> value) {
  if (context == nullptr) return kErrorInvalidArgument;
  (context->*block).*field = value;
  return kOk;
}

template <typename Block>
Result SetShape(MakeupContext* context, Block MakeupContext::*block, MkTemplate Block::*field,
                const MakeupTemplate* shape) {
  if (context == nullptr) return kErrorInvalidArgument;
  return SetTemplate(&((context->*block).*field), shape);
}

// One value for each layer; how many there are counts for the whole block.
template <typename Block, typename Value>
Result SetLayers(MakeupContext* context, Block MakeupContext::*block, Value (Block::*layers)[4], const Value* values,
                 int64_t count) {
  if (context == nullptr || values == nullptr) return kErrorInvalidArgument;
  if (count < 1 || count > 4) return kErrorLayerCount;
  std::copy_n(values, count, (context->*block).*layers);
  (context->*block).layerCount = count;
  return kOk;
}
template <typename Block>
Result SetEveryLayer(MakeupContext* context, Block MakeupContext::*block, int64_t level) {
  if (context == nullptr) return kErrorInvalidArgument;
  std::fill_n((context->*block).levels, 4, level);
  return kOk;
}

}  // namespace makeup
