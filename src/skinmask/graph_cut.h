// The cheapest way to part a picture's pixels into two sides: each pixel is drawn to skin or background with some
// force, and neighbours hold together unless there is an edge between them. A minimum cut, found by the Boykov-
// Kolmogorov method on the pixel grid.
#pragma once

#include "platform/memory.h"
#include "platform/result.h"

namespace skinmask {

class SkinFlowGraph {
 public:
  // At most this many pixels may take part.
  static constexpr int64_t kMostNodes = 81920;

  SkinFlowGraph(TMemHandle memory, int64_t width, int64_t height);
  explicit operator bool() const { return nodes_ && active_ && orphans_; }

  // Forces towards skin and background, 0 to 2^30. Pixels without any, and without neighbours, take no part.
  void SetForces(int64_t x, int64_t y, int64_t skin, int64_t background) {
    flow_ += skin < background ? skin : background;
    nodes_[IndexOf(x, y)].force = static_cast<int32_t>(skin - background);
  }
  // How strongly a pixel holds to the next one on its right and below; up to 2^28. Not beyond the last column and row.
  void LinkRight(int64_t x, int64_t y, int32_t weight) { Link(IndexOf(x, y), kRight, weight); }
  void LinkDown(int64_t x, int64_t y, int32_t weight) { Link(IndexOf(x, y), kDown, weight); }

  // Returns the cut's cost.
  int64_t Solve();
  // Pixels that nothing pulls to the background are skin.
  bool IsSkin(int64_t x, int64_t y) const { return !nodes_[IndexOf(x, y)].background; }

 private:
  enum Direction : uint8_t { kRight, kDown, kLeft, kUp, kTerminal, kOrphan, kFree };
  // Two trees grow, one from the side of skin and one from that of the background, until they touch.
  struct Node {
    int32_t room[4];  // what can still flow to each neighbour
    int32_t force;    // above 0: from skin, below: to the background
    int32_t distance;
    int32_t stamp;  // when the distance was right
    Direction parent;
    bool background;  // the tree it belongs to, or belonged to last
    bool queued;
  };
  struct Path {
    int32_t from = -1;  // on skin's side
    Direction over = kRight;
  };
  // Indices, first in first out; those in front may also be put back.
  struct Ring {
    MemBlock<int32_t> items;
    int64_t first = 0, count = 0;
    explicit operator bool() const { return static_cast<bool>(items); }
    void PushBack(int32_t item) { items[Wrap(first + count++)] = item; }
    void PushFront(int32_t item) {
      first = first == 0 ? items.size() - 1 : first - 1;
      ++count;
      items[first] = item;
    }
    int32_t Pop() {
      const int32_t item = items[first];
      first = Wrap(first + 1);
      --count;
      return item;
    }
    int64_t Wrap(int64_t at) const { return at >= items.size() ? at - items.size() : at; }
  };

  static Direction Opposite(Direction d) { return static_cast<Direction>(d ^ 2); }
  int64_t IndexOf(int64_t x, int64_t y) const { return (y + 1) * stride_ + x; }
  void Link(int64_t node, Direction d, int32_t weight) {
    nodes_[node].room[d] = nodes_[node + step_[d]].room[Opposite(d)] = weight;
  }
  // What the tree's own flow can still take from `node` to its neighbour, or back.
  int32_t RoomTowardsRoot(const Node* node, Direction d) const {
    return node->background ? node->room[d] : node[step_[d]].room[Opposite(d)];
  }

  void Activate(Node* node, int32_t index);
  Path Grow(int32_t index);
  void Augment(const Path& path);
  void Push(int32_t index, int32_t amount);
  int32_t Narrowest(int32_t index, int32_t least) const;
  void Orphan(int32_t index);
  void Adopt(int32_t index);
  int32_t DistanceToRoot(int32_t index);

  int64_t stride_, step_[4];
  MemBlock<Node> nodes_;  // a frame of nodes without links around the grid
  Ring active_, orphans_;
  int32_t now_ = 0;
  int64_t flow_ = 0;
};

}  // namespace skinmask
