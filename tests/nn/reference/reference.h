// Every layer once more, in plain scalar loops: what the engine's layers must agree with.
#pragma once

#include "nn/cpu/net.h"

// Like nncpu::kLayerKinds; the shapes, checks and weights are the engine's, only the arithmetic is its own.
extern const nncpu::LayerKind* const kPlainKinds[nn::kKinds];
