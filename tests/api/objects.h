// What the tests of both objects share.
#pragma once

#include <memory>

#include "api/face_analysis.h"
#include "belvista/belvista.h"

struct Releaser {
  void operator()(Belvista_Algorithm* object) const { object->Release(); }
};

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
