// The editor as the engine uses it, on the portrait.
#include "portrait_ed/editor.h"

#include <gtest/gtest.h>

#include <memory>
#include <span>
#include <thread>
#include <tuple>

#include "face.h"
#include "pixels/view.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "portrait_ed/warp/render.h"
#include "support/same.h"
#include "tv/tv.h"

namespace portrait_ed {
namespace {

constexpr int kSide = 512, kHeight = 560, kPoints = 122, kPitch = 3 * kSide + 16;

struct DestroyEditor {
  void operator()(PortraitEditor* editor) const { destroyPortraitEditor(&editor); }
};
using Editor = std::unique_ptr<PortraitEditor, DestroyEditor>;
Editor Create() {
  PortraitEditor* editor = nullptr;
  EXPECT_EQ(createPortraitEditor(nullptr, &editor, nullptr), 0);
  return Editor(editor);
}

// A pattern in blue, green and red.
const std::vector<uint8_t>& Pattern() {
  static const std::vector<uint8_t> pattern = [] {
    std::vector<uint8_t> bgr(kHeight * kPitch);
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kSide; ++x)
        for (int c = 0; c < 3; ++c)
          bgr[y * kPitch + 3 * x + c] =
              static_cast<uint8_t>(128 + 50 * std::sin((x + 30 * c) / 8.0) + 60 * std::sin(y / 6.0 + x / 40.0));
    return bgr;
  }();
  return pattern;
}

// A patterned picture and faces in it.
struct Scene {
  int width = kSide, height = kHeight, pitch = kPitch;
  std::vector<uint8_t> bgr = Pattern();
  std::vector<Point2f> landmarks;
  std::vector<float> poses, covered, flags;
  std::vector<std::vector<NamedLevel>> levels;

  uint8_t* At(int x, int y) { return bgr.data() + y * kPitch + 3 * x; }
  ImageDesc Picture() { return {BELVISTA_BGR888, width, height, 0, {bgr.data()}, {pitch}}; }
  // Takes the same bytes for a picture of other sides. They must suffice; At() knows only the first.
  void Resize(int to_width, int to_height) {
    width = to_width;
    height = to_height;
    pitch = 3 * width + 16;
  }

  void AddFace(std::vector<NamedLevel> wanted, Point2f shift = {0, 0}) {
    for (int i = 0; i < kPoints; ++i) landmarks.push_back(portrait()[i] + shift);
    poses.insert(poses.end(), {0, 0, -14});  // the tracker sees faces too low
    covered.insert(covered.end(), kPoints, 0);
    flags.push_back(0);
    levels.push_back(std::move(wanted));
  }
  FaceInput Input(const ImageDesc& picture) const {
    return {&picture,
            nullptr,
            static_cast<uint32_t>(flags.size()),
            static_cast<int32_t>(landmarks.size()),
            &landmarks[0].x,
            poses.data(),
            covered.data(),
            flags.data()};
  }
  int Draw(PortraitEditor& editor, int mode = 0, int version = 0) {
    ImageDesc picture = Picture();
    std::vector<FaceLevels> lists;
    for (const auto& list : levels) lists.push_back({static_cast<uint32_t>(list.size()), list.data()});
    const FaceInput input = Input(picture);
    return processPortrait(&editor, &picture, &input, lists.data(), mode, version);
  }
};

std::vector<Point2f> lookingDown() {
  std::vector<Point2f> landmarks = portrait();
  landmarks[kLowerLipBottom] = lerpPoint(landmarks[kLowerLipBottom], landmarks[kChin], 0.9f);
  return landmarks;
}

// How far the first face's mesh has been moved, in pixels.
double Farthest(const PortraitEditor& editor) {
  const tv::Mat &before = editor.faces[0]->deformerData->initVertices(),
                &after = editor.faces[0]->deformerData->newVertices();
  double farthest = 0;
  for (int i = 0; i < after.rows; ++i)
    farthest = std::max(farthest, distance(*before.row<Point2f>(i), *after.row<Point2f>(i)));
  return farthest;
}

TEST(Editor, RefusesWithItsTexts) {
  std::string line;
  const platform::LogCapture capture([&line](int, std::string_view, std::string_view text) { line = text; });
  const Editor editor = Create();
  Scene scene;
  scene.AddFace({});
  const ImageDesc colour = scene.Picture();
  ImageDesc grey = colour, other = colour;
  grey.format = BELVISTA_GREY;
  other.format = BELVISTA_RGB888;
  const std::vector<Point2f> nowhere(kPoints);
  const auto with = [&](auto&& change) {
    FaceInput input = scene.Input(colour);
    change(input);
    return input;
  };
  const struct {
    FaceInput input;
    ImageDesc to;
    int version;
    const char* text;
  } cases[] = {
      {with([](FaceInput& in) { in.landmarkCount = 121; }), colour, 0,
       "Invalid number of landmarks per face, 122 is required"},
      {with([](FaceInput& in) { in.faceCount = 0x80000000, in.landmarkCount = 0; }), colour, 0,
       "Invalid number of landmarks per face, 122 is required"},
      {with([](FaceInput& in) { in.faceCount = 0, in.landmarkCount = 0; }), colour, 0, "Invalid landmarks"},
      {with([&](FaceInput& in) { in.landmarks = &nowhere[0].x; }), colour, 0, "Invalid landmarks"},
      {with([](FaceInput& in) { in.colour = nullptr; }), colour, 0, "No color image"},
      {with([](FaceInput& in) { in.poses = nullptr; }), colour, 0, "No landmarks, poses or shelter flags"},
      {with([](FaceInput&) {}), grey, 0, "The format of input and output images is not supported"},
      {with([](FaceInput&) {}), other, 0, "Input and output must have same pixel format"},
      {with([](FaceInput&) {}), colour, 2, "Unsupported version of rendering"},
      {with([](FaceInput&) {}), colour, -1, "Unsupported version of rendering"},
  };
  const FaceLevels levels = {3, nullptr};
  for (const auto& c : cases) {
    ImageDesc to = c.to;
    EXPECT_EQ(processPortrait(editor.get(), &to, &c.input, &levels, 0, c.version), kInvalidArgument) << c.text;
    EXPECT_TRUE(line.ends_with(c.text)) << line;
  }
  EXPECT_EQ(createPortraitEditor(nullptr, nullptr, nullptr), kInvalidArgument);
  EXPECT_TRUE(line.ends_with("Null pointer"));
}

TEST(Editor, KnowsItsVersions) {
  const struct {
    const char *name, *version;  // null: not known
  } cases[] = {{"chin_lengthen_shape", "v1.1"},         {"nose_slender_shape", "v1.2"},
               {"nose_augment_light", "v1.0"},          {"chin_lengthen_light", nullptr},
               {"nose_augment_shape_preview", nullptr}, {nullptr, nullptr}};
  for (const auto& c : cases) {
    char version[10] = "before";
    EXPECT_EQ(getModifierVersion(version, c.name), c.version != nullptr ? 0 : kUnknownModifier);
    EXPECT_STREQ(version, c.version != nullptr ? c.version : "before");
  }
}

TEST(Editor, DrawsOnlyWhatIsAskedFor) {
  const int64_t before = platform::LiveHeapBlocks();
  {
    const Editor editor = Create();
    Scene untouched;
    const struct {
      std::vector<NamedLevel> levels;
      int mode;
      bool drawn;
    } cases[] = {
        {{{"face_slender_shape", 0}, {"nose_augment_light", 0}, {nullptr, 100}, {"no_such_shape", 100}}, 0, false},
        {{{"face_slender_shape", 60}}, 0, true},
        {{{"face_slender_shape", -60}}, 1, true},
        {{{"nose_augment_light", 100}}, 0, true},
        {{{"nose_augment_light", 100}}, 1, false},  // no light in previews
        {{{"nose_augment_light", -20}}, 0, false},  // nor less than none
        {{{"auto_face_reshape_shape", 100}}, 0, true},
        {{{"face_slender_shape", 0}, {"face_slender_shape", 60}}, 0, false},  // the first counts
    };
    for (const auto& c : cases) {
      Scene scene;
      scene.AddFace(c.levels);
      EXPECT_EQ(scene.Draw(*editor, c.mode), 0);
      EXPECT_EQ(scene.bgr != untouched.bgr, c.drawn) << c.levels[0].name << c.levels[0].level;
      for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kSide; ++x) {
          const bool below_mesh = x >= 168 && x < 284 && y >= 20 && y < 194;
          ASSERT_TRUE(below_mesh || std::equal(scene.At(x, y), scene.At(x, y) + 3, untouched.At(x, y)))
              << x << ", " << y;
        }
    }
  }
  EXPECT_EQ(platform::LiveHeapBlocks(), before);
}

// Alike in all that hold as much, whatever the pitches of their planes.
TEST(Editor, DrawsInEveryFormat) {
  const Editor editor = Create();
  Scene scene;
  scene.AddFace({{"face_slender_shape", 100}});
  const FaceLevels levels = {1, scene.levels[0].data()};
  std::vector<uint32_t> first[2];  // with luma and chroma; with colours
  for (const uint32_t format : {BELVISTA_BGR888, BELVISTA_RGB888, BELVISTA_BGRA8888, BELVISTA_RGBA8888, BELVISTA_YUYV,
                                BELVISTA_I420, BELVISTA_YV12, BELVISTA_NV12, BELVISTA_NV21}) {
    std::vector<uint8_t> bytes(6 * kSide * kHeight);
    uint8_t* chroma = &bytes[4 * kSide * kHeight];
    ImageDesc picture = {
        format, kSide, kHeight, 0, {bytes.data(), chroma, chroma + kSide * kHeight}, {4 * kSide, kSide, 2 * kSide}};
    const pixels::View view = pixels::ViewOf(picture);
    for (int y = 0; y < 210; ++y)
      for (int x = 150; x < 300; ++x)
        pixels::WritePixel(view, x, y, scene.At(x, y)[0] << 16 | scene.At(x & ~1, y & ~1)[1] << 8 | (y & ~1));
    const std::vector<uint8_t> before = bytes;
    const FaceInput input = scene.Input(picture);
    EXPECT_EQ(processPortrait(editor.get(), &picture, &input, &levels, 0, 0), 0) << std::hex << format;
    EXPECT_NE(bytes, before) << std::hex << format;
    if (format == BELVISTA_YUYV) continue;  // has more chroma
    std::vector<uint32_t> drawn;
    for (int y = 0; y < 210; ++y)
      for (int x = 150; x < 300; ++x) drawn.push_back(pixels::ReadPixel(view, x, y));
    std::vector<uint32_t>& other = first[view.layout->family == pixels::Family::kRgb];
    if (other.empty()) other = drawn;
    EXPECT_TRUE(Same(drawn, other)) << std::hex << format;
  }
}

// What covers a part of the face keeps it as it is; covering half of it doesn't.
TEST(Editor, LeavesCoveredRegions) {
  const Editor editor = Create();
  const struct {
    std::vector<NamedLevel> levels;
    std::vector<face::landmarks::Run> parts;
  } cases[] = {{{{"nose_augment_shape", 100}, {"nose_augment_light", 100}}, {kNose, kNoseRidge}},
               {{{"chin_lengthen_shape", 100}}, {{kJaw[14], 9}}},
               {{{"lip_plump_shape", 100}}, {kOuterLips, kInnerLips}},
               {{{"apple_zone_plump_shape", 100}}, {{0, kPoints}}}};
  for (const auto& c : cases)
    for (const int halves : {0, 1, 2}) {
      Scene scene;
      scene.AddFace(c.levels);
      for (const auto& part : c.parts) std::fill_n(scene.covered.begin() + part.first, part.count * halves / 2, 1);
      EXPECT_EQ(scene.Draw(*editor), 0);
      EXPECT_EQ(scene.bgr == Scene().bgr, halves == 2) << c.levels[0].name << " " << halves;
    }
}

// A jaw has nothing to draw in from beyond the picture.
TEST(Editor, LeavesJawsAtThePicturesEdge) {
  const Editor editor = Create();
  for (const NamedLevel& level :
       {NamedLevel{"auto_face_reshape_shape", 100}, {"chin_lengthen_shape", -100}, {"chin_adjustment_shape", -100}})
    for (const int mode : {0, 1})
      for (const bool wide : {false, true}) {
        Scene scene;
        if (wide) scene.Resize(800, 350);
        scene.AddFace({level}, wide ? Point2f{300, 176} : Point2f{0, 386});
        EXPECT_EQ(scene.Draw(*editor, mode), 0);
        EXPECT_TRUE(Same(scene.bgr, Scene().bgr)) << level.name << " " << wide;
      }

  // Nor has an ear.
  Scene scene;
  scene.AddFace({{"face_slender_shape", 100}}, {-182, 0});
  EXPECT_EQ(scene.Draw(*editor), 0);
  const tv::Mat &before = editor->faces[0]->deformerData->initVertices(),
                &after = editor->faces[0]->deformerData->newVertices();
  int beyond = 0;
  for (int i = 0; i < before.rows; ++i) {
    const Point2f at = *before.row<Point2f>(i);
    if (at.x >= 0) continue;
    EXPECT_LT(distance(at, *after.row<Point2f>(i)), 0.2) << i;
    ++beyond;
  }
  EXPECT_GT(beyond, 50);
  EXPECT_GT(Farthest(*editor), 3);
}

// By the points and the template of its turn. Nothing reshapes turned heads by itself, and on photos those turned far
// keep their mouths.
TEST(Editor, DrawsTurnedHeads) {
  const Editor editor = Create();
  const struct {
    std::vector<Point2f> landmarks;
    const char* feature;
    double photo, video;
  } cases[] = {
      {turnedFace(0), "nose_augment_shape", 4.2, 4.56},     {turnedFace(1), "mouth_lengthen_shape", 0, 5.5},
      {turnedFace(1), "chin_lengthen_shape", 10.36, 10.34}, {turnedFace(2), "chin_lengthen_shape", 9.35, 10.13},
      {turnedFace(0), "auto_face_reshape_shape", 0, 0},     {lookingDown(), "chin_lengthen_shape", 3.91, 3.92},
      {portrait(), "auto_thin_face_shape", 1.25, 1.25},     {portrait(), "auto_beautify_sneses_shape", 1.19, 1.19}};
  for (const auto& c : cases)
    for (int held = 0; held < 3; ++held) {  // as it is; mirrored, far right in a wide picture; this on its side
      Scene scene;
      scene.AddFace({{c.feature, 100}});
      std::copy_n(c.landmarks.begin(), kPoints, scene.landmarks.begin());
      scene.poses[1] = -15;
      if (held > 0) {
        held == 1 ? scene.Resize(800, 350) : scene.Resize(350, 800);
        scene.landmarks = mirrored(scene.landmarks, 880);
        scene.poses[1] = 15;
        const float down = 300 - scene.landmarks[kChin].y;
        for (Point2f& point : scene.landmarks) {
          point.y += down;
          if (held == 2) point = {350 - point.y, point.x};
        }
      }
      for (const int mode : {0, 1, 1}) {
        EXPECT_EQ(scene.Draw(*editor, mode), 0);
        EXPECT_NEAR(Farthest(*editor), mode == 0 ? c.photo : c.video, 0.05) << c.feature << " " << held << mode;
      }
      EXPECT_FALSE(editor->faces[0]->stabilizer.smoothed.empty()) << held;  // known again in the second frame
    }
}

// Video slims noses twice as much. A nodding head gets half.
TEST(Editor, MovesFacesAsFarAsTheirLevelsSay) {
  const Editor editor = Create();
  const struct {
    std::vector<NamedLevel> levels;
    float pitch;
    double photo, video;
  } cases[] = {{{{"auto_face_reshape_shape", 100}}, -8, 1.9, 1.9},
               {{{"auto_face_reshape_shape", 45}}, -8, 0.86, 0.86},
               {{{"auto_face_reshape_shape", 50}, {"chin_lengthen_shape", 100}}, -8, 2.96, 2.96},
               {{{"chin_lengthen_shape", -50}}, -8, 1.95, 1.95},
               {{{"chin_lengthen_shape", 100}}, 10, 2.04, 2.04},
               {{{"cheek_slender_shape", -100}}, 10, 0.51, 0.51},
               {{{"nose_slender_shape", 100}}, -8, 1.42, 2.84}};
  for (const auto& c : cases)
    for (const int mode : {0, 1})
      for (const bool wide : {false, true}) {
        Scene scene;
        if (wide) scene.Resize(800, 350);
        scene.AddFace(c.levels, wide ? Point2f{480, 100} : Point2f{0, 340});
        scene.poses[2] = c.pitch;
        EXPECT_EQ(scene.Draw(*editor, mode), 0);
        EXPECT_NEAR(Farthest(*editor), mode == 0 ? c.photo : c.video, 0.05) << c.levels[0].name << c.levels[0].level;
      }
}

// However the head is turned, also where that flips it, and when it looks down; every other one gets a longer chin.
TEST(Editor, LightFallsOnTheNose) {
  constexpr float kYaws[5] = {-15, -25, -35, 20, 0};
  const Editor editor = Create();
  for (int head = 0; head < 5; ++head) {
    Scene scene;
    std::fill(scene.bgr.begin(), scene.bgr.end(), uint8_t{128});
    scene.AddFace({{"nose_augment_light", 100}, {"chin_lengthen_shape", head % 2 * 100}});
    scene.poses[1] = kYaws[head];
    const std::vector<Point2f> landmarks = head < 4 ? turnedFace(head) : lookingDown();
    std::copy_n(landmarks.begin(), kPoints, scene.landmarks.begin());
    EXPECT_EQ(scene.Draw(*editor), 0);
    double sum = 0, x_sum = 0, y_sum = 0;
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kSide; ++x) {
        const int light = std::max(scene.At(x, y)[1] - 128, 0);
        sum += light;
        x_sum += light * x;
        y_sum += light * y;
      }
    ASSERT_GT(sum, 0);
    const Point2f centre = {float(x_sum / sum), float(y_sum / sum)};
    const Polyline ridge = gatherRun(landmarks.data(), kNoseRoot, kNoseBase);
    EXPECT_LT(distanceToNearestPart(ridge, centre), 0.3 * meanBridgeSegmentLength(landmarks.data())) << head;
  }
}

// A head that is turned a little, its mirror image, this on its side, and the head upside down: two are flipped. And so
// on video for a small one, whose pixels are looked up one by one.
TEST(Editor, MirroredPhotoGivesTheMirroredResult) {
  std::vector<Point2f> turned = turnedFace(0);
  tv::Mat points, swapped;
  points.wrap(kPoints, 2, tv::kF32, turned.data());
  mirrorLandmarks(swapped, points);
  constexpr Flip kFlips[4] = {Flip::kNone, Flip::kAcross, Flip::kDown, Flip::kNone};
  const auto place = [](int i, auto x, auto y) {
    return i == 0   ? std::pair(x, y)
           : i == 1 ? std::pair(kSide - 1 - x, y)
           : i == 2 ? std::pair(y, x)
                    : std::pair(kSide - 1 - x, kSide - 1 - y);
  };
  Scene scenes[8];
  for (int k = 0; k < 8; ++k) {
    const int i = k % 4;
    const bool video = k >= 4;
    const bool flipped = kFlips[i] != Flip::kNone;
    Scene& scene = scenes[k];
    scene.AddFace({{"face_slender_shape", 100},
                   {"nose_slender_shape", 100},
                   {"mouth_lengthen_shape", 100},
                   {"auto_thin_face_shape", 100}});
    scene.poses[1] = flipped ? 15 : -15;
    for (int point = 0; point < kPoints; ++point) {
      const Point2f from = (flipped ? *swapped.row<Point2f>(point) : turned[point]) * (video ? 0.5f : 1);
      std::tie(scene.landmarks[point].x, scene.landmarks[point].y) = place(i, from.x, from.y);
    }
    Scene plain;
    for (int y = 0; y < kSide; ++y)
      for (int x = 0; x < kSide; ++x) {
        const auto [u, v] = place(i, x, y);
        std::copy_n(plain.At(x, y), 3, scene.At(u, v));
      }

    const Editor editor = Create();
    ImageDesc smaller = scene.Picture();  // the editor's last one
    smaller.width = smaller.height = 400;
    const FaceInput earlier = scene.Input(smaller);
    ASSERT_EQ(prepareFaces(editor.get(), &earlier, 0), 0);
    const std::vector<uint8_t> before = scene.bgr;
    ASSERT_EQ(scene.Draw(*editor, video), 0);
    const FaceState& face = *editor->faces[0];
    EXPECT_EQ(face.flip, kFlips[i]);
    // The same mesh once more, and then without sharpening, which looks to the right.
    const std::vector<uint8_t> drawn = scene.bgr;
    for (const bool sharpen : {true, false}) {
      scene.bgr = before;
      tv::FourccBuffer picture;
      picture.fromImageDesc(scene.Picture());
      int level = -1;
      renderWarp(picture, picture, {}, face.deformer->triangles(),
                 flipFacePoints(face.flip, face.deformerData->newVertices(), kSide, kHeight),
                 flipFacePoints(face.flip, face.deformerData->initVertices(), kSide, kHeight),
                 face.deformer->vertices(), video, true, false, sharpen, &level, nullptr);
      EXPECT_EQ(scene.bgr == drawn, sharpen || video) << k;
    }
    EXPECT_NE(scene.bgr, before);

    int64_t difference = 0;
    for (int y = 0; y < kSide; ++y)
      for (int x = 0; x < kSide; ++x) {
        const auto [u, v] = place(i, x, y);
        difference += std::abs(scenes[k - i].At(x, y)[0] - scene.At(u, v)[0]);
      }
    EXPECT_LT(static_cast<double>(difference) / (kSide * kSide), 0.15) << k;
  }
}

// Each face by its own values: with another one beside it a face looks as it does alone, whichever comes first.
TEST(Editor, FacesDontShareAnything) {
  const std::vector<NamedLevel> slender = {{"face_slender_shape", 80}, {"auto_face_reshape_shape", 100}};
  const auto add_narrow = [](Scene& scene) {  // at the corner
    scene.AddFace({{"chin_lengthen_shape", -100}, {"auto_face_reshape_shape", 50}}, {228, 370});
    for (int i = 1; i <= kPoints; ++i) scene.landmarks.end()[-i].x -= 0.2f * (scene.landmarks.end()[-i].x - 452);
  };
  for (const int mode : {0, 1}) {
    Scene alone, earlier, both;
    alone.AddFace(slender, {-80, 0});
    add_narrow(earlier);
    both.AddFace(slender, {-80, 0});
    add_narrow(both);
    both.AddFace({}, {-178, 0});  // cut off by the edge, and left as it is
    const Editor one = Create(), two = Create();
    ASSERT_EQ(earlier.Draw(*two, mode), 0);
    for (int frame = 0; frame < 3; ++frame) {
      ASSERT_EQ(alone.Draw(*one, mode), 0);
      ASSERT_EQ(both.Draw(*two, mode), 0);
      std::rotate(both.landmarks.begin(), both.landmarks.end() - kPoints, both.landmarks.end());
      std::rotate(both.levels.begin(), both.levels.end() - 1, both.levels.end());
    }
    for (int y = 0; y < 200; ++y)
      ASSERT_TRUE(Same(std::span(alone.At(0, y), 3 * 220), std::span(both.At(0, y), 3 * 220))) << "row " << y;
  }
}

// A head that turns to the other side and sinks to the picture's edge ends up like one that has just come.
TEST(Editor, FollowsMovingHeadsOnVideo) {
  const std::vector<Point2f> heads[2] = {mirrored(turnedFace(2), 475), turnedFace(0)};
  constexpr float kYaws[2] = {35, -15};
  Scene scene;
  scene.AddFace({{"face_slender_shape", 100},
                 {"apple_zone_plump_shape", 100},
                 {"smile_define_shape", 100},
                 {"lip_plump_shape", 100},
                 {"cheekbone_slender_shape", 100}});
  for (const int to : {0, 1}) {
    const Editor editor = Create(), fresh = Create();
    for (int frame = 0; frame < 26; ++frame) {
      const float way = std::min(0.05f * static_cast<float>(frame), 1.0f);  // the last frames stand still
      for (int i = 0; i < kPoints; ++i)
        scene.landmarks[i] = lerpPoint(heads[1 - to][i], heads[to][i], way) + Point2f{0, 100 * way};
      scene.poses[1] = kYaws[1 - to] + (kYaws[to] - kYaws[1 - to]) * way;
      ASSERT_EQ(scene.Draw(*editor, 1), 0);
    }
    ASSERT_EQ(scene.Draw(*fresh, 1), 0);
    const tv::Mat &followed = editor->faces[0]->deformerData->newVertices(),
                  &expected = fresh->faces[0]->deformerData->newVertices();
    ASSERT_EQ(followed.rows, expected.rows);
    for (int i = 0; i < expected.rows; ++i)
      ASSERT_LT(distance(*followed.row<Point2f>(i), *expected.row<Point2f>(i)), 0.05) << to << " " << i;
  }
}

// Two heads close together: the second is drawn over what has become of the first.
TEST(Editor, NeighboursKeepWhatTheyShare) {
  const std::vector<NamedLevel> slender = {{"face_slender_shape", 100}};
  const Editor one = Create(), two = Create();
  Scene both;
  std::vector<uint8_t> drawn = both.bgr;
  for (const float x : {0.0f, 70.0f}) {
    Scene alone;
    alone.bgr = drawn;
    alone.AddFace(slender, {x, 0});
    both.AddFace(slender, {x, 0});
    ASSERT_EQ(alone.Draw(*two, 1), 0);
    drawn = alone.bgr;
  }
  ASSERT_EQ(both.Draw(*one, 1), 0);
  EXPECT_TRUE(Same(both.bgr, drawn));
}

TEST(Editor, TwoThreadsDrawAsOne) {
  const auto draw = [](Scene& scene) {
    scene.AddFace({{"face_slender_shape", 80}, {"eye_enlarge_shape", 70}, {"nose_augment_light", 100}});
    for (int i = 0; i < 5; ++i) EXPECT_EQ(scene.Draw(*Create()), 0);
  };
  Scene expected, one, two;
  draw(expected);
  std::thread other(draw, std::ref(one));
  draw(two);
  other.join();
  EXPECT_TRUE(Same(one.bgr, expected.bgr));
  EXPECT_TRUE(Same(two.bgr, expected.bgr));
}

TEST(Editor, FaceThatMakesNoSenseIsToldOrLeft) {
  const Editor editor = Create();
  for (const Point2f bad : {Point2f{NAN, NAN}, Point2f{1e30f, 5}, Point2f{100, 100}}) {
    Scene scene;
    scene.AddFace({{"face_slender_shape", 80}, {"auto_face_reshape_shape", 100}});
    std::fill(scene.landmarks.begin(), scene.landmarks.end(), bad);
    scene.landmarks[0] = {50, 50};
    try {
      EXPECT_EQ(scene.Draw(*editor), 0);
    } catch (tv::ErrorCode) {
    }
    EXPECT_TRUE(Same(scene.bgr, Scene().bgr));
  }
}

}  // namespace
}  // namespace portrait_ed
