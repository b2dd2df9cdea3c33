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

// The OpenGL context that is current when it is created must also be current for every call.
class Renderer {
 public:
  enum class Target { window, memory };

  explicit Renderer(Target target);
  ~Renderer();
  Renderer(const Renderer&) = delete;

  // Draws the stage, or returns false if nothing has changed. `now` is in milliseconds. The pictures' copies
  // may take up to `pictureMemory` bytes.
  bool draw(const Stage& stage, double now, std::size_t pictureMemory);
  // Draws an object's content into a picture, see Application::draw.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  // Draws the next frame even if nothing has changed, because the window has lost its content.
  void requestRedraw() { isRedrawRequested_ = true; }
  void setBackdrop(unsigned texture, int left, int top);  // see Window::setBackdrop

 private:
  struct Program {
    unsigned name;
    // Locations of the program's uniforms; -1 if it doesn't have the uniform.
    int view, recolorings, map, shifts, blurOffset, blurLength, blurStrength;
  };

  Canvas::Background backgroundOf(const Stage& stage) const;
  void resetDrawingState();
  void upload(const Frame& frame);
  void enlargeIndexBuffer(std::size_t numQuads);
  void paint(const Frame& frame, Layer target);
  void paintWholeStage();
  void paintChanges(double now);
  void makePicture(StillPictures::Still& still);
  void paint(const Frame::Batch& batch, std::span<const Frame::Recoloring> recolorings);
  void setEffect(const Frame::Effect& effect, const Program& program);
  void copyToWindow();
  PicturePtr readPicture() const;
  Layer findOrMakeLayer(int index);
  void freeLayers();

  const Target target_;
  TexturePages pages_;
  Canvas canvas_{pages_};
  Canvas pictureCanvas_{pages_};  // for pictures; `canvas_` keeps the stage's last frame for comparison
  FrameChanges changes_;
  StillPictures stillPictures_;
  Patches patches_;
  bool hasLastFrame_ = false;  // whether `outputLayer` still shows the stage's last frame
  bool isRedrawRequested_ = false;
  // Until this time, frames are drawn whole without comparing them to the last one, because most of their
  // quads were changing.
  double compareAgainAt_ = 0;
  int width_ = 0, height_ = 0;
  Canvas::Background backdrop_;

  // Each program is created when it is first needed, because compiling it takes time.
  enum { plain, recolored, displacement, blur, numPrograms };
  const Program& program(int which);
  const Program& programFor(const Frame::Batch& batch);
  std::array<std::optional<Program>, numPrograms> programs_;
  static constexpr int outputLayer = 0;  // index in `layers_`; the others are for filters and still pictures
  // As large as the target
  std::vector<Layer> layers_;
  unsigned vertexArray_ = 0, cornerBuffer_ = 0, indexBuffer_ = 0, samplers_[2] = {};
  std::size_t numIndexedQuads_ = 0;  // number of quads that the index buffer is large enough for
};

}  // namespace runtime
