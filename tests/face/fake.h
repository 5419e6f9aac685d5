// Networks that answer what a test wants, and pictures for them.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "face/network.h"
#include "face/tracking/points.h"
#include "face/tracking/regress.h"
#include "face/tracking/tracker.h"

namespace test {

using face::Net;

struct Row {
  float label, score, left, top, right, bottom;
};

// Answers 0 everywhere, which puts the mean shapes on the picture; sees a face wherever it is asked.
class FakeNetworks : public face::NetworkDouble {
 public:
  FakeNetworks() { face::SetNetworkDouble(this); }
  ~FakeNetworks() override { face::SetNetworkDouble(nullptr); }

  std::vector<Row> boxes;  // what every box network finds
  std::set<Net> missing, failing;
  std::map<Net, int> runs;
  std::function<void(Net, const void*, float* const*)> answer;  // changes an answer

  bool Exists(Net net) override { return missing.count(net) == 0; }
  bool Run(Net net, const void* pixels, float* const outputs[3]) override {
    const std::lock_guard lock(mutex_);  // faces of a group are measured side by side
    ++runs[net];
    if (failing.count(net) != 0) return false;
    const face::NetRow& row = face::RowOf(net);
    for (int i = 0; i < 3; ++i)
      for (int k = 0; k < row.outputs[i].c * row.outputs[i].h * row.outputs[i].w; ++k) outputs[i][k] = 0;
    if (row.outputs[0].h == 200)
      for (size_t i = 0; i < boxes.size(); ++i) *reinterpret_cast<Row*>(outputs[0] + 6 * i) = boxes[i];
    if (net == Net::kVerify) outputs[0][1] = 1;
    if (net == Net::kMain) outputs[1][1] = 5;
    if (answer) answer(net, pixels, outputs);
    return true;
  }

 private:
  std::mutex mutex_;
};

// A grey picture of one plane, with a bright gap behind every row.
struct GreyPicture {
  GreyPicture(int width, int height, uint8_t value = 128) : pixels(static_cast<size_t>(width + 20) * height, 255) {
    desc.format = BELVISTA_GREY;
    desc.width = width;
    desc.height = height;
    desc.plane[0] = pixels.data();
    desc.pitch[0] = width + 20;
    Fill(0, 0, width, height, value);
  }
  void Fill(int left, int top, int width, int height, uint8_t value) {
    for (int y = top; y < top + height; ++y) std::fill_n(desc.plane[0] + y * desc.pitch[0] + left, width, value);
  }
  std::vector<uint8_t> pixels;
  ImageDesc desc{};
};

struct Tracker {
  explicit Tracker(uint32_t mode = 2) {
    code = LT_Init(nullptr, &context, &found, 10, nullptr);
    LT_SetMode(nullptr, context, mode);
    LT_SetDetectScale(context, 16);
  }
  ~Tracker() { LT_Uninit(nullptr, &context, &found); }
  int32_t Still(const ImageDesc& picture, int32_t way = 8) {
    return LT_Process(nullptr, context, &picture, 0, way, found);
  }
  int32_t Video(const ImageDesc& picture) { return LT_Process(nullptr, context, &picture, 1, 3, found); }

  LT_Context* context = nullptr;
  LT_FrameResult* found = nullptr;
  int32_t code;
};

}  // namespace test
