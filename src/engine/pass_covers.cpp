// Makeup paints whole lips and eyes. Where a hand, hair or dark glasses hide them, the old pixels come back.
#include <algorithm>

#include "engine/pass.h"
#include "kit/geometry.h"
#include "kit/mask.h"
#include "kit/mk_image.h"
#include "pixels/view.h"
#include "platform/saturate.h"

namespace engine {
namespace {

using namespace face::landmarks;

// What hides some of a face's landmarks.
class Cover {
 public:
  Cover(const EngineLandmarks& face, Run points) : face_(face), points_(points) {
    const kit::FloatPoint eyes = At(kEye2Middle) - At(kEye1Middle);
    near_ = Dot(eyes, eyes) / 9 + 1;
  }

  // Around the landmarks, with room for lashes and eye shadow; whole chroma samples.
  kit::Rect Place(const pixels::View& picture) const {
    kit::FloatPoint low = At(points_.first), high = low;
    for (int i = points_.first; i < points_.end(); ++i) {
      low = {std::min(low.x, At(i).x), std::min(low.y, At(i).y)};
      high = {std::max(high.x, At(i).x), std::max(high.y, At(i).y)};
    }
    const float room = (high.x - low.x + high.y - low.y) / 3;
    const auto even = [](float value) { return SaturatingTruncate<int32_t>(value) & ~1; };
    kit::Rect place = {even(low.x - room), even(low.y - room), even(high.x + room) + 2, even(high.y + room) + 2};
    BK_RectClip(&place, 0, 0, picture.width & ~1, picture.height & ~1);
    return place;
  }

  // How much of it lies at a pixel, 0 to 1. Nearer landmarks count more, and those within a third of the eyes' distance
  // about the same, so that one which the tracker got wrong leaves no spot. It starts where a third of them is hidden.
  float ShareAt(float x, float y) const {
    float hidden = 0, all = 0;
    for (int i = points_.first; i < points_.end(); ++i) {
      const kit::FloatPoint way = At(i) - kit::FloatPoint{x, y};
      const float distance = Dot(way, way) + near_, weight = 1 / (distance * distance);
      all += weight;
      hidden += face_.hidden[i] != 0 ? weight : 0;
    }
    return std::clamp(3 * hidden / all - 1, 0.0f, 1.0f);
  }

 private:
  kit::FloatPoint At(int point) const { return {face_.point[point][0], face_.point[point][1]}; }

  const EngineLandmarks& face_;
  const Run points_;
  float near_;
};

// Calls visit(component, y, step_x, step_y) for every row of samples. Chroma's may stand for two pixels each way.
template <typename Visit>
void ForRows(const pixels::View& picture, const kit::Rect& place, Visit visit) {
  for (int component = 0; component < 3; ++component) {
    const int step_x = component > 0 ? 1 << picture.layout->chroma_x : 1;
    const int step_y = component > 0 ? 1 << picture.layout->chroma_y : 1;
    for (int32_t y = place.top; y < place.bottom; y += step_y) visit(component, y, step_x, step_y);
  }
}

}  // namespace

void PaintVisible(Pass& pass, const Step& step) {
  const EngineLandmarks& face = pass.engine.feature_landmarks[pass.face];
  const int64_t* const hidden = face.hidden + step.around.first;
  const auto visible = std::count(hidden, hidden + step.around.count, 0);
  const pixels::View picture = pixels::ViewOf(pass.destination);
  if (visible == 0) return;
  if (visible == step.around.count || picture.layout == nullptr || picture.layout->components != 3)
    return step.run(pass);

  const Cover cover(face, step.around);
  const kit::Rect place = cover.Place(picture);
  const int64_t width = kit::Width(place);
  MemBlock<uint8_t> before(pass.engine.mem_mgr, 3 * width * kit::Height(place)), row(pass.engine.mem_mgr, width);
  if (!before || !row) return static_cast<void>(LogFailure(step.name, kErrorNoMemory));
  uint8_t* old = before.get();
  ForRows(picture, place, [&](int component, int32_t y, int step_x, int) {
    LoadRow(picture, component, place.left, y, step_x, width / step_x, old);
    old += width / step_x;
  });
  step.run(pass);
  old = before.get();
  ForRows(picture, place, [&](int component, int32_t y, int step_x, int step_y) {
    LoadRow(picture, component, place.left, y, step_x, width / step_x, row.get());
    for (int64_t i = 0; i < width / step_x; ++i, ++old) {
      if (row[i] == *old) continue;
      const float share = cover.ShareAt(static_cast<float>(place.left + i * step_x), static_cast<float>(y));
      row[i] = SaturatingRound<uint8_t>(static_cast<float>(row[i]) + share * static_cast<float>(*old - row[i]));
    }
    StoreRow(picture, component, place.left / step_x, y / step_y, width / step_x, row.get());
  });
}

}  // namespace engine
