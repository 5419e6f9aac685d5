// What an application gets: the photo through the image object, with all its presets.
#include <cstdio>

#include "tools/common/model.h"
#include "tools/gallery/engine_run.h"

namespace {

// Prints how long things took, from 1 ms on.
void PrintTimes(const char* text) {
  const std::string line = text;
  if (line.find(" ms") != std::string::npos && line.find(" 0 ms") == std::string::npos) std::printf("%s\n", text);
}

}  // namespace

int RunObject(const Task& task) {
  Nimbrel_SetLogCallback(PrintTimes);
  Belvista_Image_Algorithm* beauty = nullptr;
  int32_t result = Create_Belvista_Image_Algorithm(0, &beauty);
  if (result == 0) result = beauty->Init();
  if (const std::vector<uint8_t> model = ReadModel(); result == 0 && !model.empty()) {
    beauty->SetModel(model.data(), static_cast<int32_t>(model.size()), 0);
    beauty->SetFeatureLevel(FEATURE_WHOLE_PORTRAIT, 1);
  }
  Picture after = task.photo;
  ImageDesc picture = DescOf(&after);
  FaceList faces = {};
  FaceAttrList attributes = {};
  if (result == 0) result = beauty->Process(&picture, &picture, nullptr, &faces, &attributes, 0);
  std::string levels;
  for (int32_t id = 201; id <= 315; ++id)
    if (beauty != nullptr && beauty->GetFeatureLevel(id) != 0)
      levels += std::to_string(id) + ":" + std::to_string(beauty->GetFeatureLevel(id)) + " ";
  if (beauty != nullptr) beauty->Release();
  if (result != 0) {
    std::fprintf(stderr, "%s: the library answers %d\n", task.name.c_str(), result);
    return 1;
  }
  std::printf("levels of the first face: %s\n", levels.c_str());

  Sheet sheet;
  for (uint32_t i = 0; i < faces.count; ++i) {
    const FaceRect& box = faces.rect[i];
    const int width = box.right - box.left, height = box.bottom - box.top;
    sheet.Heading("face " + std::to_string(i) + ": about " + std::to_string(attributes.age[i]) +
                  " years, gender class " + std::to_string(static_cast<int32_t>(attributes.gender[i])));
    const Region all = {"all", {0, 0, task.photo.width, task.photo.height}, false};
    const Region face = {
        "face", {box.left - width / 4, box.top - height / 4, box.right + width / 4, box.bottom + height / 4}, true};
    for (const Region& region : {all, face})
      sheet.Row({{Cut(task.photo, region, 700), std::string(region.name) + " before"},
                 {Cut(after, region, 700), std::string(region.name) + " after"}});
  }
  return sheet.Write(task.out);
}
