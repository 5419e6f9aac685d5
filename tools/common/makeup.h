// A makeup context for as long as a scene lives.
#pragma once

#include "makeup/makeup.h"

class OwnedMakeup {
 public:
  OwnedMakeup() { static_cast<void>(MK_Create(nullptr, &context_)); }
  ~OwnedMakeup() { MK_Destroy(context_); }
  OwnedMakeup(const OwnedMakeup&) = delete;
  OwnedMakeup& operator=(const OwnedMakeup&) = delete;
  MakeupContext* get() const { return context_; }

 private:
  MakeupContext* context_ = nullptr;
};
