// A back end that could draw a whole warp on an accelerator. There is none: the renderer always draws by itself.
#pragma once

#include "tv/tv.h"

namespace portrait_ed {

class Upsampling {
 public:
  virtual ~Upsampling() = default;
  virtual bool init() { return false; }
  // True when `to` has been drawn: `shift` holds for each node, 1 << level pixels apart, how far its source lies off.
  virtual bool run(tv::FourccBuffer&, const tv::FourccBuffer&, tv::Rect /*from*/, tv::Rect /*to*/, int /*level*/,
                   const tv::Mat& /*shift*/) {
    return false;
  }
};

}  // namespace portrait_ed
