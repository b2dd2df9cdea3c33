#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <cstddef>
#include <stdexcept>
#include <string>
#include <utility>

#include "runtime/stage.h"

namespace runtime {

namespace {

const char* const vertexShader = R"(#version 300 es
uniform vec4 view;  // what brings pixels of the stage to the target: factors, then offsets
layout(location = 0) in vec2 place;
layout(location = 1) in vec2 cornerOnPage;
layout(location = 2) in vec4 cornerColor;
out vec2 onPage;
out vec2 onLayer;
out vec4 color;

void main() {
  gl_Position = vec4(place * view.xy + view.zw, 0.0, 1.0);
  onPage = cornerOnPage;
  onLayer = place * abs(view.xy) * 0.5;
  color = cornerColor;
}
)";

const char* const fragmentHead = R"(#version 300 es
precision highp float;
uniform sampler2D page;
in vec2 onPage;
in vec2 onLayer;
in vec4 color;
out vec4 pixel;
)";

const char* const quadShader = R"(
// Reduced pictures look sharper when taken a little larger than they are shown.
void main() { pixel = color * texture(page, onPage, -0.5); }
)";

const char* const displacementShader = R"(
uniform sampler2D layer;
uniform vec4 map;
uniform vec4 shift;

void main() {
  vec2 amount = texture(page, clamp(onPage, map.xy, map.zw)).rg - 128.0 / 255.0;
  pixel = color * texture(layer, onLayer + shift.xy * amount.r + shift.zw * amount.g);
}
)";

unsigned compile(unsigned type, const std::string& code) {
  const unsigned shader = glCreateShader(type);
  const char* text = code.c_str();
  glShaderSource(shader, 1, &text, nullptr);
  glCompileShader(shader);
  return shader;
}

unsigned link(const std::string& fragmentShader) {
  const unsigned program = glCreateProgram();
  for (const unsigned shader : {compile(GL_VERTEX_SHADER, vertexShader),
                                compile(GL_FRAGMENT_SHADER, fragmentHead + fragmentShader)}) {
    glAttachShader(program, shader);
    glDeleteShader(shader);  // once the program has gone
  }
  glLinkProgram(program);
  int linked = 0;
  glGetProgramiv(program, GL_LINK_STATUS, &linked);
  if (!linked) {
    char why[1000] = "";
    glGetProgramInfoLog(program, sizeof why, nullptr, why);
    throw std::runtime_error("the graphics driver refuses a shader: " + std::string(why));
  }
  glUseProgram(program);
  glUniform1i(glGetUniformLocation(program, "page"), 0);
  glUniform1i(glGetUniformLocation(program, "layer"), 1);
  return program;
}

}  // namespace

Renderer::Renderer(Target target) : target_(target) {
  const auto makeProgram = [](const char* fragmentShader) {
    const unsigned name = link(fragmentShader);
    return Program{name, glGetUniformLocation(name, "view"), glGetUniformLocation(name, "map"),
                   glGetUniformLocation(name, "shift")};
  };
  quads_ = makeProgram(quadShader);
  displacement_ = makeProgram(displacementShader);

  glGenVertexArrays(1, &vertexArray_);
  glBindVertexArray(vertexArray_);
  glGenBuffers(1, &corners_);
  glBindBuffer(GL_ARRAY_BUFFER, corners_);
  glGenBuffers(1, &indices_);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_);
  using Corner = Canvas::Corner;
  const auto offset = [](std::size_t bytes) { return reinterpret_cast<const void*>(bytes); };
  for (unsigned attribute = 0; attribute < 3; ++attribute) glEnableVertexAttribArray(attribute);
  glVertexAttribPointer(0, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, x)));
  glVertexAttribPointer(1, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, u)));
  glVertexAttribPointer(2, 4, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, red)));

  glGenSamplers(3, samplers_);
  using Page = Canvas::Page;
  for (const auto sampling : {Page::sharp, Page::smooth, Page::reduced}) {
    const unsigned sampler = samplers_[sampling];
    const int filter = sampling == Page::sharp ? GL_NEAREST : GL_LINEAR;
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, filter);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER,
                        sampling == Page::reduced ? GL_LINEAR_MIPMAP_LINEAR : filter);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  }
  glEnable(GL_BLEND);
}

Renderer::~Renderer() {
  for (const Program& program : {quads_, displacement_}) glDeleteProgram(program.name);
  freeLayers();
  glDeleteSamplers(3, samplers_);
  glDeleteBuffers(1, &corners_);
  glDeleteBuffers(1, &indices_);
  glDeleteVertexArrays(1, &vertexArray_);
}

bool Renderer::draw(const Stage& stage) {
  collect(stage);
  if (!changed_) return false;
  changed_ = false;
  if (target_ == Target::window) {
    paint(0, true);
  } else {
    paint(layer(0).frameBuffer, false);
  }
  return true;
}

PicturePtr Renderer::snapshot(const Stage& stage) {
  collect(stage);
  paint(layer(0).frameBuffer, false);
  auto picture = std::make_shared<Picture>(width_, height_);
  Picture::Pixel* pixels = picture->pixels();
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
  for (int i = 0; i < width_ * height_; ++i) {
    const Picture::Pixel blueFirst = pixels[i];
    pixels[i] = 0xFF000000 | (blueFirst & 255) << 16 | (blueFirst & 0xFF00) | (blueFirst >> 16 & 255);
  }
  return picture;
}

void Renderer::collect(const Stage& stage) {
  if (width_ != stage.stageWidth() || height_ != stage.stageHeight()) {
    freeLayers();
    width_ = stage.stageWidth();
    height_ = stage.stageHeight();
    changed_ = true;
  }
  if (clearColor_ != stage.clearColor) {
    clearColor_ = stage.clearColor;
    changed_ = true;
  }
  pages_.freeUnused();
  const bool changedBefore = std::exchange(changed_, true);  // and stays so if an object fails to draw itself
  const bool differs = canvas_.collect(stage);
  // A new picture may lie where another one lay.
  const bool uploaded = std::exchange(uploads_, pages_.uploads()) != pages_.uploads();
  changed_ = changedBefore || differs || uploaded;
}

void Renderer::paint(unsigned frameBuffer, bool upsideDown) {
  const auto& quads = canvas_.quads();
  glBindVertexArray(vertexArray_);
  if (numIndexed_ < quads.size()) {
    numIndexed_ = quads.size();
    std::vector<std::array<std::uint32_t, 6>> indices(numIndexed_);
    for (std::uint32_t i = 0; i < numIndexed_; ++i) {
      indices[i] = {4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 2, 4 * i + 1, 4 * i + 3};
    }
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof indices[0], indices.data(), GL_STATIC_DRAW);
  }
  glBindBuffer(GL_ARRAY_BUFFER, corners_);
  glBufferData(GL_ARRAY_BUFFER, canvas_.numQuads() * sizeof quads[0], quads.data(), GL_STREAM_DRAW);

  glViewport(0, 0, width_, height_);
  glBindFramebuffer(GL_FRAMEBUFFER, frameBuffer);
  const Color color(clearColor_);
  glClearColor(color.red, color.green, color.blue, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  glClearColor(0, 0, 0, 0);
  int open = 0;
  for (const Canvas::Batch& batch : canvas_.batches()) {
    for (; open < batch.layer; ++open) {
      glBindFramebuffer(GL_FRAMEBUFFER, layer(open + 1).frameBuffer);
      glClear(GL_COLOR_BUFFER_BIT);
    }
    if (open > batch.layer) {
      open = batch.layer;
      glBindFramebuffer(GL_FRAMEBUFFER, open == 0 ? frameBuffer : layer(open).frameBuffer);
    }
    paint(batch, upsideDown && open == 0);
  }
}

void Renderer::paint(const Canvas::Batch& batch, bool upsideDown) {
  const Program& program = batch.displacement ? displacement_ : quads_;
  glUseProgram(program.name);
  const float flip = upsideDown ? -1 : 1;
  glUniform4f(program.view, 2.f / width_, flip * 2.f / height_, -1, -flip);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, batch.page.name);
  glBindSampler(0, samplers_[batch.page.sampling]);
  if (batch.displacement) {
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, layer(batch.layer + 1).texture);
    glBindSampler(1, samplers_[Canvas::Page::smooth]);
    const auto& [map, shift] = *batch.displacement;
    glUniform4fv(program.map, 1, map.data());
    glUniform4f(program.shift, shift[0] / width_, shift[1] / height_, shift[2] / width_, shift[3] / height_);
  }
  glBlendFunc(GL_ONE, batch.screen ? GL_ONE_MINUS_SRC_COLOR : GL_ONE_MINUS_SRC_ALPHA);
  glDrawElements(GL_TRIANGLES, 6 * batch.numQuads, GL_UNSIGNED_INT,
                 reinterpret_cast<const void*>(batch.firstQuad * sizeof(std::array<std::uint32_t, 6>)));
}

void Renderer::freeLayers() {
  for (const Layer& layer : layers_) {
    glDeleteFramebuffers(1, &layer.frameBuffer);
    glDeleteTextures(1, &layer.texture);
  }
  layers_.clear();
}

const Renderer::Layer& Renderer::layer(int index) {
  while (layers_.size() <= static_cast<std::size_t>(index)) {
    Layer layer{};
    glGenTextures(1, &layer.texture);
    glBindTexture(GL_TEXTURE_2D, layer.texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, width_, height_);
    glGenFramebuffers(1, &layer.frameBuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, layer.frameBuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, layer.texture, 0);
    layers_.push_back(layer);
  }
  return layers_[index];
}

}  // namespace runtime
