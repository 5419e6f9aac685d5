// Cuts a picture's rows into stripes and runs them on a conversion context.
#pragma once

#include <cstdint>
#include <type_traits>

struct ImgConvContext;

namespace imgconv {

// Calls run(argument, first, end) for stripes that start on multiples of `unit` rows; without a context once for all
// rows. Returns the first result that isn't 0.
using StripeFunction = int32_t (*)(void* argument, int32_t first, int32_t end);
int32_t RunStripes(ImgConvContext* context, int32_t height, int32_t unit, StripeFunction run, void* argument);

template <typename Job>
int32_t InStripes(ImgConvContext* context, int32_t height, int32_t unit, Job&& job) {
  return RunStripes(
      context, height, unit,
      [](void* argument, int32_t first, int32_t end) -> int32_t {
        return (*static_cast<std::remove_reference_t<Job>*>(argument))(first, end);
      },
      &job);
}

}  // namespace imgconv
