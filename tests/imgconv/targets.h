// Runs a test once for every vector target that this processor has.
#pragma once

#include <gtest/gtest.h>

#include "hwy/targets.h"

namespace test {

template <typename Body>
void ForEachTarget(Body body) {
  const int64_t all = hwy::SupportedTargets();
  for (int64_t rest = all; rest != 0; rest &= rest - 1) {
    const int64_t target = rest & -rest;
    SCOPED_TRACE(hwy::TargetName(target));
    hwy::SetSupportedTargetsForTest(target);
    body();
    if (testing::Test::HasFatalFailure()) break;
  }
  hwy::SetSupportedTargetsForTest(0);
}

}  // namespace test
