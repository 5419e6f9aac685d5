// What a network learns from: the photo, what our own skin road makes of it, the mask and the points, as files whose
// names begin with the output's.
#include <cstdio>
#include <fstream>

#include "tools/gallery/engine_run.h"

int RunTeach(const Task& task) {
  EngineRun run(task);
  if (!run.problem().empty()) {
    std::fprintf(stderr, "%s\n", run.problem().c_str());
    return 1;
  }
  FeatureSettings settings = run.Settings();
  settings.eSkinSoften.state = settings.eDeblemish.state = kStateOn;
  settings.eSkinSoften.colour = 0x4B644B;
  for (auto& level : settings.eSkinSoften.levels) level = 100;
  settings.eDeblemish.region_flag = 1;
  const Picture taught = run.Retouch(settings);

  const EngineContext& engine = run.engine();
  const EngineImage& mask = engine.skin_mask_view;
  if (mask.buffer == nullptr) {
    std::fprintf(stderr, "%s: no skin mask\n", task.name.c_str());
    return 1;
  }
  const std::string stem = task.out.substr(0, task.out.find_last_of('.'));
  std::string problem = WritePicture(stem + "-photo.png", task.photo);
  if (problem.empty()) problem = WritePicture(stem + "-taught.png", taught);
  if (problem.empty())
    problem = WritePicture(stem + "-mask.png", FromGrey(mask.buffer, mask.width, mask.height, mask.pitch[0]));
  std::ofstream points(stem + "-points.txt");  // a line of six numbers for the irises, then 122 points, for each face
  for (int i = 0; i < engine.face_count; ++i) {
    const EyeRecord& eyes = engine.eye_records[i];
    points << eyes.x1 << ' ' << eyes.y1 << ' ' << eyes.radius1 << ' ' << eyes.x2 << ' ' << eyes.y2 << ' '
           << eyes.radius2;
    for (int64_t k = 0; k < engine.feature_landmarks[i].count; ++k)
      points << '\n' << engine.feature_landmarks[i].point[k][0] << ' ' << engine.feature_landmarks[i].point[k][1];
    points << '\n';
  }
  if (problem.empty() && !points) problem = stem + "-points.txt: cannot be written";
  if (!problem.empty()) std::fprintf(stderr, "%s\n", problem.c_str());
  return problem.empty() ? 0 : 1;
}
