#include "portrait_ed/warp/render.h"

#include <cmath>

#include "portrait_ed/warp/brush.h"
#include "tv/check.h"

namespace portrait_ed {
namespace {

struct Box {
  float left, top, right, bottom;

  static Box Of(const tv::Mat& points) {
    float bounds[4];
    tv::pointBounds(points, bounds);
    return {bounds[0], bounds[1], bounds[2], bounds[3]};
  }
  Box With(const Box& other) const {
    return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
            std::max(bottom, other.bottom)};
  }
  Box In(int width, int height) const {
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    return {std::clamp(left, 0.0f, w), std::clamp(top, 0.0f, h), std::clamp(right, 0.0f, w),
            std::clamp(bottom, 0.0f, h)};
  }
};

int64_t Floor(float value) { return SaturatingTruncate<int32_t>(std::floor(value)); }
int64_t Ceil(float value) { return SaturatingTruncate<int32_t>(std::ceil(value)); }

// The pixels around a box, on even sides but for those of the picture.
tv::Rect EvenRect(const Box& box, float margin, int width, int height) {
  const int64_t x0 = std::max<int64_t>(Floor(box.left - margin) & ~1, 0);
  const int64_t y0 = std::max<int64_t>(Floor(box.top - margin) & ~1, 0);
  const int64_t x1 = std::min<int64_t>((Ceil(box.right + margin) + 1) & ~1, width);
  const int64_t y1 = std::min<int64_t>((Ceil(box.bottom + margin) + 1) & ~1, height);
  return {static_cast<int32_t>(x0), static_cast<int32_t>(y0), static_cast<int32_t>(x1 - x0),
          static_cast<int32_t>(y1 - y0)};
}

bool AllFinite(const tv::Mat& points) {
  const float* values = points.row<float>();
  return std::all_of(values, values + int64_t{points.rows} * points.cols, [](float v) { return std::isfinite(v); });
}

tv::Mat Transformed(const tv::Mat& points, float scale_x, float scale_y, float offset_x, float offset_y) {
  tv::Mat moved(points.rows, 2, tv::kF32);
  for (int i = 0; i < points.rows; ++i) {
    const float* from = points.row<float>(i);
    float* to = moved.row<float>(i);
    to[0] = from[0] * scale_x - offset_x;
    to[1] = from[1] * scale_y - offset_y;
  }
  return moved;
}

pixels::View ViewOf(const tv::FourccBuffer& picture) {
  return pixels::ViewOf(&tv::formatLayout(picture.format), picture.width, picture.height, picture.plane, picture.pitch);
}

// A part of the source, copied if it is going to be drawn over.
struct Source {
  pixels::View view;
  std::array<tv::Mat, 4> copies;

  Source(const tv::FourccBuffer& picture, tv::Rect part, bool copy) {
    const tv::FourccBuffer region = picture.roi(part.x, part.y, part.width, part.height);
    view = ViewOf(region);
    for (int i = 0; copy && i < view.layout->planes; ++i) {
      copies[i] = region.planeMat(i).clone();
      view.plane[i] = copies[i].data;
      view.pitch[i] = copies[i].step;
    }
  }
};

struct Mesh {
  const tv::Mat &triangles, &places, &from,
      &in_template;  // vertices: where they are drawn, come from, have their light

  TriangleCorner Corner(int triangle, int corner) const {
    const int vertex = triangles.row<uint16_t>(triangle)[corner];
    const float *at = places.row<float>(vertex), *source = from.row<float>(vertex),
                *lit = in_template.row<float>(vertex);
    return {at[0], at[1], {source[0], source[1], lit[0], lit[1]}};
  }
  template <typename Draw>
  void DrawTriangle(int i, int columns, int first_row, int end_row, Draw&& draw) const {
    portrait_ed::DrawTriangle(Corner(i, 0), Corner(i, 1), Corner(i, 2), columns, first_row, end_row, draw);
  }
};

// How much to darken and to brighten at a place of the template; nothing outside.
struct LightSampler {
  Sampler map;

  explicit LightSampler(const tv::Mat& light) : map{light.data, light.step, light.cols, light.rows} {}
  bool At(int32_t x, int32_t y, uint8_t strengths[2]) const {
    if (x < 0 || y < 0) return false;
    map.Sample<2, 2>(x, y, strengths);
    return strengths[0] != 0 || strengths[1] != 0;
  }
};

// Small faces in previews: every pixel is looked up through its triangle. Bands of the picture's rows, so that no two
// threads draw one pixel.
void DrawDirectly(const Brush& brush, const Mesh& mesh, const tv::Mat& light_map, bool light) {
  const LightSampler lights(light_map);
  const int columns = static_cast<int>(brush.width());
  brush.WithFormat([&](auto bytes, auto drawn) {
    tv::parallelBands(static_cast<int>(brush.height()), 4, [&](int first_row, int end_row) {
      const auto draw = [&](const Span& span) {
        int32_t at[kValues];
        std::copy_n(span.value, kValues, at);
        for (int x = span.first; x <= span.last; ++x) {
          uint8_t* pixel = brush.Pixel(x, span.y);
          if (at[0] >= 0 && at[1] >= 0) {
            brush.sampler().Sample<bytes, drawn>(at[0], at[1], pixel);
            brush.CopyChroma(x, span.y, at[0], at[1]);
          }
          uint8_t strengths[2];
          if (light && lights.At(at[2], at[3], strengths)) brush.Light<drawn>(pixel, strengths[0], strengths[1]);
          for (int i = 0; i < kValues; ++i) at[i] = Advance(at[i], span.step[i]);
        }
      };
      for (int i = 0; i < mesh.triangles.rows; ++i) mesh.DrawTriangle(i, columns, first_row, end_row, draw);
    });
  });
}

// Nodes 1 << level pixels apart. Each says how far its pixel's source lies off, and how much light falls on it.
struct Grid {
  int level;
  int32_t x0, y0, columns, rows;  // the first node's number, and how many there are
  tv::Mat shift, light;           // empty when not wanted

  int32_t size() const { return 1 << level; }
  template <typename T>
  const T* Node(const tv::Mat& nodes, int column, int row) const {
    return nodes.row<T>(row) + 2 * column;
  }
};

Grid GridOver(const Box& box, int level, int width, int height) {
  Grid grid = {level, 0, 0, 0, 0, {}, {}};
  const auto size = static_cast<float>(grid.size());
  const int64_t most_x = ((int64_t{width} + grid.size() - 1) >> level) + 1;
  const int64_t most_y = ((int64_t{height} + grid.size() - 1) >> level) + 1;
  grid.x0 = static_cast<int32_t>(std::max<int64_t>(Floor(box.left / size) - 1, 0));
  grid.y0 = static_cast<int32_t>(std::max<int64_t>(Floor(box.top / size) - 1, 0));
  grid.columns = static_cast<int32_t>(std::min(Ceil(box.right / size) + 1, most_x)) - grid.x0;
  grid.rows = static_cast<int32_t>(std::min(Ceil(box.bottom / size) + 1, most_y)) - grid.y0;
  return grid;
}

// `way`: from where each vertex is drawn to where it comes from.
void FillNodes(Grid& grid, const tv::Mat& triangles, const tv::Mat& places, const tv::Mat& way,
               const tv::Mat& template_vertices, const tv::Mat& light_map) {
  const float scale = 1.0f / static_cast<float>(grid.size());
  const tv::Mat nodes = Transformed(places, scale, scale, static_cast<float>(grid.x0), static_cast<float>(grid.y0));
  const Mesh mesh = {triangles, nodes, way, template_vertices};
  const LightSampler lights(light_map);
  const auto moves = [&way](int vertex) {
    const double x = way.row<float>(vertex)[0], y = way.row<float>(vertex)[1];
    return x * x + y * y > 0.001;
  };
  for (int i = 0; i < triangles.rows; ++i) {
    const auto* corner = triangles.row<uint16_t>(i);
    const bool moved = !grid.shift.empty() && std::any_of(corner, corner + 3, moves);
    if (!moved && grid.light.empty()) continue;
    mesh.DrawTriangle(i, grid.columns, 0, grid.rows, [&](const Span& span) {
      int32_t at[kValues];
      std::copy_n(span.value, kValues, at);
      for (int x = span.first; x <= span.last; ++x) {
        if (moved) std::copy_n(at, 2, grid.shift.row<int32_t>(span.y) + 2 * x);
        uint8_t strengths[2];
        if (!grid.light.empty() && lights.At(at[2], at[3], strengths))
          std::copy_n(strengths, 2, grid.light.row<uint8_t>(span.y) + 2 * x);
        for (int k = 0; k < kValues; ++k) at[k] = Advance(at[k], span.step[k]);
      }
    });
  }
}

// A mesh that ends at the picture's edge leaves the last nodes without a way: they go with their neighbours.
void ExtendToEdges(Grid& grid, const Box& box, int width, int height) {
  const auto extend = [&grid](int x, int y, int from_x, int from_y) {
    const int32_t* from = grid.shift.row<int32_t>(from_y) + 2 * from_x;
    if (from[0] != 0 || from[1] != 0) std::copy_n(from, 2, grid.shift.row<int32_t>(y) + 2 * x);
  };
  const int last_x = grid.columns - 1, last_y = grid.rows - 1;
  if (last_x > 0 && std::abs(box.right - static_cast<float>(width) + 1) < 0.1f)
    for (int y = 0; y <= last_y; ++y) extend(last_x, y, last_x - 1, y);
  if (last_y > 0 && std::abs(box.bottom - static_cast<float>(height) + 1) < 0.1f)
    for (int x = 0; x <= last_x; ++x) extend(x, last_y, x, last_y - 1);
}

struct Place {
  int32_t x, y;
};

// One cell of the grid: size x size pixels or what the picture has of them.
struct Cell {
  int64_t x, y;
  int columns, rows, level;
  Place corner[4];  // where its corners come from: left and right, above and below

  // Calls draw(i, j, place) for each pixel, or each `step_x`-th and `step_y`-th.
  template <typename Draw>
  void ForPixels(int step_x, int step_y, Draw&& draw) const {
    for (int j = 0; j < rows; j += step_y) {
      const Place left = Between(corner[0], corner[2], j), right = Between(corner[1], corner[3], j);
      const int32_t step[2] = {((right.x - left.x) >> level) * step_x, ((right.y - left.y) >> level) * step_x};
      Place at = left;
      for (int i = 0; i < columns; i += step_x, at.x += step[0], at.y += step[1]) draw(i, j, at);
    }
  }
  // All pixels lie well inside the sampled plane.
  bool Inside(const Sampler& sampler) const {
    const auto [left, right] = std::minmax({corner[0].x, corner[1].x, corner[2].x, corner[3].x});
    const auto [top, bottom] = std::minmax({corner[0].y, corner[1].y, corner[2].y, corner[3].y});
    return left >= kOne && top >= kOne && right >> kFraction < sampler.width - 2 &&
           bottom >> kFraction < sampler.height - 2;
  }

 private:
  Place Between(Place a, Place b, int j) const {
    return {a.x + j * ((b.x - a.x) >> level), a.y + j * ((b.y - a.y) >> level)};
  }
};

struct GridPainter {
  const Brush& brush;
  const Grid& grid;
  int32_t source_x, source_y;  // the source part's corner
  int64_t scale_x, scale_y;    // source pixels for a drawn one, as positions
  int64_t end_x, end_y;        // of the picture

  bool CellAt(int column, int row, Cell& cell) const {
    bool moved = false;
    cell.x = int64_t{grid.x0 + column} << grid.level;
    cell.y = int64_t{grid.y0 + row} << grid.level;
    cell.level = grid.level;
    cell.columns = static_cast<int>(std::min<int64_t>(grid.size(), end_x - cell.x));
    cell.rows = static_cast<int>(std::min<int64_t>(grid.size(), end_y - cell.y));
    for (int i = 0; i < 4; ++i) {
      const int32_t* way = grid.Node<int32_t>(grid.shift, column + (i & 1), row + (i >> 1));
      moved |= way[0] != 0 || way[1] != 0;
      const int64_t x = (cell.x + (i & 1) * grid.size() - source_x) * scale_x + way[0];
      const int64_t y = (cell.y + (i >> 1) * grid.size() - source_y) * scale_y + way[1];
      constexpr int64_t kFar = (1 << 30) - 1;  // differences stay in range
      cell.corner[i] = {static_cast<int32_t>(std::clamp(x, -kFar, kFar)),
                        static_cast<int32_t>(std::clamp(y, -kFar, kFar))};
    }
    return moved;
  }

  template <int kBytes, int kDrawn>
  void Shape(const Cell& cell) const {
    const Sampler sampler = brush.sampler();
    uint8_t* first = brush.Pixel(cell.x, cell.y);
    const int64_t pitch = brush.Pixel(0, 1) - brush.Pixel(0, 0);
    if (cell.Inside(sampler)) {
      cell.ForPixels(1, 1, [=](int i, int j, Place at) {
        sampler.Sample<kBytes, kDrawn, true>(at.x, at.y, first + j * pitch + i * kBytes);
      });
    } else {
      cell.ForPixels(1, 1, [=](int i, int j, Place at) {
        if (at.x >= 0 && at.y >= 0) sampler.Sample<kBytes, kDrawn>(at.x, at.y, first + j * pitch + i * kBytes);
      });
    }
    if (!brush.has_chroma()) return;
    cell.ForPixels(2, brush.chroma_rows(), [&](int i, int j, Place at) {
      if (at.x >= 0 && at.y >= 0) brush.CopyChroma(cell.x + i, cell.y + j, at.x, at.y);
    });
  }

  template <int kDrawn>
  void Light(int column, int row) const {
    const uint8_t* above = grid.Node<uint8_t>(grid.light, column, row);
    const uint8_t* below = grid.Node<uint8_t>(grid.light, column, row + 1);
    if (std::all_of(above, above + 4, [](uint8_t v) { return v == 0; }) &&
        std::all_of(below, below + 4, [](uint8_t v) { return v == 0; }))
      return;
    const int64_t x = int64_t{grid.x0 + column} << grid.level, y = int64_t{grid.y0 + row} << grid.level;
    const int level = grid.level;
    const auto strength = [=](int channel, int i, int j) {
      const int left = (above[channel] << level) + j * (below[channel] - above[channel]);
      const int right = (above[channel + 2] << level) + j * (below[channel + 2] - above[channel + 2]);
      return (left + i * ((right - left) >> level)) >> level;
    };
    for (int j = 0; j < std::min<int64_t>(grid.size(), end_y - y); ++j)
      for (int i = 0; i < std::min<int64_t>(grid.size(), end_x - x); ++i)
        brush.Light<kDrawn>(brush.Pixel(x + i, y + j), strength(0, i, j), strength(1, i, j));
  }

  void Draw() const {
    brush.WithFormat([this](auto bytes, auto drawn) {
      tv::parallelBands(grid.rows - 1, 4, [&](int first, int end) {
        for (int row = first; row < end; ++row)
          for (int column = 0; column < grid.columns - 1; ++column) {
            Cell cell;
            if (!grid.shift.empty() && CellAt(column, row, cell)) Shape<bytes, drawn>(cell);
            if (!grid.light.empty()) Light<drawn>(column, row);
          }
      });
    });
  }
};

int ChooseLevel(float area, bool preview) {
  const float steps = std::log2(std::sqrt(area) / (preview ? 220.0f : 300.0f));
  return std::clamp(SaturatingRound<int32_t>(steps), preview ? 0 : 1, 4);
}

bool SharePlanes(const tv::FourccBuffer& a, const tv::FourccBuffer& b) {
  for (int i = 0; i < tv::planeCount(a.format); ++i)
    if (a.plane[i] == b.plane[i]) return true;
  return false;
}

}  // namespace

void renderWarp(tv::FourccBuffer& dst, const tv::FourccBuffer& src, const tv::Mat& light_map, const tv::Mat& triangles,
                const tv::Mat& new_vertices, const tv::Mat& init_vertices, const tv::Mat& template_vertices,
                bool preview, bool shape, bool light, bool sharpen, int* level,
                const tv::RefPtr<Upsampling>& upsampler) {
  tv::check(dst.format == src.format, tv::kReshape, "dst.format() == src.format()");
  light = light && light_map.cols >= 2 && light_map.rows >= 2;
  if ((!shape && !light) || new_vertices.empty() || !AllFinite(new_vertices) || !AllFinite(init_vertices)) return;

  const bool same_size = dst.width == src.width && dst.height == src.height;
  const tv::Mat places = same_size
                             ? new_vertices
                             : Transformed(new_vertices, static_cast<float>(dst.width) / static_cast<float>(src.width),
                                           static_cast<float>(dst.height) / static_cast<float>(src.height), 0, 0);
  const Box box = Box::Of(places), drawn = box.In(src.width, src.height);
  const float area = (drawn.right - drawn.left) * (drawn.bottom - drawn.top);
  if (!(area > 0)) return;
  if (*level < 0) *level = ChooseLevel(area, preview);

  const bool in_place = SharePlanes(dst, src);
  const Box both = box.With(Box::Of(init_vertices));
  const tv::Rect part = EvenRect(both, static_cast<float>(int64_t{2} << *level), src.width, src.height);
  if (part.width < 5 || part.height < 5) return;

  if (*level <= 0) {
    const Source source(src, part, in_place);
    const tv::Mat from = Transformed(init_vertices, 1, 1, static_cast<float>(part.x), static_cast<float>(part.y));
    return DrawDirectly(Brush(ViewOf(dst), source.view), {triangles, places, from, template_vertices}, light_map,
                        light);
  }

  Grid grid = GridOver(drawn, *level, dst.width, dst.height);
  if (grid.columns < 2 || grid.rows < 2) return;
  const auto nodes = [&grid](bool wanted, int type) {
    tv::Mat mat;
    if (wanted) mat.create(grid.rows, grid.columns, type);
    mat.setTo(0);
    return mat;
  };
  grid.shift = nodes(shape, tv::kS32x2);
  grid.light = nodes(light, tv::kU8x2);
  tv::Mat way(init_vertices.rows, 2, tv::kF32);
  for (int i = 0; i < 2 * way.rows; ++i)
    way.row<float>()[i] = init_vertices.row<float>()[i] - new_vertices.row<float>()[i];
  FillNodes(grid, triangles, places, way, template_vertices, light_map);
  if (shape) ExtendToEdges(grid, both.In(src.width, src.height), dst.width, dst.height);

  const int32_t x = grid.x0 << *level, y = grid.y0 << *level;
  const tv::Rect to = {x, y, std::min((grid.columns - 1) << *level, dst.width - x),
                       std::min((grid.rows - 1) << *level, dst.height - y)};
  tv::check(to.x >= part.x && to.y >= part.y && to.x + to.width <= part.x + part.width &&
                to.y + to.height <= part.y + part.height,
            tv::kReshape, "(dst_bb & src_bb.rect()) == dst_bb");
  if (light || upsampler == nullptr || !upsampler->run(dst, src, part, to, *level, grid.shift)) {
    const Source source(src, part, in_place);
    const Brush brush(ViewOf(dst), source.view);
    GridPainter{brush,
                grid,
                part.x,
                part.y,
                (int64_t{src.width} << kFraction) / dst.width,
                (int64_t{src.height} << kFraction) / dst.height,
                dst.width,
                dst.height}
        .Draw();
  }
  if (shape && sharpen) sharpenWarpEdges(dst.planeMat(0).roiView(EvenRect(drawn, 1, dst.width, dst.height)));
}

}  // namespace portrait_ed
