// Registers a function as a benchmark, by its wall-clock time.
#pragma once

#include <benchmark/benchmark.h>

#include <string>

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
