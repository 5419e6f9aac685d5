// Writes configuration buffers for --look: colours, levels and materials of makeup, or a whole drawn look.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "engine/config_tags.h"
#include "tools/common/drawn_makeup.h"
#include "tools/gallery/gallery.h"

namespace {

struct Entry {
  const ConfigTag* tag = nullptr;
  int level = 60;
  std::vector<uint32_t> colours;
  ConfigWriter::Material material;
  std::string name;
  bool on = true;
};

// The entry that brings the block's material, else its first one.
const ConfigTag* FindTag(const std::string& block) {
  const ConfigTag* found = nullptr;
  for (const ConfigTag& row : kConfigTags)
    if (BlockOf(row.level).name == block && (found == nullptr || (found->slot == 0 && row.slot != 0))) found = &row;
  return found;
}

struct Part {
  const char* feature;
  ConfigWriter::Material (*material)();
  std::vector<uint32_t> colours;  // 0xRRGGBB
  int level;                      // 0: there, but switched off
  const char* name = "";
};
struct Look {
  const char* name;
  std::vector<Part> parts;
};

const std::vector<Look>& DrawnLooks() {
  using namespace drawn_makeup;
  static const std::vector<Look> looks = {
      {"day",
       {{"eEyeShadow", EyeShadow, {0xA0705C, 0x5A3A32, 0xF0D8C0}, 45},
        {"eEyeLiner", Liner, {0x181210}, 70},
        {"eEyeLowerLiner", LowerLiner, {}, 70},
        {"eEyeLash", Lashes, {0x181210}, 70},
        {"eEyeLowerLash", LowerLashes, {}, 70},
        {"eBlush", Blush, {0xE08070}, 50},
        {"eContactLen", Lens, {}, 0, "green actual"},
        {"eDoubleEyeLid", Crease, {}, 0}}},
      {"evening",
       {{"eEyeShadow", EyeShadow, {0x8090B0, 0x40506A, 0xE8F0FF}, 75},
        {"eEyeLiner", Liner, {0x181210}, 95},
        {"eEyeLowerLiner", LowerLiner, {}, 95},
        {"eEyeLash", Lashes, {0x181210}, 95},
        {"eEyeLowerLash", LowerLashes, {}, 95},
        {"eBlush", Blush, {0xE08070}, 65},
        {"eEyeColor", EyeColour, {0x2040A0}, 50},
        {"eCatchLight", CatchLight, {}, 50},
        {"eContactLen", Lens, {}, 0, "green actual"},
        {"eDoubleEyeLid", Crease, {}, 0}}},
  };
  return looks;
}

// Red goes into the lowest byte.
uint32_t ColourOf(uint32_t rgb) { return (rgb & 0xFF) << 16 | (rgb & 0xFF00) | (rgb >> 16 & 0xFF); }

std::vector<int> Numbers(const std::string& text, int base) {
  std::vector<int> numbers;
  std::stringstream parts(text);
  for (std::string part; std::getline(parts, part, ',');)
    numbers.push_back(static_cast<int>(std::strtol(part.c_str(), nullptr, base)));
  return numbers;
}

// A grey picture becomes one plane of the same strength everywhere it is white; a coloured one stays in colour. With
// alpha there are two planes in the feature's order: colours and alpha, or what alpha leaves free and colours.
std::string ReadMaterial(const std::string& path, int colour_plane, ConfigWriter::Material* material) {
  Picture picture;
  std::vector<uint8_t> alpha;
  std::string problem = ReadPicture(path, &picture, &alpha);
  if (!problem.empty()) return problem;
  if (!alpha.empty()) {
    *material = {52, picture.width, picture.height, {}, std::move(material->points)};
    if (colour_plane == 1)
      for (uint8_t& value : alpha) value = static_cast<uint8_t>(255 - value);
    material->planes = {std::move(picture.bgr), std::move(alpha)};
    if (colour_plane == 1) std::swap(material->planes[0], material->planes[1]);
    return "";
  }
  bool grey = true;
  for (size_t i = 0; i < picture.bgr.size(); i += 3)
    grey &= picture.bgr[i] == picture.bgr[i + 1] && picture.bgr[i] == picture.bgr[i + 2];
  material->format = grey ? 17 : 51;
  material->width = picture.width;
  material->height = picture.height;
  std::vector<uint8_t> plane = std::move(picture.bgr);
  if (grey) {
    for (size_t i = 0; i < plane.size() / 3; ++i) plane[i] = plane[3 * i];
    plane.resize(plane.size() / 3);
  }
  material->planes = {std::move(plane)};
  return "";
}

std::string Set(const std::string& key, const std::string& value, Entry* entry) {
  if (key == "level") {
    entry->level = std::atoi(value.c_str());
  } else if (key == "colour") {  // as RRGGBB
    for (const int rgb : Numbers(value, 16)) entry->colours.push_back(ColourOf(static_cast<uint32_t>(rgb)));
  } else if (key == "points") {
    entry->material.points = Numbers(value, 10);
  } else if (key == "name") {
    entry->name = value;
  } else if (key == "material") {
    return ReadMaterial(value, entry->tag->colour_plane, &entry->material);
  } else {
    return key + ": not level, colour, material, points or name";
  }
  return "";
}

std::vector<Entry> EntriesOf(const Look& look) {
  std::vector<Entry> entries;
  for (const Part& part : look.parts) {
    Entry& entry = entries.emplace_back(Entry{FindTag(part.feature), part.level, {}, part.material(), part.name});
    for (const uint32_t rgb : part.colours) entry.colours.push_back(ColourOf(rgb));
    entry.on = part.level > 0;
  }
  return entries;
}

}  // namespace

int RunLook(const Task& task) {
  std::vector<Entry> entries;
  std::string problem;
  for (const std::string& word : task.words) {
    const auto drawn =
        std::find_if(DrawnLooks().begin(), DrawnLooks().end(), [&](const Look& look) { return word == look.name; });
    if (drawn != DrawnLooks().end()) {
      entries = EntriesOf(*drawn);
      continue;
    }
    const size_t equals = word.find('=');
    if (equals == std::string::npos) {
      entries.push_back({FindTag(word), 60, {}, {}, ""});
      if (entries.back().tag == nullptr) problem = word + ": no such feature in a configuration buffer";
    } else {
      problem = entries.empty() ? "name a feature first"
                                : Set(word.substr(0, equals), word.substr(equals + 1), &entries.back());
    }
    if (!problem.empty()) break;
  }
  if (entries.empty() && problem.empty())
    problem =
        "gallery look -o FILE day | evening | eLipstick colour=C03040 eBlush colour=E08080 material=blush.png "
        "points=1,2,3,4 ...";
  ConfigWriter writer;
  for (const Entry& entry : entries)
    if (problem.empty())
      writer.Entry(entry.tag->tag, entry.on ? 1 : 2, entry.level, entry.colours,
                   entry.tag->slot != 0 ? &entry.material : nullptr, entry.name);
  if (problem.empty()) {
    std::ofstream file(task.out, std::ios::binary);
    file.write(reinterpret_cast<const char*>(writer.bytes.data()), static_cast<std::streamsize>(writer.bytes.size()));
    if (!file.flush()) problem = task.out + ": cannot be written";
  }
  if (!problem.empty()) {
    std::fprintf(stderr, "%s\n", problem.c_str());
    return 1;
  }
  std::printf("%s: %zu entries, %zu bytes\n", task.out.c_str(), entries.size(), writer.bytes.size());
  return 0;
}
