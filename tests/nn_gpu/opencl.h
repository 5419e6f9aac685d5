// The OpenCL device of the machine that runs the tests.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <memory>

#include "nn/gpu/device/opencl_api.h"
#include "nn/gpu/net.h"

// Any OpenCL device, or null. Who keeps it saves each network its start.
inline std::shared_ptr<nngpu::Device> OpenClForTests() {
  setenv("POCL_CACHE_DIR", "/tmp/belvista-pocl", 0);  // its usual folder need not be writable
  const std::shared_ptr<nngpu::Device> device = nngpu::FindDevice(nngpu::Choice::kOpenCl);
  // The driver of packages.txt is sound: where it is refused, the kernels are at fault, on phones as well.
  EXPECT_TRUE(device != nullptr || nngpu::LoadOpenCl() == nullptr ||
              !std::filesystem::exists("/etc/OpenCL/vendors/pocl.icd"));
  return device;
}
