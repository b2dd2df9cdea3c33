#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstddef>
#include <string>
#include <tuple>
#include <utility>

#include "runtime/stage.h"

namespace runtime {

namespace {

const char* const vertexShader = R"(#version 300 es
uniform vec4 view;  // maps pixels of the stage to the target: factors (x, y), then offsets (z, w)
layout(location = 0) in vec2 place;
layout(location = 1) in vec2 cornerOnPage;
layout(location = 2) in vec4 cornerColor;
layout(location = 3) in int cornerRecoloring;
out vec2 onPage;
out vec2 onLayer;
centroid out vec4 color;  // centroid keeps drivers from packing it with other outputs, which some mix up
flat out int recoloring;

void main() {
  gl_Position = vec4(place * view.xy + view.zw, 0.0, 1.0);
  onPage = cornerOnPage;
  onLayer = place * abs(view.xy) * 0.5;
  color = cornerColor;
  recoloring = cornerRecoloring;
}
)";

const char* const fragmentHead = R"(#version 300 es
precision highp float;
uniform highp sampler2D page;  // with a lower precision, software drivers are slower
in vec2 onPage;
in vec2 onLayer;
centroid in vec4 color;
out vec4 pixel;
)";

const char* const quadShader = R"(
void main() { pixel = color * texture(page, onPage); }
)";

// The common part of the shaders for recolouring and filters. Each recolouring has three rows, see
// Frame::Recoloring.
const std::string effectHead =
    "uniform vec4 recolorings[3 * " + std::to_string(Frame::recoloringsPerBlock) + R"(];
uniform sampler2D layer;
uniform vec4 map;
uniform vec4 amount;
flat in int recoloring;

vec4 recolored(vec4 from) {
  if (recoloring == 0) return from;
  int row = 3 * (abs(recoloring) - 1);
  vec3 to = vec3(dot(recolorings[row], from), dot(recolorings[row + 1], from), dot(recolorings[row + 2], from));
  return vec4(clamp(to, 0.0, from.a), recoloring < 0 ? 0.0 : from.a);
}
)";

const char* const recoloredShader = R"(
void main() { pixel = recolored(color * texture(page, onPage)); }
)";

const char* const displacementShader = R"(
void main() {
  vec2 share = texture(page, clamp(onPage, map.xy, map.zw)).rg - 128.0 / 255.0;
  pixel = recolored(color * texture(layer, onLayer + amount.xy * share.r + amount.zw * share.g));
}
)";

// Blurs the alpha of the layer along a line.
const char* const blurShader = R"(
void main() {
  const int steps = 16;
  float sum = 0.0;
  for (int i = 0; i < steps; ++i) {
    sum += texture(layer, onLayer - map.xy + amount.xy * ((float(i) + 0.5) / float(steps) - 0.5)).a;
  }
  pixel = recolored(color * min(1.0, amount.z * sum / float(steps)));
}
)";

unsigned link(const std::string& fragmentShader) {
  const unsigned program = makeProgram(vertexShader, fragmentHead + fragmentShader);
  glUseProgram(program);
  glUniform1i(glGetUniformLocation(program, "page"), 0);
  glUniform1i(glGetUniformLocation(program, "layer"), 1);
  return program;
}

}  // namespace

Renderer::Renderer(Target target) : target_(target) {
  glGenVertexArrays(1, &vertexArray_);
  glBindVertexArray(vertexArray_);
  glGenBuffers(1, &corners_);
  glBindBuffer(GL_ARRAY_BUFFER, corners_);
  glGenBuffers(1, &indices_);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_);
  using Corner = Frame::Corner;
  const auto offset = [](std::size_t bytes) { return reinterpret_cast<const void*>(bytes); };
  for (unsigned attribute = 0; attribute < 4; ++attribute) glEnableVertexAttribArray(attribute);
  glVertexAttribPointer(0, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, x)));
  glVertexAttribPointer(1, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, u)));
  glVertexAttribPointer(2, 4, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, red)));
  glVertexAttribIPointer(3, 1, GL_INT, sizeof(Corner), offset(offsetof(Corner, recoloring)));

  glGenSamplers(2, samplers_);
  using Page = Frame::Page;
  for (const auto sampling : {Page::sharp, Page::smooth}) {
    const unsigned sampler = samplers_[sampling];
    const int filter = sampling == Page::sharp ? GL_NEAREST : GL_LINEAR;
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, filter);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, filter);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  }
}

const Renderer::Program& Renderer::program(int which) {
  auto& program = programs_[which];
  if (program) return *program;
  const std::string shaders[] = {quadShader, effectHead + recoloredShader, effectHead + displacementShader,
                                 effectHead + blurShader};
  static_assert(std::size(shaders) == numPrograms);
  const unsigned name = link(shaders[which]);
  const auto uniform = [name](const char* uniform) { return glGetUniformLocation(name, uniform); };
  program = {name, uniform("view"), uniform("map"), uniform("amount"), uniform("recolorings")};
  return *program;
}

Renderer::~Renderer() {
  for (const auto& program : programs_) {
    if (program) glDeleteProgram(program->name);
  }
  freeLayers();
  glDeleteSamplers(2, samplers_);
  glDeleteBuffers(1, &corners_);
  glDeleteBuffers(1, &indices_);
  glDeleteVertexArrays(1, &vertexArray_);
}

bool Renderer::draw(const Stage& stage, double now, std::size_t pictureMemory) {
  if (width_ != stage.stageWidth() || height_ != stage.stageHeight()) {
    freeLayers();
    width_ = stage.stageWidth();
    height_ = stage.stageHeight();
    follows_ = false;
  }
  pages_.beginFrame(pictureMemory);
  const Canvas::Background ground = groundOf(stage);
  // `follows_` stays false if an object throws while it is drawn.
  const bool follows = std::exchange(follows_, false);
  const bool differs = canvas_.collect(stage, {}, width_, height_, &ground);
  if (follows && !differs && !isLost_) {
    follows_ = true;
    return false;
  }
  takeOver();
  if (follows) {
    paintAfter(canvas_.previousFrame(), now);
  } else {
    stills_.forget();
    paint(canvas_.frame(), layer(0));
  }
  if (target_ == Target::window) show();
  isLost_ = false;
  follows_ = true;
  return true;
}

PicturePtr Renderer::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  pages_.freeUnused();
  const Stage* stage = object.stage();
  const Canvas::Background ground = stage ? groundOf(*stage) : Canvas::Background{};
  aside_.collect(object, place, width, height, &object == stage ? &ground : nullptr);
  const int widthBefore = std::exchange(width_, width), heightBefore = std::exchange(height_, height);
  auto layers = std::exchange(layers_, {});
  takeOver();
  glBindFramebuffer(GL_FRAMEBUFFER, layer(0).frameBuffer);
  clear({0, 0, width, height});
  paint(aside_.frame(), layer(0));
  auto picture = read();
  freeLayers();
  layers_ = std::move(layers);
  width_ = widthBefore, height_ = heightBefore;
  return picture;
}

void Renderer::setBackdrop(unsigned texture, int left, int top) {
  backdrop_ = {{}, texture, backdrop_.version + 1, left, top};
}

Canvas::Background Renderer::groundOf(const Stage& stage) const {
  return backdrop_.texture ? backdrop_ : Canvas::Background{Color(stage.clearColor)};
}

// Painting

// Sets the state of OpenGL, since other code draws in this context, too.
void Renderer::takeOver() {
  for (const unsigned off : {GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE}) glDisable(off);
  glEnable(GL_SCISSOR_TEST);
  glBlendEquation(GL_FUNC_ADD);
  glColorMask(true, true, true, true);
  glViewport(0, 0, width_, height_);
  glClearColor(0, 0, 0, 0);
}

void Renderer::upload(const Frame& frame) {
  const std::size_t numQuads = frame.numQuads;
  glBindVertexArray(vertexArray_);
  if (numIndexed_ < numQuads) {
    numIndexed_ = 2 * numQuads;
    std::vector<std::array<std::uint32_t, 6>> indices(numIndexed_);
    for (std::uint32_t i = 0; i < numIndexed_; ++i) {
      indices[i] = {4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 2, 4 * i + 1, 4 * i + 3};
    }
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof indices[0], indices.data(), GL_STATIC_DRAW);
  }
  glBindBuffer(GL_ARRAY_BUFFER, corners_);
  glBufferData(GL_ARRAY_BUFFER, numQuads * sizeof(Frame::Quad), frame.quads.data(), GL_STREAM_DRAW);
}

void Renderer::paintAfter(const Frame& last, double now) {
  const Frame& frame = canvas_.frame();
  if (now < compareAgainAt_) return paint(frame, layer(0));
  changes_.find(last, frame);
  stills_.follow(changes_);
  for (StillPictures::Still& still : stills_.stills()) {
    if (!still.picture) paint(still);
  }
  const Frame &shown = stills_.shorten(frame, pages_), &cut = patches_.cut(changes_, shown);
  paint(cut, layer(0));
  if (&cut == &shown && changes_.isMostlyNew()) {
    constexpr double pause = 333;
    compareAgainAt_ = now + pause;
    stills_.forget();
  }
}

void Renderer::paint(StillPictures::Still& still) {
  const auto& [left, top, right, bottom] = still.box;
  const Layer aside = layer(1);
  glBindFramebuffer(GL_FRAMEBUFFER, aside.frameBuffer);
  clear(still.box);
  paint(stills_.quadsOf(still, canvas_.frame()), aside);
  still.picture = pages_.copyDrawn(left, top, right - left, bottom - top);
}

void Renderer::clear(const Frame::Box& box) {
  glScissor(box.left, box.top, box.right - box.left, box.bottom - box.top);
  glClear(GL_COLOR_BUFFER_BIT);
}

void Renderer::paint(const Frame& frame, Layer target) {
  upload(frame);
  int now = -1;
  for (const Frame::Batch& batch : frame.batches) {
    if (std::exchange(now, batch.layer) != batch.layer) {
      glBindFramebuffer(GL_FRAMEBUFFER,
                        batch.layer == 0 ? target.frameBuffer : layer(batch.layer).frameBuffer);
    }
    const Frame::Box& clip = frame.clips[batch.clip];
    glScissor(clip.left, clip.top, clip.right - clip.left, clip.bottom - clip.top);
    batch.clearsLayer() ? glClear(GL_COLOR_BUFFER_BIT) : paint(batch, frame.recoloringsOf(batch));
  }
  glBindFramebuffer(GL_FRAMEBUFFER, target.frameBuffer);
}

void Renderer::paint(const Frame::Batch& batch, std::span<const Frame::Recoloring> recolorings) {
  using Batch = Frame::Batch;
  using Effect = Frame::Effect;
  const Effect& effect = batch.effect;
  const Program& program = this->program(effect.kind == Effect::blur           ? blur
                                         : effect.kind == Effect::displacement ? displacement
                                         : batch.recoloringBlock >= 0          ? recolored
                                                                               : quads);
  glUseProgram(program.name);
  glUniform4f(program.view, 2.f / width_, 2.f / height_, -1, -1);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, batch.page.name);
  glBindSampler(0, samplers_[batch.page.sampling]);
  if (effect.kind != Effect::none) {
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, layer(effect.source).texture);
    glBindSampler(1, samplers_[Frame::Page::smooth]);
    const auto& [map, amount] = std::tie(effect.map, effect.amount);
    const auto width = static_cast<float>(width_), height = static_cast<float>(height_);
    if (effect.kind == Effect::blur) {
      glUniform4f(program.map, map[0] / width, map[1] / height, 0, 0);
      glUniform4f(program.amount, amount[0] / width, amount[1] / height, amount[2], 0);
    } else {
      glUniform4fv(program.map, 1, map.data());
      glUniform4f(program.amount, amount[0] / width, amount[1] / height, amount[2] / width,
                  amount[3] / height);
    }
  }
  if (!recolorings.empty()) {
    glUniform4fv(program.recolorings, 3 * static_cast<int>(recolorings.size()), recolorings[0][0].data());
  }
  batch.blend == Batch::opaque ? glDisable(GL_BLEND) : glEnable(GL_BLEND);
  glBlendFunc(batch.blend == Batch::multiply ? GL_DST_COLOR : GL_ONE,
              batch.blend == Batch::screen ? GL_ONE_MINUS_SRC_COLOR : GL_ONE_MINUS_SRC_ALPHA);
  // Software drivers fill upright boxes in half the time, but only recognise them in draw calls with at most
  // this many quads.
  constexpr int atOnce = 20;
  constexpr std::size_t indicesSize = sizeof(std::array<std::uint32_t, 6>);
  for (int i = 0; i < batch.numQuads; i += atOnce) {
    glDrawElements(GL_TRIANGLES, 6 * std::min(atOnce, batch.numQuads - i), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>((batch.firstQuad + i) * indicesSize));
  }
}

// Copies the first layer to the window. The scissor test is switched off, because drivers then just copy the
// memory.
void Renderer::show() {
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
  glDisable(GL_SCISSOR_TEST);
  glBlitFramebuffer(0, 0, width_, height_, 0, height_, width_, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

PicturePtr Renderer::read() const {
  auto picture = std::make_shared<Picture>(width_, height_);
  Picture::Pixel* pixels = picture->pixels();
  glBindFramebuffer(GL_FRAMEBUFFER, layers_[0].frameBuffer);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
  for (int i = 0; i < width_ * height_; ++i) {
    const Picture::Pixel from = pixels[i], alpha = from >> 24;  // red is the first byte; premultiplied
    const auto channel = [&](int shift) {
      const Picture::Pixel value = from >> shift & 255;
      return alpha > 0 ? std::min<Picture::Pixel>(255, (value * 255 + alpha / 2) / alpha) : 0;
    };
    pixels[i] = alpha << 24 | channel(0) << 16 | channel(8) << 8 | channel(16);
  }
  return picture;
}

void Renderer::freeLayers() {
  for (const Layer& layer : layers_) layer.free();
  layers_.clear();
}

Layer Renderer::layer(int index) {
  while (layers_.size() <= static_cast<std::size_t>(index)) layers_.push_back(Layer::make(width_, height_));
  return layers_[index];
}

}  // namespace runtime
