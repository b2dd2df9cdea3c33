#include "runtime/shelves.h"

#include <algorithm>

namespace runtime {

Shelves::Shelves(int width, int height) : width_(width), height_(height) {
  // At first, the whole texture is a single shelf. It is divided when it is used.
  shelves_.push_back({.y = 0, .height = height, .gaps = {{.x = 0, .width = width}}});
}

bool Shelves::isEmpty(const Shelf& shelf) const {
  return shelf.gaps.size() == 1 && shelf.gaps.front().width == width_;
}

// Whether the box fits into a gap of the shelf. If the shelf contains other pictures, it mustn't be much
// higher than the box, because that would waste space.
bool Shelves::canHold(const Shelf& shelf, int width, int height) const {
  if (shelf.height < height) return false;
  const bool isMuchTooHigh = shelf.height > height * 3 / 2;
  if (isMuchTooHigh && !isEmpty(shelf)) return false;
  return std::ranges::any_of(shelf.gaps, [&](const Gap& gap) { return gap.width >= width; });
}

// Chooses the lowest shelf that is high enough. An empty shelf is only chosen if no other fits.
std::optional<Shelves::Offer> Shelves::find(int width, int height) const {
  std::optional<Offer> best;
  for (std::size_t i = 0; i < shelves_.size(); ++i) {
    const Shelf& shelf = shelves_[i];
    int cost = shelf.height;
    if (isEmpty(shelf)) cost += height_;  // more than any shelf in use
    const bool isBetter = !best || cost < best->cost;
    if (isBetter && canHold(shelf, width, height)) best = {.shelf = i, .cost = cost};
  }
  return best;
}

Shelves::Place Shelves::take(const Offer& offer, int width, int height) {
  const int unusedHeight = shelves_[offer.shelf].height - height;
  const bool canBeCut = unusedHeight > 0 && isEmpty(shelves_[offer.shelf]);
  if (canBeCut) {  // the unused part becomes a shelf of its own
    const int unusedY = shelves_[offer.shelf].y + height;
    const Shelf unusedPart{.y = unusedY, .height = unusedHeight, .gaps = {{.x = 0, .width = width_}}};
    shelves_[offer.shelf].height = height;
    shelves_.insert(shelves_.begin() + offer.shelf + 1, unusedPart);
  }

  Shelf& shelf = shelves_[offer.shelf];
  const auto gap = std::ranges::find_if(shelf.gaps, [&](const Gap& one) { return one.width >= width; });
  const Place place{.x = gap->x, .y = shelf.y};
  gap->x += width;
  gap->width -= width;
  if (gap->width == 0) shelf.gaps.erase(gap);
  return place;
}

void Shelves::release(const Place& place, int width) {
  const auto shelf = std::ranges::find(shelves_, place.y, &Shelf::y);
  addGap(shelf->gaps, {.x = place.x, .width = width});
  if (isEmpty(*shelf)) mergeEmptyShelves();
}

// Adds a gap to those of a shelf, which are sorted from left to right. Gaps that touch are joined.
void Shelves::addGap(std::vector<Gap>& gaps, Gap newGap) {
  auto next = std::ranges::find_if(gaps, [&](const Gap& gap) { return gap.x > newGap.x; });
  const bool touchesNext = next != gaps.end() && newGap.x + newGap.width == next->x;
  if (touchesNext) {
    newGap.width += next->width;
    next = gaps.erase(next);
  }
  if (next != gaps.begin()) {
    Gap& previous = *std::prev(next);
    const bool touchesPrevious = previous.x + previous.width == newGap.x;
    if (touchesPrevious) {
      previous.width += newGap.width;
      return;
    }
  }
  gaps.insert(next, newGap);
}

// Joins empty shelves that are next to each other.
void Shelves::mergeEmptyShelves() {
  std::size_t i = 0;
  while (i + 1 < shelves_.size()) {
    const Shelf& next = shelves_[i + 1];
    if (isEmpty(shelves_[i]) && isEmpty(next)) {
      shelves_[i].height += next.height;
      shelves_.erase(shelves_.begin() + i + 1);
    } else {
      ++i;
    }
  }
}

}  // namespace runtime
