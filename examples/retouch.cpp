// How a camera application retouches one NV21 picture in place.
#include <vector>

#include "belvista/belvista.h"

int main() {
  const int width = 640, height = 480;
  std::vector<uint8_t> pixels(width * height * 3 / 2, 128);  // from the camera

  Belvista_Image_Algorithm* beauty = nullptr;
  if (Create_Belvista_Image_Algorithm(0, &beauty) != 0 || beauty->Init() != 0) return 1;

  ImageDesc picture = {};
  picture.format = BELVISTA_NV21;
  picture.width = width;
  picture.height = height;
  picture.plane[0] = pixels.data();
  picture.plane[1] = pixels.data() + width * height;
  picture.pitch[0] = picture.pitch[1] = width;
  const int32_t result = beauty->Process(&picture, &picture, nullptr, nullptr, nullptr, 0);

  beauty->Uninit();
  beauty->Release();
  return result;
}
