// Conversion between pixel formats.
//
//   context = CVT_Create(nullptr)                   for conversions on several cores; one at a time
//   imgconv::ConvertAny(context, &source, &work, 255)    any pair this library knows
//   ... retouch a copy of `work` ...
//   imgconv::MergeChange(context, &source, &work, &retouched, &destination)   home without a trace of the way
//   CVT_Destroy(nullptr, context)
//
// Source and destination have the same size; an odd 4:2:0 picture made from RGB has room for (height + 1) / 2 rows of
// chroma. Results: 0 done; -1 a null argument or plane; -2 no such pair, another size, a size below the pair's minimum,
// or a pitch below the row. After a refusal nothing is written. Pairs with 0x805 may also answer kNoScratch.
#pragma once

#include <cstdint>

#include "imgconv/formats.h"
#include "platform/memory.h"

struct ImgConvContext;

ImgConvContext* CVT_Create(TMemHandle memory);  // null without memory
int32_t CVT_Destroy(TMemHandle memory, ImgConvContext* context);

namespace imgconv {

constexpr int32_t kNoScratch = 4;  // no memory for a scratch row

// Every pair of the library, in stripes on the context's workers, or on this thread alone without a context.
int32_t ConvertAny(ImgConvContext* context, const ImageDesc* source, ImageDesc* destination, uint8_t alpha = 255);

// Brings a retouched picture home. `before` and `after` are the 0x802 pictures before and after the retouch, of the
// source's size or of its even part. The destination has the source's format and size and may be the same buffer.
// Every component becomes source + after - before; where both agree, the source's bytes stay, alpha always.
int32_t MergeChange(ImgConvContext* context, const ImageDesc* source, const ImageDesc* before, const ImageDesc* after,
                    ImageDesc* destination);

}  // namespace imgconv

// The 48 pairs that run in stripes. `alpha` points to the alpha byte for formats that have one; null means 255.
int32_t CVT_Convert(ImgConvContext* context, const ImageDesc* source, ImageDesc* destination, const uint8_t* alpha);
// The slot of a pair, 0 to 47, or -1.
int32_t CVT_GetKernelIndex(const ImageDesc* source, const ImageDesc* destination);

// 91 pairs on the calling thread, without a context.
int32_t CVT_ConvertDirect(const ImageDesc* source, ImageDesc* destination, uint8_t alpha);
