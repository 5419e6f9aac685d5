// The host device: the processor's cores do a GPU's work.
#include "nn/gpu/device/host.h"

#include <algorithm>
#include <cstring>

#include "nn/gpu/device/half.h"
#include "platform/memory.h"
#include "platform/workers.h"

namespace nngpu {
namespace {

int64_t RoundUp(int64_t value, int64_t step) { return (value + step - 1) / step * step; }

struct Image : Object {
  explicit Image(Extent extent) : memory(nullptr, Pitch(extent) * extent.rows * extent.slices + 2 * kHostSlack) {
    uint16_t* first = memory.get();
    if (first != nullptr) view = {first + kHostSlack, Pitch(extent), Pitch(extent) * extent.rows, extent};
  }
  static int64_t Pitch(Extent extent) { return RoundUp(extent.columns, kHostPitch); }
  MemBlock<uint16_t> memory;
  HostImage view = {};
};

// Vectors and weights: floats rounded to halves.
struct Floats : Object {
  Floats(const float* from, int32_t length, int32_t rows)
      : memory(nullptr, int64_t{length} * rows + kHostSlack), length(length) {
    float* to = memory.get();
    if (to == nullptr) return;
    uint16_t halves[256];
    for (int64_t i = 0, all = int64_t{length} * rows; i < all; i += 256) {
      const int64_t count = std::min<int64_t>(256, all - i);
      FloatsToHalves(from + i, count, halves);
      HalvesToFloats(halves, count, to + i);
    }
  }
  MemBlock<float> memory;
  int32_t length;
};

struct Kernel : Object {
  HostProgram program;
  HostArguments arguments;
};

class Host : public Device {
 public:
  const char* Name() const override { return "host"; }

  Code MakeImage(Extent extent, Owned* image) override {
    auto made = std::make_unique<Image>(extent);
    if (made->view.data == nullptr) return kNoHostMemory;
    *image = std::move(made);
    return 0;
  }
  Code MakeWeights(const float* values, int32_t length, int32_t rows, Owned* weights) override {
    auto made = std::make_unique<Floats>(values, length, rows);
    if (made->memory.get() == nullptr) return kNoHostMemory;
    *weights = std::move(made);
    return 0;
  }
  Code MakeVector(const float* values, int32_t count, Owned* vector) override {
    return MakeWeights(values, count, 1, vector);
  }

  Code Prepare(const std::set<Program>&) override { return 0; }
  Code MakeKernel(Program program, const Arguments& from, Owned* kernel) override {
    auto made = std::make_unique<Kernel>();
    made->program = FindHostProgram(program);
    HostArguments& to = made->arguments = {};
    const auto view = [](Object* image) { return image != nullptr ? static_cast<Image*>(image)->view : HostImage{}; };
    const auto floats = [](Object* list) { return list ? static_cast<Floats*>(list)->memory.get() : nullptr; };
    to.a = view(from.a), to.b = view(from.b), to.out = view(from.out);
    if (from.w != nullptr) to.w = {floats(from.w), static_cast<Floats*>(from.w)->length};
    to.u = floats(from.u), to.v = floats(from.v);
    std::copy(std::begin(from.p), std::end(from.p), to.p);
    std::copy(std::begin(from.f), std::end(from.f), to.f);
    *kernel = std::move(made);
    return 0;
  }

  // Neighbouring rows go to one worker, in a few more pieces than there are workers.
  Code Launch(Object* object, int32_t columns, int32_t rows, int32_t slices, const int32_t*) override {
    const Kernel& kernel = *static_cast<Kernel*>(object);
    const int64_t all = int64_t{rows} * slices, pieces = std::min<int64_t>(all, 4 * (workers_ + 1));
    lease_.Run(pieces, workers_, [&](int64_t piece) {
      for (int64_t i = all * piece / pieces; i < all * (piece + 1) / pieces; ++i)
        kernel.program(kernel.arguments, columns, static_cast<int32_t>(i % rows), static_cast<int32_t>(i / rows));
    });
    return 0;
  }

  Code Write(Object* object, Extent part, const uint16_t* from, int64_t pitch, int64_t slice) override {
    const HostImage& image = static_cast<Image*>(object)->view;
    ForRows(part, [&](int64_t c, int64_t y) {
      std::memcpy(image.data + c * image.slicePitch + y * image.pitch, from + c * slice + y * pitch,
                  sizeof(uint16_t) * static_cast<size_t>(part.columns));
    });
    return 0;
  }
  Code Read(Object* object, Extent part, float* to, int64_t pitch, int64_t slice) override {
    const HostImage& image = static_cast<Image*>(object)->view;
    ForRows(part, [&](int64_t c, int64_t y) {
      HalvesToFloats(image.data + c * image.slicePitch + y * image.pitch, part.columns, to + c * slice + y * pitch);
    });
    return 0;
  }
  Code Finish() override { return 0; }

 private:
  // Large images are copied by all workers.
  template <class Job>
  void ForRows(Extent part, Job job) const {
    const int64_t rows = int64_t{part.rows} * part.slices;
    const int64_t pieces = std::clamp<int64_t>(rows * part.columns / 65536, 1, 4 * (workers_ + 1));
    lease_.Run(pieces, workers_, [&](int64_t piece) {
      for (int64_t i = rows * piece / pieces; i < rows * (piece + 1) / pieces; ++i) job(i / part.rows, i % part.rows);
    });
  }

  platform::WorkerLease lease_;
  int64_t workers_ = platform::WorkerThreads();
};

}  // namespace

std::shared_ptr<Device> MakeHostDevice() { return std::make_shared<Host>(); }

}  // namespace nngpu
