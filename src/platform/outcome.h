// One face, eye or spot that cannot be treated does not stop the others.
#pragma once

#include "platform/result.h"

// Gathers what treating each of them gave: 0 when one went well or there was none, else the first code. A lack of
// memory is always told.
class Outcome {
 public:
  void Add(Result result) {
    treated_ = treated_ || result == kOk;
    if (first_ == kOk || result == kErrorNoMemory) first_ = result;
  }
  Result result() const { return treated_ && first_ != kErrorNoMemory ? Result(kOk) : first_; }

 private:
  Result first_ = kOk;
  bool treated_ = false;
};
