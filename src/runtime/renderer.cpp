#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstddef>
#include <stdexcept>
#include <string>
#include <tuple>
#include <utility>

#include "runtime/stage.h"

namespace runtime {

namespace {

const char* const vertexShader = R"(#version 300 es
uniform vec4 view;  // what brings pixels of the stage to the target: factors, then offsets
layout(location = 0) in vec2 place;
layout(location = 1) in vec2 cornerOnPage;
layout(location = 2) in vec4 cornerColor;
layout(location = 3) in int cornerRecoloring;
out vec2 onPage;
out vec2 onLayer;
centroid out vec4 color;  // which keeps it apart: software drivers mix up what they pack together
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
uniform highp sampler2D page;  // at a lower precision software drivers miss their faster way
in vec2 onPage;
in vec2 onLayer;
centroid in vec4 color;
out vec4 pixel;
)";

const char* const quadShader = R"(
void main() { pixel = color * texture(page, onPage); }
)";

// What the others share. Each recolouring has three rows, see Canvas::Recoloring.
const std::string effectHead = "uniform vec4 recolorings[3 * " + std::to_string(Canvas::blockSize) + R"(];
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

// The shape alone, spread along a line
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
  using Corner = Canvas::Corner;
  const auto offset = [](std::size_t bytes) { return reinterpret_cast<const void*>(bytes); };
  for (unsigned attribute = 0; attribute < 4; ++attribute) glEnableVertexAttribArray(attribute);
  glVertexAttribPointer(0, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, x)));
  glVertexAttribPointer(1, 2, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, u)));
  glVertexAttribPointer(2, 4, GL_FLOAT, false, sizeof(Corner), offset(offsetof(Corner, red)));
  glVertexAttribIPointer(3, 1, GL_INT, sizeof(Corner), offset(offsetof(Corner, recoloring)));

  glGenSamplers(2, samplers_);
  using Page = Canvas::Page;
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
  below_.layer.free();
  for (const Still& still : above_) still.layer.free();
  glDeleteFramebuffers(1, &backdrop_.frameBuffer);
  glDeleteSamplers(2, samplers_);
  glDeleteBuffers(1, &corners_);
  glDeleteBuffers(1, &indices_);
  glDeleteVertexArrays(1, &vertexArray_);
}

bool Renderer::draw(const Stage& stage) {
  resize(stage.stageWidth(), stage.stageHeight());
  if (std::exchange(clearColor_, stage.clearColor) != stage.clearColor) changed_ = true, follows_ = false;
  const bool follows = std::exchange(follows_, false);
  if (!collect(stage, {})) {
    follows_ = follows;
    return false;
  }
  follows_ = follows;
  findStill();

  const bool isWindow = target_ == Target::window;
  const Surface shown{isWindow ? 0 : layer(0).frameBuffer, isWindow};
  prepare();
  if (below_.numQuads > 0) {
    if (!below_.painted) paint(below_, 0, stage.clearColor);
    copy(below_.layer, shown);
  } else {
    clear(shown, stage.clearColor);
    if (backdrop_.texture) copy(backdrop_, shown);
  }
  int next = below_.numQuads;
  for (auto still = above_.rbegin(); still != above_.rend(); ++still) {
    if (still->numQuads == 0) continue;
    const int end = canvas_.numQuads() - still->skipped, first = end - still->numQuads;
    if (!still->painted) paint(*still, first, {});
    paint(shown, next, first);
    show(*still, shown);
    next = end;
  }
  paint(shown, next, canvas_.numQuads());
  changed_ = false;
  follows_ = true;
  return true;
}

PicturePtr Renderer::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  const int widthBefore = std::exchange(width_, width), heightBefore = std::exchange(height_, height);
  auto layers = std::exchange(layers_, {});
  const Stage* stage = object.stage();
  follows_ = false;
  collect(object, place);
  prepare();
  const Surface surface{layer(0).frameBuffer};
  const bool isStage = &object == stage;
  clear(surface, isStage ? std::optional(stage->clearColor) : std::nullopt);
  if (isStage && backdrop_.texture) copy(backdrop_, surface);
  paint(surface, 0, canvas_.numQuads());
  auto picture = read();
  freeLayers();
  layers_ = std::move(layers);
  width_ = widthBefore, height_ = heightBefore;
  return picture;
}

void Renderer::setBackdrop(unsigned texture) {
  if (texture && !backdrop_.frameBuffer) glGenFramebuffers(1, &backdrop_.frameBuffer);
  if (!texture) {  // or it would keep the last one alive
    glDeleteFramebuffers(1, &backdrop_.frameBuffer);
    backdrop_.frameBuffer = 0;
  }
  backdrop_.texture = texture;
  changed_ = true;
}

void Renderer::resize(int width, int height) {
  if (width_ == width && height_ == height) return;
  freeLayers();
  below_.layer.free();
  below_ = {};
  for (Still& still : above_) {
    still.layer.free();
    still = {};
  }
  width_ = width;
  height_ = height;
  changed_ = true;
}

bool Renderer::collect(const DisplayObject& root, const Matrix& place) {
  pages_.freeUnused();
  const bool changedBefore = std::exchange(changed_, true);  // and stays so if an object fails to draw itself
  const bool differs = canvas_.collect(root, place, width_, height_);
  return changed_ = changedBefore || differs;
}

// What stays

// With fewer quads at once, with more when they have stayed for some frames.
void Renderer::Still::follow(int same) {
  constexpr int patience = 4;
  more = frames == 0 ? same : std::min(more, same);
  const bool grows = more > numQuads && ++frames >= patience;
  if (more <= numQuads || grows) frames = 0;
  if (same >= numQuads && !grows) return;
  numQuads = grows ? more : same;
  painted = false;
}

void Renderer::findStill() {
  const int all = canvas_.numQuads();
  const auto sameAbove = [&](int skipped) {
    const int same = follows_ ? canvas_.sameQuads(Canvas::above, skipped) : 0;
    return std::clamp(same, 0, std::max(all - below_.numQuads - skipped, 0));
  };
  below_.follow(follows_ && !backdrop_.texture ? canvas_.sameQuads(Canvas::below) : 0);

  // Little that moves may lie between much that stays, such as a light that pulses behind a name.
  constexpr int mostMoving = 4, leastStill = 16;
  int passed = 0, held = 0;  // quads from the top down, as they stay now and as the layers hold them
  for (Still& still : above_) {
    const bool isTop = &still == &above_.front();
    if (!isTop && (still.numQuads == 0 || still.skipped < held)) {
      int skipped = passed + 1;
      while (skipped < passed + mostMoving && sameAbove(skipped) < leastStill) ++skipped;
      if (std::exchange(still.skipped, skipped) != skipped) still.follow(0);
    }
    const int same = sameAbove(still.skipped);
    still.follow(isTop || same >= leastStill ? same : 0);
    passed = still.skipped + same;
    if (still.numQuads > 0) held = still.skipped + still.numQuads;
  }

  const auto isNew = [](const Still& still) { return still.numQuads > 0 && !still.painted; };
  if (std::ranges::none_of(above_, isNew)) return;
  boxes_.clear();
  for (Still& still : above_) {
    const int end = all - still.skipped;
    still.firstBox = static_cast<int>(boxes_.size());
    if (still.numQuads > 0) canvas_.cover(end - still.numQuads, end, boxes_);
    still.numBoxes = static_cast<int>(boxes_.size()) - still.firstBox;
  }
}

void Renderer::show(const Still& still, const Surface& surface) {
  glBindFramebuffer(GL_FRAMEBUFFER, surface.frameBuffer);
  limit({0, 0, width_, height_}, false);
  paint(Canvas::Batch{.firstQuad = canvas_.numQuads() + still.firstBox,
                      .numQuads = still.numBoxes,
                      .page = {still.layer.texture, Canvas::Page::sharp}},
        surface.upsideDown);
}

void Renderer::paint(Still& still, int firstQuad, const std::optional<Rgb>& ground) {
  if (!still.layer.texture) still.layer = Layer::make(width_, height_);
  clear({still.layer.frameBuffer}, ground);
  paint({still.layer.frameBuffer}, firstQuad, firstQuad + still.numQuads);
  still.painted = true;
}

// Painting

void Renderer::prepare() {
  // Others draw in this context too.
  for (const unsigned off : {GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE}) glDisable(off);
  for (const unsigned on : {GL_BLEND, GL_SCISSOR_TEST}) glEnable(on);
  glBlendEquation(GL_FUNC_ADD);
  glColorMask(true, true, true, true);
  glViewport(0, 0, width_, height_);

  constexpr std::size_t quadSize = sizeof(Canvas::Quad);
  const std::size_t numQuads = canvas_.numQuads(), numBoxes = boxes_.size();
  glBindVertexArray(vertexArray_);
  if (numIndexed_ < numQuads + numBoxes) {
    numIndexed_ = 2 * (numQuads + numBoxes);
    std::vector<std::array<std::uint32_t, 6>> indices(numIndexed_);
    for (std::uint32_t i = 0; i < numIndexed_; ++i) {
      indices[i] = {4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 2, 4 * i + 1, 4 * i + 3};
    }
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof indices[0], indices.data(), GL_STATIC_DRAW);
  }
  glBindBuffer(GL_ARRAY_BUFFER, corners_);
  glBufferData(GL_ARRAY_BUFFER, (numQuads + numBoxes) * quadSize, nullptr, GL_STREAM_DRAW);
  glBufferSubData(GL_ARRAY_BUFFER, 0, numQuads * quadSize, canvas_.quads().data());
  glBufferSubData(GL_ARRAY_BUFFER, numQuads * quadSize, numBoxes * quadSize, boxes_.data());
}

// To that colour, or to nothing at all
void Renderer::clear(const Surface& surface, const std::optional<Rgb>& ground) {
  glBindFramebuffer(GL_FRAMEBUFFER, surface.frameBuffer);
  limit({0, 0, width_, height_}, false);
  const Color color(ground.value_or(0));
  glClearColor(color.red, color.green, color.blue, ground ? 1 : 0);
  glClear(GL_COLOR_BUFFER_BIT);
}

// All of it. Drivers copy memory as it is unless a scissor might cut it.
void Renderer::copy(const Layer& layer, const Surface& surface) {
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, surface.frameBuffer);
  glBindFramebuffer(GL_READ_FRAMEBUFFER, layer.frameBuffer);
  glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, layer.texture, 0);
  glDisable(GL_SCISSOR_TEST);
  const int top = surface.upsideDown ? height_ : 0;
  glBlitFramebuffer(0, 0, width_, height_, 0, top, width_, height_ - top, GL_COLOR_BUFFER_BIT, GL_NEAREST);
  glEnable(GL_SCISSOR_TEST);
}

void Renderer::paint(const Surface& surface, int firstQuad, int endQuad) {
  glBindFramebuffer(GL_FRAMEBUFFER, surface.frameBuffer);
  glClearColor(0, 0, 0, 0);
  int now = 0;
  for (Canvas::Batch batch : canvas_.batches()) {
    const bool opens = batch.opensLayer(), flips = surface.upsideDown && batch.layer == 0;
    const int end = std::min(endQuad, batch.firstQuad + batch.numQuads);
    batch.firstQuad = std::max(firstQuad, batch.firstQuad);
    batch.numQuads = end - batch.firstQuad;
    if (opens ? batch.firstQuad >= endQuad || end < firstQuad : batch.numQuads <= 0) continue;
    limit(canvas_.clip(batch), flips);
    if (std::exchange(now, batch.layer) != batch.layer) {
      glBindFramebuffer(GL_FRAMEBUFFER,
                        batch.layer == 0 ? surface.frameBuffer : layer(batch.layer).frameBuffer);
    }
    opens ? glClear(GL_COLOR_BUFFER_BIT) : paint(batch, flips);
  }
}

void Renderer::limit(const Canvas::Clip& clip, bool upsideDown) {
  glScissor(clip.left, upsideDown ? height_ - clip.bottom : clip.top, clip.right - clip.left,
            clip.bottom - clip.top);
}

void Renderer::paint(const Canvas::Batch& batch, bool upsideDown) {
  using Batch = Canvas::Batch;
  using Effect = Canvas::Effect;
  const Effect& effect = batch.effect;
  const Program& program = this->program(effect.kind == Effect::blur           ? blur
                                         : effect.kind == Effect::displacement ? displacement
                                         : batch.block >= 0                    ? recolored
                                                                               : quads);
  glUseProgram(program.name);
  const float flip = upsideDown ? -1 : 1;
  glUniform4f(program.view, 2.f / width_, flip * 2.f / height_, -1, -flip);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, batch.page.name);
  glBindSampler(0, samplers_[batch.page.sampling]);
  if (effect.kind != Effect::none) {
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, layer(effect.source).texture);
    glBindSampler(1, samplers_[Canvas::Page::smooth]);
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
  if (const auto recolorings = canvas_.recolorings(batch); !recolorings.empty()) {
    glUniform4fv(program.recolorings, 3 * static_cast<int>(recolorings.size()), recolorings[0][0].data());
  }
  glBlendFunc(batch.blend == Batch::multiply ? GL_DST_COLOR : GL_ONE,
              batch.blend == Batch::screen ? GL_ONE_MINUS_SRC_COLOR : GL_ONE_MINUS_SRC_ALPHA);
  // Software drivers fill upright boxes in half the time, but only find them among so few.
  constexpr int atOnce = 20;
  constexpr std::size_t indicesSize = sizeof(std::array<std::uint32_t, 6>);
  for (int i = 0; i < batch.numQuads; i += atOnce) {
    glDrawElements(GL_TRIANGLES, 6 * std::min(atOnce, batch.numQuads - i), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>((batch.firstQuad + i) * indicesSize));
  }
}

PicturePtr Renderer::read() const {
  auto picture = std::make_shared<Picture>(width_, height_);
  Picture::Pixel* pixels = picture->pixels();
  glBindFramebuffer(GL_FRAMEBUFFER, layers_[0].frameBuffer);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
  for (int i = 0; i < width_ * height_; ++i) {
    const Picture::Pixel from = pixels[i], alpha = from >> 24;  // blue lies first, and all are premultiplied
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

const Layer& Renderer::layer(int index) {
  while (layers_.size() <= static_cast<std::size_t>(index)) layers_.push_back(Layer::make(width_, height_));
  return layers_[index];
}

}  // namespace runtime
