// The video object with stages of the test's choice.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <span>

#include "api/objects.h"
#include "api/test_picture.h"
#include "api/video_algorithm.h"
#include "support/threads.h"

using Object = std::unique_ptr<Belvista_Video_Algorithm_Imp, Releaser>;

inline Object Make(std::span<const VideoStage> stages, bool init = true) {
  Object object(new Belvista_Video_Algorithm_Imp(stages));
  if (init) {
    const auto rank = Rank();
    EXPECT_EQ(object->Init(), 0);
    EXPECT_EQ(Rank(), rank);  // the application's thread keeps its own
  }
  return object;
}

inline int32_t Process(const Object& object, const TestPicture& source, TestPicture& destination,
                       FaceList* faces = nullptr, FaceAttrList* attributes = nullptr) {
  return object->Process(&source.desc, &destination.desc, faces, faces, attributes, 0);
}
