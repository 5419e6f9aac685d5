// What the engine asks of a device. Two answer: the host, always there, and an OpenCL GPU.
//
// Images are stacks of planes: a slice a channel, halves. Everything runs in the order in which it is asked for, and
// is sure to be done once Read or Finish returns. Codes are OpenCL's: 0 is success, failures are negative.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <set>

namespace nngpu {

using Code = int32_t;
constexpr Code kNoHostMemory = -6;

enum Program : int {
#define PROGRAM(name, ...) name,
#include "nn/gpu/device/programs.inc"
#undef PROGRAM
  kPrograms
};

struct Extent {
  int32_t columns, rows, slices;
  int64_t Size() const { return int64_t{columns} * rows * slices; }
};

// An image, a vector or a kernel; deleting it gives it back to the device.
class Object {
 public:
  virtual ~Object() = default;
};
using Owned = std::unique_ptr<Object>;

// What kernels.inc calls a, b, out, w, u, v, p and f. What a program does not name may stay null.
struct Arguments {
  Object *a = nullptr, *b = nullptr, *out = nullptr, *w = nullptr, *u = nullptr, *v = nullptr;
  int32_t p[14] = {};
  float f[3] = {};
};

class Device {
 public:
  virtual ~Device() = default;
  virtual const char* Name() const = 0;

  virtual Code MakeImage(Extent extent, Owned* image) = 0;  // holds anything until written
  // Rows of weights. `length` is a multiple of 4.
  virtual Code MakeWeights(const float* values, int32_t length, int32_t rows, Owned* weights) = 0;
  virtual Code MakeVector(const float* values, int32_t count, Owned* vector) = 0;

  // Before the first kernel: all programs it will be made of.
  virtual Code Prepare(const std::set<Program>& programs) = 0;
  virtual Code MakeKernel(Program program, const Arguments& arguments, Owned* kernel) = 0;
  // `columns` is the width of what is written; rows and slices are work items. `local` may be null.
  virtual Code Launch(Object* kernel, int32_t columns, int32_t rows, int32_t slices, const int32_t* local) = 0;

  // `from` must stay until the device has finished. Rows lie `pitch` halves apart, slices `slice`.
  virtual Code Write(Object* image, Extent part, const uint16_t* from, int64_t pitch, int64_t slice) = 0;
  virtual Code Read(Object* image, Extent part, float* to, int64_t pitch, int64_t slice) = 0;
  virtual Code Finish() = 0;
};

enum class Choice { kBest, kHost, kOpenCl };  // kOpenCl takes any OpenCL device, also one that is no GPU

// The device for a new network, made when there is none and kept as long as somebody holds it. kBest looks for a GPU
// once in the process's life; kOpenCl gives null when there is none. `Distrust` ends the use of a GPU for good.
std::shared_ptr<Device> FindDevice(Choice choice);
void Distrust(const Device& device, const char* why);

std::shared_ptr<Device> MakeHostDevice();
inline bool IsHost(const Device& device) { return std::strcmp(device.Name(), "host") == 0; }

}  // namespace nngpu
