// Draws the display tree with OpenGL ES 3.0.
#pragma once

#include <vector>

#include "runtime/canvas.h"

namespace runtime {

// Belongs to the OpenGL context that is current when it is made, and needs it at every call.
class Renderer {
 public:
  enum class Target { window, memory };

  explicit Renderer(Target target);
  ~Renderer();
  Renderer(const Renderer&) = delete;

  bool draw(const Stage& stage);            // false: nothing had changed, so nothing was drawn
  PicturePtr snapshot(const Stage& stage);  // into a picture
  void redraw() { changed_ = true; }        // next time in any case: the window has lost its content

 private:
  // A texture as large as the stage, to draw into: the first is what memory shows, the others serve filters.
  struct Layer {
    unsigned frameBuffer, texture;
  };
  struct Program {
    unsigned name;
    int view, map, shift;  // its uniforms; -1 for those that it lacks
  };

  void collect(const Stage& stage);
  void paint(unsigned frameBuffer, bool upsideDown);
  void paint(const Canvas::Batch& batch, bool upsideDown);
  const Layer& layer(int index);
  void freeLayers();

  const Target target_;
  TexturePages pages_;
  Canvas canvas_{pages_};
  bool changed_ = true;
  int uploads_ = 0;
  int width_ = 0, height_ = 0;
  Rgb clearColor_ = 0;

  Program quads_, displacement_;
  std::vector<Layer> layers_;
  unsigned vertexArray_ = 0, corners_ = 0, indices_ = 0, samplers_[3] = {};
  std::size_t numIndexed_ = 0;  // quads
};

}  // namespace runtime
