// Draws frames with OpenGL ES 3.0.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "runtime/frame.h"
#include "runtime/layers.h"

namespace runtime {

// The OpenGL context that is current when it is created must also be current for every call.
class Painter {
 public:
  Painter();
  ~Painter();
  Painter(const Painter&) = delete;

  // To be called before layers of this size are drawn. Sets the state of OpenGL, since other code draws in
  // this context, too.
  void begin(const Layers& layers);
  void clear(Layers& layers, int layer, const Frame::Box& box);  // makes this part of a layer transparent
  // Draws the frame into one of the layers, and the input of its filters into others. Afterwards, the
  // result's frame buffer is bound.
  void paint(const Frame& frame, Layers& layers, int resultLayer);

 private:
  struct Program {
    explicit Program(const std::string& fragmentShader);
    ~Program();
    Program(const Program&) = delete;
    int locationOf(const char* uniform) const;  // -1 if the program doesn't have the uniform

    const unsigned name;
    // Locations of its uniforms
    const int view, recolorings, map, shifts, blurOffset, blurLength, blurStrength;
  };

  void upload(const Frame& frame);
  void enlargeIndexBuffer(std::size_t numQuads);
  const Program& programFor(const Frame::Batch& batch);
  void paint(const Frame::Batch& batch, std::span<const Recoloring> recolorings, Layers& layers);
  void setEffect(const Frame::Effect& effect, const Program& program, Layers& layers);

  std::optional<Program> plain_, recolored_, displacement_, blur_;
  unsigned vertexArray_ = 0, cornerBuffer_ = 0, indexBuffer_ = 0, samplers_[2] = {};
  std::size_t numIndexedQuads_ = 0;  // number of quads that the index buffer is large enough for
};

}  // namespace runtime
