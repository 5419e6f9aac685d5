// What follows from a caller's format alone: sizes, planes, checks, views and copies.
//
// Two ways to number the formats meet here. A picture carries a caller's code; the conversion number of that code
// chooses the rule for buffers (Belvista_MapFormat).
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "pixels/codes.h"
#include "platform/memory.h"

// A format's number for the functions below; 0 for an unknown code.
int32_t Belvista_MapFormat(uint32_t code);
// Bytes of one picture with these pitches; 0 for a number without a rule, or when the size leaves 32 bits.
int32_t Belvista_FormatBufferSize(int32_t width, int32_t height, int32_t number, const int32_t pitch[3]);
// Pitches of rows without gaps, rounded up to a multiple of `align` unless that is 0.
void Belvista_DefaultPitches(int32_t width, int32_t number, int32_t pitch[3], int32_t align, int32_t bytes_per_sample);
// Points `plane` into one buffer. 0: done; 2: no buffer; 3: a number without planes.
int32_t Belvista_SplitPlanes(int32_t width, int32_t height, int32_t number, uint8_t* base, const int32_t pitch[3],
                             uint8_t* plane[4]);
// Allocates one buffer for the picture from the heap (TMemFree(nullptr, plane[0]) gives it back). Returns its size, or
// 0. A first pitch of 1 or more means that the record's pitches hold.
int32_t Belvista_AllocImage(ImageDesc* picture, int32_t align);
// Copies a picture into one of the same format and size. The destination takes the source's pitches, unless one of its
// own is shorter: then rows are copied and each side keeps its pitches. Flag 1: both are one contiguous block.
// 0: done; 2: bad argument; 3: a format that cannot be copied.
int32_t Belvista_CopyImage(const ImageDesc* source, ImageDesc* destination, uint32_t flags);

namespace imgconv {

struct PlaneSize {
  int64_t row_bytes = 0;  // payload of a row
  int64_t rows = 0;
};

// Planes that a format has; 0 when the code has no layout here.
int PlaneCount(uint32_t format);
// Payload of one plane of a caller's picture: odd 4:2:0 pictures hold height / 2 rows of chroma.
PlaneSize PayloadOf(uint32_t format, int32_t width, int32_t height, int plane);

// True when the format is known, both sides are at least 1, every plane is there and no pitch is below its row.
bool IsComplete(const ImageDesc& picture);

void CopyPlane(const uint8_t* from, int64_t from_pitch, uint8_t* to, int64_t to_pitch, PlaneSize size);
// The row copier: the payload of every plane, each side with its own pitches. Both pictures are complete and of the
// same format and size; they may be the same one.
void CopyRows(const ImageDesc& source, const ImageDesc& destination);

// A part of a picture as one of its own. It starts on a whole chroma sample.
ImageDesc PartOf(const ImageDesc& picture, int32_t x, int32_t y, int32_t width, int32_t height);
inline ImageDesc RowsOf(const ImageDesc& picture, int32_t first, int32_t rows) {
  return PartOf(picture, 0, first, picture.width, rows);
}
// What the samples of one plane take up in a picture of whole chroma samples. Less than the payload for 0x805 only.
PlaneSize SamplesOf(uint32_t format, int32_t width, int32_t height, int plane);

// 0x605 is 0x601 with its chroma planes exchanged; a view of that kind, other formats as they are.
ImageDesc AsI420(const ImageDesc& picture);

// A picture of the library's own in 0x802: even pitch, (height + 1) / 2 rows of chroma, so that odd sides fit, too.
// Returns the pixels' owner, which is empty without memory or for a side below 1.
MemBlock<uint8_t> MakeWorkPicture(TMemHandle memory, int32_t width, int32_t height, ImageDesc* picture);

// The part of a caller's picture that has whole chroma samples: sides rounded down to a multiple of 2 (of 4 for 0x805).
// What the engine works on, in every format.
ImageDesc EvenPart(const ImageDesc& picture);

}  // namespace imgconv
