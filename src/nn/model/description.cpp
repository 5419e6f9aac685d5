#include "nn/model/description.h"

#include <cstring>

namespace nn {
namespace {

#define LAYER(name, number, ...) {k##name, {#name, __VA_ARGS__}},
constexpr std::array<LayerForm, kKinds> kCpuForms = ByKind<LayerForm>({
#define CPU_LAYER LAYER
#define GPU_LAYER(...)
#include "nn/model/kinds.inc"
});
#define LAYER(name, number, ...) {k##name, {#name, __VA_ARGS__}},
constexpr std::array<LayerForm, kKinds> kGpuForms = ByKind<LayerForm>({
#define CPU_LAYER(...)
#define GPU_LAYER LAYER
#include "nn/model/kinds.inc"
});

constexpr int64_t kMaxValues = int64_t{1} << 28;  // of one tensor: a gigabyte

// Reads words up to the end; what lies beyond reads as 0 and marks the reader.
class WordReader {
 public:
  WordReader(const float* words, int64_t count) : words_(words), count_(count) {}
  float Word() {
    if (at_ >= count_) return past_ = true, 0.0f;
    return words_[at_++];
  }
  int32_t Int() { return SaturatingTruncate<int32_t>(Word()); }
  bool Past() const { return past_; }
  int64_t At() const { return at_; }
  void Seek(int64_t at) { at_ = at; }

 private:
  const float* words_;
  int64_t count_, at_ = 0;
  bool past_ = false;
};

bool ReadTensor(WordReader* reader, bool stacked, TensorRef* tensor) {
  const int32_t ref = reader->Int();
  *tensor = {ref & 0xFFF, (ref >> 20) & 0xF, reader->Int(), reader->Int(), reader->Int(), reader->Int()};
  int64_t channels = tensor->c;
  if (stacked) channels *= reader->Int();
  if (channels < 1 || tensor->h < 1 || tensor->w < 1 || channels > kMaxValues) return false;
  tensor->c = static_cast<int32_t>(channels);
  const int64_t plane = int64_t{tensor->h} * tensor->w;
  return plane <= kMaxValues && plane * channels <= kMaxValues;
}

// A transpose has no ordinary tensors: four sizes a side, of which the first and the last are channels.
bool ReadTransposed(const LayerRecord& layer, int first, TensorRef* tensor) {
  const int32_t ref = layer.Int(first);
  const int64_t channels = int64_t{layer.Int(first + 2)} * layer.Int(first + 5);
  const int64_t h = layer.Int(first + 3), w = layer.Int(first + 4);
  if (channels < 1 || h < 1 || w < 1 || channels > kMaxValues || h * w > kMaxValues || h * w * channels > kMaxValues)
    return false;
  *tensor = {ref & 0xFFF,
             (ref >> 20) & 0xF,
             3,
             static_cast<int32_t>(channels),
             static_cast<int32_t>(h),
             static_cast<int32_t>(w)};
  return true;
}

// One walk counts the tensors, a second one fills `tensors`.
const char* ReadLayer(WordReader* reader, Dialect dialect, LayerRecord* layer, TensorRef* tensors, int64_t* used) {
  const int32_t token = reader->Int();
  *layer = {};
  layer->kind = token >= kToken && token < kToken + kKinds ? token - kToken : -1;
  const LayerForm& form = FormOf(dialect, layer->kind);
  if (form.name == nullptr) return "no layer starts where one must";
  int parameter = 0;
  while (parameter < form.lead) layer->word[parameter++] = reader->Word();
  const auto side = [&](int8_t declared, int32_t* count, int32_t* first, bool stacked) {
    *count = declared >= 0 ? declared : reader->Int();
    *first = static_cast<int32_t>(*used);
    if (*count < 0 || *count > kTensorIds) return false;
    for (int32_t i = 0; i < *count; ++i) {
      TensorRef tensor;
      if (!ReadTensor(reader, stacked, &tensor)) return false;
      if (tensors != nullptr) tensors[*used] = tensor;
      ++*used;
    }
    return true;
  };
  if (!side(form.inputs, &layer->inputs, &layer->firstInput, false) ||
      !side(form.outputs, &layer->outputs, &layer->firstOutput, layer->kind == kStack))
    return "a tensor's sizes";
  if (layer->kind == kTranspose) {
    TensorRef both[2];
    if (!ReadTransposed(*layer, 6, &both[0]) || !ReadTransposed(*layer, 12, &both[1])) return "a tensor's sizes";
    if (tensors != nullptr) std::memcpy(tensors + *used, both, sizeof both);
    layer->inputs = layer->outputs = 1;
    layer->firstOutput = layer->firstInput + 1;
    *used += 2;
  }
  for (int i = 0; i < form.trail; ++i) layer->word[parameter++] = reader->Word();
  return reader->Past() ? "ends inside a layer" : nullptr;
}

const char* ReadNames(WordReader* reader, Dialect dialect, int32_t* count, NetName* names) {
  const int words = dialect == Dialect::kCpu ? 10 : 16, length = dialect == Dialect::kCpu ? 19 : 32;
  *count = reader->Int();
  if (*count < 0 || *count > kMaxNames) return "more than 6 inputs or outputs";
  for (int32_t i = 0; i < *count; ++i) {
    names[i] = {};
    names[i].id = reader->Int() & 0xFFF;
    for (int j = 0; j < 2 * words; j += 2) {
      const int32_t pair = reader->Int();
      for (int k = 0; k < 2; ++k) {
        const char letter = static_cast<char>(pair >> (8 * k));
        if (letter != ' ' && j + k < length) names[i].text[j + k] = letter;
      }
    }
  }
  return reader->Past() ? "ends inside the names" : nullptr;
}

const char* Walk(WordReader* reader, Dialect dialect, int64_t layers, LayerRecord* records, TensorRef* tensors,
                 int64_t* used) {
  reader->Seek(7);
  *used = 0;
  for (int64_t i = 0; i < layers; ++i) {
    LayerRecord layer;
    if (const char* why = ReadLayer(reader, dialect, &layer, tensors, used)) return why;
    if (records != nullptr) records[i] = layer;
  }
  return nullptr;
}

const char* ReadWords(const float* words, int64_t count, Dialect dialect, Description* result, bool* noMemory) {
  WordReader reader(words, count);
  for (int32_t& word : result->header) word = reader.Int();
  if (words == nullptr || reader.Past()) return "ends inside the header";
  const int64_t layers = result->header[6];
  if (layers < 0 || layers > count) return "the number of layers";
  int64_t tensors = 0;
  if (const char* why = Walk(&reader, dialect, layers, nullptr, nullptr, &tensors)) return why;
  result->layers = MemBlock<LayerRecord>(nullptr, layers + 1);  // one more, so that an empty network is no failure
  result->tensors = MemBlock<TensorRef>(nullptr, tensors + 1);
  if (!result->layers || !result->tensors) return *noMemory = true, "no memory";
  Walk(&reader, dialect, layers, result->layers.data(), result->tensors.data(), &tensors);
  if (reader.Int() != kNamesMarker) return "no names after the last layer";
  if (const char* why = ReadNames(&reader, dialect, &result->inputCount, result->inputs)) return why;
  if (const char* why = ReadNames(&reader, dialect, &result->outputCount, result->outputs)) return why;
  result->end = reader.At();
  return nullptr;
}

}  // namespace

const LayerForm& FormOf(Dialect dialect, int32_t kind) {
  static constexpr LayerForm none = {};
  if (kind < 0 || kind >= kKinds) return none;
  return (dialect == Dialect::kCpu ? kCpuForms : kGpuForms)[static_cast<size_t>(kind)];
}

ReadResult ReadDescription(const float* words, int64_t count, Dialect dialect, Description* description,
                           const char** why) {
  bool noMemory = false;
  const char* reason = ReadWords(words, count, dialect, description, &noMemory);
  if (why != nullptr) *why = reason;
  return noMemory ? ReadResult::kNoMemory : reason != nullptr ? ReadResult::kBroken : ReadResult::kFine;
}

int32_t FindName(const NetName* names, int32_t count, const char* text, int length) {
  for (int32_t i = 0; i < count; ++i)
    if (std::strncmp(names[i].text, text, static_cast<size_t>(length)) == 0) return names[i].id;
  return -1;
}

const uint8_t* WeightReader::Take(int64_t count) {
  if (at_ == nullptr || count < 0 || (!endless_ && count > left_ / 4)) return nullptr;
  const uint8_t* block = at_;
  at_ += 4 * count;
  if (!endless_) left_ -= 4 * count;
  return block;
}

bool WeightReader::Integer(int32_t* value) {
  const uint8_t* word = Take(1);
  if (word != nullptr) std::memcpy(value, word, 4);
  return word != nullptr;
}

}  // namespace nn
