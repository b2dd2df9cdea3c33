#include "runtime/rectangle_packer.h"

#include <algorithm>
#include <optional>

namespace runtime {

// Skyline algorithm: the lower edge of the boxes that have been placed, from the top of an area downwards.
struct Skyline {
  struct Step {
    int x, freeY;  // from x to the next step, the area is occupied above `freeY` and free below
  };
  struct Place {
    std::size_t step;  // index of the step on which the box begins
    int x, y;
  };
  const int right, bottom;
  std::vector<Step> steps{{0, 0}};

  // The least y for a box that begins at the left end of this step: below everything that it would cover.
  int leastY(std::size_t firstStep, int width) const {
    const int boxEnd = steps[firstStep].x + width;
    int y = 0;
    for (std::size_t i = firstStep; i < steps.size() && steps[i].x < boxEnd; ++i) {
      y = std::max(y, steps[i].freeY);
    }
    return y;
  }
  // Finds a place for a box. It always begins at the left end of a step, where its y is the least. Returns
  // nothing if the box doesn't fit anywhere.
  std::optional<Place> find(int width, int height) const {
    std::optional<Place> best;
    for (std::size_t i = 0; i < steps.size(); ++i) {
      const int x = steps[i].x;
      if (x + width > right) break;  // further steps are even farther right
      const int y = leastY(i, width);
      if (y + height > bottom) continue;
      const bool isBetter = !best || y < best->y;
      if (isBetter) best = {.step = i, .x = x, .y = y};
    }
    return best;
  }
  // Adds a box. It replaces the steps that it covers, and shortens one that it covers partly:
  //   steps before:  aaaabbbbbbcccccc
  //   new box:       NNNNNNNN
  //   steps after:   NNNNNNNNbbcccccc
  void occupy(const Place& place, int width, int height) {
    const int boxEnd = place.x + width;
    const auto firstCovered = steps.begin() + static_cast<std::ptrdiff_t>(place.step);
    auto next = firstCovered;  // the first step that stays
    while (next != steps.end() && next->x < boxEnd) ++next;

    const int coveredEnd = next == steps.end() ? right : next->x;
    const bool isLastCoveredPartly = coveredEnd > boxEnd;
    if (isLastCoveredPartly) {
      --next;  // it stays, but begins after the box
      next->x = boxEnd;
    }
    next = steps.erase(firstCovered, next);
    steps.insert(next, {.x = place.x, .freeY = place.y + height});
  }
};

RectanglePacker::RectanglePacker(int width, int height, int padding)
    : width_(width), height_(height), padding_(padding) {}

void RectanglePacker::insert(int width, int height, int id) { boxes_.push_back({width, height, id}); }

std::vector<int> RectanglePacker::pack() {
  placed_.clear();
  const auto comesFirst = [](const Box& one, const Box& other) {
    if (one.width != other.width) return one.width > other.width;
    return one.height > other.height;
  };
  std::ranges::stable_sort(boxes_, comesFirst);

  // Boxes have padding on their right and lower side. At the edges of the area, it may be outside.
  Skyline skyline{.right = width_ + padding_, .bottom = height_ + padding_};
  std::vector<int> leftOut;
  for (const Box& box : boxes_) {
    const int paddedWidth = box.width + padding_;
    const int paddedHeight = box.height + padding_;
    const std::optional<Skyline::Place> place = skyline.find(paddedWidth, paddedHeight);
    if (place) {
      skyline.occupy(*place, paddedWidth, paddedHeight);
      Rectangle& result = placed_[box.id];
      result.x = place->x;
      result.y = place->y;
      result.width = box.width;
      result.height = box.height;
    } else {
      leftOut.push_back(box.id);
    }
  }
  return leftOut;
}

Rectangle RectanglePacker::get(int id) const { return placed_.at(id); }

}  // namespace runtime
