// Reads a description and its weights into a model.
#include "nn/cpu/model.h"

#include <cstdarg>
#include <cstring>

#include "platform/log.h"

namespace nncpu {
namespace {

uint32_t ReadWords(const SuperNetInf& inf, nn::Description* words) {
  if (inf.proto != nullptr && inf.protoLen > 5) {
    const int32_t platform = SaturatingTruncate<int32_t>(inf.proto[5]);
    if (platform != 3) return Fail(kRavelNullArgument, "Platform is error: %d \n", platform);
  }
  const char* why = nullptr;
  switch (nn::ReadDescription(inf.proto, inf.protoLen, nn::Dialect::kCpu, words, &why)) {
    case nn::ReadResult::kFine:
      return 0;
    case nn::ReadResult::kNoMemory:
      return kRavelNoMemory;
    default:
      Log("ERR: Lost Some Layer!\n");
      return Fail(kRavelBadModel, "description: %s\n", why);
  }
}

Tensor TensorOf(const nn::TensorRef& ref) {
  Tensor tensor = {};
  tensor.id = ref.id, tensor.role = ref.role, tensor.dims = ref.dims;
  tensor.c = ref.c, tensor.h = ref.h, tensor.w = ref.w;
  tensor.pitch = RoundUp(tensor.Plane(), 4);
  return tensor;
}

uint32_t CheckLayer(const Layer& layer) {
  if (layer.inputs < layer.kind->minInputs || layer.outputs < 1) return kRavelBadModel;
  return layer.kind->check != nullptr ? layer.kind->check(layer) : 0;
}

uint32_t ReadLayers(LayerKinds kinds, Model* model) {
  const nn::Description& words = model->words;
  const int32_t count = words.header[6];
  model->tensors = MemBlock<Tensor>::Zeroed(nullptr, words.tensors.size());
  model->layers = MemBlock<Layer>::Zeroed(nullptr, count + 1);
  if (!model->tensors || !model->layers) return Fail(kRavelNoMemory, "ERR: NULL == pstNet->pstLayerUnitHead!\n");
  const int32_t framework = words.header[0] == 1 ? 170 : words.header[0];
  for (int32_t i = 0; i < count; ++i) {
    const nn::LayerRecord& record = words.layers[i];
    Layer& layer = model->layers[i];
    layer.kind = kinds[record.kind];
    layer.words = record;
    layer.index = i, layer.framework = framework;
    layer.inputs = record.inputs, layer.outputs = record.outputs;
    layer.in = model->tensors.data() + record.firstInput;
    layer.out = model->tensors.data() + record.firstOutput;
    for (int32_t j = 0; j < record.inputs; ++j) layer.in[j] = TensorOf(words.InputsOf(record)[j]);
    for (int32_t j = 0; j < record.outputs; ++j) layer.out[j] = TensorOf(words.OutputsOf(record)[j]);
    if (const uint32_t code = CheckLayer(layer)) {
      Log("%s Layer Init Err: %x \n", nn::FormOf(nn::Dialect::kCpu, record.kind).name, i);
      return code;
    }
  }
  return 0;
}

uint32_t LoadWeights(const SuperNetInf& inf, Model* model, float* store, int64_t* used) {
  WeightLoader loader(inf, model->words, store);
  for (int32_t i = 0; i < model->words.header[6]; ++i) {
    Layer& layer = model->layers[i];
    if (layer.kind->load == nullptr) continue;
    if (const uint32_t code = layer.kind->load(&layer, &loader)) {
      if (layer.kind->loadError != nullptr) __android_log_print(ANDROID_LOG_INFO, "RAVEL:", layer.kind->loadError, i);
      return code;
    }
  }
  *used = loader.Used();
  return 0;
}

uint32_t ReadWeights(const SuperNetInf& inf, Model* model) {
  int64_t used = 0;
  if (const uint32_t code = LoadWeights(inf, model, nullptr, &used)) return code;
  model->weights = MemBlock<float>(nullptr, used + 1);
  if (!model->weights) return Fail(kRavelNoMemory, "%x \n", 0);
  return LoadWeights(inf, model, model->weights.data(), &used);
}

}  // namespace

bool WeightLoader::Copy(int64_t count, Values* to) {
  const uint8_t* block = reader.Take(count);
  if (block == nullptr) return false;
  float* place = Keep(count);
  if (place != nullptr) std::memcpy(place, block, static_cast<size_t>(count) * 4);
  *to = {place, count};
  return true;
}

bool WeightLoader::Counted(int64_t expected, Values* to, int32_t* found) {
  *found = -1;
  return reader.Integer(found) && *found == expected && Copy(expected, to);
}

uint32_t ReadModel(const SuperNetInf& inf, LayerKinds kinds, Model** model) {
  *model = Make<Model>(nullptr).release();
  if (*model == nullptr) return Fail(kRavelNoMemory, "Malloc PST_RAVELNET ERR \n");
  uint32_t code = ReadWords(inf, &(*model)->words);
  if (code == 0 && inf.inputCount != static_cast<uint32_t>((*model)->words.inputCount)) {
    Log("Input Image Num Err: %d %d \n", static_cast<int>(inf.inputCount), (*model)->words.inputCount);
    code = kRavelBadModel;
  }
  if (code == 0) code = ReadLayers(kinds, *model);
  if (code != 0) return Fail(code, "rvCreateModelProto ERR %x \n", code);
  code = ReadWeights(inf, *model);
  if (code != 0) return Fail(code, "rvCreateModelParam ERR %x \n", code);
  code = PlanTensors(*model);
  if (code != 0) Log("rvCreateFeaturMapPond Err: %x \n", code);
  return code;
}

void ReleaseModel(Model* model) {
  if (model == nullptr || model->owners.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  Unmake(nullptr, model);
}

uint32_t Fail(uint32_t code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  __android_log_vprint(ANDROID_LOG_INFO, "RAVEL:", format, arguments);
  va_end(arguments);
  return code;
}

void Log(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  __android_log_vprint(ANDROID_LOG_INFO, "RAVEL:", format, arguments);
  va_end(arguments);
}

}  // namespace nncpu
