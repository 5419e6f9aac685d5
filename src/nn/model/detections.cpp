#include "nn/model/detections.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace nn {
namespace {

void Decode(const float* box, const float* spread, const float* offset, float* to) {
  const float width = box[2] - box[0], height = box[3] - box[1];
  const float cx = (box[0] + box[2]) * 0.5f + width * (spread[0] * offset[0]);
  const float cy = (box[1] + box[3]) * 0.5f + height * (spread[1] * offset[1]);
  const float w = static_cast<float>(std::exp(static_cast<double>(spread[2] * offset[2])) * width) * 0.5f;
  const float h = static_cast<float>(std::exp(static_cast<double>(spread[3] * offset[3])) * height) * 0.5f;
  to[0] = cx - w, to[1] = cy - h, to[2] = cx + w, to[3] = cy + h;
}

int64_t EnteringAClass(const DetectionForm& form, int64_t priors) {
  return std::clamp<int64_t>(form.perClass, 0, priors);
}

// Moves the boxes that stay to the front of `items` and returns their number.
int64_t DropOverlaps(ScoredBox* items, int64_t count, float limit) {
  int64_t kept = 0;
  for (int64_t i = 0; i < count; ++i) {
    bool stays = true;
    for (int64_t j = 0; j < kept && stays; ++j) stays = !(OverlapOf(items[i].box, items[j].box, 0.0f) > limit);
    if (stays) items[kept++] = items[i];
  }
  return kept;
}

}  // namespace

float OverlapOf(const float* a, const float* b, float edge) {
  const bool apart = a[0] > b[2] || b[0] > a[2] || a[1] > b[3] || b[1] > a[3];
  const float w = std::min(a[2], b[2]) - std::max(a[0], b[0]) + edge;
  const float h = std::min(a[3], b[3]) - std::max(a[1], b[1]) + edge;
  const float common = apart ? 0.0f : edge != 0.0f ? std::max(w, 0.0f) * std::max(h, 0.0f) : w * h;
  const float areaA = (a[2] - a[0] + edge) * (a[3] - a[1] + edge);
  const float areaB = (b[2] - b[0] + edge) * (b[3] - b[1] + edge);
  return common / (areaA + areaB - common);
}

void SortByScore(ScoredBox* items, int64_t first, int64_t last) {
  while (first < last) {
    const float pivot = items[(first + last) / 2].score;
    int64_t i = first, j = last;
    while (i <= j) {
      while (items[i].score > pivot) ++i;
      while (items[j].score < pivot) --j;
      if (i <= j) std::swap(items[i++], items[j--]);
    }
    // The shorter side first, so that the depth stays small; the two sides do not touch each other.
    if (j - first < last - i) {
      SortByScore(items, first, j);
      first = i;
    } else {
      SortByScore(items, i, last);
      last = j;
    }
  }
}

int64_t DetectionWork(const DetectionForm& form, int64_t priors) {
  const int64_t kept = EnteringAClass(form, priors) * std::max(form.classes, 0);
  return (priors + kept) * static_cast<int64_t>(sizeof(ScoredBox) / sizeof(float));
}

void FindDetections(const DetectionForm& form, const DetectionInputs& in, float* work, float* out, int32_t rows) {
  ScoredBox* found = reinterpret_cast<ScoredBox*>(work);
  ScoredBox* all = found + in.priors;
  int64_t total = 0;
  for (int32_t c = 0; c < form.classes; ++c) {
    if (c == form.background) continue;
    int64_t count = 0;
    for (int64_t i = 0; i < in.priors; ++i) {
      const float score = in.scores[i * form.classes + c];
      if (!(score > form.confidence)) continue;
      ScoredBox& item = found[count++];
      Decode(in.boxes + 4 * i, in.spread + 4 * i, in.offsets + 4 * i, item.box);
      item.score = score;
      item.label = static_cast<float>(c);
    }
    SortByScore(found, 0, count - 1);
    count = DropOverlaps(found, std::min(count, EnteringAClass(form, in.priors)), form.overlap);
    std::copy(found, found + count, all + total);
    total += count;
  }
  SortByScore(all, 0, total - 1);
  const int64_t written = std::clamp<int64_t>(std::min<int64_t>(form.keep, rows), 0, total);
  for (int64_t i = 0; i < rows; ++i, out += 6) {
    if (i >= written) {
      std::fill_n(out, 6, 0.0f);
      continue;
    }
    out[0] = all[i].label;
    out[1] = all[i].score;
    std::copy_n(all[i].box, 4, out + 2);
  }
}

}  // namespace nn
