// Packs rectangles into a larger one, such as pictures into an atlas.
#pragma once

#include <map>
#include <vector>

#include "runtime/geometry.h"

namespace runtime {

// The widest come first.
class RectanglePacker {
 public:
  RectanglePacker(int width, int height, int padding);

  void insert(int width, int height, int id);
  std::vector<int> pack();      // returns the ids of those that didn't fit
  Rectangle get(int id) const;  // where a rectangle was placed; throws std::out_of_range if it didn't fit

 private:
  struct Box {
    int width, height, id;
  };
  int width_, height_, padding_;
  std::vector<Box> boxes_;
  std::map<int, Rectangle> placed_;
};

}  // namespace runtime
