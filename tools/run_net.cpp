// Runs a network on a picture and shows what it makes of it.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "nn/cpu/model.h"
#include "tools/common/picture.h"

namespace {

constexpr char kHelp[] =
    "run_net NETWORK [PICTURE] [options]\n"
    "  NETWORK is the path of a description without its suffix: data/networks/lt_main\n"
    "  --print          show the description and stop\n"
    "  --crop X,Y,W,H   the part of the picture that the network sees (all of it)\n"
    "  --mean A,B,C     subtracted from blue, green, red, or one value for a grey input (0)\n"
    "  --norm N         multiplied with the difference (1)\n"
    "  --out FOLDER     write every output: maps as a PNG a channel, all others as text\n";

struct Options {
  std::string network, picture, out;
  bool print = false;
  int crop[4] = {};
  float mean[3] = {}, norm = 1;
};

int Fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

bool ReadOptions(int count, char** words, Options* options) {
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    const char* value = i + 1 < count ? words[i + 1] : "";
    int* c = options->crop;
    float* m = options->mean;
    if (word == "--print") {
      options->print = true;
    } else if (word == "--crop") {
      if (std::sscanf(value, "%d,%d,%d,%d", c, c + 1, c + 2, c + 3) != 4) return false;
      ++i;
    } else if (word == "--mean") {
      const int found = std::sscanf(value, "%f,%f,%f", m, m + 1, m + 2);
      if (found < 1) return false;
      if (found == 1) m[1] = m[2] = m[0];
      ++i;
    } else if (word == "--norm") {
      options->norm = std::strtof(value, nullptr), ++i;
    } else if (word == "--out") {
      options->out = value, ++i;
    } else if (word[0] == '-') {
      return false;
    } else {
      (options->network.empty() ? options->network : options->picture) = word;
    }
  }
  return !options->network.empty();
}

bool ReadFile(const std::string& path, std::vector<char>* bytes) {
  std::ifstream file(path, std::ios::binary);
  bytes->assign(std::istreambuf_iterator<char>(file), {});
  return static_cast<bool>(file) && !bytes->empty();
}

std::string Shape(const nn::TensorRef& t) {
  return std::to_string(t.id) + ":" + std::to_string(t.c) + "x" + std::to_string(t.h) + "x" + std::to_string(t.w);
}

void Print(const nn::Description& words) {
  for (int32_t i = 0; i < words.header[6]; ++i) {
    const nn::LayerRecord& layer = words.layers[i];
    const nn::LayerForm& form = nn::FormOf(nn::Dialect::kCpu, layer.kind);
    std::printf("%4d %-16s", i, form.name);
    for (int32_t j = 0; j < layer.inputs; ++j) std::printf("%s ", Shape(words.InputsOf(layer)[j]).c_str());
    std::printf("->");
    for (int32_t j = 0; j < layer.outputs; ++j) std::printf(" %s", Shape(words.OutputsOf(layer)[j]).c_str());
    std::printf("  [");
    for (int j = 0; j < form.lead + form.trail; ++j) std::printf(j == 0 ? "%g" : " %g", static_cast<double>(layer.word[j]));
    std::printf("]\n");
  }
  for (int i = 0; i < words.inputCount; ++i) std::printf("input  %d %s\n", words.inputs[i].id, words.inputs[i].text);
  for (int i = 0; i < words.outputCount; ++i) std::printf("output %d %s\n", words.outputs[i].id, words.outputs[i].text);
}

class Clock : public nncpu::LayerWatcher {
 public:
  void Ran(const nncpu::Layer& layer) override {
    const auto now = std::chrono::steady_clock::now();
    const double time = std::chrono::duration<double, std::micro>(now - last_).count();
    const nncpu::Tensor& out = *layer.out;
    std::printf("%4d %-16s %4d x %3d x %3d %10.1f us\n", layer.index,
                nn::FormOf(nn::Dialect::kCpu, layer.words.kind).name, out.c, out.h, out.w, time);
    total_ += time;
    last_ = std::chrono::steady_clock::now();
  }
  double Total() const { return total_; }

 private:
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
  double total_ = 0;
};

// Channels of a map as grey pictures from its lowest value to its highest; anything else as rows of numbers.
std::string WriteOutput(const std::string& folder, const nn::TensorRef& t, const char* name,
                        const std::vector<float>& values) {
  const std::string stem = folder + "/" + name;
  if (t.dims != 3 || t.h * t.w == 1) {
    std::ofstream file(stem + ".txt");
    for (size_t i = 0; i < values.size(); ++i) file << values[i] << (t.dims == 2 && (i + 1) % t.w != 0 ? ' ' : '\n');
    return file ? "" : "cannot write " + stem + ".txt";
  }
  const auto [low, high] = std::minmax_element(values.begin(), values.end());
  const float scale = *high > *low ? 255 / (*high - *low) : 0;
  for (int c = 0; c < t.c; ++c) {
    Picture picture(t.w, t.h);
    for (size_t i = 0; i < picture.bgr.size(); ++i)
      picture.bgr[i] =
          static_cast<uint8_t>((values[static_cast<size_t>(c) * t.h * t.w + i / 3] - *low) * scale + 0.5f);
    const std::string error = WritePicture(stem + "_" + std::to_string(c) + ".png", picture);
    if (!error.empty()) return error;
  }
  return "";
}

const nn::TensorRef& TensorOf(const nn::Description& words, int32_t id) {
  int64_t i = 0;
  while (words.tensors[i].id != id) ++i;
  return words.tensors[i];
}

int Run(const Options& options, const nn::Description& words, const SuperNetInf& inf) {
  Picture picture;
  const std::string error = ReadPicture(options.picture, &picture);
  if (!error.empty()) return Fail(error);
  if (options.crop[2] > 0)
    picture = Crop(picture, options.crop[0], options.crop[1], options.crop[2], options.crop[3]);

  PST_RAVELNET** nets = rvSuperNetCreate(1, &inf);
  if (nets == nullptr) return Fail("the network is refused; BELVISTA_LOG=info says why");
  NetInferInf run = {};
  run.inputCount = inf.inputCount;
  run.outputCount = static_cast<uint32_t>(words.outputCount);
  for (uint32_t i = 0; i < run.inputCount; ++i) {
    std::memcpy(run.inputs[i].name, words.inputs[i].text, sizeof run.inputs[i].name);
    run.inputs[i].elementType = kRavelBytes;
    run.inputs[i].c = 3;
    run.inputs[i].w = static_cast<uint32_t>(picture.width), run.inputs[i].h = static_cast<uint32_t>(picture.height);
    run.inputs[i].data = picture.bgr.data();
  }
  std::vector<float> results[nn::kMaxNames];
  for (int i = 0; i < words.outputCount; ++i) {
    const nn::TensorRef& t = TensorOf(words, words.outputs[i].id);
    results[i].resize(static_cast<size_t>(t.c) * t.h * t.w);
    NetImgInf& out = run.outputs[i];
    std::memcpy(out.name, words.outputs[i].text, sizeof out.name);
    out.c = static_cast<uint32_t>(t.c), out.h = static_cast<uint32_t>(t.h);
    out.w = out.rowPitch = static_cast<uint32_t>(t.w), out.planePitch = out.h * out.w;
    out.data = results[i].data();
  }
  rvSuperNetForward(nets, 1, &run);  // once to warm up
  Clock clock;
  const uint32_t code = nncpu::RunNet(nets[0], run, &clock);
  rvSuperNetRelease(1, nets);
  if (code != 0) return Fail("the run failed with code " + std::to_string(code));
  std::printf("%.3f ms\n", clock.Total() / 1000);
  for (int i = 0; i < words.outputCount; ++i) {
    const nn::TensorRef& t = TensorOf(words, words.outputs[i].id);
    std::printf("%s:", words.outputs[i].text);
    for (size_t j = 0; j < std::min<size_t>(results[i].size(), 12); ++j) std::printf(" %g", static_cast<double>(results[i][j]));
    std::printf(results[i].size() > 12 ? " ...\n" : "\n");
    if (options.out.empty()) continue;
    const std::string failed = WriteOutput(options.out, t, words.outputs[i].text, results[i]);
    if (!failed.empty()) return Fail(failed);
  }
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  Options options;
  if (!ReadOptions(count, arguments, &options) || (!options.print && options.picture.empty())) return Fail(kHelp);
  std::vector<char> proto, weights;
  if (!ReadFile(options.network + ".proto", &proto)) return Fail("cannot read " + options.network + ".proto");
  std::vector<float> words(proto.size() / 4);
  std::memcpy(words.data(), proto.data(), words.size() * 4);
  nn::Description description = {};
  const char* why = "";
  if (nn::ReadDescription(words.data(), static_cast<int64_t>(words.size()), nn::Dialect::kCpu, &description, &why) !=
      nn::ReadResult::kFine)
    return Fail(std::string("not a network: ") + why);
  if (options.print) return Print(description), 0;
  if (!ReadFile(options.network + ".param", &weights)) return Fail("cannot read " + options.network + ".param");

  SuperNetInf inf = {};
  inf.inputCount = static_cast<uint32_t>(description.inputCount);
  inf.proto = words.data(), inf.protoLen = static_cast<uint32_t>(words.size());
  inf.param = weights.data(), inf.paramBytes = static_cast<uint32_t>(weights.size());
  const float norm[3] = {options.norm, options.norm, options.norm};
  for (uint32_t i = 0; i < inf.inputCount; ++i) {
    std::memcpy(inf.inputs[i].name, description.inputs[i].text, sizeof inf.inputs[i].name);
    const bool grey = TensorOf(description, description.inputs[i].id).c == 1;
    inf.inputs[i].pixelMode = grey ? 0x40002 : 1;  // pictures are B, G, R
    inf.inputs[i].hasMean = inf.inputs[i].hasNorm = 1;
    inf.inputs[i].mean = options.mean, inf.inputs[i].norm = norm;
  }
  return Run(options, description, inf);
}
