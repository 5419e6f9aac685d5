// Graph cuts that let a mask end at the picture's edges.
#pragma once

#include "skinmask/colour_model.h"

namespace skinmask {

// Turns a soft mask into 255 and 0. `outside` tells how far each pixel lies outside the face's figures; it draws to the
// background. On failure the mask stays: kSkinMaskFlatFrame when it holds no skin, kSkinMaskTooLarge.
Result SkinMask_GraphCutRefine(TMemHandle memory, const FacePicture& picture, const int32_t* outside, BK_Plane* mask);

// How often each colour was seen on skin and elsewhere, in 32 steps a component; 16 of blue, green and red.
class SkinCutModel {
 public:
  // Of the pixels whose mask is 255, and of those where it is 0. Empty without memory.
  SkinCutModel() = default;
  SkinCutModel(TMemHandle memory, const FacePicture& picture, const BK_Plane& mask);
  explicit operator bool() const { return static_cast<bool>(skin_.bins) && static_cast<bool>(other_.bins); }

  // Adds seven eighths of what was counted before.
  void AddFaded(const SkinCutModel& before);
  // Adds the skin of `kept` and takes over its other colours.
  void Join(const SkinCutModel& kept);
  // How unlike skin, and unlike anything else, a colour is: 0 to about 15.
  struct Unlike {
    int32_t skin, other;
  };
  Unlike Judge(uint8_t y, uint8_t u, uint8_t v) const;

 private:
  int64_t BinOf(uint8_t y, uint8_t u, uint8_t v) const {
    const int drop = 8 - bits_;
    return (int64_t{y >> drop} << bits_ | u >> drop) << bits_ | v >> drop;
  }
  struct Side {
    MemBlock<int64_t> bins;
    int64_t total = 0;
  };
  int bits_ = 0;
  Side skin_, other_;
};

// Follows a mask (255 and 0) to the next frame: only a band along its borders is decided anew. Masks have at least
// 5 x 5 pixels.
Result SkinMask_GraphCutBand(TMemHandle memory, const FacePicture& picture, const BK_Plane& last,
                             const SkinCutModel& colours, BK_Plane* mask);

// ln of a whole number, from a table; 0 below 2.
float SkinMath_LnInt(int64_t value);

}  // namespace skinmask
