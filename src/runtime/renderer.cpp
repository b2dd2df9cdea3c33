#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <bit>
#include <cstddef>
#include <stdexcept>
#include <string>

#include "runtime/stage.h"

namespace runtime {

namespace {

const char* const vertexShader = R"(#version 300 es
uniform vec4 view;  // what brings pixels of the stage to the target: factors, then offsets
layout(location = 0) in vec2 place;
layout(location = 1) in vec2 cornerOnPage;
layout(location = 2) in vec4 cornerColor;
layout(location = 3) in uint cornerSlot;
out vec2 onPage;
out vec2 onLayer;
out vec4 color;
flat out uint slot;

void main() {
  gl_Position = vec4(place * view.xy + view.zw, 0.0, 1.0);
  onPage = cornerOnPage;
  onLayer = place * abs(view.xy) * 0.5;
  color = cornerColor;
  slot = cornerSlot;
}
)";

const char* const fragmentHead = R"(#version 300 es
precision highp float;
uniform sampler2D pages[PAGES];
in vec2 onPage;
in vec2 onLayer;
in vec4 color;
flat in uint slot;
out vec4 pixel;
)";

const char* const displacementShader = R"(
uniform vec4 map;
uniform vec4 shift;

void main() {
  vec2 amount = texture(pages[0], clamp(onPage, map.xy, map.zw)).rg - 128.0 / 255.0;
  pixel = color * texture(pages[1], onLayer + shift.xy * amount.r + shift.zw * amount.g);
}
)";

// A program for the pages of a whole batch. Fewer pages make faster programs.
std::string quadShader(int pages) {
  std::string code = "void main() {\n  ";
  for (int i = 0; i < pages; ++i) {
    const std::string index = std::to_string(i);
    if (i + 1 < pages) code += "if (slot == " + index + "u) ";
    code += "pixel = color * texture(pages[" + index + "], onPage);\n";
    if (i + 1 < pages) code += "  else ";
  }
  return code + "}\n";
}

unsigned compile(unsigned type, const std::string& code) {
  const unsigned shader = glCreateShader(type);
  const char* text = code.c_str();
  glShaderSource(shader, 1, &text, nullptr);
  glCompileShader(shader);
  return shader;
}

unsigned link(int pages, const std::string& fragmentShader) {
  std::string head = fragmentHead;
  head.replace(head.find("PAGES"), 5, std::to_string(pages));
  const unsigned program = glCreateProgram();
  for (const unsigned shader :
       {compile(GL_VERTEX_SHADER, vertexShader), compile(GL_FRAGMENT_SHADER, head + fragmentShader)}) {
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
  for (int i = 0; i < pages; ++i) {
    glUniform1i(glGetUniformLocation(program, ("pages[" + std::to_string(i) + "]").c_str()), i);
  }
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
  using Corner = Canvas::Corner;
  const auto offset = [](std::size_t bytes) { return reinterpret_cast<const void*>(bytes); };
  for (unsigned attribute = 0; attribute < 4; ++attribute) glEnableVertexAttribArray(attribute);
  glVertexAttribPointer(0, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, x)));
  glVertexAttribPointer(1, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, u)));
  glVertexAttribPointer(2, 4, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, red)));
  glVertexAttribIPointer(3, 1, GL_UNSIGNED_INT, sizeof(Corner), offset(offsetof(Corner, slot)));

  glGenSamplers(3, samplers_);
  struct Sampler {
    Canvas::Page::Sampling sampling;
    int enlarged, reduced;
  };
  for (const auto& [sampling, enlarged, reduced] :
       {Sampler{Canvas::Page::sharp, GL_NEAREST, GL_NEAREST},
        Sampler{Canvas::Page::smooth, GL_LINEAR, GL_LINEAR},
        Sampler{Canvas::Page::mipmapped, GL_LINEAR, GL_LINEAR_MIPMAP_LINEAR}}) {
    const unsigned sampler = samplers_[sampling];
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, enlarged);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, reduced);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  }
  glEnable(GL_BLEND);
}

Renderer::~Renderer() {
  for (const auto& [pages, program] : programs_) glDeleteProgram(program.name);
  for (const Layer& layer : layers_) {
    glDeleteFramebuffers(1, &layer.frameBuffer);
    glDeleteTextures(1, &layer.texture);
  }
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
    for (const Layer& layer : layers_) {
      glDeleteFramebuffers(1, &layer.frameBuffer);
      glDeleteTextures(1, &layer.texture);
    }
    layers_.clear();
    width_ = stage.stageWidth();
    height_ = stage.stageHeight();
    changed_ = true;
  }
  if (clearColor_ != stage.clearColor) {
    clearColor_ = stage.clearColor;
    changed_ = true;
  }
  pages_.freeUnused();
  if (canvas_.collect(stage)) changed_ = true;
  if (uploads_ != pages_.uploads()) {  // perhaps to where another picture lay
    uploads_ = pages_.uploads();
    changed_ = true;
  }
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
  const Program& program = this->program(batch);
  glUseProgram(program.name);
  const float flip = upsideDown ? -1 : 1;
  glUniform4f(program.view, 2.f / width_, flip * 2.f / height_, -1, -flip);
  for (int i = 0; i < batch.numPages; ++i) {
    glActiveTexture(GL_TEXTURE0 + i);
    glBindTexture(GL_TEXTURE_2D, batch.pages[i].name);
    glBindSampler(i, samplers_[batch.pages[i].sampling]);
  }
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

const Renderer::Program& Renderer::program(const Canvas::Batch& batch) {
  constexpr int displacement = 0;
  const int pages = static_cast<int>(std::bit_ceil(static_cast<unsigned>(batch.numPages)));
  const int key = batch.displacement ? displacement : pages;
  auto found = programs_.find(key);
  if (found == programs_.end()) {
    const unsigned name = key == displacement ? link(2, displacementShader) : link(pages, quadShader(pages));
    found = programs_
                .emplace(key, Program{name, glGetUniformLocation(name, "view"),
                                      glGetUniformLocation(name, "map"), glGetUniformLocation(name, "shift")})
                .first;
  }
  return found->second;
}

}  // namespace runtime
