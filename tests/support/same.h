// For tests that compare whole pictures: EXPECT_TRUE(Same(one, other)) says where they differ.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>

// Takes bytes, pixels or other numbers that stand one behind the other.
template <typename One, typename Other>
testing::AssertionResult Same(const One& one, const Other& other) {
  const auto [shorter, longer] = std::minmax({one.size(), other.size()});
  size_t first = shorter, differ = longer - shorter;
  for (size_t i = shorter; i-- > 0;)
    if (one[i] != other[i]) first = i, ++differ;
  if (differ == 0) return testing::AssertionSuccess();
  testing::AssertionResult result = testing::AssertionFailure();
  result << differ << " of " << longer << " differ, the first is number " << first;
  return first < shorter ? result << ": " << +one[first] << " and " << +other[first] : result;
}
