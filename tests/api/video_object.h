// The video object with stages of the test's choice.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <memory>
#include <span>
#include <utility>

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

// The cells of the level table that set the tone of videos: how much, blacks, and the tint's strength and balance.
constexpr int kAuto = 17, kA = 23, kB = 20, kC = 26;
inline void SetTone(const Object& object, std::initializer_list<std::pair<int, int32_t>> cells) {
  DefaultLevelTable table = {};
  for (const auto& [cell, level] : cells) table.cell[cell] = level;
  object->SetDefaultLevelTable(&table);
}
