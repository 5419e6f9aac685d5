// Pictures of the application: which ones can be processed, and the way between their formats and the one format that
// the engine works in. Both objects use it.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "imgconv/convert.h"
#include "platform/memory.h"

enum class Road : uint8_t {
  kRefused,    // unknown: nothing is written
  kCopied,     // cannot be retouched
  kDirect,     // the engine works on it as it is
  kConverted,  // through 0x802
};
Road RoadOf(uint32_t format);

// What Process answers before any work, from the two records alone: 0, kPublicInvalidArgument, kErrorOtherWidth or
// kPublicCannotProcess. Nothing is written.
int32_t CheckPictures(const ImageDesc* source, const ImageDesc* destination, bool one_format);
// Copies between pictures of one known format and size when both are complete; else nothing happens. True: copied.
bool CopyIfAlike(const ImageDesc& source, const ImageDesc& destination);

// A picture of the same format and size, whose rows start on even bytes. Empty without memory.
MemBlock<uint8_t> MakeAlike(const ImageDesc& picture, ImageDesc* out);

// True when a byte belongs to both pictures.
bool ShareMemory(const ImageDesc& one, const ImageDesc& other);

// True for two formats with red, green and blue in bytes of their own.
bool OnlyOrderDiffers(uint32_t from, uint32_t to);
// Copies between two such pictures of one size. Alpha is 255 where the source has none.
void Reorder(const ImageDesc& source, const ImageDesc& destination);

// True when the picture has a part with whole chroma samples to work on.
inline bool HasEvenPart(const ImageDesc& picture) {
  const ImageDesc part = imgconv::EvenPart(picture);
  return part.width > 0 && part.height > 0;
}

// The largest part that has whole chroma samples in both formats; both records become views of it.
void ShareEvenPart(ImageDesc* one, ImageDesc* other);
// Fills the last columns and rows, which lie outside `part`, with their neighbours.
void FillEdges(const ImageDesc& picture, const ImageDesc& part);

// Converts through one context, which is made when first needed. Results: 0, kErrorNoMemory, or the conversion's code.
class Bridge {
 public:
  Bridge() = default;
  ~Bridge() { Release(); }
  Bridge(const Bridge&) = delete;
  Bridge& operator=(const Bridge&) = delete;
  void Release();

  // Between any processed format and a 0x802 picture of the same size, both ways.
  int32_t ToWork(const ImageDesc& picture, ImageDesc work);
  int32_t FromWork(const ImageDesc& work, ImageDesc picture);
  // Adds what happened between `before` and `after` to the source.
  int32_t MergeHome(const ImageDesc& source, const ImageDesc& before, const ImageDesc& after, ImageDesc destination);

 private:
  ImgConvContext* Context();
  ImgConvContext* context_ = nullptr;
};
