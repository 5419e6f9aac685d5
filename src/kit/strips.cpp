#include "kit/strips.h"

#include <algorithm>

#include "imgconv/rows.h"

namespace kit {
namespace {

bool IsTriple(const pixels::Layout& layout) { return layout.components == 3 && layout.row_bytes[0] == 6; }
bool IsQuad(const pixels::Layout& layout) {
  return layout.planes == 1 && layout.components == 3 && layout.component[0].period == 2;
}

uint8_t* At(const pixels::View& pixels, int plane, int64_t x, int64_t y) {
  return pixels.plane[plane] + y * pixels.pitch[plane] + RowBytes(*pixels.layout, plane, x);
}

int Index(const pixels::Layout& layout, int component) { return layout.blue_first ? 2 - component : component; }

// Of `count` pixels the first that come in pairs with a chroma sample each.
int64_t Paired(const pixels::View& pixels, int64_t x, int64_t y, int64_t count) {
  const pixels::Layout& layout = *pixels.layout;
  const bool own_row = layout.chroma_y == 0 || y < (pixels.height & ~int64_t{1});
  if (layout.chroma_x == 0 || layout.component[0].period > 2 || !own_row) return 0;
  return std::min(count, (pixels.width & ~int64_t{1}) - x) & ~int64_t{1};
}

void LoadPairs(const pixels::View& pixels, int64_t x, int64_t y, int64_t pairs, uint8_t* luma, SharedChroma* chroma) {
  const pixels::Layout& layout = *pixels.layout;
  uint8_t* const out[2] = {chroma->u, chroma->v};
  if (IsQuad(layout)) {
    uint8_t halves[2][kStripPixels / 2];
    uint8_t* bytes[4];
    for (int i = 0; i < 2; ++i) {
      bytes[layout.component[0].offset[i]] = halves[i];
      bytes[layout.component[1 + i].offset[0]] = out[i];
    }
    SplitQuads(At(pixels, 0, x, y), pairs, bytes);
    return imgconv::JoinPairs(halves[0], halves[1], luma, pairs);
  }
  std::copy_n(At(pixels, 0, x, y), 2 * pairs, luma);
  const int64_t row = y >> layout.chroma_y;
  if (layout.planes == 2) {
    const bool v_first = layout.component[1].offset[0] != 0;
    return imgconv::SplitPairs(At(pixels, 1, x, row), out[v_first ? 1 : 0], out[v_first ? 0 : 1], pairs);
  }
  for (int i = 0; i < 2; ++i) std::copy_n(At(pixels, 1 + i, x, row), pairs, out[i]);
}

}  // namespace

void LoadStrip(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, Strip* strip) {
  const pixels::Layout& layout = *pixels.layout;
  uint8_t* const out[3] = {strip->samples[Index(layout, 0)], strip->samples[1], strip->samples[Index(layout, 2)]};
  if (IsTriple(layout)) return SplitTriples(At(pixels, 0, x, y), count, out[0], out[1], out[2]);
  if (layout.components == 0) {
    for (int64_t i = 0; i < count; ++i) {
      const uint32_t rgb = ReadPixel(pixels, x + i, y);
      for (int c = 0; c < 3; ++c) out[c][i] = static_cast<uint8_t>(rgb >> (16 - 8 * c));
    }
    return;
  }
  const int64_t done = Paired(pixels, x, y, count);
  if (done > 0) {
    SharedChroma chroma;
    LoadPairs(pixels, x, y, done / 2, strip->samples[0], &chroma);
    Repeat(chroma.u, done / 2, strip->samples[1]);
    Repeat(chroma.v, done / 2, strip->samples[2]);
  }
  for (int c = 0; c < layout.components && done < count; ++c)
    LoadRow(pixels, c, x + done, y, 1, count - done, out[c] + done);
}

bool LoadShared(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, uint8_t* luma, SharedChroma* chroma) {
  if (count < 1 || Paired(pixels, x, y, count) != count) return false;
  LoadPairs(pixels, x, y, count / 2, luma, chroma);
  return true;
}

void StoreStrip(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, const Strip& strip) {
  const pixels::Layout& layout = *pixels.layout;
  const uint8_t* const in[3] = {strip.samples[Index(layout, 0)], strip.samples[1], strip.samples[Index(layout, 2)]};
  if (IsTriple(layout)) return JoinTriples(in[0], in[1], in[2], count, At(pixels, 0, x, y));
  if (layout.components == 0) {
    for (int64_t i = 0; i < count; ++i)
      WritePixel(pixels, x + i, y, static_cast<uint32_t>(in[0][i] << 16 | in[1][i] << 8 | in[2][i]));
    return;
  }
  for (int c = 0; c < layout.components; ++c) StoreRow(pixels, c, x, y, count, in[c]);
}

void StoreShared(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, const uint8_t* luma,
                 const SharedChroma& chroma) {
  const pixels::Layout& layout = *pixels.layout;
  const int64_t pairs = count / 2, row = y >> layout.chroma_y;
  const uint8_t *u = chroma.u, *v = chroma.v;
  if (IsQuad(layout)) {
    uint8_t halves[2][kStripPixels / 2];
    imgconv::SplitPairs(luma, halves[0], halves[1], pairs);
    const uint8_t* bytes[4];
    for (int i = 0; i < 2; ++i) bytes[layout.component[0].offset[i]] = halves[i];
    bytes[layout.component[1].offset[0]] = u;
    bytes[layout.component[2].offset[0]] = v;
    return JoinQuads(bytes, pairs, At(pixels, 0, x, y));
  }
  StoreRow(pixels, 0, x, y, count, luma);
  if (layout.planes == 2) {
    const bool v_first = layout.component[1].offset[0] != 0;
    return imgconv::JoinPairs(v_first ? v : u, v_first ? u : v, At(pixels, 1, x, row), pairs);
  }
  StoreRow(pixels, 1, x / 2, row, pairs, u);
  StoreRow(pixels, 2, x / 2, row, pairs, v);
}

}  // namespace kit
