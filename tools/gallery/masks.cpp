// The masks that features work under, each laid over the photo: green is where a feature would act.
#include <algorithm>
#include <cstdio>

#include "kit/convert.h"
#include "kit/corvane/corvane.h"
#include "kit/mask.h"
#include "tools/common/drawn_face.h"
#include "tools/gallery/gallery.h"

namespace {

// A photo as a camera frame, with its faces as the context takes them.
class Frame {
 public:
  explicit Frame(const Task& task)
      : photo_(task.photo), pixels_(nullptr, BK_FMT_NV21, task.photo.width & ~1, task.photo.height & ~1) {
    for (const GalleryFace& face : task.faces) Add(face.points, face.box, face.roll);
    Convert();
  }
  explicit Frame(DrawnPicture drawn)
      : photo_(drawn.width, drawn.height), pixels_(nullptr, BK_FMT_NV21, drawn.width & ~1, drawn.height & ~1) {
    photo_.bgr = std::move(drawn.bgr);
    for (size_t i = 0; i < drawn.points.size(); ++i) {
      const auto& r = drawn.rects[i];
      Add(reinterpret_cast<const float(*)[2]>(drawn.points[i].data()), {r[0], r[1], r[2], r[3]}, 0);
    }
    Convert();
  }

  CorvaneContext* Open(uint64_t mode) {
    for (size_t i = 0; i < landmarks_.size(); ++i) landmarks_[i].points = points_[i].data();
    CorvaneFaceInput faces = {};
    faces.rects = rects_.data();
    faces.roll = rolls_.data();
    faces.landmarks = landmarks_.data();
    faces.count = static_cast<int64_t>(rects_.size());
    EngineImage image = {};
    static_cast<BK_Image&>(image) = *pixels_;
    image.format = 4;  // the engine's number for NV21
    CorvaneContext* context = nullptr;
    Corvane_Init(nullptr, mode, &context);
    Corvane_SetInput(context, &image, &faces, nullptr);
    last_result = Corvane_PrepareMasks(context, nullptr, nullptr, nullptr, nullptr);
    return context;
  }

  // Green where the mask is set, at 1/scale of the photo.
  Picture Overlay(const BK_Plane& mask, int64_t scale, int64_t left = 0, int64_t top = 0) const {
    Picture picture = photo_;
    for (int y = 0; y < picture.height; ++y) {
      for (int x = 0; x < picture.width; ++x) {
        const int64_t mx = x / scale - left, my = y / scale - top;
        const int value =
            mx >= 0 && my >= 0 && mx < mask.width && my < mask.height ? mask.data[my * mask.pitch + mx] : 0;
        uint8_t* pixel = picture.at(x, y);
        const uint8_t tint[3] = {40, 230, 40};
        for (int c = 0; c < 3; ++c) pixel[c] = static_cast<uint8_t>((pixel[c] * (425 - value) + tint[c] * value) / 425);
      }
    }
    return picture;
  }

  const Picture& photo() const { return photo_; }
  const BK_Image* image() const { return pixels_.get(); }
  Result last_result = 0;

 private:
  void Add(const float (*points)[2], FaceRect box, int roll) {
    points_.emplace_back();
    std::copy_n(&points[0][0], 244, &points_.back()[0][0]);
    landmarks_.push_back({nullptr, 122});
    rects_.push_back({});
    const int32_t rect[4] = {box.left, box.top, box.right, box.bottom};
    std::copy_n(rect, 4, rects_.back().begin());
    rolls_.push_back(roll);
  }
  void Convert() {
    BK_Image bgr = {};
    bgr.width = pixels_->width;
    bgr.height = pixels_->height;
    bgr.format = BK_FMT_BGR;
    bgr.pitch[0] = photo_.pitch();
    bgr.buffer = photo_.bgr.data();
    BK_ConvertImage(&bgr, pixels_.get());
  }

  struct Points : std::vector<std::array<float, 2>> {
    Points() : std::vector<std::array<float, 2>>(122) {}
    const float (*data() const)[2] {
      return reinterpret_cast<const float(*)[2]>(std::vector<std::array<float, 2>>::data());
    }
  };
  struct Rects : std::vector<std::array<int32_t, 4>> {
    const int32_t (*data() const)[4] {
      return reinterpret_cast<const int32_t(*)[4]>(std::vector<std::array<int32_t, 4>>::data());
    }
  };

  Picture photo_;
  OwnedImage pixels_;
  std::vector<Points> points_;
  std::vector<BK_LandmarkSet> landmarks_;
  Rects rects_;
  std::vector<int64_t> rolls_;
};

// With the code, when something went wrong.
std::string Label(std::string name, Result result) {
  if (result != 0) name += " " + std::to_string(result);
  return name;
}

void Show(Frame* frame, const std::string& name, Sheet* sheet) {
  sheet->Heading(name);
  struct Producer {
    const char* name;
    uint64_t mode;
  };
  constexpr Producer kProducers[] = {
      {"network", 0x100010}, {"by faces", 0x100000}, {"colour table", 0x10}, {"grown", 0}, {"video colour", 0x110010}};
  std::vector<Tile> tiles;
  for (const Producer& producer : kProducers) {
    CorvaneContext* context = frame->Open(producer.mode);
    tiles.push_back({Shrink(frame->Overlay(context->skin_mask, context->work_scale), 420),
                     Label(producer.name, frame->last_result)});
    Corvane_Uninit(context);
  }
  sheet->Row(std::move(tiles));

  CorvaneContext* context = frame->Open(0x100010);
  const int64_t k = std::max<int64_t>(context->work_scale, 1);
  OwnedPlane mask(nullptr, context->copy_mask.width, context->copy_mask.height);
  const int64_t half[10] = {50, 50, 50, 50, 50, 50, 50, 50, 50, 50},
                full[10] = {100, 40, 100, 40, 100, 40, 100, 40, 100, 40};
  const BK_Image* image = frame->image();
  struct Cut {
    const char* name;
    Result (*cut)(CorvaneContext*, const BK_Image*, BK_Plane*, int64_t, const int64_t*);
  };
  const Cut kCuts[] = {
      {"eyes", [](CorvaneContext* c, const BK_Image*, BK_Plane* m, int64_t s,
                  const int64_t* l) { return Corvane_EyeRegionMask(c, m, s, l); }},
      {"mouth", [](CorvaneContext* c, const BK_Image*, BK_Plane* m, int64_t s,
                   const int64_t* l) { return Corvane_MouthRegionMask(c, m, s, l); }},
      {"brows, smoothing", Corvane_SoftenBrowMask},
      {"brows, tone", Corvane_ToneBrowMask},
      {"A nose wings", Corvane_ExcludeRegionA},
      {"B nose", Corvane_ExcludeRegionB},
      {"C jaw", Corvane_ExcludeRegionC},
      {"level 50", [](CorvaneContext* c, const BK_Image*, BK_Plane* m, int64_t,
                      const int64_t* l) { return Corvane_BuildLevelMask(c, m, l); }},
      {"level 100 40", nullptr},
  };
  tiles.clear();
  for (const Cut& cut : kCuts) {
    BK_PlaneFill(mask.get(), 255);
    mask->rect = {0, 0, static_cast<int32_t>(mask->width), static_cast<int32_t>(mask->height)};
    const bool level = std::string(cut.name).starts_with("level 5");
    const Result result = cut.cut == nullptr ? Corvane_BuildLevelMask(context, mask.get(), full)
                                             : cut.cut(context, image, mask.get(), k, level ? half : nullptr);
    tiles.push_back({Shrink(frame->Overlay(*mask, k), 640), Label(cut.name, result)});
    if (tiles.size() == 3) sheet->Row(std::move(tiles)), tiles.clear();
  }
  for (int64_t flag = 0; flag < 2 && context->face_count > 0; ++flag) {
    BK_Plane brows[2];
    Corvane_BrowMasks(context, image, 1, &brows[0], &brows[1], 0, 100, flag);
    for (BK_Plane& brow : brows) {
      if (brow.data != nullptr) {
        const Picture whole = frame->Overlay(brow, 1, brow.rect.left, brow.rect.top);
        tiles.push_back(
            {Crop(whole, brow.rect.left, brow.rect.top, static_cast<int>(brow.width), static_cast<int>(brow.height)),
             std::string("brow, flag ").append(std::to_string(flag))});
      }
      BK_PlaneFree(nullptr, &brow);
    }
  }
  sheet->Row(std::move(tiles));
  Corvane_Uninit(context);
}

}  // namespace

int RunMasks(const Task& task) {
  Sheet sheet;
  if (std::find(task.words.begin(), task.words.end(), "drawn") == task.words.end()) {
    Frame frame(task);
    Show(&frame, task.name, &sheet);
  } else {
    DrawnPicture drawn(1536, 1024);
    drawn.AddFace(0, 0, 2);
    drawn.AddFace(960, 300, 1);
    Frame frame(std::move(drawn));
    Show(&frame, "drawn faces", &sheet);
  }
  return sheet.Write(task.out);
}
