#include "portrait_ed/warp/deformer.h"

#include <cmath>

#include "tv/check.h"

namespace portrait_ed {
namespace {

constexpr int64_t kMostPoints = 65536;   // as many as 16 bits can name
constexpr int64_t kMostBytes = 1 << 26;  // of one picture or table

void Require(bool holds) {
  if (!holds) throw cereal::Exception("This is no face template");
}

template <typename T>
T Read(cereal::BinaryInputArchive& archive) {
  T value;
  archive.loadBinary(&value, sizeof(value));
  return value;
}

template <typename T>
void Write(cereal::BinaryOutputArchive& archive, T value) {
  archive.saveBinary(&value, sizeof(value));
}

tv::Mat ReadMat(cereal::BinaryInputArchive& archive, int type, int64_t cols) {
  const auto header = Read<std::array<int32_t, 4>>(archive);  // rows, columns, depth, channels
  const auto [rows, columns, depth, channels] = header;
  Require(rows >= 0 && columns >= 0 && (cols == 0 || columns == cols));
  Require(depth == (type & 7) && channels == (type >> 3) + 1);
  Require(int64_t{rows} * columns * 8 <= kMostBytes);
  tv::Mat mat(rows, columns, type);
  if (!mat.empty()) archive.loadBinary(mat.data, size_t(mat.step) * rows);
  return mat;
}

void WriteMat(cereal::BinaryOutputArchive& archive, const tv::Mat& mat) {
  Write(archive, std::array<int32_t, 4>{mat.rows, mat.cols, mat.depth(), mat.channels()});
  if (!mat.empty()) archive.saveBinary(mat.data, size_t(mat.step) * mat.rows);
}

bool AllFinite(const float* values, int64_t count) {
  return std::all_of(values, values + count, [](float value) { return std::isfinite(value); });
}

using Rows = Eigen::Matrix<float, Eigen::Dynamic, 2, Eigen::RowMajor>;

Eigen::Map<const Rows> PointsOf(const tv::Mat& points) {
  tv::check(points.isContinuous(), tv::kReshape, "m.isContinuous()");
  tv::check(points.type() == tv::kF32 && points.cols == 2, tv::kReshape, "points.cols == 2");
  return {points.row<const float>(), points.rows, 2};
}

}  // namespace

tv::RefPtr<PredefinedDeformer> makePredefinedDeformer() { return tv::makeRef<PredefinedDeformer>(); }

void PredefinedDeformer::load(cereal::BinaryInputArchive& archive) {
  PredefinedDeformer read;
  read.triangles_ = ReadMat(archive, tv::kU16, 3);
  read.vertices_ = ReadMat(archive, tv::kF32, 2);
  const int64_t vertices = read.vertices_.rows;
  const auto* corner = read.triangles_.row<const uint16_t>();
  Require(vertices <= kMostPoints && AllFinite(read.vertices_.row<float>(), vertices * 2));
  Require(std::all_of(corner, corner + 3 * read.triangles_.rows, [=](uint16_t i) { return i < vertices; }));

  const auto [controls, dimensions] = Read<std::array<int32_t, 2>>(archive);
  Require(controls >= 0 && controls <= kMostPoints && dimensions == 2);
  read.control_points_.resize(controls, 2);
  archive.loadBinary(read.control_points_.data(), sizeof(float) * 2 * controls);
  Require(AllFinite(read.control_points_.data(), 2 * int64_t{controls}));

  const auto shape = Read<std::array<int32_t, 2>>(archive);
  const auto count = Read<uint64_t>(archive);
  Require(shape[0] == vertices && shape[1] == controls && count <= kMostBytes / sizeof(Weight));
  static_assert(sizeof(Weight) == 12);
  read.weights_.resize(count);
  archive.loadBinary(read.weights_.data(), count * sizeof(Weight));
  for (const Weight& w : read.weights_)
    Require(w.vertex >= 0 && w.vertex < vertices && w.control >= 0 && w.control < controls && std::isfinite(w.value));
  const auto before = [](const Weight& a, const Weight& b) {
    return a.control != b.control ? a.control < b.control : a.vertex < b.vertex;
  };
  if (!std::is_sorted(read.weights_.begin(), read.weights_.end(), before))
    std::stable_sort(read.weights_.begin(), read.weights_.end(), before);

  read.light_map_ = ReadMat(archive, tv::kU8x2, 0);
  read.region_mask_ = ReadMat(archive, tv::kU8, 0);
  Require(read.light_map_.rows == read.region_mask_.rows && read.light_map_.cols == read.region_mask_.cols);
  *this = std::move(read);
}

void PredefinedDeformer::save(cereal::BinaryOutputArchive& archive) const {
  const auto controls = static_cast<int32_t>(control_points_.rows());
  WriteMat(archive, triangles_);
  WriteMat(archive, vertices_);
  Write(archive, std::array<int32_t, 2>{controls, 2});
  archive.saveBinary(control_points_.data(), sizeof(float) * 2 * controls);
  Write(archive, std::array<int32_t, 2>{vertices_.rows, controls});
  Write(archive, uint64_t{weights_.size()});
  archive.saveBinary(weights_.data(), weights_.size() * sizeof(Weight));
  WriteMat(archive, light_map_);
  WriteMat(archive, region_mask_);
}

bool PredefinedDeformer::applyInit(tv::RefPtr<PredefinedDeformerData>& data, const tv::Mat& points) const {
  if (data == nullptr) data = tv::makeRef<PredefinedDeformerData>();
  Eigen::Matrix<float, 3, 2> transform;
  estimateTransform(transform, control_points_, PointsOf(points));
  const auto map = [&transform](const auto& from) -> PointMatrix {
    return (from * transform.topRows<2>()).rowwise() + transform.row(2);
  };
  data->mapped_control_points_ = map(control_points_);
  data->mapped_vertices_ = map(PointsOf(vertices_));
  Bend(*data, points, data->init_vertices_);
  return true;
}

void PredefinedDeformer::applyNew(const tv::RefPtr<PredefinedDeformerData>& data, const tv::Mat& points) const {
  tv::check(data != nullptr, tv::kReshape, "d");
  Bend(*data, points, data->new_vertices_);
}

// Moves the mapped vertices by what the weights give them of their control points' ways.
void PredefinedDeformer::Bend(const PredefinedDeformerData& data, const tv::Mat& points, tv::Mat& vertices) const {
  const auto target = PointsOf(points);
  tv::check(target.rows() == control_points_.rows() && data.mapped_vertices_.rows() == vertices_.rows, tv::kReshape,
            "points.rows == control_points.rows");
  const PointMatrix way = target - data.mapped_control_points_;
  PointMatrix bent = data.mapped_vertices_;
  for (const Weight& w : weights_) {
    bent(w.vertex, 0) += w.value * way(w.control, 0);
    bent(w.vertex, 1) += w.value * way(w.control, 1);
  }
  vertices.create(vertices_.rows, 2, tv::kF32);
  Eigen::Map<Rows>(vertices.row<float>(), vertices.rows, 2) = bent;
}

}  // namespace portrait_ed
