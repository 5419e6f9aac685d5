// Writes template-sense-points.csv and template-edges.csv beside this file: the points that the library sets on the
// faces of template-faces.csv, and the lines between them. templates.py lays the meshes over them.
//
//     build/release/tools/reshape && python3 tools/reshape/templates.py
#include "portrait_ed/points/sense_points.h"

#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "source_dir.h"

using namespace portrait_ed;

int main() {
  const std::string folder = BELVISTA_SOURCE_DIR "/tools/reshape/";
  constexpr int kTemplates = 5;  // rotation classes 0 to 3, looking down
  std::vector<Point2f> faces[kTemplates];
  std::ifstream file(folder + "template-faces.csv");
  std::string line;
  std::getline(file, line);
  Point2f point;
  for (int record;
       std::getline(file, line) && std::sscanf(line.c_str(), "%d,%*d,%f,%f", &record, &point.x, &point.y) == 3;) {
    if (record >= 1 && record <= kTemplates) faces[record - 1].push_back(point);
  }

  std::FILE* points = std::fopen((folder + "template-sense-points.csv").c_str(), "w");
  std::FILE* edges = std::fopen((folder + "template-edges.csv").c_str(), "w");
  if (!points || !edges) return std::perror("Can't write"), 1;
  std::fputs("record,index,x,y\n", points);
  std::fputs("record,from,to\n", edges);
  for (int i = 0; i < kTemplates; ++i) {
    if (faces[i].size() != kLandmarks) return std::fprintf(stderr, "Face %d is incomplete\n", i + 1), 1;
    const bool down = i == kTemplates - 1;
    Point2f dense[kDenseCount], sense[kMaxSenseCount];
    std::vector<SenseSegment> segments;
    denseLandmarks(dense, faces[i].data(), down ? 0 : i);
    const int count = sensePoints(sense, dense, down ? 0 : i, down ? 0 : -1, true, &segments);
    for (int k = 0; k < count; ++k) std::fprintf(points, "%d,%d,%.7f,%.7f\n", i + 1, k, sense[k].x, sense[k].y);
    for (const SenseSegment& segment : segments) {
      const int last = segment.start + segment.count - 1;
      for (int k = segment.start; k < last; ++k) std::fprintf(edges, "%d,%d,%d\n", i + 1, k, k + 1);
      if (segment.closed) std::fprintf(edges, "%d,%d,%d\n", i + 1, last, segment.start);
    }
  }
  return std::fclose(points) | std::fclose(edges);
}
