// Registers a function as a benchmark, by its wall-clock time.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/result.h"

// Stops the program at a failure: the time of what did not happen means nothing.
inline void Must(Result result) {
  if (result == kOk) return;
  std::fprintf(stderr, "a benchmark fails: result %lld\n", static_cast<long long>(result));
  std::abort();
}

template <typename Function>
void Measure(const std::string& name, Function function) {
  benchmark::RegisterBenchmark(name.c_str(),
                               [function](benchmark::State& state) {
                                 for (auto _ : state) function();
                               })
      ->Unit(benchmark::kMillisecond)
      ->UseRealTime()
      ->MinTime(0.2);
}
