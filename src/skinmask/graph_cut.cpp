#include "skinmask/graph_cut.h"

#include <algorithm>
#include <cstdlib>

namespace skinmask {

SkinFlowGraph::SkinFlowGraph(TMemHandle memory, int64_t width, int64_t height)
    : stride_(width + 1), step_{1, stride_, -1, -stride_} {
  const int64_t count = stride_ * (height + 2) + 1;
  nodes_ = MemBlock<Node>::Zeroed(memory, count);
  active_.items = MemBlock<int32_t>(memory, count);
  orphans_.items = MemBlock<int32_t>(memory, count);
}

void SkinFlowGraph::Activate(Node* node, int32_t index) {
  if (node->queued) return;
  node->queued = true;
  active_.PushBack(index);
}

int64_t SkinFlowGraph::Solve() {
  now_ = 0;
  for (int64_t i = 0; i < nodes_.size(); ++i) {
    Node& node = nodes_[i];
    node.background = node.force < 0;
    node.parent = node.force != 0 ? kTerminal : kFree;
    node.distance = 1;
    node.stamp = 0;
    node.queued = false;
    if (node.force != 0) Activate(&node, static_cast<int32_t>(i));
  }
  while (active_.count > 0) {
    const int32_t index = active_.Pop();
    Node& node = nodes_[index];
    // A node stays at work as long as paths lead over it.
    while (node.parent != kFree) {
      const Path path = Grow(index);
      ++now_;
      if (path.from < 0) break;
      Augment(path);
      while (orphans_.count > 0) Adopt(orphans_.Pop());
    }
    node.queued = false;
  }
  return flow_;
}

// Takes in free neighbours. Returns the way to the other tree as soon as there is one.
SkinFlowGraph::Path SkinFlowGraph::Grow(int32_t index) {
  Node* const node = &nodes_[index];
  for (int d = 0; d < 4; ++d) {
    const auto direction = static_cast<Direction>(d);
    Node* const next = node + step_[d];
    if ((node->background ? next->room[Opposite(direction)] : node->room[d]) == 0) continue;
    const auto next_index = static_cast<int32_t>(index + step_[d]);
    if (next->parent == kFree) {
      next->background = node->background;
      next->parent = Opposite(direction);
      next->stamp = node->stamp;
      next->distance = node->distance + 1;
      Activate(next, next_index);
    } else if (next->background != node->background) {
      return node->background ? Path{next_index, Opposite(direction)} : Path{index, direction};
    } else if (next->stamp <= node->stamp && next->distance > node->distance) {
      next->parent = Opposite(direction);  // a shorter way to the root
      next->stamp = node->stamp;
      next->distance = node->distance + 1;
    }
  }
  return {};
}

int32_t SkinFlowGraph::Narrowest(int32_t index, int32_t least) const {
  const Node* node = &nodes_[index];
  for (; node->parent != kTerminal; node += step_[node->parent]) {
    least = std::min(least, RoomTowardsRoot(node, node->parent));
  }
  return std::min(least, std::abs(node->force));
}

// From the node to its tree's root; whoever loses its last room to the parent becomes an orphan.
void SkinFlowGraph::Push(int32_t index, int32_t amount) {
  Node* node = &nodes_[index];
  while (node->parent != kTerminal) {
    const Direction d = node->parent;
    Node* const parent = node + step_[d];
    int32_t &outward = node->room[d], &inward = parent->room[Opposite(d)];
    outward += node->background ? -amount : amount;
    inward += node->background ? amount : -amount;
    if ((node->background ? outward : inward) == 0) Orphan(index);
    index += static_cast<int32_t>(step_[d]);
    node = parent;
  }
  node->force += node->background ? amount : -amount;
  if (node->force == 0) Orphan(index);
}

void SkinFlowGraph::Orphan(int32_t index) {
  nodes_[index].parent = kOrphan;
  orphans_.PushFront(index);
}

void SkinFlowGraph::Augment(const Path& path) {
  Node& from = nodes_[path.from];
  const auto to = static_cast<int32_t>(path.from + step_[path.over]);
  const int32_t amount = Narrowest(to, Narrowest(path.from, from.room[path.over]));
  from.room[path.over] -= amount;
  nodes_[to].room[Opposite(path.over)] += amount;
  Push(path.from, amount);
  Push(to, amount);
  flow_ += amount;
}

// INT32_MAX when the way up ends at an orphan. Stamps the way with the distances found.
int32_t SkinFlowGraph::DistanceToRoot(int32_t index) {
  int32_t distance = 0;
  Node* node = &nodes_[index];
  for (;; node += step_[node->parent]) {
    if (node->stamp == now_) {
      distance += node->distance;
      break;
    }
    if (node->parent == kOrphan) return INT32_MAX;
    ++distance;
    if (node->parent == kTerminal) {
      node->stamp = now_;
      node->distance = 1;
      break;
    }
  }
  int32_t left = distance;
  for (node = &nodes_[index]; node->stamp != now_; node += step_[node->parent]) {
    node->stamp = now_;
    node->distance = left--;
  }
  return distance;
}

// Finds the orphan the nearest new parent of its tree, or sets it free together with its children.
void SkinFlowGraph::Adopt(int32_t index) {
  Node* const node = &nodes_[index];
  int32_t least = INT32_MAX;
  Direction parent = kFree;
  for (int d = 0; d < 4; ++d) {
    const auto direction = static_cast<Direction>(d);
    if (RoomTowardsRoot(node, direction) == 0) continue;
    const Node* const next = node + step_[d];
    if (next->parent == kFree || next->background != node->background) continue;
    const int32_t distance = DistanceToRoot(static_cast<int32_t>(index + step_[d]));
    if (distance < least) {
      least = distance;
      parent = direction;
    }
  }
  node->parent = parent;
  if (parent != kFree) {
    node->stamp = now_;
    node->distance = least + 1;
    return;
  }
  for (int d = 0; d < 4; ++d) {
    const auto direction = static_cast<Direction>(d);
    Node* const next = node + step_[d];
    const auto next_index = static_cast<int32_t>(index + step_[d]);
    if (next->parent == kFree || next->background != node->background) continue;
    if (RoomTowardsRoot(node, direction) != 0) Activate(next, next_index);
    if (next->parent == Opposite(direction)) {
      next->parent = kOrphan;
      orphans_.PushBack(next_index);
    }
  }
}

}  // namespace skinmask
