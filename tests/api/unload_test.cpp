// Applications may load the library for a while only, again and again.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <future>
#include <thread>
#include <vector>

#include "belvista/belvista.h"
#include "face/photo.h"
#include "support/same.h"

namespace {

int64_t AddressSpaceInMiB() {
  int64_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages * 4 / 1024;
}

TEST(SharedLibrary, LeavesNothingBehindWhenUnloaded) {
  int64_t before = 0;
  std::vector<uint8_t> first;
  for (int round = 0; round < 3; ++round) {
    void* library = dlopen(BELVISTA_LIBRARY, RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
    const auto find = [library](auto call, const char* name) {
      return reinterpret_cast<decltype(call)>(dlsym(library, name));
    };
    Belvista_Image_Algorithm* object = nullptr;
    ASSERT_EQ(find(&Create_Belvista_Image_Algorithm, "Create_Belvista_Image_Algorithm")(0, &object), 0);
    EXPECT_EQ(object->Init(), 0);
    std::vector<uint8_t> pixels(3 * 640 * 480, 150);  // enough for all threads
    ImageDesc picture = {BELVISTA_BGR888, 640, 480, 0, {pixels.data()}, {3 * 640}};
#ifdef BELVISTA_PHOTOS
    Picture woman = test::Woman();  // whose face needs threads of its own
    for (int y = 0; y < woman.height; ++y)
      std::copy_n(woman.at(0, y), woman.pitch(), &pixels[3 * 640 * static_cast<size_t>(y)]);
    if (round > 0) {  // nor does it count that a preview and another photo came first
      Picture evening = test::Scaled(woman, 1.7);
      for (uint8_t& value : evening.bgr) value = static_cast<uint8_t>(value * 2 / 3);
      ImageDesc other = DescOf(&evening);
      Belvista_Video_Algorithm* preview = nullptr;
      ASSERT_EQ(find(&Create_Belvista_Video_Algorithm, "Create_Belvista_Video_Algorithm")(0, &preview), 0);
      EXPECT_EQ(preview->Init(), 0);
      for (Belvista_Algorithm* one : std::initializer_list<Belvista_Algorithm*>{preview, preview, object})
        EXPECT_EQ(one->Process(&other, &other, nullptr, nullptr, nullptr, 0), 0);
      EXPECT_EQ(preview->Release(), 0u);
    }
#endif
    std::promise<void> done, unloaded;
    std::thread camera([&] {  // which outlives the library
      EXPECT_EQ(object->Process(&picture, &picture, nullptr, nullptr, nullptr, 0), 0);
      done.set_value();
      unloaded.get_future().wait();
    });
    done.get_future().wait();
    EXPECT_EQ(object->Release(), 0u);
    EXPECT_EQ(dlclose(library), 0);
    unloaded.set_value();
    camera.join();
    if (round == 0) first = pixels;
    EXPECT_TRUE(Same(pixels, first));
    if (round == 0) before = AddressSpaceInMiB();  // a driver for the GPU stays
  }
  EXPECT_LT(AddressSpaceInMiB(), before + 500);
}

}  // namespace
