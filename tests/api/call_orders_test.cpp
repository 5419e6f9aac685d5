// Applications call the objects in every order. Only what holds at a picture may count for it: it must come back as
// from a new object that was told nothing else.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <random>
#include <span>
#include <string>
#include <thread>

#include "api/image_algorithm.h"
#include "api/objects.h"
#include "api/people.h"
#include "api/video_algorithm.h"
#include "pixels/formats.h"
#include "support/edge_picture.h"
#include "support/same.h"

namespace {

struct Call {
  const char* name;
  std::function<void()> run;
};

// Some calls, by chance; returns their names.
template <size_t count>
std::string CallSome(const Call (&calls)[count], std::mt19937* random) {
  std::string names;
  for (int i = 0; i < 3; ++i) {
    const Call& call = calls[(*random)() % count];
    names += std::string(call.name) + ", ";
    call.run();
  }
  return names;
}

// `idle`: in all cells that don't count for the object.
void SetTable(Belvista_Algorithm* object, std::initializer_list<int> cells, int32_t level, int32_t idle) {
  const bool video = dynamic_cast<Belvista_Video_Algorithm*>(object) != nullptr;
  DefaultLevelTable table = {};
  for (int cell = 0; cell < 117; ++cell) {
    const bool counts =
        video ? cell >= 17 && cell <= 26 && cell % 3 == 2 : (cell >= 38 && cell <= 40) || (cell >= 86 && cell <= 95);
    if (!counts) table.cell[cell] = idle;
  }
  for (const int cell : cells) table.cell[cell] = level;
  object->SetDefaultLevelTable(&table);
}

// One scene in every format: however it is retouched, it looks the same afterwards. What the retouch does depends on
// the colour of skin.
void ExpectOneLook(const People& people, const std::function<void(const ImageDesc& source, ImageDesc& back)>& retouch) {
  const int width = people.drawn.width, height = people.drawn.height;
  const TestPicture scene = people.Shot(BELVISTA_NV21);
  std::vector<uint8_t> first;
  std::vector<uint32_t> formats = FormatsFrom(Road::kDirect);
  std::swap(formats[0], *std::find(formats.begin(), formats.end(), BELVISTA_NV21));
  for (const uint32_t format : formats) {
    Bridge bridge;
    TestPicture source(format, width, height, 5, 1), back(format, width, height, 5, 1);
    ASSERT_EQ(bridge.FromWork(scene.desc, source.desc), 0);
    retouch(source.desc, back.desc);
    const TestPicture seen(BELVISTA_NV21, width, height, 0, 1);
    ASSERT_EQ(bridge.ToWork(back.desc, seen.desc), 0);
    const std::vector<uint8_t> pixels = seen.Pixels();
    if (first.empty()) first = pixels;
    double luma = 0, chroma = 0;
    for (int i = 0; i < width * height / 2 * 3; ++i)
      (i < width * height ? luma : chroma) += std::abs(pixels[i] - first[i]);
    const bool coarse = !pixels::LayoutOfCaller(format)->yuv || format == BELVISTA_QUARTER_CHROMA;
    const double most = coarse ? 4.5 : format == BELVISTA_YUYV ? 2 : 0;  // others bring the same samples
    EXPECT_LE(luma / (width * height), most) << std::hex << format;
    EXPECT_LE(chroma / (width * height / 2), most) << std::hex << format;
  }
}

struct Told {
  int levels = 0, table = 0, mode = 0, model = 0, gloss = 0;
  auto operator<=>(const Told&) const = default;
};

class ImageCalls : public testing::Test {
 protected:
  using Object = std::unique_ptr<Belvista_Image_Algorithm, Releaser>;

  static void SetLevels(const Object& object, int on) {
    for (const int32_t id : {FEATURE_BLEMISH_REMOVAL, FEATURE_WHOLE_PORTRAIT}) object->SetFeatureLevel(id, on);
    object->SetFeatureLevel(FEATURE_SKIN_TONE_ROSINESS, 60 * on);
  }
  static void SetCells(const Object& object, int32_t level, int32_t idle = 0) {
    SetTable(object.get(), {38, 39, 86, 88}, level, idle);
  }
  static void SetModel(const Object& object) {
    const std::vector<uint8_t> model(9, 1);
    EXPECT_EQ(object->SetModel(model.data(), 9, 0), 2);
  }

  Object Make(const Told& told = {}) {
    Object object(new Belvista_Image_Algorithm_Imp(std::make_unique<Findings>(&next_)));
    if (told.model != 0) SetModel(object);
    SetLevels(object, told.levels);
    SetCells(object, told.table);
    if (told.mode != 0) object->SetMode(told.mode);
    if (told.gloss != 0) object->SetFeatureLevel(FEATURE_SKIN_GLOSS, 0);
    for (int times = 0; times < 2; ++times) EXPECT_EQ(object->Init(), 0);  // forgets nothing
    return object;
  }

  // The picture, and what the object tells about it. `fail`: the allocation that finds no memory. Applications call in
  // other ways each time: in place or not, with faces or without, from one thread or another. That must not show.
  std::vector<int32_t> Process(const Object& object, const People& people, uint32_t format, int64_t fail = 0) {
    next_ = people.found;
    const uint32_t way = ++calls_;
    TestPicture source = people.Shot(format), other(format, people.drawn.width, people.drawn.height, 9, way);
    const std::vector<uint8_t> pixels = source.Pixels();
    TestPicture& picture = way % 2 == 0 ? source : other;
    FaceList known = {}, faces = {};
    known.count = way / 2 % 3;  // fewer than there are, and seen otherwise
    for (uint32_t i = 0; i < known.count; ++i) {
      const FaceRect& face = people.found.faces.rect[i];
      known.rect[i] = {face.left + 2, face.top + 1, face.right - 3, face.bottom};
      known.roll[i] = 90;
    }
    FaceAttrList attributes = {};
    std::vector<int32_t> seen(1);
    const auto process = [&] {
      seen[0] = object->Process(&source.desc, &picture.desc, way % 3 == 0 ? nullptr : &known, &faces, &attributes,
                                way % 4 * 90);
    };
    platform::FailAllocation(fail);
    if (way % 5 == 0)
      std::thread(process).join();
    else
      process();
    platform::FailAllocation(0);
    EXPECT_TRUE(source.GuardsHold() && other.GuardsHold());
    if (&picture != &source) {
      EXPECT_TRUE(Same(source.Pixels(), pixels));
    }
    EXPECT_TRUE(seen[0] <= 0 || faces.count + attributes.count == 0);  // no faces of a photo before
    for (const uint8_t value : picture.Pixels()) seen.push_back(value);
    for (uint32_t i = 0; i < faces.count; ++i) {
      const FaceRect& face = faces.rect[i];
      seen.insert(seen.end(), {face.left, face.top, face.right, face.bottom, faces.roll[i]});
    }
    for (uint32_t i = 0; i < attributes.count; ++i) seen.push_back(static_cast<int32_t>(attributes.age[i]));
    for (int32_t id = FEATURE_SKIN_SMOOTHING; id <= FEATURE_WHOLE_PORTRAIT; ++id) {
      if (!object->IsFeatureSupported(id)) continue;
      FeatureLevels levels = {};
      EXPECT_EQ(object->GetFaceFeatureLevels(id, &levels), 0);
      seen.insert(seen.end(), levels.level, levels.level + levels.count);
    }
    return seen;
  }

  // No whole number of vectors wide: who rounds up would write beside the picture.
  const People family{156, 124, 128, {0, 1, 2}}, pair{96, 132, 200, {2, 3}}, nobody{64, 48, 0, {}},
      dark{64, 64, 9, {0}}, child{96, 96, 128, {4}};
  FaceFindings next_;  // of the next picture

 private:
  const NetworkDouble network_{SeeSkin};
  uint32_t calls_ = 0;
};

TEST_F(ImageCalls, OnlyWhatHoldsCounts) {
  const Object object = Make();
  std::mt19937 random(3);
  Told told;
  const Call calls[] = {
      {"levels", [&] { SetLevels(object, told.levels = 1); }},
      {"no levels", [&] { SetLevels(object, told.levels = 0); }},
      {"table", [&] { SetCells(object, told.table = 50, 70); }},
      {"empty table", [&] { SetCells(object, told.table = 0, 70); }},
      {"no table", [&] { object->SetDefaultLevelTable(nullptr); }},
      {"mode 3", [&] { object->SetMode(told.mode = 3); }},
      {"no such mode", [&] { object->SetMode(told.mode == 3 ? 4 : -1), told.mode = 0; }},
      {"light on the nose", [&] { object->SetFeatureLevel(FEATURE_SKIN_GLOSS, 0), told.gloss = 1; }},
      {"model", [&] { SetModel(object), told.model = 1, told.levels = told.gloss = 0; }},
      {"reset",
       [&] {
         Process(object, nobody, BELVISTA_NV21);
         EXPECT_EQ(object->SetModel(nullptr, 0, 0), 2);
         told.levels = told.gloss = 0;
       }},
      {"start again",
       [&] {
         EXPECT_EQ(object->Uninit(), 0);
         EXPECT_EQ(Process(object, pair, BELVISTA_NV12)[0], 5);
         EXPECT_EQ(object->Init(), 0);
         told.table = told.model = 0;
       }},
      {"another photo", [&] { EXPECT_EQ(Process(object, pair, BELVISTA_RGBA8888)[0], 0); }},
      {"nobody", [&] { EXPECT_EQ(Process(object, nobody, BELVISTA_YUYV)[0], 0); }},
      {"darkness", [&] { EXPECT_EQ(Process(object, dark, BELVISTA_I420)[0], 0); }},
      {"grey", [&] { EXPECT_EQ(Process(object, pair, BELVISTA_GREY)[0], 3); }},
      {"no memory", [&] { Process(object, pair, BELVISTA_BGR888, 1 + static_cast<int64_t>(random() % 30)); }},
  };
  std::map<Told, std::vector<int32_t>> expected;
  std::string all;
  for (int step = 0; step < 24; ++step) {
    all += CallSome(calls, &random);
    std::vector<int32_t>& same = expected[told];
    if (same.empty()) same = Process(Make(told), family, BELVISTA_NV21);
    ASSERT_TRUE(Same(Process(object, family, BELVISTA_NV21), same)) << all;
  }
}

TEST_F(ImageCalls, LevelsAreNoMoreThanAWish) {
  const std::vector<int32_t> plain = Process(Make(), family, BELVISTA_NV21);
  for (const Told& one : {Told{1, 0, 0, 0}, {0, 50, 0, 0}, {0, 0, 3, 0}, {1, 0, 0, 1}})
    EXPECT_NE(Process(Make(one), family, BELVISTA_NV21), plain) << one.levels << one.table << one.mode << one.model;
  const Object moody = Make();
  for (const int32_t mode : {0, 4, -1}) {
    moody->SetMode(3);
    moody->SetMode(mode);
    EXPECT_TRUE(Same(Process(moody, family, BELVISTA_NV21), plain)) << mode;
  }
  const Object glossy = Make({0, 0, 0, 1});
  glossy->SetFeatureLevel(FEATURE_SKIN_GLOSS, 0);  // to any level: light and shade on the nose come with it
  EXPECT_NE(Process(glossy, pair, BELVISTA_NV21), Process(Make(), pair, BELVISTA_NV21));
  for (const People& people : {family, child}) {
    const Object wishful = Make();
    FeatureLevels levels = {{90, 90, 90}, static_cast<uint32_t>(people.found.faces.count)};
    for (int32_t id = FEATURE_SKIN_SMOOTHING; id < FEATURE_WHOLE_PORTRAIT_LEVEL; ++id)
      if (id != FEATURE_SKIN_TONE_ROSINESS && id != FEATURE_BLEMISH_REMOVAL) wishful->SetFaceFeatureLevels(id, &levels);
    EXPECT_TRUE(Same(Process(wishful, people, BELVISTA_NV21), Process(glossy, people, BELVISTA_NV21)));
  }
  EXPECT_EQ(glossy->SetModel(nullptr, 0, 0), 2);  // takes the light from the nose
  EXPECT_TRUE(Same(Process(glossy, pair, BELVISTA_NV21), Process(Make(), pair, BELVISTA_NV21)));
  SetLevels(glossy, 1);  // the whole-portrait retouch still has its model buffer
  EXPECT_TRUE(Same(Process(glossy, family, BELVISTA_NV21), Process(Make({1, 0, 0, 1}), family, BELVISTA_NV21)));
}

TEST_F(ImageCalls, PhotosLookTheSameInEveryFormat) {
  const Object object = Make({1, 50, 0, 1});
  next_ = family.found;
  ExpectOneLook(family, [&](const ImageDesc& source, ImageDesc& back) {
    EXPECT_EQ(object->Process(&source, &back, nullptr, nullptr, nullptr, 0), 0);
  });
  const TestPicture camera = family.Shot(BELVISTA_NV21);  // whatever the destination's format is
  ExpectOneLook(family, [&](const ImageDesc&, ImageDesc& back) {
    EXPECT_EQ(object->Process(&camera.desc, &back, nullptr, nullptr, nullptr, 0), 0);
  });
}

// The camera fills one buffer with photo after photo, while another object is told otherwise.
TEST_F(ImageCalls, NothingIsKeptOfThePhotoBefore) {
  People evening = family, strangers(156, 124, 128, {3, 4, 2});  // of people as old, but paler
  for (uint8_t& value : evening.drawn.bgr) value /= 2;
  std::copy_n(family.found.age, 3, strangers.found.age);
  std::copy_n(family.found.gender, 3, strangers.found.gender);
  std::fill_n(strangers.found.skin, 3, 0xE0C8C0);
  const Object object = Make(), another = Make({1, 50, 3, 1});
  TestPicture camera = family.Shot(BELVISTA_NV21);
  for (const People& people : {strangers, evening, family}) {
    next_ = people.found;
    imgconv::CopyRows(people.Shot(BELVISTA_NV21).desc, camera.desc);
    EXPECT_EQ(object->Process(&camera.desc, &camera.desc, nullptr, nullptr, nullptr, 0), 0);
    const std::vector<uint8_t> pixels = camera.Pixels();
    const std::vector<int32_t> alone = Process(Make(), people, BELVISTA_NV21);
    EXPECT_TRUE(Same(pixels, std::span(alone).subspan(1, pixels.size())));
  }

  // Nor does it count that the phone was held the other way.
  const People upright(124, 156, 128, {0, 1, 2});
  for (const uint32_t format : {BELVISTA_NV21, BELVISTA_RGBA8888}) {
    EXPECT_EQ(Process(object, family, format)[0], 0);
    EXPECT_TRUE(Same(Process(object, upright, format), Process(Make(), upright, format)));
  }

  // Nor does a photo without memory take anything from the next.
  for (int64_t n = 1; n < 6; ++n) Process(another, pair, BELVISTA_BGR888, n);
  EXPECT_TRUE(Same(Process(another, family, BELVISTA_NV21), Process(Make({1, 50, 3, 1}), family, BELVISTA_NV21)));
  const int64_t blocks = platform::LiveHeapBlocks();
  EXPECT_EQ(Process(another, family, BELVISTA_NV21)[0], 0);
  EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
}

// Nor read there: a camera's buffer may end with the memory.
TEST_F(ImageCalls, WriteNothingBehindAPicture) {
  const People people(160, 122, 200, {0, 2, 4});
  const Object object = Make({1, 50, 0, 1});
  for (const uint32_t format : {BELVISTA_NV21, BELVISTA_NV12, BELVISTA_YUYV, BELVISTA_I420, BELVISTA_BGR888,
                                BELVISTA_RGBA8888, BELVISTA_RGB565}) {
    const std::vector<int32_t> expected = Process(object, people, format);
    const TestPicture shot = people.Shot(format);
    const EdgePicture source(format, 160, 122, 9);
    EdgePicture destination(format, 160, 122, 6),
        other(format == BELVISTA_NV21 ? BELVISTA_YV12 : BELVISTA_NV21, 160, 122);
    imgconv::CopyRows(shot.desc, source.desc);
    source.Protect();
    for (ImageDesc* to : {&other.desc, &destination.desc})
      EXPECT_EQ(object->Process(&source.desc, to, nullptr, nullptr, nullptr, 0), 0);
    TestPicture result(format, 160, 122, 0, 1);
    imgconv::CopyRows(destination.desc, result.desc);
    const std::vector<uint8_t> pixels = result.Pixels();
    EXPECT_TRUE(Same(pixels, std::span(expected).subspan(1, pixels.size()))) << std::hex << format;
  }
}

// The tracker may name the same people in another order in the next shot.
TEST_F(ImageCalls, TheOrderOfFacesDoesNotCount) {
  constexpr int kFaces = 5;
  const Object object = Make({1, 0, 0, 0});  // without a model buffer, which only one feature needs
  for (const int32_t light : {100, 200}) {
    People people(320, 160, light, {0, 1, 4, 2, 3});
    FaceFindings& found = people.found;
    std::fill_n(found.hidden[4] + 93, 12, 1);  // a hand before a mouth
    const std::vector<uint8_t> pixels = people.Shot(BELVISTA_NV21).Pixels();
    const std::vector<int32_t> before(pixels.begin(), pixels.end());
    std::vector<int32_t> first;
    for (int turn = 0; turn < kFaces; ++turn) {
      std::vector<int32_t> now = Process(object, people, BELVISTA_NV21);
      now.assign(now.begin() + 1, now.begin() + 1 + static_cast<int64_t>(before.size()));
      if (turn == 0) first = now;
      EXPECT_NE(now, before);
      int most = 0;
      for (size_t i = 0; i < now.size(); ++i) most = std::max(most, std::abs(now[i] - first[i]));
      EXPECT_LE(most, 2) << "light " << light << ", turn " << turn;
      const auto next = [](auto& values) {
        for (int i = 1; i < kFaces; ++i) std::swap(values[i - 1], values[i]);
      };
      next(found.faces.rect), next(found.points), next(found.hidden), next(found.age), next(found.gender);
      next(found.skin);
    }
  }
}

// A frame comes back one call later, with the table and the faces of its own time.
TEST(VideoCalls, OnlyWhatHoldsCounts) {
  const NetworkDouble network(SeeSkin);
  using Object = std::unique_ptr<Belvista_Video_Algorithm, Releaser>;
  struct Frame {
    uint32_t format;
    int number, table;
    auto operator<=>(const Frame&) const = default;
  };
  const auto set_cells = [](const Object& object, int32_t level, int32_t idle = 0) {
    SetTable(object.get(), {17, 20, 26}, level, idle);
  };
  const auto make = [&](int32_t table) {
    auto* made = reinterpret_cast<Belvista_Video_Algorithm*>(64);  // whatever stood there
    EXPECT_EQ(Create_Belvista_Video_Algorithm(0, &made), 0);
    Object object(made);
    if (table != 0) set_cells(object, table);  // holds from the first frame on
    EXPECT_EQ(object->Init(), 0);
    return object;
  };
  const People people(160, 122, 128, {0, 1, 2});
  uint32_t calls_made = 0;
  const auto process = [&](const Object& object, const Frame& frame) {
    const TestPicture source = people.Shot(frame.format);
    const auto faint = static_cast<uint8_t>(96 + 3 * frame.number);
    for (int y = 0; y < 8; ++y)  // skin stays: its mask follows the frames slowly
      std::fill_n(source.desc.plane[0] + y * source.desc.pitch[0], 16,
                  y < 4 ? static_cast<uint8_t>(40 * frame.number) : faint);
    for (int y = 0; y < 4 && source.desc.plane[1] != nullptr; ++y)  // colours are the frame's own, too
      std::fill_n(source.desc.plane[1] + y * source.desc.pitch[1], 16, faint);
    TestPicture destination(frame.format, 160, 122, 9, 1);
    const std::vector<uint8_t> pixels = source.Pixels();
    const uint32_t way = ++calls_made;  // in place or not, and on other threads, which must not show
    const bool in_place = way % 2 == 0;
    EdgePicture camera(frame.format, 160, 122, in_place ? 32 : 9);  // takes its buffer back after the call
    imgconv::CopyRows(source.desc, camera.desc);
    if (!in_place) camera.Protect();
    FaceList known = {}, faces = {};
    known.count = static_cast<uint32_t>(frame.number);
    std::copy_n(people.found.faces.rect, 3, known.rect);
    FaceAttrList attributes = {};
    const auto submit = [&] {
      EXPECT_EQ(object->Process(&camera.desc, in_place ? &camera.desc : &destination.desc, &known, &faces, &attributes,
                                way % 4 * 90),
                0);
    };
    if (way % 3 == 0)
      std::thread(submit).join();
    else
      submit();
    imgconv::CopyRows(camera.desc, in_place ? destination.desc : source.desc);
    EXPECT_TRUE(destination.GuardsHold());
    EXPECT_TRUE(Same(source.Pixels(), pixels));
    std::vector<uint8_t> seen = destination.Pixels();
    seen.push_back(static_cast<uint8_t>(attributes.count));
    for (uint32_t i = 0; i < faces.count; ++i) seen.push_back(static_cast<uint8_t>(faces.rect[i].left));
    return seen;
  };

  const Object object = make(0), another = make(90);  // which works at the same time
  std::mt19937 random(1);
  Frame frame = {BELVISTA_NV21, 0, 0}, before = frame;
  bool first = true;
  const Call calls[] = {
      {"table", [&] { set_cells(object, frame.table = 50, 700); }},
      {"empty table", [&] { set_cells(object, frame.table = 0, -1); }},
      {"no table", [&] { object->SetDefaultLevelTable(nullptr); }},
      {"levels",
       [&] {
         for (int32_t id = FEATURE_SKIN_SMOOTHING; id <= FEATURE_WHOLE_PORTRAIT; ++id) object->SetFeatureLevel(id, 90);
         object->SetMode(1);
       }},
      {"configuration",
       [&] {
         // Automatic tone, which the table sets alone, and smoothing, which is always the same.
         const uint32_t look[] = {68, 1, 90, 0, 0, 0, 9, 1, 90, 0, 0, 0};
         EXPECT_EQ(object->SetModel(reinterpret_cast<const uint8_t*>(look), sizeof look, 0), 0);
       }},
      {"no configuration", [&] { EXPECT_EQ(object->SetModel(nullptr, 0, 0), 0); }},
      {"reset", [&] { first = object->ResetPipeline() == 0; }},
      {"start again",
       [&] {
         constexpr uint32_t kFormats[] = {BELVISTA_NV21, BELVISTA_YUYV, BELVISTA_RGBA8888, BELVISTA_I420};
         EXPECT_EQ(object->Uninit(), 0);
         set_cells(object, frame.table = 50 - frame.table);
         EXPECT_EQ(object->Uninit(), 5);  // does nothing, nor do a reset and another Init
         EXPECT_EQ(object->ResetPipeline(), 0);
         for (const int32_t result : {0, 5}) EXPECT_EQ(object->Init(), result);
         frame.format = kFormats[random() % 4];
         first = true;
       }},
      {"another size",
       [&] {
         if (first) return;
         TestPicture other(frame.format, 64, 64, 0, 1);
         EXPECT_EQ(object->Process(&other.desc, &other.desc, nullptr, nullptr, nullptr, 0), 2);
       }},
  };
  std::map<std::pair<Frame, bool>, std::vector<uint8_t>> expected;
  std::vector<uint8_t> others;
  std::string all;
  for (int step = 0; step < 80; ++step) {
    if (step % 2 == 0) all += CallSome(calls, &random);
    all += "frame, ";
    frame.number = static_cast<int>(random() % 4);
    const std::vector<uint8_t> other = process(another, {BELVISTA_NV21, 3, 90});
    if (step == 1) others = other;
    if (step > 0) {
      ASSERT_TRUE(Same(other, others)) << all;  // nothing of this reaches it
    }
    const std::vector<uint8_t> back = process(object, frame);
    std::vector<uint8_t>& same = expected[{first ? frame : before, first}];
    if (same.empty()) {  // a new object gives its first frame back as it came
      const Object fresh = make(before.table);
      const std::vector<uint8_t> plain = process(fresh, first ? frame : before);
      same = first ? plain : process(fresh, before);
      EXPECT_EQ(same == plain, first) << std::hex << before.format;
    }
    ASSERT_TRUE(Same(back, same)) << all;
    before = frame;
    first = false;
  }
}

TEST(VideoCalls, FramesLookTheSameInEveryFormat) {
  const NetworkDouble network(SeeSkin);
  ExpectOneLook(People(160, 122, 128, {0, 1, 2}), [](const ImageDesc& source, ImageDesc& back) {
    const std::unique_ptr<Belvista_Video_Algorithm, Releaser> object(new Belvista_Video_Algorithm_Imp);
    EXPECT_EQ(object->Init(), 0);
    SetTable(object.get(), {17, 20, 26}, 80, 0);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(object->Process(&source, &back, nullptr, nullptr, nullptr, 0), 0);
  });
}

}  // namespace
