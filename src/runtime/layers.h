// The textures into which a frame is drawn.
#pragma once

#include <vector>

#include "runtime/graphics.h"
#include "runtime/picture.h"

namespace runtime {

// One layer gets the frame itself, the others the input of its filters. All have the same size, and each is
// created when it is first needed.
class Layers {
 public:
  Layers(int width, int height) : width_(width), height_(height) {}
  ~Layers();
  Layers(const Layers&) = delete;

  static constexpr int output = 0;  // the layer with the frame itself

  int width() const { return width_; }
  int height() const { return height_; }
  Layer findOrMake(int index);
  PicturePtr readOutput();  // returns what the output layer shows

 private:
  const int width_, height_;
  std::vector<Layer> layers_;
};

}  // namespace runtime
