// The part of OpenCL that the engine calls, loaded when it is wanted. Tests hand in a table of their own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "nn/gpu/device/device.h"

namespace nngpu {

using Handle = void*;

struct ImageFormat {
  uint32_t order, type;
};
struct ImageForm {
  uint32_t type;
  size_t width, height, depth, slices, rowPitch, slicePitch;
  uint32_t levels, samples;
  Handle buffer;
};

struct OpenClApi {
  int32_t (*GetPlatformIDs)(uint32_t, Handle*, uint32_t*);
  int32_t (*GetDeviceIDs)(Handle, uint64_t, uint32_t, Handle*, uint32_t*);
  int32_t (*GetDeviceInfo)(Handle, uint32_t, size_t, void*, size_t*);
  Handle (*CreateContext)(const intptr_t*, uint32_t, const Handle*, void*, void*, int32_t*);
  Handle (*CreateCommandQueue)(Handle, Handle, uint64_t, int32_t*);
  Handle (*CreateProgramWithSource)(Handle, uint32_t, const char**, const size_t*, int32_t*);
  Handle (*CreateProgramWithBinary)(Handle, uint32_t, const Handle*, const size_t*, const uint8_t**, int32_t*,
                                    int32_t*);
  int32_t (*BuildProgram)(Handle, uint32_t, const Handle*, const char*, void*, void*);
  int32_t (*GetProgramInfo)(Handle, uint32_t, size_t, void*, size_t*);
  int32_t (*GetProgramBuildInfo)(Handle, Handle, uint32_t, size_t, void*, size_t*);
  Handle (*CreateKernel)(Handle, const char*, int32_t*);
  int32_t (*SetKernelArg)(Handle, uint32_t, size_t, const void*);
  Handle (*CreateBuffer)(Handle, uint64_t, size_t, void*, int32_t*);
  Handle (*CreateImage)(Handle, uint64_t, const ImageFormat*, const ImageForm*, void*, int32_t*);
  int32_t (*EnqueueFillImage)(Handle, Handle, const void*, const size_t*, const size_t*, uint32_t, const Handle*,
                              Handle*);
  int32_t (*EnqueueWriteImage)(Handle, Handle, uint32_t, const size_t*, const size_t*, size_t, size_t, const void*,
                               uint32_t, const Handle*, Handle*);
  int32_t (*EnqueueReadImage)(Handle, Handle, uint32_t, const size_t*, const size_t*, size_t, size_t, void*, uint32_t,
                              const Handle*, Handle*);
  int32_t (*EnqueueNDRangeKernel)(Handle, Handle, uint32_t, const size_t*, const size_t*, const size_t*, uint32_t,
                                  const Handle*, Handle*);
  int32_t (*Finish)(Handle);
  int32_t (*ReleaseMemObject)(Handle);
  int32_t (*ReleaseKernel)(Handle);
  int32_t (*ReleaseProgram)(Handle);
  int32_t (*ReleaseCommandQueue)(Handle);
  int32_t (*ReleaseContext)(Handle);
};

// The machine's OpenCL library; null when there is none, or when it lacks one of the calls.
const OpenClApi* LoadOpenCl();

// For tests: this library in its place, and a fresh trust in GPUs. Null goes back. It must live as long as its devices.
void UseOpenCl(const OpenClApi* api);

// The first device that can hold our images and passes a trial; else null, and the log says why. `any`: also one that
// is no GPU.
std::shared_ptr<Device> MakeOpenClDevice(const OpenClApi& api, bool any);

}  // namespace nngpu
