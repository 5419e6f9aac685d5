// The shipped skin network against skin outlined by hand.
#ifdef BELVISTA_PHOTOS

#include <gtest/gtest.h>

#include <vector>

#include "data/embedded.h"
#include "nn/gpu/picture_net.h"
#include "platform/memory.h"
#include "source_dir.h"
#include "tools/common/picture.h"

namespace {

TEST(SkinNetwork, FindsThePortraitsSkin) {
  constexpr int kSide = 512, kPixels = kSide * kSide;
  Picture portrait, outlined;
  ASSERT_EQ("", ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &portrait));
  ASSERT_EQ("", ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/skin.png", &outlined));
  const EmbeddedBytes description = EmbeddedFile("networks/skin_seg.proto"),
                      weights = EmbeddedFile("networks/skin_seg.param");
  constexpr float kMean[3] = {128, 128, 128};
  const int64_t blocks = platform::LiveHeapBlocks();
  nn::PictureNet net;
  ASSERT_EQ(0, net.Create(description.data, static_cast<int64_t>(description.size), weights.data,
                          static_cast<int64_t>(weights.size), {{"data", 3, 1, kMean, nullptr}}, {"clftopout", 2}));
  std::vector<float> scores(2 * kPixels);
  ASSERT_EQ(0, net.Run(kSide, kSide, {portrait.bgr.data()}, scores.data()));
  net.Release();
  EXPECT_EQ(blocks, platform::LiveHeapBlocks());
  int both = 0, either = 0;
  for (size_t i = 0; i < kPixels; ++i) {
    const bool found = scores[kPixels + i] >= scores[i], skin = outlined.bgr[3 * i] > 127;
    both += found && skin;
    either += found || skin;
  }
  EXPECT_GE(both, 0.8 * either) << static_cast<double>(both) / either;
}

}  // namespace

#endif
