// Builds one of our networks again with OpenCV's layers, so that both do the same work.
#pragma once

#include <map>
#include <opencv2/dnn.hpp>
#include <string>
#include <vector>

#include "nn/model/description.h"

// Walks a network description layer by layer and adds a matching OpenCV layer for each kind it
// knows, taking the weights from one sequential stream. Two maps from tensor id to layer name and
// to layer output wire each layer to those before it, and later let Run() ask for an output by
// name. Since the stream has no index, each layer must take exactly its own weights, even if it is
// then left out. A description that can't be read leaves the network empty.
class OpenCvNet {
 public:
  // `dialect` decides how the words of pooling and element-wise layers are read.
  OpenCvNet(const float* words, int64_t count, const void* weights, nn::Dialect dialect)
      : dialect_(dialect), reader_(weights, 0) {
    const char* why = nullptr;
    if (nn::ReadDescription(words, count, dialect, &model_, &why) != nn::ReadResult::kFine) return;
    // Order matters twice: weights are stored in layer order, and a layer finds its inputs only if
    // their producers were added before it.
    for (int32_t i = 0; i < model_.header[6]; ++i) Add(model_.layers[i]);
    cv::dnn::Net& net = net_;
    // Names are needed only to tell two inputs apart. "first" is the one whose input layer comes
    // first in the description.
    if (inputs_ == 2) net.setInputsNames({"first", "second"});
    net.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
  }
  // Runs everything. Layers that OpenCV has no equal for are left out, with all that reads them: they cost next to
  // nothing at the end of our detectors.
  void RunAll(const cv::Mat& planes) {
    net_.setInput(planes);
    std::vector<cv::Mat> ends;
    // Asking for each layer that nothing reads makes OpenCV run all branches, not just the one
    // behind a single output.
    net_.forward(ends, net_.getUnconnectedOutLayersNames());
  }
  // The network's output `index`, from planes as they are after mean and norm.
  cv::Mat Run(const cv::Mat& planes, int index = 0) {
    net_.setInput(planes);
    return net_.forward(name_[model_.outputs[index].id]);
  }

  // The first output of a network with two inputs.
  cv::Mat Run(const cv::Mat& first, const cv::Mat& second) {
    net_.setInput(first, "first");
    net_.setInput(second, "second");
    return net_.forward(name_[model_.outputs[0].id]);
  }

 private:
  struct Pin {
    int layer, output;
  };
  using Params = cv::dnn::LayerParams;

  cv::Mat Floats(const std::vector<int>& sizes) {
    cv::Mat values(sizes, CV_32F);
    // Copies, so OpenCV's blobs don't depend on the caller's weight memory.
    std::memcpy(values.data, reader_.Take(static_cast<int64_t>(values.total())), values.total() * 4);
    return values;
  }
  cv::Mat Counted(std::vector<int> sizes = {}) {
    int32_t count = 0;
    // The stored count has to be read even if the caller knows the shape, or the stream would
    // stand one integer short of the values.
    reader_.Integer(&count);
    return Floats(sizes.empty() ? std::vector<int>{1, count} : sizes);
  }

  void Add(const nn::LayerRecord& layer) {
    const nn::TensorRef& out = model_.OutputsOf(layer)[0];
    if (layer.kind == nn::kInpImg) {
      // OpenCV keeps all inputs as outputs of its layer 0, so the second input becomes output 1 of
      // that layer.
      name_[out.id] = "_input", pin_[out.id] = {0, inputs_++};
      return;
    }
    const nn::TensorRef& in = model_.InputsOf(layer)[0];
    Params p;
    // Comes before the test of the inputs, because Describe() also moves the stream past the
    // weights of a layer that is then dropped.
    const std::string type = Describe(layer, in, out, &p);
    bool known = !type.empty();
    for (int32_t i = 0; i < layer.inputs; ++i) known &= pin_.count(model_.InputsOf(layer)[i].id) != 0;
    // A dropped layer leaves no pin, so the layers that read it are dropped in their turn.
    if (!known) return;
    // OpenCV needs unique names, and the tensor's index provides them: a convolution that writes
    // tensor 5 is "Convolution5".
    const std::string name = type + std::to_string(model_.OutputsOf(layer) - model_.tensors.data());
    std::vector<Pin> from;
    // The sources are looked up before the output is recorded. A layer that writes to its own
    // input's id thus still connects to the earlier producer, and later readers get this one.
    for (int32_t i = 0; i < layer.inputs; ++i) from.push_back(pin_[model_.InputsOf(layer)[i].id]);
    // Describe() leaves out "pad_h" when opposite pads differ; a padding layer then goes in
    // between and the convolution itself pads nothing.
    if (layer.kind == nn::kConv && !p.has("pad_h")) from[0] = {Pad(name, layer, from[0]), 0};
    const int id = net_.addLayer(name, type, p);
    for (size_t i = 0; i < from.size(); ++i) net_.connect(from[i].layer, from[i].output, id, static_cast<int>(i));
    name_[out.id] = name, pin_[out.id] = {id, 0};
  }

  // Its convolution wants equal pads on opposite sides.
  int Pad(const std::string& name, const nn::LayerRecord& layer, Pin from) {
    Params p;
    // A pair of before and after for each of the four axes, zero for batch and channels. With 0,
    // 1, 0, 1 in words 8 to 11, a 64 x 64 plane gains a row below and a column at the right.
    const int pads[] = {0, 0, 0, 0, layer.Int(8), layer.Int(9), layer.Int(10), layer.Int(11)};
    p.set("paddings", cv::dnn::DictValue::arrayInt(pads, 8));
    const int id = net_.addLayer(name + " pads", "Padding", p);
    net_.connect(from.layer, from.output, id, 0);
    return id;
  }

  std::string Describe(const nn::LayerRecord& layer, const nn::TensorRef& in, const nn::TensorRef& out, Params* p) {
    const auto word = [&](int i) { return layer.Int(i); };
    int32_t flag = 0;
    switch (layer.kind) {
      case nn::kConv:
        p->set("kernel_h", word(0)), p->set("kernel_w", word(1)), p->set("stride_h", word(2));
        p->set("stride_w", word(3)), p->set("dilation_h", word(4)), p->set("dilation_w", word(5));
        p->set("bias_term", word(6) == 1), p->set("group", word(7)), p->set("num_output", out.c);
        if (word(8) == word(9) && word(10) == word(11)) p->set("pad_h", word(8)), p->set("pad_w", word(10));
        // The value isn't used, but it stands before the weights and must be stepped over.
        reader_.Integer(&flag);
        // With 24 channels in 24 groups and a 3x3 kernel the shape is 24 x 1 x 3 x 3, or 216
        // floats.
        p->blobs.push_back(Counted({out.c, in.c / word(7), word(0), word(1)}));
        if (word(6) == 1) p->blobs.push_back(Counted());
        return "Convolution";
      case nn::kFC:
        reader_.Integer(&flag);
        p->set("num_output", out.w), p->set("bias_term", word(0) == 1);
        // The layer sees its input as one flat list, so each output has in.c * in.h * in.w
        // weights.
        p->blobs.push_back(Counted({out.w, in.c * in.h * in.w}));
        if (word(0) == 1) p->blobs.push_back(Counted());
        return "InnerProduct";
      case nn::kRelu:
        if (word(0) == 3) {
          // Takes the stored float and drops it; the upper limit is fixed at 6.
          Floats({1, 1});
          p->set("min_value", 0.0f), p->set("max_value", 6.0f);
          return "ReLU6";
        }
        if (word(0) != 2) {
          // Form 1 stores one slope. The others that get here store word(1) floats, which the
          // comma expression takes and drops before it yields a slope of 0.
          p->set("negative_slope", word(0) == 1 ? Floats({1, 1}).at<float>(0) : (Floats({1, word(1)}), 0.0f));
          return "ReLU";
        }
        p->blobs.push_back(Floats({1, word(1)}));
        return "PReLU";
      case nn::kScale:
        p->blobs.push_back(Counted());
        p->set("bias_term", word(0) == 1);
        if (word(0) == 1) p->blobs.push_back(Counted());
        return "Scale";
      case nn::kEltwise:
        reader_.Integer(&flag);
        p->set("operation", word(0) == 2 ? "prod" : "sum");
        if (flag > 0) {
          const cv::Mat factors = Floats({1, flag});
          p->set("coeff", cv::dnn::DictValue::arrayReal(factors.ptr<float>(), flag));
        }
        return "Eltwise";
      case nn::kPooling: {
        const bool cpu = dialect_ == nn::Dialect::kCpu;
        // The CPU dialect stores width before height, the GPU dialect height before width. Strides
        // stored as 2, 1 mean 2 across and 1 down for the CPU, and the reverse for the GPU.
        p->set("stride_w", word(cpu ? 0 : 1)), p->set("stride_h", word(cpu ? 1 : 0));
        p->set("kernel_w", word(cpu ? 2 : 3)), p->set("kernel_h", word(cpu ? 3 : 2));
        // Rounding up gives a partial window at the edge its own output: 5 pixels with a kernel
        // and stride of 2 give 3 values, not 2.
        p->set("pool", word(11) == 1 ? "ave" : "max"), p->set("ceil_mode", true);
        return "Pooling";
      }
      case nn::kResizeBilinear:
        p->set("interpolation", "bilinear"), p->set("height", out.h), p->set("width", out.w);
        return "Resize";
      case nn::kDeconv:
        p->set("kernel_h", word(0)), p->set("kernel_w", word(1)), p->set("stride_h", word(2));
        p->set("stride_w", word(3)), p->set("bias_term", word(6) == 1), p->set("num_output", out.c);
        p->set("pad_h", word(8)), p->set("pad_w", word(10));
        reader_.Integer(&flag);
        // The input channels come first here, the other way round from a convolution.
        p->blobs.push_back(Counted({in.c, out.c, word(0), word(1)}));
        if (word(6) == 1) p->blobs.push_back(Counted());
        return "Deconvolution";
      case nn::kConcat:
        p->set("axis", 1);
        return "Concat";
      case nn::kPriorBox:
        // Has no equal, but its three counted lists must still be passed, or the next layer would
        // read them as its weights.
        for (int list = 0; list < 3; ++list) {
          reader_.Integer(&flag);
          reader_.Take(flag);
        }
        return "";
      default:
        // Takes nothing from the stream. A new kind that has weights needs a case of its own, even
        // if OpenCV can't run it.
        return "";
    }
  }

  nn::Dialect dialect_;
  nn::WeightReader reader_;
  nn::Description model_ = {};
  cv::dnn::Net net_;
  std::map<int32_t, std::string> name_;
  std::map<int32_t, Pin> pin_;
  int inputs_ = 0;
};
