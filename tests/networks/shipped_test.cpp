// Every shipped network, through the library's own engine, gives what its maker measured.
#ifdef BELVISTA_PHOTOS

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>

#include "data/embedded.h"
#include "nn/cpu/super_net.h"
#include "source_dir.h"
#include "tools/common/picture.h"

namespace {

// The portrait's face, sampled to the network's size.
std::vector<uint8_t> Face(const Picture& portrait, int side) {
  std::vector<uint8_t> face;
  for (int y = 0; y < side; ++y)
    for (int x = 0; x < side; ++x) {
      const uint8_t* p = portrait.at(140 + x * 160 / side, 50 + y * 160 / side);
      face.insert(face.end(), p, p + 3);
    }
  return face;
}

struct Output {
  std::string name;
  uint32_t rows, columns;
  std::vector<float> expected, found;
};

struct Case {
  std::string network, input;
  uint32_t side, planes;
  float mean[3], norm;
  std::vector<Output> outputs;
};

// outputs.txt is written by tools/networks/expected.py, a line an output.
std::vector<Case> Cases() {
  std::vector<Case> cases;
  std::ifstream file(BELVISTA_SOURCE_DIR "/tests/networks/outputs.txt");
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    Case c;
    Output o;
    words >> c.network >> c.input >> c.side >> c.planes >> c.mean[0] >> c.mean[1] >> c.mean[2] >> c.norm;
    words >> o.name >> o.rows >> o.columns;
    for (float value; words >> value;) o.expected.push_back(value);
    o.found.resize(static_cast<size_t>(o.rows) * o.columns);
    if (cases.empty() || cases.back().network != c.network) cases.push_back(c);
    cases.back().outputs.push_back(o);
  }
  return cases;
}

void RunOnFace(const Picture& portrait, Case* c) {
  const EmbeddedBytes proto = EmbeddedFile("networks/" + c->network + ".proto");
  const EmbeddedBytes param = EmbeddedFile("networks/" + c->network + ".param");
  ASSERT_TRUE(proto && param);
  const float norm[3] = {c->norm, c->norm, c->norm};
  SuperNetInf inf = {};
  inf.inputCount = 1;
  inf.proto = reinterpret_cast<const float*>(proto.data), inf.protoLen = static_cast<uint32_t>(proto.size / 4);
  inf.param = param.data, inf.paramBytes = static_cast<uint32_t>(param.size);
  std::strcpy(inf.inputs[0].name, c->input.c_str());
  inf.inputs[0].hasMean = inf.inputs[0].hasNorm = 1;
  inf.inputs[0].pixelMode = c->planes == 1 ? 0x40002 : 1;  // grey, or blue, green, red
  inf.inputs[0].mean = c->mean, inf.inputs[0].norm = norm;
  PST_RAVELNET** net = rvSuperNetCreate(1, &inf);
  ASSERT_NE(nullptr, net);

  std::vector<uint8_t> face = Face(portrait, static_cast<int>(c->side));
  NetInferInf run = {};
  run.inputCount = 1, run.outputCount = static_cast<uint32_t>(c->outputs.size());
  std::strcpy(run.inputs[0].name, c->input.c_str());
  run.inputs[0].elementType = 1;
  run.inputs[0].c = 3, run.inputs[0].h = run.inputs[0].w = c->side;
  run.inputs[0].data = face.data();
  for (size_t i = 0; i < c->outputs.size(); ++i) {
    Output& o = c->outputs[i];
    std::strcpy(run.outputs[i].name, o.name.c_str());
    run.outputs[i].elementType = 116;
    run.outputs[i].c = 1, run.outputs[i].h = o.rows, run.outputs[i].w = run.outputs[i].rowPitch = o.columns;
    run.outputs[i].planePitch = o.rows * o.columns;
    run.outputs[i].data = o.found.data();
  }
  EXPECT_EQ(0u, rvSuperNetForward(net, 1, &run));
  rvSuperNetRelease(1, net);
}

TEST(ShippedNetworks, GiveTheirMakersOutputs) {
  Picture portrait;
  ASSERT_EQ("", ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &portrait));
  std::vector<Case> cases = Cases();
  EXPECT_GE(cases.size(), 11u);
  for (Case& c : cases) {
    SCOPED_TRACE(c.network);
    ASSERT_NO_FATAL_FAILURE(RunOnFace(portrait, &c));
    for (const Output& o : c.outputs) {
      const auto [low, high] = std::minmax_element(o.expected.begin(), o.expected.end());
      for (size_t i = 0; i < o.expected.size(); ++i)
        ASSERT_NEAR(o.expected[i], o.found[i], 1e-3 * (*high - *low)) << o.name << " " << i;
    }
  }
}

}  // namespace

#endif
