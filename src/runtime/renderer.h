// Draws the display tree with OpenGL ES 3.0.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "runtime/canvas.h"
#include "runtime/graphics.h"

namespace runtime {

// Belongs to the OpenGL context that is current when it is made, and needs it at every call.
class Renderer {
 public:
  enum class Target { window, memory };

  explicit Renderer(Target target);
  ~Renderer();
  Renderer(const Renderer&) = delete;

  bool draw(const Stage& stage);  // false: nothing had changed, so nothing was drawn
  // An object's content as a picture. `place` leads from its own space to the picture.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  void redraw() { changed_ = true; }  // next time in any case: the window has lost its content
  // From now on this texture fills the stage beneath its tree; 0: none. What it shows has changed.
  void setBackdrop(unsigned texture);

 private:
  struct Program {
    unsigned name;
    int view, map, amount, recolorings;  // its uniforms; -1 for those that it lacks
  };

  struct Surface {
    unsigned frameBuffer;
    bool upsideDown = false;
  };
  // What lies beneath all that moves, or above it, is painted once, into a layer that is shown from then on.
  struct Still {
    int numQuads = 0;  // of the canvas: the first ones, or the last but for those that are skipped
    int skipped = 0;
    bool painted = false;
    Layer layer{};
    int more = 0, frames = 0;  // so many quads would have done in the last frames
    int firstBox = 0, numBoxes = 0;

    void follow(int same);
  };

  void resize(int width, int height);
  bool collect(const DisplayObject& root, const Matrix& place);  // whether anything has changed
  void prepare();                                                // for painting what has been collected
  void clear(const Surface& surface, const std::optional<Rgb>& ground);
  void copy(const Layer& layer, const Surface& surface);
  void paint(const Surface& surface, int firstQuad, int endQuad);
  void paint(const Canvas::Batch& batch, bool upsideDown);
  void paint(Still& still, int firstQuad, const std::optional<Rgb>& ground);
  void findStill();
  void show(const Still& still, const Surface& surface);
  void limit(const Canvas::Clip& clip, bool upsideDown);
  PicturePtr read() const;  // what the first layer shows
  const Layer& layer(int index);
  void freeLayers();

  const Target target_;
  TexturePages pages_;
  Canvas canvas_{pages_};
  bool changed_ = true;
  bool follows_ = false;  // on the stage's last frame, so that both can be compared
  int width_ = 0, height_ = 0;
  Rgb clearColor_ = 0;

  // Each is made when it is first needed: drivers take their time.
  enum { quads, recolored, displacement, blur, numPrograms };
  const Program& program(int which);
  std::array<std::optional<Program>, numPrograms> programs_;
  Layer backdrop_{};
  Still below_;
  std::array<Still, 4> above_;       // from the top down
  std::vector<Canvas::Quad> boxes_;  // that show what lies above
  std::vector<Layer>
      layers_;  // as large as the target: the first is what memory shows, the others serve filters
  unsigned vertexArray_ = 0, corners_ = 0, indices_ = 0, samplers_[2] = {};
  std::size_t numIndexed_ = 0;  // quads
};

}  // namespace runtime
