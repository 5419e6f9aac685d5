// Gives each tensor an image, for as long as somebody reads it, and turns the layers into steps.
#include <algorithm>

#include "nn/gpu/builder.h"
#include "nn/model/planner.h"

namespace nngpu {
namespace {

constexpr int64_t kMostValues = int64_t{1} << 30;  // of an image

// The next layer, when it is of this kind and nobody else wants this one's result.
const Layer* OnlyReader(const Net& net, const Layer& layer, nn::Kind kind) {
  const size_t next = static_cast<size_t>(layer.index) + 1;
  if (next >= net.layers.size()) return nullptr;
  const Layer& reader = net.layers[next];
  const int32_t id = layer.out->id;
  if (reader.words.kind != kind || reader.in->id != id || reader.in->dims != layer.out->dims ||
      !reader.in->SameShape(*layer.out))
    return nullptr;
  if (reader.out->id == id) return &reader;  // in place: whoever reads it later means the reader's result
  if (layer.out->role == nn::kOutputRole) return nullptr;
  for (size_t i = next + 1; i < net.layers.size(); ++i)
    for (int32_t j = 0; j < net.layers[i].inputs; ++j)
      if (net.layers[i].in[j].id == id) return nullptr;
  return &reader;
}

bool TakesActivation(const Layer& layer) {
  if (layer.out->dims == 1) return false;
  switch (layer.words.kind) {
    case nn::kConv:
      return layer.Int(15) != 1;  // covers the plane
    case nn::kDeconv:
      return true;
    case nn::kEltwise:
      return layer.inputs == 2 && layer.Int(0) <= 4;  // later codes read one input
    default:
      return false;
  }
}

// Two maps behind each other, rectified, and a convolution of single taps over both.
bool TakesTwoMaps(const Layer& concat, const Layer& relu, const Layer& conv) {
  const Tensor &x = concat.in[0], &y = concat.in[1], &both = *concat.out, &out = *conv.out;
  const auto fits = [&](const Tensor& map) { return map.dims == 3 && map.h == both.h && map.w == both.w; };
  for (int i = 0; i < 6; ++i)
    if (conv.Int(i) != 1) return false;  // window, strides, dilations
  return concat.inputs == 2 && concat.Int(0) == 768 && relu.Int(0) == 0 && conv.Int(7) == 1 && conv.Int(13) != 1 &&
         conv.Int(15) != 1 && conv.w != nullptr && fits(x) && fits(y) && fits(out) && x.c + y.c == both.c;
}

// Which layers run as one: a convolution, deconvolution or combination of two maps with the activation behind it, and
// all of that behind two joined maps. Returns the last of them, or null when the layer runs alone.
const Layer* LastAlong(const Net& net, const Layer& layer) {
  if (TakesActivation(layer)) return OnlyReader(net, layer, nn::kRelu);
  if (layer.words.kind != nn::kConcat) return nullptr;
  const Layer* relu = OnlyReader(net, layer, nn::kRelu);
  const Layer* conv = relu != nullptr ? OnlyReader(net, *relu, nn::kConv) : nullptr;
  if (conv == nullptr || !TakesTwoMaps(layer, *relu, *conv)) return nullptr;
  const Layer* activation = LastAlong(net, *conv);
  return activation != nullptr ? activation : conv;
}

class Planner {
 public:
  explicit Planner(Net* net) : net_(*net), current_(nn::kTensorIds, nullptr) {}

  uint32_t Run() {
    for (size_t i = 0; i < net_.layers.size();) {
      Layer& layer = net_.layers[i];
      const Layer* along = LastAlong(net_, layer);
      Layer& last = along != nullptr ? net_.layers[static_cast<size_t>(along->index)] : layer;
      if (const uint32_t code = PlanGroup(layer, last)) {
        Log("rvSetLayerOutFeatureMapInfo_cl Err: %x \n", code);
        return code;
      }
      i = static_cast<size_t>(last.index) + 1;
    }
    if (const uint32_t code = MakeImages()) return code;
    for (size_t i = 0; i < net_.layers.size();) {
      const Layer& layer = net_.layers[i];
      const Layer* last = LastAlong(net_, layer);
      Build(layer, last);
      i = static_cast<size_t>(last != nullptr ? last->index : layer.index) + 1;
    }
    SetLocalSizes();
    return 0;
  }

 private:
  uint32_t Take(Extent extent, int32_t* image) {
    const int64_t row = (extent.columns + int64_t{3}) / 4 * 4;
    if (row * extent.rows * extent.slices >= kMostValues) return kBadModel;
    *image = plan_.Take({{row, extent.rows, extent.slices}}, true);
    return *image != 0 ? 0 : (Log("Too Many Image In Pond, Pond is Out\n"), kBadModel);
  }

  uint32_t PlanGroup(Layer& first, Layer& last) {
    for (int32_t i = 0; i < first.inputs; ++i) {
      const Tensor* written = current_[first.in[i].id];
      if (written == nullptr && first.index == 0) {  // a network that begins otherwise can be made, but never runs
        if (const uint32_t code = Take(first.in[i].Whole(), &first.in[i].image)) return code;
        written = current_[first.in[i].id] = &first.in[i];
      }
      if (written == nullptr || !written->SameShape(first.in[i])) {
        Log("tensor %d is read otherwise than it was written\n", first.in[i].id);
        return kBadModel;
      }
      first.in[i].image = written->image;
    }
    for (const Layer* layer = &first; layer <= &last; ++layer) {
      if (layer->kind->shape != nullptr && !layer->kind->shape(*layer)) {
        const Tensor &in = *layer->in, &out = *layer->out;
        Log("Feature-Map Size Err: Inp: %d %d %d Out: %d %d %d\n", in.h, in.w, in.c, out.h, out.w, out.c);
        Log("%s Err: %x \n", layer->kind->planError, kBadModel);
        return kBadModel;
      }
    }
    for (int32_t i = 0; i < last.outputs; ++i)
      if (const uint32_t code = Take(last.out[i].Whole(), &last.out[i].image)) return code;
    if (&first != &last) first.out->image = last.out->image;

    Extent extents[2];
    const int spares = first.kind->spares != nullptr ? first.kind->spares(first, extents) : 0;
    for (int i = 0; i < spares; ++i)
      if (const uint32_t code = Take(extents[i], &first.spare[i])) return code;
    for (int i = 0; i < spares; ++i) plan_.Release(first.spare[i]);

    for (int32_t i = 0; i < last.outputs; ++i) {
      Tensor& out = last.out[i];
      current_[out.id] = &out;
      if (const uint32_t code = NoteResult(out)) return code;
    }
    for (int32_t i = 0; i < first.inputs; ++i)
      if (!IsResult(first.in[i].image) && !ReadLater(first.in[i], last)) plan_.Release(first.in[i].image);
    return 0;
  }

  // Whether a later layer still reads what this image holds: the same id, unless it is written anew before.
  bool ReadLater(const Tensor& tensor, const Layer& after) const {
    if (current_[tensor.id] == nullptr || current_[tensor.id]->image != tensor.image) return false;
    for (size_t i = static_cast<size_t>(after.index) + 1; i < net_.layers.size(); ++i) {
      const Layer& layer = net_.layers[i];
      for (int32_t j = 0; j < layer.inputs; ++j)
        if (layer.in[j].id == tensor.id) return true;
      for (int32_t j = 0; j < layer.outputs; ++j)
        if (layer.out[j].id == tensor.id) return false;
    }
    return false;
  }

  bool IsResult(int32_t image) const {
    return std::any_of(net_.results.begin(), net_.results.end(), [=](const Tensor* t) { return t->image == image; });
  }

  uint32_t NoteResult(Tensor& tensor) {
    const nn::Description& words = net_.words;
    const auto named = [&](const nn::NetName& name) { return name.id == tensor.id; };
    if (tensor.role != nn::kOutputRole || std::none_of(words.outputs, words.outputs + words.outputCount, named))
      return 0;
    if (net_.results.size() == static_cast<size_t>(words.outputCount))
      return Fail(kBadModel, "Too Many Net Output Image! \n");
    net_.results.push_back(&tensor);
    return 0;
  }

  uint32_t MakeImages() {
    net_.images.resize(static_cast<size_t>(plan_.Count()) + 1);
    for (int i = 1; i <= plan_.Count(); ++i) {
      const int64_t* size = plan_.SizeOf(i).extent;
      const Extent extent = {static_cast<int32_t>(size[0]), static_cast<int32_t>(size[1]),
                             static_cast<int32_t>(size[2])};
      net_.imageBytes += 2 * extent.Size();
      const Code code = net_.device->MakeImage(extent, &net_.images[static_cast<size_t>(i)]);
      if (code == 0) continue;
      Log("2DImgPonSize: %d %d %d %p %d \n", extent.columns, extent.rows, extent.slices, nullptr, code);
      return static_cast<uint32_t>(code);
    }
    return 0;
  }

  void Build(const Layer& layer, const Layer* last) {
    Builder builder(&net_, layer);
    const uint32_t code = layer.kind->build(layer, last, &builder);
    if (code == 0) return;
    Step& step = builder.Add(Step::kFail);  // such a layer may stand in a network, but not run
    step.code = code;
  }

  // The description may end with a list of work-group sizes, one a launch.
  void SetLocalSizes() {
    const int64_t count = static_cast<int64_t>(net_.localSizes.size()) / 3;
    int64_t next = 0;
    for (Step& step : net_.steps) {
      if (step.kind != Step::kLaunch || next == count) continue;
      for (int i = 0; i < 3; ++i)
        step.local[i] = SaturatingTruncate<int32_t>(net_.localSizes[static_cast<size_t>(3 * next + i)]);
      ++next;
    }
  }

  Net& net_;
  nn::BufferPlan plan_;
  std::vector<const Tensor*> current_;  // the last writer of each id
};

}  // namespace

uint32_t PlanImages(Net* net) { return Planner(net).Run(); }

void Builder::Launch(Program program, const Arguments& arguments, int32_t columns, int32_t rows, int32_t slices) {
  Step& step = Add(Step::kLaunch);
  step.program = program;
  step.arguments = arguments;
  step.columns = columns, step.rows = rows, step.slices = slices;
}

Step& Builder::Add(Step::Kind kind) {
  Step step = {};
  step.kind = kind;
  step.layer = layer_.index;
  net_.steps.push_back(std::move(step));
  return net_.steps.back();
}

uint32_t AddBorder(const Tensor& in, const Border& border, Object* from, Object* to, Extent size, Builder* builder) {
  if (border.type == 3) {
    Log("Error: BORDER_SYMMETRIC not supported\n");
    return Fail(kNoBorder, "AddPad Err! %x \n", kNoBorder);
  }
  Arguments a;
  a.a = from, a.out = to;
  a.p[0] = border.top, a.p[1] = border.left, a.p[2] = in.h, a.p[3] = in.w;
  a.p[4] = border.type != 0 && border.type != 2;
  a.f[0] = border.value;
  builder->Launch(kPad, a, size);
  return 0;
}

}  // namespace nngpu
