// The format: what the writer writes, what the reader takes, and what damaged files do.
#include <gtest/gtest.h>

#include <limits>

#include "random_net.h"

namespace {

nn::Floats Ones(int count) { return nn::Floats(static_cast<size_t>(count), 1.0f); }

TEST(Writer, AgreesWithTheReaderInBothDialects) {
  for (const nn::Dialect dialect : {nn::Dialect::kCpu, nn::Dialect::kGpu}) {
    nn::Writer net(dialect);
    const nn::TensorRef x = net.input("data", 2, 8, 8);
    // 3 outputs of 2 inputs by 3 x 3 taps take 54 weights. Height and width differ in the pooling
    // so that a swap of the two cannot go unseen.
    const nn::TensorRef y = net.pool(net.relu(net.conv(x, {.out = 3, .kernel = 3}, Ones(54), Ones(3))),
                                     {.window = 3, .windowW = 2, .stride = 2, .strideW = 1});
    net.output(net.softmax(net.fc(y, 4, Ones(4 * 3 * y.h * y.w))), "result");
    const nn::Written written = net.finish();
    ASSERT_EQ(written.error, "");
    nn::Description words = {};
    ASSERT_EQ(
        nn::ReadDescription(written.words.data(), static_cast<int64_t>(written.words.size()), dialect, &words, nullptr),
        nn::ReadResult::kFine);
    ASSERT_EQ(words.header[6], 6);
    const int kinds[] = {nn::kInpImg, nn::kConv, nn::kRelu, nn::kPooling, nn::kFC, nn::kSoftmax};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(words.layers[i].kind, kinds[i]);
    const bool cpu = dialect == nn::Dialect::kCpu;
    // The dialects order each pair differently: the CPU has width before height, stride 1, 2 and
    // window 2, 3; the GPU has height first, 2, 1 and 3, 2.
    for (const int i : {0, 1, 2, 3}) EXPECT_EQ(words.layers[3].Int(i), (cpu ? "1223" : "2132")[i] - '0');
    EXPECT_EQ(words.InputsOf(words.layers[4])->c, 3);
    EXPECT_EQ(words.OutputsOf(words.layers[4])->role, 0);  // the Softmax is the last to write it
    EXPECT_EQ(words.OutputsOf(words.layers[5])->role, nn::kOutputRole);
    EXPECT_EQ(nn::FindName(words.outputs, words.outputCount, "result", 20), words.OutputsOf(words.layers[5])->id);
    // A name has to match whole; its beginning finds nothing.
    EXPECT_EQ(nn::FindName(words.outputs, words.outputCount, "resul", 20), -1);
    // The reader must stop exactly where the writer did, with no word left over.
    EXPECT_EQ(words.end, static_cast<int64_t>(written.words.size()));
  }
}

TEST(Writer, NamesTheRuleThatIsBroken) {
  using nn::TensorRef;
  using nn::Writer;
  // The first word of the message that finish should give, and a step that earns it on a network
  // that was sound until then.
  struct Case {
    const char* rule;
    void (*breakIt)(Writer&, TensorRef);
  };
  const Case cases[] = {
      {"header",
       [](Writer& net, TensorRef x) {
         net.raw({0}), net.add(nn::kRelu, {0, 1}, {x}, {Writer::like(x)});
       }},
      {"header", [](Writer& net, TensorRef x) { net.add(nn::kPermute, {0}, {x}, {x}); }},
      {"header", [](Writer& net, TensorRef x) { net.add(nn::kTanH, {}, {x}, {Writer::like(x)}); }},
      {"shapes", [](Writer& net, TensorRef x) { x.h = 2, net.relu(x); }},
      {"shapes",
       [](Writer& net, TensorRef) {
         // A tensor made by hand, with an id that nothing in this network has written.
         net.relu({77, 0, 1, 1, 1, 1});
       }},
      {"words", [](Writer& net, TensorRef x) { net.relu(net.concat({x}), nn::Floats(21800)); }},
      {"words", [](Writer& net, TensorRef x) { net.output(net.concat({x}), "aU"); }},
      {"pads", [](Writer& net, TensorRef x) { net.conv(x, {.kernel = 2, .dilation = 2}, Ones(4)); }},
      {"pads", [](Writer& net, TensorRef x) { net.pool(x, {.window = 1, .stride = 2}); }},
      {"weights", [](Writer& net, TensorRef x) { net.fc(x, 2, Ones(3)); }},
      {"names", [](Writer& net, TensorRef x) { net.output(net.concat({x}), "twenty characters...."); }},
      {"names", [](Writer& net, TensorRef x) { net.output(net.concat({x}), "a b"); }},
      {"limits",
       [](Writer& net, TensorRef x) {
         // Together with the "out" that each case starts with, these would make seven outputs.
         for (int i = 0; i < 6; ++i) net.output(net.concat({x}), "x");
       }},
      {"limits",
       [](Writer& net, TensorRef x) {
         for (int i = 0; i < 4096; ++i) x = net.concat({x});
       }},
  };
  for (const Case& c : cases) {
    Writer net(nn::Dialect::kCpu);
    const TensorRef x = net.input("data", 1, 4, 4);
    net.output(net.concat({x}), "out");
    // Proves the network sound before the break, so the error below can only come from breakIt.
    // The writer goes on taking layers after finish.
    EXPECT_EQ(net.finish().error, "");
    c.breakIt(net, x);
    // Compares only the beginning of the message, as long as the rule. The index is printed
    // because several cases share a rule.
    EXPECT_EQ(net.finish().error.substr(0, std::strlen(c.rule)), c.rule) << &c - cases;
  }
}

// What creation answers to a damaged network; one that it takes must still run without harm.
uint32_t Try(const nn::Written& net) {
  // The result of Run is dropped on purpose: a damaged network may fail when run, it just must not
  // crash. The code returned is that of creation alone.
  TestNet live(net);
  if (live.code != 0) return live.code;
  TestRun run(net);
  live.Run(&run);
  return 0;
}

nn::Written Victim() {
  nn::Writer net(nn::Dialect::kCpu);
  Random r(3);
  const nn::TensorRef picture = net.input("data", 2, 12, 12);
  // Two groups: each of the 4 outputs sees 1 of the 2 channels through 9 taps, which makes 36
  // weights.
  nn::TensorRef x =
      net.conv(picture, {.out = 4, .kernel = 3, .stride = 2, .pad = 1, .group = 2}, r.Reals(36), r.Reals(4));
  x = net.relu(net.bn(x, r.Reals(4), r.Reals(4)), r.Reals(4));
  // Window 3 at stride 1 with a border of 1 keeps the sides, which joining the two by channels
  // needs.
  x = net.concat({x, net.pool(x, {.window = 3, .stride = 1, .top = 1, .bottom = 1, .left = 1, .right = 1})});
  x = net.upsample(net.eltwise({x, net.concat({x})}, nn::Combine::kSum, {1, 2}), {1});
  const nn::TensorRef boxes = net.priors(x, picture, {4, 6});
  x = net.flatten(net.permute(net.deconv(x, {.out = 8, .kernel = 2}, r.Reals(256)), 3));
  // Detections need four offsets and two scores for each of 288 priors, 1152 and 576 values. Both
  // are cut from the front of the same vector, so it has two slices for readers; what lies past
  // 1152 feeds the second output.
  const std::vector<nn::TensorRef> parts = net.slice(x, {1152, x.w - 1152});
  const nn::TensorRef scores = net.softmax(net.reshape(net.slice(x, {576, x.w - 576})[0], nn::Writer::table(288, 2)));
  net.output(net.detections(parts[0], net.flatten(scores), boxes, 2, 0.45f, 400, 20), "boxes");
  net.output(net.fc(parts[1], 2, r.Reals(2 * (x.w - 1152))), "rest");
  return net.finish();
}

TEST(Damage, CutsAndChangedWordsDoNoHarm) {
  const nn::Written whole = Victim();
  ASSERT_EQ(whole.error, "");
  // If the whole network were refused, the loops below would pass without testing anything.
  ASSERT_EQ(Try(whole), 0u);
  // No beginning of the words is a network in itself, so each shorter length has to be refused.
  for (size_t length = 0; length < whole.words.size(); ++length) {
    nn::Written cut = whole;
    cut.words.resize(length);
    EXPECT_NE(Try(cut), 0u) << length;
  }
  // Weights cut short at any multiple of four bytes are noticed at creation, before a layer could
  // read past their end.
  for (size_t bytes = 4; bytes < whole.weights.size(); bytes += 4) {
    nn::Written cut = whole;
    cut.weights.resize(bytes);
    EXPECT_EQ(Try(cut), 0x100Au) << bytes;
  }
  for (size_t i = 0; i < whole.words.size(); ++i) {
    // No answer is expected, since some changes leave a network that works. The last value, one
    // more than the right one, is the near miss that the gross ones do not cover.
    for (const float value : {0.0f, -1.0f, 1e9f, std::numeric_limits<float>::quiet_NaN(), whole.words[i] + 1}) {
      nn::Written changed = whole;
      changed.words[i] = value;
      Try(changed);
    }
  }
  for (size_t i = 0; i < whole.weights.size(); i += 4) {
    nn::Written changed = whole;
    // The highest byte of a little-endian word: as an integer it becomes at least 2130706432, as a
    // float at least 1.7e38.
    changed.weights[i + 3] = 0x7F;  // a huge count, or a huge value
    Try(changed);
  }
}

TEST(Damage, CodesNameTheKindOfDamage) {
  // The word numbers below count from the start of this one small network's words. A change to its
  // layers or to the layout moves them.
  const auto codeOf = [](size_t word, float value) {
    nn::Writer net(nn::Dialect::kCpu);
    const nn::TensorRef x = net.input("data", 2, 4, 4);
    net.output(net.conv(x, {.out = 2, .kernel = 1}, Ones(4), Ones(2)), "out");
    nn::Written written = net.finish();
    written.words[word] = value;
    return TestNet(written).code;
  };
  EXPECT_EQ(codeOf(0, 1), 0u);              // reads as 170
  EXPECT_EQ(codeOf(5, 4), 0xFFFFFFFFu);     // another platform
  EXPECT_EQ(codeOf(6, 3), 0x1004u);         // a layer more than there are
  EXPECT_EQ(codeOf(13, 0x550F), 0x1004u);   // no such layer
  EXPECT_EQ(codeOf(16, 0), 0x1004u);        // a stride of 0
  EXPECT_EQ(codeOf(14, 2), 0x100Au);        // a higher kernel than the weights have
  EXPECT_EQ(codeOf(30, 0x88009), 0x1011u);  // reads what nobody has written
  EXPECT_EQ(codeOf(33, 5), 0x1008u);        // reads more than was written
  EXPECT_EQ(codeOf(38, 5), 0x1004u);        // another output size
}

TEST(Weights, OddFormatsAreAcceptedAndFailWhenRun) {
  nn::Writer net(nn::Dialect::kCpu);
  const nn::TensorRef x = net.input("data", 1, 4, 4);
  net.output(net.conv(x, {.out = 1, .kernel = 1}, {1}), "out");
  nn::Written written = net.finish();
  const int32_t half = 0x01306B47;
  // Overwrites the first word of the weights. Creation takes it all the same, and only Run
  // answers, with 2.
  std::memcpy(written.weights.data(), &half, 4);
  TestNet live(written);
  ASSERT_EQ(live.code, 0u);
  TestRun run(written);
  EXPECT_EQ(live.Run(&run), 2u);
}

// Sixty-four values, and an output of the same size that has one channel: the weights hold a single addend.
TEST(Weights, AVectorCalledAMapIsNotScaled) {
  nn::Writer net(nn::Dialect::kCpu);
  const nn::TensorRef x = net.flatten(net.input("data", 1, 8, 8));
  nn::TensorRef map = x;
  // Still the same tensor, 1 x 1 x 64, but as a map it has one channel where the vector has 64
  // values.
  map.dims = 3;
  // 64 factors fit the vector and one addend fits the map. Creation lets this pass; Run has to
  // stop with 628 before it looks for 64 addends.
  net.counted(Ones(64)), net.counted(Ones(1));
  net.output(net.add(nn::kScale, {1}, {x}, {map}), "out");
  const nn::Written written = net.finish();
  TestNet live(written);
  ASSERT_EQ(live.code, 0u);
  TestRun run(written);
  EXPECT_EQ(live.Run(&run), 628u);
}

}  // namespace
