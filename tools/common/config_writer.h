// Writes configuration buffers, which is how materials and colours reach the library.
//
// Every entry gets a name section: without one, an entry with tag 4 could not follow, because a word 4 at that place
// begins a name.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class ConfigWriter {
 public:
  struct Material {
    uint32_t format = 0;  // 17 to 20: so many grey planes less 16; 51: bytes B, G, R; 0: key points only
    int32_t width = 0, height = 0;
    std::vector<std::vector<uint8_t>> planes;  // rows without gaps
    std::vector<int32_t> points;               // x, y, x, y ...
  };

  // `state`: 1 on, 2 off. `colours` and `material` only for tags that have them.
  void Entry(uint32_t tag, uint32_t state, int32_t level, const std::vector<uint32_t>& colours = {},
             const Material* material = nullptr, const std::string& name = "") {
    Word(tag);
    Word(state);
    Word(static_cast<uint32_t>(level));
    if (material == nullptr) {
      Word(0);
      Word(0);
    } else {
      Write(*material);
    }
    Word(static_cast<uint32_t>(colours.size()));
    for (const uint32_t colour : colours) Word(colour);
    Word(4);
    Word(static_cast<uint32_t>(name.size()));
    bytes.insert(bytes.end(), name.begin(), name.end());
    Pad();
  }

  // Text for the log. What follows stands right behind it, on whatever byte that is.
  void Label(const std::string& text) {
    Word(29);
    Word(static_cast<uint32_t>(text.size()));
    bytes.insert(bytes.end(), text.begin(), text.end());
    start_ = bytes.size();
  }

  std::vector<uint8_t> bytes;

 private:
  void Word(uint32_t word) {
    for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<uint8_t>(word >> 8 * i));
  }
  void Pad() {
    while ((bytes.size() - start_) % 4 != 0) bytes.push_back(0);
  }
  void Write(const Material& material) {
    Word(static_cast<uint32_t>(material.points.size() / 2));
    for (const int32_t value : material.points) Word(static_cast<uint32_t>(value));
    Word(material.format != 0 ? 1 : 0);
    if (material.format == 0) return;
    Word(material.format);
    Word(static_cast<uint32_t>(material.width));
    Word(static_cast<uint32_t>(material.height));
    for (const std::vector<uint8_t>& plane : material.planes) {
      const size_t row = plane.size() / static_cast<size_t>(material.height);
      const size_t pitch = (row + 3) / 4 * 4;
      Word(static_cast<uint32_t>(pitch));
      for (size_t y = 0; y < static_cast<size_t>(material.height); ++y) {
        const uint8_t* from = plane.data() + y * row;
        bytes.insert(bytes.end(), from, from + row);
        bytes.resize(bytes.size() + pitch - row);
      }
    }
  }

  size_t start_ = 0;  // of the words since the last label
};
