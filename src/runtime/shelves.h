// The free space on a texture that several pictures share.
#pragma once

#include <optional>
#include <vector>

namespace runtime {

// Pictures stand side by side on horizontal shelves, which have no space between them. All numbers are
// pixels.
class Shelves {
 public:
  Shelves(int width, int height);  // of the whole texture

  // A shelf on which a box fits. The smaller the cost, the less space the box wastes.
  struct Offer {
    std::size_t shelf;
    int cost;
  };
  std::optional<Offer> find(int width, int height) const;  // not set if the box doesn't fit anywhere
  struct Place {
    int x, y;
  };
  // Places the box on this shelf. `find` must have offered it.
  Place take(const Offer& offer, int width, int height);
  void release(const Place& place, int width);
  bool isEmpty() const { return shelves_.size() == 1 && isEmpty(shelves_.front()); }

 private:
  struct Gap {  // a free part of a shelf
    int x, width;
  };
  struct Shelf {
    int y, height;
    std::vector<Gap> gaps;  // from left to right
  };

  bool isEmpty(const Shelf& shelf) const;
  bool canHold(const Shelf& shelf, int width, int height) const;
  static void addGap(std::vector<Gap>& gaps, Gap newGap);
  void mergeEmptyShelves();

  int width_, height_;          // of the whole texture
  std::vector<Shelf> shelves_;  // from top to bottom
};

}  // namespace runtime
