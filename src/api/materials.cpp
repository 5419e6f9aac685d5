#include "api/materials.h"

#include <array>

#include "data/embedded.h"

namespace {

constexpr int32_t kFacePoints[52][2] = {
    {88, 176},  {164, 172}, {220, 172}, {296, 176},                                      // brows
    {116, 208}, {136, 200}, {160, 212}, {136, 216},                                      // eye on the left
    {224, 212}, {248, 200}, {268, 208}, {248, 216},                                      // eye on the right
    {192, 256}, {220, 284}, {192, 296}, {164, 284},                                      // nose
    {142, 322}, {158, 320}, {174, 318}, {191, 319}, {207, 319}, {223, 321}, {239, 321},  // mouth
    {227, 339}, {211, 351}, {191, 357}, {170, 352}, {154, 340}, {191, 329}, {191, 341}, {68, 196},
    {70, 227},  {74, 258},  {84, 288},  {92, 316},  {106, 343}, {122, 366},  // contour over the chin
    {142, 388}, {164, 406}, {192, 413}, {220, 406}, {242, 388}, {262, 366}, {278, 343}, {292, 316},
    {300, 288}, {310, 258}, {314, 227}, {316, 196}, {104, 104}, {192, 72},  {280, 104},  // forehead
};

ImageDesc Embedded(const char* name, uint32_t format, int32_t width, int32_t height, int32_t pitch) {
  ImageDesc picture = {};
  const EmbeddedBytes file = EmbeddedFile(name);
  if (file.size != static_cast<size_t>(pitch) * static_cast<size_t>(height)) return picture;
  picture.format = format;
  picture.width = width;
  picture.height = height;
  picture.plane[0] = const_cast<uint8_t*>(file.data);  // only read
  picture.pitch[0] = pitch;
  return picture;
}

}  // namespace

const GlossTemplate* NoseGloss(int which) {
  static const std::array<GlossTemplate, 2> materials = [] {
    std::array<GlossTemplate, 2> made = {};
    made[0].image = Embedded("templates/gloss_nose_sides.bin", BELVISTA_GREY, 384, 448, 384);
    made[1].image = Embedded("templates/gloss_nose_light.bin", BELVISTA_GREY, 384, 448, 384);
    for (GlossTemplate& material : made) {
      material.coordinates = kFacePoints[0];
      material.point_count = std::size(kFacePoints);
    }
    return made;
  }();
  return &materials[which != 0];
}

const ImageDesc* EyeLightTexture(int number, uint32_t mode) {
  static const std::array<ImageDesc, 4> textures = {
      Embedded("templates/eye_light_glow.bin", BELVISTA_BGR888, 128, 128, 384),
      Embedded("templates/eye_light_spot.bin", BELVISTA_BGR888, 128, 128, 384),
      Embedded("templates/eye_light_window.bin", BELVISTA_BGR888, 128, 128, 384),
      Embedded("templates/eye_light_ring.bin", BELVISTA_BGR888, 128, 128, 384),
  };
  return &textures[number < 3 ? static_cast<size_t>(number) - 1 : mode == 1 ? 3 : 2];
}
