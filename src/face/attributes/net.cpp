/*
 * Turns a flat stream of floats, which describes layers over numbered blobs, into a network that
 * can be run on an image. Loading goes layer by layer: fields and blob numbers are read, then the
 * sizes are worked out from the blobs that earlier layers wrote. Memory for values, weights and
 * scratch is bound only after the last layer, because the sizes are known only then. A pass lays
 * the image out as planes and runs the layers in stream order, picking up decisions and outputs on
 * the way.
 */
#include "face/attributes/net.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "face/attributes/layers.h"

// Layers and blobs hold plain pointers into the blocks of this struct, so no block may be replaced
// once the network is bound.
struct FaceAttrNet {
  MemBlock<FAN_Layer> layers;
  MemBlock<FAN_Blob> blobs;
  MemBlock<int32_t> references;  // blob numbers, of every layer's bottoms and tops
  MemBlock<float> values;        // of all blobs
  MemBlock<float> weights, scratch;
  MemBlock<float> input;  // the image as planes
};

namespace {

constexpr int64_t kMostValues = 1 << 24;  // of one blob, and of a layer's weights or scratch
// A blob number carries an offset that tells its role: 10003 is blob 3 as a bottom, 20003 is blob
// 3 as a top.
constexpr float kBottom = 10000, kTop = 20000;

class Tokens {
 public:
  explicit Tokens(face::NetStream stream) : next_(stream.values), left_(stream.count) {}
  bool Peek(float* value) const {
    if (left_ > 0) *value = *next_;
    return left_ > 0;
  }
  bool Take(float* value) {
    if (!Peek(value)) return false;
    ++next_, --left_;
    return true;
  }
  int64_t left() const { return left_; }

 private:
  const float* next_;
  int64_t left_;
};

// A whole number from 0 to `most`, as a float.
bool IsCount(float value, float most) { return value >= 0 && value <= most; }

// Reads the references that lie in [from, to) behind each other. Their number, or -1.
int32_t ReadReferences(Tokens* tokens, float from, float to, int32_t blobs, int32_t* out) {
  int32_t count = 0;
  float value;
  // The first value outside the range stays in the stream, since it belongs to what follows: the
  // tops, the next layer's kind or the end mark.
  while (tokens->Peek(&value) && value >= from && value < to) {
    if (value - from >= static_cast<float>(blobs)) return -1;
    out[count++] = static_cast<int32_t>(value - from);
    tokens->Take(&value);
  }
  return count;
}

Result ReadLayer(FaceAttrNet* net, Tokens* tokens, FAN_Layer* layer, int32_t* references) {
  float kind;
  if (!tokens->Take(&kind) || !IsCount(kind, 16)) return kFaceBadNetwork;
  layer->kind = face::LayerRowOf(static_cast<int32_t>(kind));
  if (layer->kind == nullptr) return kFaceBadNetwork;
  int32_t fields = layer->kind->fields;
  // Pooling over the whole input ends this loop after field 1; its other fields keep the 0 that
  // the block was made with.
  for (int32_t i = 0; i < fields; ++i) {
    if (!tokens->Take(&layer->field[i]) || !std::isfinite(layer->field[i])) return kFaceBadNetwork;
    // Pooling over the whole input has no window.
    if (layer->kind->kind == face::LayerKind::kPooling && i == 1 && layer->field[1] != 0) fields = 2;
  }
  const auto blobs = static_cast<int32_t>(net->blobs.size());
  layer->references = references;
  layer->blobs = net->blobs.get();
  layer->bottom_count = ReadReferences(tokens, kBottom, kTop, blobs, references);
  if (layer->bottom_count < 0) return kFaceBadNetwork;
  layer->top_count = ReadReferences(tokens, kTop, INFINITY, blobs, references + layer->bottom_count);
  if (layer->top_count < 1) return kFaceBadNetwork;
  const bool is_input = layer->kind->kind == face::LayerKind::kInput;
  // An input has no bottoms, and a layer of another kind needs at least one.
  return is_input == (layer->bottom_count == 0) ? kOk : kFaceBadNetwork;
}

// Works out a layer's sizes and writes them to its tops.
Result ShapeLayer(FaceAttrNet* net, FAN_Layer* layer) {
  for (int32_t i = 0; i < layer->bottom_count; ++i) {
    // After the loop `in` is the shape of the last bottom, which `shape` below starts from.
    layer->in = layer->bottom(i).shape;
    if (layer->in.size() == 0) return kFaceBadNetwork;  // nothing has written it yet
  }
  if (!layer->kind->shape(layer)) return kFaceBadNetwork;
  const face::LayerShape& out = layer->out;
  // The product of three int32 values may not fit 64 bits, so it is taken as a double.
  if (out.c < 1 || out.h < 1 || out.w < 1 || static_cast<double>(out.c) * out.h * out.w > kMostValues)
    return kFaceBadNetwork;
  if (layer->weight_count > kMostValues || layer->scratch > kMostValues) return kFaceBadNetwork;
  const int32_t *bottoms = layer->references, *tops = bottoms + layer->bottom_count;
  for (int32_t t = 0; t < layer->top_count; ++t) {
    // A top that is also a bottom would be overwritten while it is still being read, so only kinds
    // that can work in place may have one.
    if (std::find(bottoms, tops, tops[t]) != tops && !layer->kind->in_place) return kFaceBadNetwork;
    face::LayerShape& shape = net->blobs[tops[t]].shape;
    // Several layers may write the same blob, but only with one shape, because Bind gives it a
    // single place of that size.
    if (shape.size() != 0 && shape != out) return kFaceBadNetwork;
    shape = out;
  }
  return kOk;
}

// Gives every blob its place, and every layer its weights and scratch.
Result Bind(TMemHandle memory, FaceAttrNet* net, face::NetStream weights) {
  int64_t values = 0, scratch = 0;
  for (const FAN_Blob& blob : net->blobs) values += blob.shape.size();
  // Layers run one after another and share one scratch block, so the largest need counts: 100, 400
  // and 250 values make 400 plus the slack.
  for (const FAN_Layer& layer : net->layers) scratch = std::max(scratch, layer.scratch);
  net->values = MemBlock<float>::Zeroed(memory, values + kFanSlack);
  net->scratch = MemBlock<float>::Zeroed(memory, scratch + kFanSlack);
  net->weights = MemBlock<float>::Zeroed(memory, weights.count + kFanSlack);
  net->input = MemBlock<float>::Zeroed(memory, net->layers[0].out.size());
  if (!net->values || !net->scratch || !net->weights || !net->input) return kFaceNoMemory;

  float *next = net->values.get(), *own = net->weights.get();
  for (FAN_Blob& blob : net->blobs) {
    // Blobs lie behind each other: sizes 12 and 8 start at 0 and 12. Reading past one blob hits
    // the next, and past the last one the slack.
    blob.data = next;
    next += blob.shape.size();
  }
  const float* from = weights.values;
  for (FAN_Layer& layer : net->layers) {
    layer.image = net->input.get();
    layer.work = net->scratch.get();
    layer.weights = own;
    // Both pointers advance by the layer's count, which stays inside the stream because Load has
    // compared the sum with its length.
    layer.kind->load(layer, from, own);
    from += layer.weight_count;
    own += layer.weight_count;
  }
  return kOk;
}

Result Load(TMemHandle memory, face::NetStream stream, face::NetStream weights, FaceAttrNet* net) {
  Tokens tokens(stream);
  float layers, blobs;
  // The cap of 10000 also keeps the roles apart: the highest bottom is 10000 + 9999, still below
  // kTop.
  const auto most = static_cast<float>(std::min<int64_t>(stream.count, 10000));  // every one takes a word at least
  if (!tokens.Take(&layers) || !tokens.Take(&blobs)) return kFaceBadNetwork;
  if (!IsCount(layers, most) || !IsCount(blobs, most) || layers < 1 || blobs < 1) return kFaceBadNetwork;
  // The zeros matter: a blob of size 0 counts as not yet written.
  net->layers = MemBlock<FAN_Layer>::Zeroed(memory, static_cast<int64_t>(layers));
  net->blobs = MemBlock<FAN_Blob>::Zeroed(memory, static_cast<int64_t>(blobs));
  // One entry per token is enough, as each reference uses up a token; that is why ReadReferences
  // needs no limit for `out`.
  net->references = MemBlock<int32_t>(memory, stream.count);
  if (!net->layers || !net->blobs || !net->references) return kFaceNoMemory;

  int64_t needed = 0;
  int32_t* reference = net->references.get();
  for (FAN_Layer& layer : net->layers) {
    TRY(ReadLayer(net, &tokens, &layer, reference));
    // Shapes must be worked out in stream order, since the next layer may read what this one
    // writes.
    TRY(ShapeLayer(net, &layer));
    // The first layer, and no other, is the input, so Bind and FAN_Forward can take the image's
    // size from layer 0.
    if ((&layer == net->layers.get()) != (layer.kind->kind == face::LayerKind::kInput)) return kFaceBadNetwork;
    reference += layer.bottom_count + layer.top_count;
    needed += layer.weight_count;
  }
  float end;
  // The stream must end with -1 and nothing behind it, and the layers must use exactly the weights
  // given.
  if (!tokens.Take(&end) || end != -1 || tokens.left() != 0 || needed != weights.count) return kFaceBadNetwork;
  return Bind(memory, net, weights);
}

const FAN_Layer* Find(const FaceAttrNet* net, face::LayerKind kind, int32_t number) {
  // `number` drops only at layers of the wanted kind: with 1, the first match lowers it to 0 and
  // the second is returned.
  for (const FAN_Layer& layer : net->layers)
    if (layer.kind->kind == kind && number-- == 0) return &layer;
  return nullptr;
}

}  // namespace

// The caller gets the network only after everything has succeeded; on failure *net stays null.
Result FAN_Load(TMemHandle memory, face::NetStream tokens, face::NetStream weights, FaceAttrNet** net) {
  *net = nullptr;
  Made<FaceAttrNet> made = Make<FaceAttrNet>(memory);
  if (made == nullptr) return kFaceNoMemory;
  TRY(Load(memory, tokens, weights, made.get()));
  *net = made.release();
  return kOk;
}

void FAN_Free(TMemHandle memory, FaceAttrNet* net) {
  if (net != nullptr) Unmake(memory, net);
}

FAN_Image* FAN_CreateImage(TMemHandle memory, int32_t rows, int32_t columns, int32_t channels, face::SampleKind kind) {
  if (rows < 1 || columns < 1 || channels < 1 || kind < face::kSampleBytes || kind > face::kSampleFloats)
    return nullptr;
  constexpr int64_t kBytes[] = {0, 1, 2, 4, 4};
  // Leaves room for rounding up, so that the pitch still fits an int32.
  const int64_t most = INT32_MAX / kBytes[kind] - 3;
  if (columns > most / channels) return nullptr;
  // Rows are padded to a multiple of 4 bytes: 5 columns of 3 byte channels take 15, so the pitch
  // is 16.
  const int64_t pitch = (kBytes[kind] * channels * columns + 3) / 4 * 4;
  void* block = TMemAlloc(memory, static_cast<int64_t>(sizeof(FAN_Image)) + pitch * rows);
  if (block == nullptr) return nullptr;
  TMemSet(block, 0, static_cast<int64_t>(sizeof(FAN_Image)) + pitch * rows);
  // Header and samples share one block, with the samples right behind the header, so one TMemFree
  // releases both.
  auto* image = static_cast<FAN_Image*>(block);
  *image = {
      kind, rows, columns, channels, static_cast<int32_t>(pitch), static_cast<uint8_t*>(block) + sizeof(FAN_Image)};
  return image;
}

void FAN_FreeImage(TMemHandle memory, FAN_Image** image) {
  TMemFree(memory, *image);
  *image = nullptr;
}

// The image must have the rows, columns and channels of layer 0's output; its size is not passed
// and so cannot be checked here.
void FAN_Forward(FaceAttrNet* net, const uint8_t* image, int32_t pitch, int32_t* decisions, float* maxima,
                 float* outputs) {
  const face::LayerShape shape = net->layers[0].out;
  // Takes the channels apart into planes: with 3 channels, column 2 of channel 1 comes from byte 2
  // * 3 + 1 = 7 of its row.
  float* to = net->input.get();
  for (int32_t c = 0; c < shape.c; ++c)
    for (int32_t y = 0; y < shape.h; ++y)
      for (int32_t x = 0; x < shape.w; ++x) *to++ = image[static_cast<int64_t>(y) * pitch + x * shape.c + c];
  for (const FAN_Layer& layer : net->layers) {
    layer.kind->run(layer);
    // Results are picked up right after their layer has run, because a later layer may write the
    // same blob again.
    if (layer.kind->kind == face::LayerKind::kArgMax) {
      const auto decision = static_cast<int32_t>(layer.top(0)[0]);
      if (decisions != nullptr) *decisions++ = decision;
      // The decided channel's plane starts at decision * h * w; for channel 4 of planes 2 by 3
      // that is value 24.
      if (maxima != nullptr) *maxima++ = layer.bottom(0).data[static_cast<int64_t>(decision) * layer.in.h * layer.in.w];
    }
    // `outputs` moves on behind the values copied, so the caller needs room for the output layers'
    // sizes added up.
    if (layer.kind->kind == face::LayerKind::kOutput && outputs != nullptr)
      outputs = std::copy_n(layer.top(0), layer.out.size(), outputs);
  }
}

int32_t face::LayerCount(const FaceAttrNet* net, face::LayerKind kind) {
  return static_cast<int32_t>(
      std::count_if(net->layers.begin(), net->layers.end(), [&](const FAN_Layer& l) { return l.kind->kind == kind; }));
}

face::LayerShape face::LayerShapeOf(const FaceAttrNet* net, face::LayerKind kind, int32_t number) {
  const FAN_Layer* layer = Find(net, kind, number);
  // A layer that doesn't exist gives a shape of size 0.
  return layer != nullptr ? layer->out : face::LayerShape{};
}

// The pointer leads into the network's own values: the next pass overwrites them, and FAN_Free
// ends them.
const float* face::LayerValuesOf(const FaceAttrNet* net, face::LayerKind kind, int32_t number) {
  const FAN_Layer* layer = Find(net, kind, number);
  return layer != nullptr ? layer->top(0) : nullptr;
}
