// Draws the display tree with OpenGL ES 3.0.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "runtime/canvas.h"
#include "runtime/graphics.h"
#include "runtime/patches.h"
#include "runtime/still_pictures.h"

namespace runtime {

// Belongs to the OpenGL context that is current when it is made, and needs it at every call.
class Renderer {
 public:
  enum class Target { window, memory };

  explicit Renderer(Target target);
  ~Renderer();
  Renderer(const Renderer&) = delete;

  // See Window. Pictures may keep so many bytes of memory.
  bool draw(const Stage& stage, double now, std::size_t pictureMemory);
  // An object's content as a picture. `place` leads from its own space to the picture.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  void requestRedraw() { isLost_ = true; }  // next time in any case: the window has lost its content
  void setBackdrop(unsigned texture, int left, int top);  // see Window

 private:
  struct Program {
    unsigned name;
    int view, map, amount, recolorings;  // its uniforms; -1 for those that it lacks
  };

  Canvas::Ground groundOf(const Stage& stage) const;
  void takeOver();
  void upload(const Frame& frame);
  void paint(const Frame& frame, Layer target);
  void paintAfter(const Frame& last, double now);  // which the first layer still shows
  void paint(StillPictures::Still& still);
  void clear(const Frame::Box& box);
  void paint(const Frame::Batch& batch, std::span<const Frame::Recoloring> recolorings);
  void show();              // in the window
  PicturePtr read() const;  // what the first layer shows
  Layer layer(int index);
  void freeLayers();

  const Target target_;
  TexturePages pages_;
  Canvas canvas_{pages_};
  Canvas aside_{pages_};  // for pictures, so that the stage's frames still follow each other
  FrameChanges changes_;
  StillPictures stills_;
  Patches patches_;
  bool follows_ = false;       // the next frame on the stage's last one, which the first layer still shows
  bool isLost_ = false;        // what the window showed
  double compareAgainAt_ = 0;  // from then on with the last frame; until then most of it changes
  int width_ = 0, height_ = 0;
  Canvas::Ground backdrop_;

  // Each is made when it is first needed: drivers take their time.
  enum { quads, recolored, displacement, blur, numPrograms };
  const Program& program(int which);
  std::array<std::optional<Program>, numPrograms> programs_;
  // As large as the target. The first is shown, filters and stills use the others.
  std::vector<Layer> layers_;
  unsigned vertexArray_ = 0, corners_ = 0, indices_ = 0, samplers_[2] = {};
  std::size_t numIndexed_ = 0;  // quads
};

}  // namespace runtime
