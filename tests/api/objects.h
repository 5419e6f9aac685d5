// What the tests of both objects share.
#pragma once

#include <cstddef>
#include <filesystem>
#include <iterator>
#include <memory>
#include <string_view>

#include "api/face_analysis.h"
#include "belvista/belvista.h"
#include "support/process_memory.h"

struct Releaser {
  void operator()(Belvista_Algorithm* object) const { object->Release(); }
};

// A line of the system's account of this process's memory; -1 when nobody tells, and where an emulator or a sanitiser
// has much of its own.
inline int64_t KiB([[maybe_unused]] std::string_view line,
                   [[maybe_unused]] const char* account = "/proc/self/smaps_rollup") {
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  return MemoryLine(line, account);
#else
  return -1;
#endif
}

// How many files this process has open.
inline std::ptrdiff_t OpenFiles() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

// Hands out what the test put there before the picture.
class Findings : public FaceAnalysis {
 public:
  explicit Findings(const FaceFindings* found) : found_(found) {}
  int32_t Start() override { return 0; }
  void Stop() override {}
  int32_t Find(const ImageDesc&, uint32_t, FaceFindings* found) override { return *found = *found_, 0; }

 private:
  const FaceFindings* found_;
};
