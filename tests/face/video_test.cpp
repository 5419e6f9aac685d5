// Faces through a video, with networks that see what a scene says.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "face/tracking/context.h"
#include "platform/workers.h"
#include "tests/face/fake.h"

namespace {

using test::FakeNetworks;
using test::GreyPicture;
using test::Net;
using test::Tracker;

// Every face is a grey square on black, and the detector's box a little larger. The main network says "face" when the
// middle of its crop shows one, and lays the mean shape on it.
struct Scene {
  static constexpr int kSide = 160;
  GreyPicture picture{1600, 900, 0};
  FakeNetworks networks;
  std::vector<std::pair<int, int>> faces;  // left, top

  Scene() {
    networks.missing = {Net::kMouth, Net::kEye, Net::kIris, Net::kBrow, Net::kNose};
    networks.answer = [this](Net net, const void* pixels, float* const* out) {
      if (net == Net::kBox5Upright || net == Net::kBox5Any) {
        // This level sees the square from the picture's corner, the other one the square round its middle.
        for (size_t i = 0; i < networks.boxes.size(); ++i)
          for (const size_t side : {3, 5}) out[0][6 * i + side] -= 350.0f / 1600;
      }
      if (net == Net::kMain) LayOnSquare(static_cast<const uint8_t*>(pixels), out);
    };
  }

  static void LayOnSquare(const uint8_t* crop, float* const* out) {
    int left = 128, top = 128, right = 128, bottom = 128;
    const auto shows = [&](int x0, int y0, int x1, int y1) {
      for (int y = std::max(y0, 0); y <= std::min(y1, 255); ++y)
        for (int x = std::max(x0, 0); x <= std::min(x1, 255); ++x)
          if (crop[256 * y + x] != 0) return true;
      return false;
    };
    for (bool grows = true; grows;) {
      grows = false;
      if (shows(left - 1, top, left - 1, bottom)) --left, grows = true;
      if (shows(right + 1, top, right + 1, bottom)) ++right, grows = true;
      if (shows(left, top - 1, right, top - 1)) --top, grows = true;
      if (shows(left, bottom + 1, right, bottom + 1)) ++bottom, grows = true;
    }
    const int side = std::max(right - left, bottom - top);
    out[1][1] = side > 100 ? 5 : -5;
    const face::Point* mean = face::LoadModelData().shapes;
    for (int i = 0; i < 226; ++i) {
      const float larger = static_cast<float>(side) / 200 - 1;
      out[0][2 * i] = (2 * mean[i].x - 128) * larger + static_cast<float>(left + right) / 2 - 128;
      out[0][2 * i + 1] = (2 * mean[i].y - 128) * larger + static_cast<float>(top + bottom) / 2 - 128;
    }
  }

  int32_t Show(Tracker* tracker) {
    picture.Fill(0, 0, 1600, 900, 0);
    networks.boxes.clear();
    for (const auto& [left, top] : faces) {
      picture.Fill(left, top, kSide, kSide, 200);
      const float x = static_cast<float>(left - 32) / 1600, y = static_cast<float>(top + 350 - 32) / 1600;
      networks.boxes.push_back({1, 0.9f, x, y, x + 0.14f, y + 0.14f});
    }
    networks.boxes.push_back({1, 0.2f, 0, 0.9f, 0.02f, 0.92f});  // hardly a face; a still is searched again for it
    return tracker->Video(picture.desc);
  }
};

TEST(FaceVideo, NumbersStayWithTheirFaces) {
  Scene scene;
  Tracker tracker;
  tracker.context->max_faces = 3;  // as many as there will be
  scene.faces = {{200, 200}, {700, 300}};
  for (int frame = 0; frame < 60; ++frame) {
    scene.faces[0].first += 4;
    if (frame == 25) scene.faces.push_back({1200, 500});
    ASSERT_EQ(0, scene.Show(&tracker)) << frame;
    ASSERT_GE(tracker.found->count, 2) << frame;
    EXPECT_EQ(0, tracker.found->track[0]);
    EXPECT_EQ(1, tracker.found->track[1]);
    const int32_t* box = tracker.found->box[0];
    EXPECT_NEAR(scene.faces[0].first + 80, (box[0] + box[2]) / 2, 15) << frame;
    EXPECT_NEAR(scene.faces[0].second + 80, (box[1] + box[3]) / 2, 25) << frame;
    const float(*points)[2] = tracker.found->points[0], face = points[kLtChin][1] - points[kLtNoseRoot][1];
    EXPECT_NEAR(1.2f * face, box[3] - box[1], 0.1f * face) << frame;
    for (int i = 0; i < tracker.found->count; ++i) {
      const auto& [left, top, right, bottom] = tracker.found->box[i];
      EXPECT_NEAR((left + right) / 2, tracker.found->points[i][kLtNoseRoot][0], 15) << frame;
    }
    // The third is found within ten frames, once.
    EXPECT_TRUE(frame < 35 || tracker.found->count == 3) << frame;
  }
  EXPECT_EQ(2, tracker.found->track[2]);

  // The second one leaves and comes back as somebody new.
  const auto back = scene.faces[1];
  scene.faces.erase(scene.faces.begin() + 1);
  for (int frame = 0; frame < 12; ++frame) scene.Show(&tracker);
  EXPECT_EQ(2, tracker.found->count);
  scene.faces.push_back(back);
  for (int frame = 0; frame < 12; ++frame) scene.Show(&tracker);
  ASSERT_EQ(3, tracker.found->count);
  EXPECT_EQ(3, *std::max_element(tracker.found->track, tracker.found->track + 3));

  // When the first leaves, the others stay.
  scene.faces.erase(scene.faces.begin());
  EXPECT_EQ(0, scene.Show(&tracker));
  EXPECT_EQ(2, tracker.found->count);
}

TEST(FaceVideo, LooksForFacesWhenItMust) {
  Scene scene;
  Tracker tracker;
  const auto looks = [&] {
    const int before = scene.networks.runs[Net::kBox5Any] + scene.networks.runs[Net::kBox3Any] +
                       scene.networks.runs[Net::kBox5Upright] + scene.networks.runs[Net::kBox3Upright];
    const int32_t code = scene.Show(&tracker);
    EXPECT_EQ(scene.faces.empty() ? kLtNoFace : 0, code);
    return scene.networks.runs[Net::kBox5Any] + scene.networks.runs[Net::kBox3Any] +
           scene.networks.runs[Net::kBox5Upright] + scene.networks.runs[Net::kBox3Upright] - before;
  };
  for (int i = 0; i < 4; ++i) EXPECT_EQ(1, looks());
  EXPECT_EQ(2, scene.networks.runs[Net::kBox5Upright]) << "both levels in turn";
  scene.faces = {{400, 300}};
  EXPECT_EQ(1, looks());
  int count = 0;
  for (int i = 0; i < 20; ++i) count += looks();
  EXPECT_EQ(2, count) << "every tenth frame";
  EXPECT_EQ(4, scene.networks.runs[Net::kBox5Upright]) << "also for small ones";
  EXPECT_EQ(2, LT_Process(nullptr, tracker.context, &scene.picture.desc, 2, 3, tracker.found));
}

TEST(FaceVideo, SideBySideEqualsOneByOne) {
  Scene scene;
  for (int i = 0; i < 5; ++i) scene.faces.push_back({50 + 300 * i, 100 + 150 * i});
  std::vector<float> points[2];
  int64_t blocks = 0;
  for (const int threads : {0, 4}) {
    platform::SetWorkerThreads(threads);
    {
      Tracker tracker;
      tracker.context->max_faces = 5;  // all of them
      for (int frame = 0; frame < 8; ++frame) {
        scene.faces[0].first = 50 + frame;
        ASSERT_EQ(0, scene.Show(&tracker));
        ASSERT_EQ(5, tracker.found->count);
        if (frame == 2) blocks = platform::LiveHeapBlocks();
      }
      EXPECT_EQ(blocks, platform::LiveHeapBlocks()) << "frames leave nothing behind";
      for (int i = 1; i < 5; ++i)
        EXPECT_NE(tracker.context->contexts[0]->net(Net::kMain).output(0),
                  tracker.context->contexts[i]->net(Net::kMain).output(0));
      points[threads > 0].assign(&tracker.found->points[0][0][0], &tracker.found->points[5][0][0]);
      // Stills of a group, too.
      ASSERT_EQ(0, tracker.Still(scene.picture.desc));
      ASSERT_EQ(5, tracker.found->count);
      points[threads > 0].insert(points[threads > 0].end(), &tracker.found->points[0][0][0],
                                 &tracker.found->points[5][0][0]);
    }
  }
  platform::SetWorkerThreads(-1);
  EXPECT_EQ(points[0], points[1]);
}

// The networks never see a resting face quite alike.
TEST(FaceVideo, ARestingFaceHasRestingPoints) {
  Scene scene;
  Tracker tracker;
  const auto answer = scene.networks.answer;
  float tremble = 0.7f;
  scene.networks.answer = [&](Net net, const void* pixels, float* const* out) {
    answer(net, pixels, out);
    for (int i = 0; net == Net::kMain && i < 452; ++i) out[0][i] += tremble;
  };
  scene.faces = {{400, 300}};
  float x = 0;
  for (int frame = 0; frame < 8; ++frame, tremble = -tremble) {
    ASSERT_EQ(0, scene.Show(&tracker));
    const float before = std::exchange(x, tracker.found->points[0][30][0]);
    EXPECT_NEAR(frame > 2 ? before : x, x, 0.01) << frame;
  }
  scene.faces[0].first += 15;  // when it moves, they follow at once
  ASSERT_EQ(0, scene.Show(&tracker));
  EXPECT_NEAR(x + 15, tracker.found->points[0][30][0], 2);
}

// The detector takes half a face for a second one. Both sets of landmarks come to lie on the whole. Then a friend comes
// in, cheek to cheek with the first.
TEST(FaceVideo, NobodyIsFollowedTwice) {
  Scene scene;
  Tracker tracker;
  const auto answer = scene.networks.answer;
  scene.networks.answer = [&](Net net, const void* pixels, float* const* out) {
    answer(net, pixels, out);
    if (face::RowOf(net).outputs[0].h != 200) return;
    auto* boxes = reinterpret_cast<test::Row*>(out[0]);
    boxes[1] = boxes[0];
    for (float* side : {&boxes[1].left, &boxes[1].top, &boxes[1].right, &boxes[1].bottom}) *side += 0.035f;
  };
  scene.faces = {{400, 300}};
  for (int frame = 0; frame < 12; ++frame) ASSERT_EQ(0, scene.Show(&tracker));
  EXPECT_EQ(1, tracker.found->count);
  scene.networks.answer = answer;
  scene.faces.push_back({565, 300});
  for (int frame = 0; frame < 12; ++frame) ASSERT_EQ(0, scene.Show(&tracker));
  EXPECT_EQ(2, tracker.found->count);
  scene.faces.pop_back();
  EXPECT_EQ(0, scene.Show(&tracker)) << "the first is still there";
  EXPECT_EQ(1, tracker.found->count);
}

TEST(FaceVideo, ATiltedFaceKeepsItsAngle) {
  Scene scene;
  // The first look at the face sees it tilted by 60 degrees, though the detector calls it upright.
  const auto main = scene.networks.answer;
  bool tilted = true, turned = false;  // turned: the detector's picture, in which the face then lies low
  scene.networks.answer = [&](Net net, const void* pixels, float* const* out) {
    main(net, pixels, out);
    if (const face::NetRow& row = face::RowOf(net); row.outputs[0].h == 200) {
      const auto* plane = static_cast<const float*>(pixels);
      const auto* face = std::find_if(plane, plane + row.side * row.side, [](float value) { return value > 0; });
      turned = face - plane > row.side * row.side / 2;
    }
    if (net != Net::kInitial || !tilted) return;
    const face::Point* mean = face::LoadModelData().shapes + face::kShapeInitial;
    const face::Map tilt = LT_RotationAboutCentre(64, 64, 60 * M_PI / 180);
    for (int i = 0; i < 29; ++i) {
      const face::Point plain = {mean[i].x / 2, mean[i].y / 2}, tilted = face::Apply(tilt, plain);
      out[0][2 * i] = tilted.x - plain.x, out[0][2 * i + 1] = tilted.y - plain.y;
    }
  };
  scene.faces = {{400, 300}};
  Tracker tracker;
  for (int frame = 0; frame < 4; ++frame) {
    ASSERT_EQ(0, scene.Show(&tracker));
    EXPECT_NEAR(-60, tracker.found->roll[0], 5) << frame;
  }
  EXPECT_FALSE(turned);
  for (int frame = 4; frame < 10; ++frame) scene.Show(&tracker);
  EXPECT_TRUE(turned) << "whoever comes in probably lies like the first";
  scene.faces.clear();
  scene.Show(&tracker);
  scene.faces = {{400, 300}};
  tilted = false;
  ASSERT_EQ(0, scene.Show(&tracker));
  EXPECT_FALSE(turned) << "until that one has left";
}

TEST(FaceVideo, LooksAgainWhenNobodyWasAFace) {
  Scene scene;
  Tracker tracker;
  scene.faces = {{200, 200}, {900, 300}};
  const auto answer = scene.networks.answer;
  scene.networks.answer = [&](Net net, const void* pixels, float* const* out) {
    answer(net, pixels, out);
    if (net == Net::kMain) out[1][1] = -5;
  };
  for (int frame = 0; frame < 3; ++frame) {
    EXPECT_EQ(kLtFaceLost, scene.Show(&tracker)) << frame;
    EXPECT_EQ(0, tracker.found->count);
  }
  scene.networks.answer = answer;
  EXPECT_EQ(0, scene.Show(&tracker));
  EXPECT_EQ(2, tracker.found->count);
}

}  // namespace
