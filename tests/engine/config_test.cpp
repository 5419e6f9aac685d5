#include "engine/config.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>

#include "engine/config_tags.h"
#include "engine/context.h"
#include "platform/memory.h"
#include "tools/common/config_writer.h"

namespace {

struct DestroyEngine {
  void operator()(EngineContext* engine) const { Nimbrel_Destroy(engine); }
};
using Engine = std::unique_ptr<EngineContext, DestroyEngine>;

Engine MakeEngine() {
  EngineContext* engine = nullptr;
  EXPECT_EQ(Nimbrel_Create(nullptr, &engine, nullptr, 0), 0);
  return Engine(engine);
}

Result Parse(EngineContext* engine, FeatureSettings* settings, const std::vector<uint8_t>& bytes) {
  // A block of its own size, so that the sanitiser sees every byte read beyond it.
  const std::unique_ptr<uint8_t[]> exact(new uint8_t[bytes.size()]);
  std::copy(bytes.begin(), bytes.end(), exact.get());
  return Nimbrel_ParseConfig(engine, settings, exact.get(), static_cast<int64_t>(bytes.size()));
}

TEST(Configuration, WriterAndParserAgree) {
  std::mt19937 random(1);
  const auto below = [&](uint32_t n) { return static_cast<uint32_t>(random() % n); };
  for (int round = 0; round < 50; ++round) {
    ConfigWriter writer;
    std::vector<const ConfigTag*> rows;
    for (const ConfigTag& row : kConfigTags) rows.push_back(&row);
    std::shuffle(rows.begin(), rows.end(), random);
    struct Written {
      const ConfigTag* row;
      uint32_t state;
      int32_t level;
      std::vector<uint32_t> colours;
      ConfigWriter::Material material;
    };
    std::vector<Written> all;
    for (const ConfigTag* row : rows) {
      Written entry = {row, 1 + below(2), static_cast<int32_t>(below(200)) - 50, {}, {}};
      if (row->colours != ConfigColours::kNone) entry.colours.assign(1 + below(4), 0x112233 + below(99));
      if (row->slot != 0) {
        const int32_t width = 1 + static_cast<int32_t>(below(20)), height = 1 + static_cast<int32_t>(below(9));
        const size_t planes = 1 + below(4);
        entry.material = {16 + static_cast<uint32_t>(planes), width, height, {}, {1, 2, 3, -4}};
        entry.material.planes.assign(planes, std::vector<uint8_t>(static_cast<size_t>(width * height), 200));
      }
      writer.Entry(row->tag, entry.state, entry.level, entry.colours, row->slot != 0 ? &entry.material : nullptr,
                   std::to_string(row->tag) + " look");
      all.push_back(entry);
    }
    const Engine engine = MakeEngine();
    FeatureSettings settings;
    ASSERT_EQ(Parse(engine.get(), &settings, writer.bytes), 0);

    FeatureSettings last = {};  // several tags write one state; the last one decides
    for (const Written& entry : all)
      if (entry.row->has_state) StateOf(&last, entry.row->level) = entry.state;
    for (const Written& entry : all) {
      const ConfigTag& row = *entry.row;
      SCOPED_TRACE(row.tag);
      EXPECT_EQ(StateOf(settings, row.level), StateOf(last, row.level));
      const bool counts = row.tag != kLipstickValueTag || entry.state == 1;
      if (row.has_level) {
        EXPECT_EQ(GetValue(settings, row.level, 0), counts ? entry.level : 0);
      }
      if (row.colours != ConfigColours::kNone) {
        const bool taken = row.colours != ConfigColours::kSingle || entry.colours.size() == 1;
        EXPECT_EQ(GetValue(settings, row.colour, 0), taken ? entry.colours[0] : 0);
      }
      if (row.slot == 0) continue;
      const auto* material = static_cast<const MakeupTemplate*>(GetPointer(settings, row.material));
      ASSERT_EQ(material, &engine->templates[row.slot]);
      EXPECT_EQ(material->image.width, entry.material.width);
      EXPECT_EQ(material->image.height, entry.material.height);
      EXPECT_EQ(material->image.plane[entry.material.planes.size() - 1][0], 200);
      EXPECT_EQ(material->points[1][1], -4);
      EXPECT_STREQ(Nimbrel_GetTemplateName(nullptr, material), (std::to_string(row.tag) + " look").c_str());
    }
  }
}

// What applications have stored keeps its meaning: the entry of each setting, in the settings' order.
TEST(Configuration, EntriesKeepTheirNumbers) {
  ConfigWriter writer;
  for (const ConfigTag& row : kConfigTags) writer.Entry(row.tag, 1, static_cast<int32_t>(row.tag));
  FeatureSettings settings;
  ASSERT_EQ(Parse(MakeEngine().get(), &settings, writer.bytes), 0);
  settings.eRemoveShine.strength = 0;  // no entry brings it
  std::vector<int64_t> numbers;
  for (const BlockRow& block : SettingsBlocks())
    for (const FieldRow& row : block.fields) {
      const int64_t number = row.field.kind != FieldKind::kPointer ? GetValue(settings, row.field, 0) : 0;
      if (number != 0) numbers.push_back(number);
    }
  const std::vector<int64_t> stored = {72, 3,  71, 73, 2,  4,  5,  9,  7,  6,  64, 66, 67, 68, 69, 70, 41,
                                       61, 62, 12, 13, 14, 43, 15, 19, 31, 17, 20, 21, 22, 58, 59, 24, 63,
                                       25, 26, 28, 46, 27, 49, 52, 51, 57, 47, 48, 56, 50, 53, 54, 55};
  EXPECT_EQ(numbers, stored);
}

std::vector<uint8_t> Words(std::initializer_list<uint32_t> words) {
  std::vector<uint8_t> bytes;
  for (const uint32_t word : words)
    for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<uint8_t>(word >> 8 * i));
  return bytes;
}

TEST(Configuration, DamageIsRefused) {
  struct Case {
    const char* what;
    std::vector<uint8_t> bytes;
    Result result;
  };
  const Case kCases[] = {
      {"a word that is no tag", Words({8}), 0},
      {"an entry without name", Words({9, 1, 70, 0, 0, 0}), 0},
      {"an entry cut off", Words({9, 1, 70, 0}), kErrorBadConfigEntry},
      {"a tag cut off", {9, 0}, kErrorBadConfigEntry},
      {"key points beyond the end", Words({12, 1, 70, 0x20000000, 0, 0}), kErrorBadConfigEntry},
      {"colours beyond the end", Words({7, 1, 70, 0, 0, 0x40000001, 0}), kErrorBadConfigEntry},
      {"an encoded picture without a decoder", Words({13, 1, 70, 0, 2, 0, 0}), kErrorBadConfigEntry},
      {"no width", Words({12, 1, 70, 0, 1, 17, 0, 2, 4, 0, 0, 0}), kErrorBadConfigEntry},
      {"a pitch below the row", Words({12, 1, 70, 0, 1, 17, 5, 1, 4, 0, 0}), kErrorBadConfigEntry},
      {"a picture without its last bytes", Words({12, 1, 70, 0, 1, 17, 3, 1, 3}), kErrorBadConfigEntry},
      {"a negative pitch", Words({12, 1, 70, 0, 1, 17, 5, 1, 0x80000000, 0, 0}), kErrorBadConfigEntry},
      {"a lens whose colours have one byte a pixel", Words({13, 1, 70, 0, 1, 52, 1, 1, 1, 0, 1, 0, 0, 0}),
       kErrorBadConfigEntry},
      {"a liner whose colours have one byte a pixel", Words({15, 1, 70, 0, 1, 52, 1, 1, 1, 0, 1, 0, 0, 0}),
       kErrorBadConfigEntry},
      {"a liner with its alpha first", Words({15, 1, 70, 0, 1, 52, 4, 1, 4, 0, 12, 0, 0, 0, 0}), 0},
      {"a picture of 2^62 bytes", Words({12, 1, 70, 0, 1, 17, 1, 0x7FFFFFFF, 0x7FFFFFFF, 0, 0}), kErrorBadConfigEntry},
  };
  const Engine engine = MakeEngine();
  for (const Case& c : kCases) {
    FeatureSettings settings;
    EXPECT_EQ(Parse(engine.get(), &settings, c.bytes), c.result) << c.what;
  }
  FeatureSettings settings;
  EXPECT_EQ(Nimbrel_ParseConfig(nullptr, &settings, nullptr, 0), -4);
  EXPECT_EQ(Nimbrel_ParseConfig(engine.get(), nullptr, nullptr, 0), -4);
  settings.eSkinSoften.state = 7;
  EXPECT_EQ(Nimbrel_ParseConfig(engine.get(), &settings, nullptr, 0), 0);
  EXPECT_EQ(settings.eSkinSoften.state, 7);
}

TEST(Configuration, TruncatedAtEveryByte) {
  ConfigWriter writer;
  const ConfigWriter::Material material = {
      18, 5, 3, {std::vector<uint8_t>(15, 9), std::vector<uint8_t>(15, 8)}, {1, 2}};
  writer.Label("odd");
  writer.Entry(19, 1, 60, {1, 2, 3}, &material, "a name of more than thirty-one characters");
  writer.Entry(4, 1, 30);
  const Engine engine = MakeEngine();
  FeatureSettings settings;
  for (size_t size = 1; size <= writer.bytes.size(); ++size) {
    const std::vector<uint8_t> part(writer.bytes.begin(), writer.bytes.begin() + static_cast<ptrdiff_t>(size));
    const Result result = Parse(engine.get(), &settings, part);
    EXPECT_TRUE(result == 0 || result == kErrorBadConfigEntry) << size;
  }
  EXPECT_EQ(Parse(engine.get(), &settings, writer.bytes), 0);
  EXPECT_EQ(settings.eTeethWhite.levels[9], 30);
  EXPECT_EQ(settings.eRemoveShine.strength, kShineStrength);
  EXPECT_EQ(settings.eEyeShadow.colour_count, 3);
  EXPECT_EQ(std::string(settings.eEyeShadow.tmpl->name).size(), 31u);
  EXPECT_STREQ(engine->config_label, "odd");
}

TEST(Configuration, KeepsAMaterialUntilAnotherComes) {
  const Engine engine = MakeEngine();
  FeatureSettings settings;
  ConfigWriter first, second;
  const ConfigWriter::Material material = {17, 4, 2, {std::vector<uint8_t>(8, 5)}, {}};
  first.Entry(12, 1, 50, {7}, &material);
  second.Entry(12, 2, 40, {8, 9});
  ASSERT_EQ(Parse(engine.get(), &settings, first.bytes), 0);
  const uint8_t* plane = settings.eEyeColor.tmpl->image.plane[0];
  ASSERT_EQ(Parse(engine.get(), &settings, second.bytes), 0);
  ASSERT_NE(settings.eEyeColor.tmpl, nullptr);
  EXPECT_EQ(settings.eEyeColor.tmpl->image.plane[0], plane);
  EXPECT_EQ(settings.eEyeColor.colour, 0u);  // two colours are none
  EXPECT_EQ(settings.eEyeColor.state, kStateOff);
}

// The decoder's pictures are 4 x 2 pixels; the first byte says how many bits a pixel has.
std::string decoded;
int64_t Decode(TMemHandle memory, const uint8_t* data, int64_t length, uint8_t** plane, int64_t* width, int64_t* height,
               int64_t* bits) {
  decoded.assign(reinterpret_cast<const char*>(data), static_cast<size_t>(length));
  if (data[0] == 'x') return -7;
  *plane = static_cast<uint8_t*>(TMemAlloc(memory, 32));
  *width = data[0] == 'w' ? 5 : 4;
  *height = 2;
  *bits = data[0] == 'c' ? 24 : 8;
  return 0;
}

TEST(Configuration, HandsEncodedPicturesToTheDecoder) {
  struct Case {
    std::vector<std::string> blobs;
    Result result;
    uint32_t format;
    int32_t pitch;
  };
  const Case kCases[] = {{{"grey", "grey too"}, 0, 18, 4},
                         {{"colour"}, 0, 51, 12},
                         {{"x cannot be read"}, 0, 0, 0},
                         {{"x", "grey"}, 0, 0, 0},
                         {{"grey", "wider"}, kErrorBadConfigEntry, 0, 0},
                         {{"colour", "grey"}, kErrorBadConfigEntry, 0, 0},
                         {{"grey", "colour"}, kErrorBadConfigEntry, 0, 0},
                         {{"Orb\x28\x3D\x23\x3F"}, 0, 17, 4}};  // "grey", scrambled
  for (const Case& c : kCases) {
    const Engine engine = MakeEngine();
    engine->image_decoder = Decode;
    std::vector<uint8_t> bytes = Words({12, 1, 50, 0, 2, static_cast<uint32_t>(c.blobs.size())});
    for (const std::string& blob : c.blobs) {
      const std::vector<uint8_t> length = Words({static_cast<uint32_t>(blob.size())});
      bytes.insert(bytes.end(), length.begin(), length.end());
      bytes.insert(bytes.end(), blob.begin(), blob.end());
      while (bytes.size() % 4 != 0) bytes.push_back(0);
    }
    bytes.resize(bytes.size() + 4);
    FeatureSettings settings;
    EXPECT_EQ(Parse(engine.get(), &settings, bytes), c.result) << c.blobs[0];
    EXPECT_EQ(engine->templates[1].image.format, c.format) << c.blobs[0];
    EXPECT_EQ(engine->templates[1].image.pitch[0], c.pitch) << c.blobs[0];
  }
  EXPECT_EQ(decoded.substr(0, 4), "grey");
}

TEST(Configuration, LosesNoMemoryWithoutMemory) {
  ConfigWriter writer;
  const ConfigWriter::Material material = {18, 4, 2, {std::vector<uint8_t>(8, 5), std::vector<uint8_t>(8, 5)}, {1, 2}};
  writer.Entry(12, 1, 50, {7}, &material);
  writer.Entry(4, 1, 33);
  for (int64_t n = 1; n < 10; ++n) {
    const int64_t before = platform::LiveHeapBlocks();
    {
      const Engine engine = MakeEngine();
      FeatureSettings settings;
      platform::FailAllocation(n);
      EXPECT_EQ(Parse(engine.get(), &settings, writer.bytes), 0);
      platform::FailAllocation(0);
      EXPECT_EQ(settings.eTeethWhite.levels[0], 33);
    }
    EXPECT_EQ(platform::LiveHeapBlocks(), before);
  }
}

}  // namespace
