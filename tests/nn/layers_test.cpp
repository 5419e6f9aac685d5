// Every layer against its plain form, and against numbers worked out by hand.
#include <gtest/gtest.h>

#include "nn/cpu/border.h"
#include "nn/model/detections.h"
#include "nn/model/resize_u8.h"
#include "random_net.h"

namespace {

// One row of the table below. LayerTest runs a row by letting draw add its layer to a one-input
// network, once for each seed from 0 to rounds - 1, and comparing the engine's answer with the
// plain form's.
struct Case {
  const char* name;
  DrawLayer draw;
  // Bit dims - 1 stands for inputs of that many dimensions, so 5 is vectors and maps, 6 tables and
  // maps, 7 all three. It must have one of these bits, or the search for a fitting dims in the
  // test never ends.
  int shapes;  // which inputs it takes: 1 vectors, 2 tables, 4 maps
  int rounds = 60;
  double tolerance = 1e-5;
};
// gtest prints a Case through this, and PrintToStringParamName makes the test's name of it. So the
// names in the table must differ from each other and hold letters, digits and underscores only.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

const Case kCases[] = {
    {"Conv", draw::Conv, 4, 500},
    {"Deconv", draw::Deconv, 4, 200},
    {"Pooling", draw::Pool, 4, 300, 3e-5},  // a mean by 0.11111 in place of a ninth
    {"FC", draw::Fc, 7},
    {"Relu", draw::Relu, 5},
    {"Scale", draw::Scale, 5},
    {"BN", draw::Bn, 5},
    {"Sigmoid", draw::Sigmoid, 7},
    {"DropOut", draw::DropOut, 7},
    {"Softmax", draw::Softmax, 7},
    {"Lrn", draw::Lrn, 4},
    {"Eltwise", draw::Eltwise, 7},
    {"EltwisePerChannel", draw::PerChannel, 4},
    {"Concat", draw::Concat, 7},
    {"Slice", draw::Slice, 7},
    {"Permute", draw::Permute, 4},
    {"Flatten", draw::Flatten, 6},
    {"Reshape", draw::Reshape, 4},
    {"ShuffleChannel", draw::Shuffle, 4},
    {"UpSample", draw::UpSample, 4},
    {"ResizeBilinear", draw::Resize, 4},
    {"Normalize", draw::Normalize, 4},
};

class LayerTest : public testing::TestWithParam<Case> {};

TEST_P(LayerTest, AgreesWithItsPlainForm) {
  const Case& c = GetParam();
  for (int round = 0; round < c.rounds; ++round) {
    // The seed is the round, and the checks print the round, so a failure can be drawn again by
    // itself.
    Random r(static_cast<uint32_t>(round));
    static constexpr int sides[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 33};
    nn::Writer net(nn::Dialect::kCpu);
    nn::TensorRef x = net.input("data", r.Int(1, 9), sides[r.Int(0, 11)], sides[r.Int(0, 11)]);
    // A dims that the layer does not take moves on in a ring, 1 to 2 to 3 to 1. With shapes 5 and
    // dims 2, bit 1 is clear and dims becomes 3.
    int dims = r.Int(1, 3);
    while ((c.shapes >> (dims - 1) & 1) == 0) dims = dims % 3 + 1;
    if (dims == 1) x = net.flatten(x);
    // A table keeps the rows and stacks the channels: 3 x 4 x 5 becomes 12 rows of 5.
    if (dims == 2) x = net.reshape(x, nn::Writer::table(x.c * x.h, x.w));
    net.output(c.draw(r, net, x), "out");
    const nn::Written written = net.finish();
    ASSERT_EQ(written.error, "") << round;
    // Both come from the same words and weights, so a difference in the outputs can only be the
    // work of the layer's two forms.
    TestNet live(written), plain(written, kPlainKinds);
    ASSERT_EQ(live.code, 0u) << round;
    ASSERT_EQ(plain.code, 0u) << round;
    TestRun run(written), expected(written);
    run.Fill(&r);
    // Both runs must see the same values, so only one of them is filled and the other takes a
    // copy.
    expected.in[0] = run.in[0];
    ASSERT_EQ(live.Run(&run), 0u) << round;
    ASSERT_EQ(plain.Run(&expected), 0u) << round;
    EXPECT_LT(Difference(run.out[0], expected.out[0]), c.tolerance) << round;
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, LayerTest, testing::ValuesIn(kCases), testing::PrintToStringParamName());

// One layer on the given planes.
nn::Floats RunOne(nn::TensorRef shape, const nn::Floats& values, DrawLayer add) {
  nn::Writer net(nn::Dialect::kCpu);
  // Only there because DrawLayer asks for one: the lambdas given to RunOne ignore it and set their
  // parameters outright.
  Random r(1);
  net.output(add(r, net, net.input("data", shape.c, shape.h, shape.w)), "out");
  const nn::Written written = net.finish();
  TestNet live(written);
  TestRun run(written);
  run.in[0] = values;
  // The assignment above may move the vector's storage, so the record has to be given the new
  // address before the run.
  run.record.inputs[0].data = run.in[0].data();
  // EXPECT and not ASSERT: gtest's ASSERT returns without a value, which a function that returns
  // Floats cannot do.
  EXPECT_EQ(live.Run(&run), 0u) << written.error;
  return run.out[0];
}

TEST(LayerNumbers, PoolingRepeatsTheEdgeWhereWindowsReachBeyond) {
  nn::Floats ramp(36);
  for (size_t i = 0; i < 36; ++i) ramp[i] = static_cast<float>(i);
  const auto pool = [](Random&, nn::Writer& net, nn::TensorRef x) {
    return net.pool(x, {.window = 3, .stride = 2, .average = true});
  };
  // Windows start at 0, 2 and 4, so the third covers 4, 5 and a 6 that is not there. That makes 3
  // x 3 means.
  const nn::Floats means = RunOne(nn::Writer::map(1, 6, 6), ramp, pool);
  ASSERT_EQ(means.size(), 9u);
  // The first window lies wholly inside: 0, 1, 2, 6, 7, 8, 12, 13 and 14 add up to 63, and 63 / 9
  // is 7.
  EXPECT_FLOAT_EQ(means[0], 7.0f);
  // Rows 4, 5, 5 by columns 4, 5, 5: the missing row and column repeat the last one, and the
  // divisor stays 9.
  EXPECT_FLOAT_EQ(means[8], (28 + 29 + 29 + 34 + 35 + 35 + 34 + 35 + 35) / 9.0f);
}

TEST(LayerNumbers, FlatPlaneLosesALittleInFours) {
  const auto pool = [](Random&, nn::Writer& net, nn::TensorRef x) {
    return net.pool(x, {.window = 3, .stride = 2, .average = true});
  };
  // Side 11 gives (11 - 3) / 2 + 1 = 5 means a row. The first of them is 81 * 0.11111 = 8.99991;
  // the fifth, left over after four, is exactly 9.
  const nn::Floats means = RunOne(nn::Writer::map(1, 11, 11), nn::Floats(121, 9.0f), pool);
  EXPECT_FLOAT_EQ(means[0], 81 * 0.11111f);
  EXPECT_EQ(means[4], 9.0f);
}

TEST(LayerNumbers, Softmax) {
  const auto softmax = [](Random&, nn::Writer& net, nn::TensorRef x) { return net.softmax(net.flatten(x)); };
  const nn::Floats parts = RunOne(nn::Writer::map(1, 1, 3), {1, 2, 3}, softmax);
  EXPECT_NEAR(parts[0], 0.0900306f, 1e-6);
  EXPECT_NEAR(parts[1], 0.2447285f, 1e-6);
  EXPECT_NEAR(parts[2], 0.6652410f, 1e-6);
}

TEST(LayerNumbers, PriorBoxes) {
  const auto priors = [](Random&, nn::Writer& net, nn::TensorRef x) {
    return net.priors(net.pool(x, {.window = 64, .stride = 64}), x, {32});
  };
  // Pooling by 64 leaves 4 x 4 places with one box each: 16 * 4 = 64 corners, then as many
  // spreads, 128 values in all.
  const nn::Floats table = RunOne(nn::Writer::map(1, 256, 256), nn::Floats(65536), priors);
  ASSERT_EQ(table.size(), 128u);
  // The first place has its centre at 32 pixels, so a box of 32 runs from 16 to 48, and 16 / 256 =
  // 0.0625, 48 / 256 = 0.1875.
  const float first[] = {0.0625f, 0.0625f, 0.1875f, 0.1875f}, spread[] = {0.1f, 0.1f, 0.2f, 0.2f};
  for (size_t i = 0; i < 4; ++i) {
    EXPECT_FLOAT_EQ(table[i], first[i]);
    EXPECT_FLOAT_EQ(table[64 + i], spread[i]);
  }
}

TEST(LayerNumbers, PriorBoxesOfOtherSizesAndRatios) {
  const auto priors = [](Random&, nn::Writer& net, nn::TensorRef x) {
    return net.priors(net.pool(x, {.global = true}), x, {4}, {16}, {4}, true);
  };
  const nn::Floats table = RunOne(nn::Writer::map(1, 16, 16), nn::Floats(256), priors);
  // In pixels, around the centre 8 of a side of 16. The middle box has the side sqrt(4 * 16) = 8.
  // Ratio 4 doubles one side of the small box and halves the other: 8 by 2, then 2 by 8. Four
  // boxes give 16 corners and 16 spreads.
  const int corners[] = {6, 6, 10, 10, 4, 4, 12, 12, 4, 7, 12, 9, 7, 4, 9, 12};  // small, middle, wide, high
  ASSERT_EQ(table.size(), 32u);
  for (size_t i = 0; i < 16; ++i) EXPECT_FLOAT_EQ(table[i], static_cast<float>(corners[i]) / 16) << i;
}

nn::Floats RunTwoStage(nn::Writer* net, nn::TensorRef last, const std::vector<nn::Floats>& inputs) {
  net->output(last, "out");
  const nn::Written written = net->finish();
  TestNet live(written);
  TestRun run(written);
  // Inputs go in the order in which the network declared them. Copying into the buffers leaves the
  // addresses in the record valid, but a list must not be longer than its buffer. An empty list
  // leaves the buffer as TestRun made it.
  for (size_t i = 0; i < inputs.size(); ++i) std::copy(inputs[i].begin(), inputs[i].end(), run.in[i].begin());
  EXPECT_EQ(live.Run(&run), 0u) << written.error;
  return run.out[0];
}

TEST(LayerNumbers, ProposalsComeBestFirst) {
  // One anchor of 4 x 4 at two places, the second cut off by a picture of 8 x 8 and rated higher.
  for (const float smallest : {0.0f, 5.0f}) {
    nn::Writer net(nn::Dialect::kCpu);
    const nn::TensorRef scores = net.input("scores", 2, 1, 2), deltas = net.input("deltas", 4, 1, 2);
    const nn::TensorRef picture = net.flatten(net.input("picture", 1, 1, 3));
    net.counted({1}), net.counted({1});
    const nn::TensorRef boxes = net.add(nn::kProposal, {4, 4, 0, 3, 0.7f, smallest, 1, 1}, {scores, deltas, picture},
                                        {nn::Writer::table(3, 4)});
    // The better box is cut at the last pixel, 7. Ends count as inside, so 4 to 7 is 4 wide and
    // falls to a smallest size of 5, while 0 to 4 is 5 wide and stays. Rows without a box are
    // zeros.
    const nn::Floats expected =
        smallest == 0 ? nn::Floats{4, 0, 7, 4, 0, 0, 4, 4, 0, 0, 0, 0} : nn::Floats{0, 0, 4, 4, 0, 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(RunTwoStage(&net, boxes, {{0, 0, 0.3f, 0.9f}, {}, {8, 8, 1}}), expected);
  }
}

TEST(LayerNumbers, RoiPoolTakesTheLastRegion) {
  nn::Floats ramp(16);
  for (size_t i = 0; i < 16; ++i) ramp[i] = static_cast<float>(i);
  for (const bool mean : {false, true}) {
    nn::Writer net(nn::Dialect::kCpu);
    const nn::TensorRef map = net.input("map", 1, 4, 4);
    const nn::TensorRef regions = net.reshape(net.input("regions", 1, 2, 4), nn::Writer::table(2, 4));
    const nn::TensorRef cells =
        net.add(nn::kRoiPool, {mean ? 1.0f : 0.0f, 1}, {map, regions}, {nn::Writer::map(1, 2, 2)});
    // The last region, 0 to 3 both ways with the ends included, is the whole map, cut into four
    // quarters. The first holds 0, 1, 4 and 5: the greatest is 5, the mean 2.5. The region before
    // it leaves no trace.
    EXPECT_EQ(RunTwoStage(&net, cells, {ramp, {1, 1, 1, 1, 0, 0, 3, 3}}),
              mean ? (nn::Floats{2.5f, 4.5f, 10.5f, 12.5f}) : (nn::Floats{5, 7, 13, 15}));
  }
}

TEST(LayerNumbers, Border) {
  const float plane[] = {1, 2, 3, 4};
  float to[16];
  // One more value on each side makes 4 x 4 of 2 x 2. The fifth number in the braces picks the
  // filling: 0 takes the constant after it, 1 repeats the edge.
  ASSERT_EQ(nncpu::MakeBorder(plane, 1, 2, 2, 4, {1, 1, 1, 1, 0, 0.0f}, to, 16, true), 0u);
  EXPECT_EQ(nn::Floats(to, to + 16), (nn::Floats{0, 0, 0, 0, 0, 1, 2, 0, 0, 3, 4, 0, 0, 0, 0, 0}));
  ASSERT_EQ(nncpu::MakeBorder(plane, 1, 2, 2, 4, {1, 1, 1, 1, 1, 0.0f}, to, 16, true), 0u);
  EXPECT_EQ(nn::Floats(to, to + 16), (nn::Floats{1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}));
  // A filling other than these two is refused with 292, and so is a negative border below.
  EXPECT_EQ(nncpu::MakeBorder(plane, 1, 2, 2, 4, {0, 0, 0, 0, 2, 0.0f}, to, 16, true), 292u);
  EXPECT_EQ(nncpu::MakeBorder(plane, 1, 2, 2, 4, {0, -1, 0, 0, 0, 0.0f}, to, 16, true), 292u);
}

TEST(LayerNumbers, Detections) {
  // Offsets of zero: the boxes are the priors. 0 and 1 lie on each other, 2 touches them, 3 has too low a score.
  const float boxes[] = {0, 0, 0.5f, 0.5f, 0, 0, 0.5f, 0.5f, 0.5f, 0, 1, 0.5f, 0.2f, 0.2f, 0.9f, 0.9f};
  const nn::Floats zeros(16), spread(16, 0.1f);
  // Two scores for each box, the background's first. Class 1 has 0.9, 0.8, 0.7 and 0.5; the last
  // only equals the limit of 0.5, which is not enough.
  const float scores[] = {0.1f, 0.9f, 0.2f, 0.8f, 0.3f, 0.7f, 0.5f, 0.5f};
  const nn::DetectionForm form = {2, 0, 0.45f, 400, 200, 0.5f};
  // The rows start as sevens, so the zeros expected in the third one show that unused rows are
  // cleared.
  nn::Floats work(static_cast<size_t>(nn::DetectionWork(form, 4))), rows(18, 7.0f);
  nn::FindDetections(form, {zeros.data(), scores, boxes, spread.data(), 4}, work.data(), rows.data(), 3);
  // A row is class, score and four corners, best score first. Box 1 covers box 0 entirely, above
  // the 0.45 allowed, and goes; box 2 shares only an edge with it and stays.
  EXPECT_EQ(rows, (nn::Floats{1, 0.9f, 0, 0, 0.5f, 0.5f, 1, 0.7f, 0.5f, 0, 1, 0.5f, 0, 0, 0, 0, 0, 0}));
}

TEST(ResizeBytes, KeepsAndHalves) {
  Random r(3);
  for (const int channels : {1, 3, 4}) {
    std::vector<uint8_t> from(static_cast<size_t>(12 * 10 * channels)), same(from.size()), half(from.size() / 4);
    for (uint8_t& byte : from) byte = static_cast<uint8_t>(r.Int(0, 255));
    // Elements of eight bytes keep the work space aligned; the + 1 makes up for what the division
    // cuts off. Sized for width 12, the widest target here, it serves the narrower ones too.
    std::vector<int64_t> work(static_cast<size_t>(nn::ResizeWorkBytes(channels, 12) / 8 + 1));
    nn::ResizeBytes(from.data(), channels, 12, 10, same.data(), 12, 10, work.data());
    EXPECT_EQ(same, from);
    nn::ResizeBytes(from.data(), channels, 12, 10, half.data(), 6, 5, work.data());
    for (int y = 0; y < 5; ++y) {
      for (int i = 0; i < 6 * channels; ++i) {
        // The top left of the four source pixels behind byte i. With 3 channels, i = 4 is pixel 1,
        // channel 1, and lies 1 * 2 * 3 + 1 = 7 bytes into source row 2y.
        const uint8_t* p = from.data() + 2 * y * 12 * channels + i / channels * 2 * channels + i % channels;
        const int sum = p[0] + p[channels] + p[12 * channels] + p[13 * channels];
        // Adding 2 before the shift rounds halves up: a sum of 6, a mean of 1.5, gives 2.
        EXPECT_EQ(half[static_cast<size_t>(y * 6 * channels + i)], (sum + 2) >> 2);
      }
    }
    // One pixel gives its own value everywhere; white stays white when it grows.
    std::vector<uint8_t> grown(static_cast<size_t>(7 * 7 * channels));
    nn::ResizeBytes(from.data(), channels, 1, 1, grown.data(), 7, 7, work.data());
    for (size_t i = 0; i < grown.size(); ++i) EXPECT_EQ(grown[i], from[i % static_cast<size_t>(channels)]);
    const std::vector<uint8_t> white(static_cast<size_t>(4 * channels), 255);
    // Weights that fell short of a whole would show here as 254.
    nn::ResizeBytes(white.data(), channels, 2, 2, grown.data(), 7, 7, work.data());
    EXPECT_EQ(grown, std::vector<uint8_t>(grown.size(), 255));
  }
}

}  // namespace
