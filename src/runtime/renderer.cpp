#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstddef>
#include <string>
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

// Shared by the shaders for recolouring and filters. A recolouring has three rows, see Frame::Recoloring.
const std::string effectHead =
    "uniform vec4 recolorings[3 * " + std::to_string(Frame::recoloringsPerBlock) + R"(];
uniform sampler2D layer;
flat in int recoloring;

vec4 recolored(vec4 from) {
  if (recoloring == 0) return from;
  int row = 3 * (abs(recoloring) - 1);  // the first one; the numbers of recolourings begin at 1
  float red = dot(recolorings[row], from);
  float green = dot(recolorings[row + 1], from);
  float blue = dot(recolorings[row + 2], from);
  vec3 to = clamp(vec3(red, green, blue), 0.0, from.a);
  bool isAdditive = recoloring < 0;
  return vec4(to, isAdditive ? 0.0 : from.a);
}
)";

const char* const recoloredShader = R"(
void main() { pixel = recolored(color * texture(page, onPage)); }
)";

const char* const displacementShader = R"(
uniform vec4 map;     // left, top, right, bottom
uniform vec4 shifts;  // for red (x, y), then for green (z, w)
void main() {
  vec2 mapColor = texture(page, clamp(onPage, map.xy, map.zw)).rg;
  vec2 share = mapColor - 128.0 / 255.0;  // about -0.5 to 0.5
  vec2 source = onLayer + shifts.xy * share.r + shifts.zw * share.g;
  pixel = recolored(color * texture(layer, source));
}
)";

// Blurs the alpha of the layer along a line.
const char* const blurShader = R"(
uniform vec2 blurOffset, blurLength;
uniform float blurStrength;
void main() {
  const int steps = 16;
  float sum = 0.0;
  for (int i = 0; i < steps; ++i) {
    float share = (float(i) + 0.5) / float(steps) - 0.5;  // of the line's length: -0.5 to 0.5
    sum += texture(layer, onLayer - blurOffset + blurLength * share).a;
  }
  float alpha = blurStrength * sum / float(steps);
  pixel = recolored(color * min(1.0, alpha));
}
)";

// Texture units from which the shaders read `page` and `layer`
constexpr int pageUnit = 0, layerUnit = 1;

// Links the common vertex shader with this fragment shader, and sets the texture units that they read.
unsigned linkProgram(const std::string& fragmentShader) {
  const unsigned program = makeProgram(vertexShader, fragmentHead + fragmentShader);
  glUseProgram(program);
  glUniform1i(glGetUniformLocation(program, "page"), pageUnit);
  glUniform1i(glGetUniformLocation(program, "layer"), layerUnit);
  return program;
}

void setUpSampler(unsigned sampler, int filter) {
  glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, filter);
  glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, filter);
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

// Lets the vertex shader read `count` numbers of each corner, which begin at this byte of the corner.
void setUpInput(unsigned location, int count, std::size_t firstByte) {
  glEnableVertexAttribArray(location);
  glVertexAttribPointer(location, count, GL_FLOAT, /*normalized=*/false, sizeof(Frame::Corner),
                        reinterpret_cast<const void*>(firstByte));
}

// Limits drawing and clearing to the box. A layer's first row is the top one, so `top` needn't be flipped.
void limitDrawingTo(const Frame::Box& box) {
  glScissor(box.left, box.top, box.right - box.left, box.bottom - box.top);
}

// Reverses the premultiplication of a pixel that OpenGL has drawn, and swaps its red and blue.
Picture::Pixel toPicturePixel(std::uint32_t drawn) {
  const std::uint32_t alpha = drawn >> 24;
  if (alpha == 0) return 0;
  const auto channel = [&](int shift) {
    const std::uint32_t premultiplied = (drawn >> shift) & 255;
    const std::uint32_t value = (premultiplied * 255 + alpha / 2) / alpha;  // rounded
    return std::min<std::uint32_t>(value, 255);
  };
  const std::uint32_t red = channel(0);
  const std::uint32_t green = channel(8);
  const std::uint32_t blue = channel(16);
  return alpha << 24 | red << 16 | green << 8 | blue;
}

}  // namespace

Renderer::Renderer(Target target) : target_(target) {
  glGenVertexArrays(1, &vertexArray_);
  glBindVertexArray(vertexArray_);
  glGenBuffers(1, &cornerBuffer_);
  glBindBuffer(GL_ARRAY_BUFFER, cornerBuffer_);
  glGenBuffers(1, &indexBuffer_);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer_);

  // The vertex shader gives its inputs these locations.
  using Corner = Frame::Corner;
  setUpInput(/*location=*/0, /*count=*/2, offsetof(Corner, x));    // x and y
  setUpInput(/*location=*/1, /*count=*/2, offsetof(Corner, u));    // u and v
  setUpInput(/*location=*/2, /*count=*/4, offsetof(Corner, red));  // red, green, blue and alpha
  constexpr unsigned recoloringLocation = 3;
  glEnableVertexAttribArray(recoloringLocation);
  glVertexAttribIPointer(recoloringLocation, /*count=*/1, GL_INT, sizeof(Corner),
                         reinterpret_cast<const void*>(offsetof(Corner, recoloring)));

  glGenSamplers(2, samplers_);
  setUpSampler(samplers_[Frame::Page::sharp], GL_NEAREST);
  setUpSampler(samplers_[Frame::Page::smooth], GL_LINEAR);
}

// Returns the program with this number of the enumeration. Creates it first if necessary.
const Renderer::Program& Renderer::program(int which) {
  std::optional<Program>& program = programs_[which];
  if (program) return *program;

  // In the order of the enumeration
  const std::string shaders[] = {quadShader, effectHead + recoloredShader, effectHead + displacementShader,
                                 effectHead + blurShader};
  static_assert(std::size(shaders) == numPrograms);
  const unsigned name = linkProgram(shaders[which]);
  const auto locationOf = [name](const char* uniform) { return glGetUniformLocation(name, uniform); };
  program = {.name = name,
             .view = locationOf("view"),
             .recolorings = locationOf("recolorings"),
             .map = locationOf("map"),
             .shifts = locationOf("shifts"),
             .blurOffset = locationOf("blurOffset"),
             .blurLength = locationOf("blurLength"),
             .blurStrength = locationOf("blurStrength")};
  return *program;
}

Renderer::~Renderer() {
  for (const auto& program : programs_) {
    if (program) glDeleteProgram(program->name);
  }
  freeLayers();
  glDeleteSamplers(2, samplers_);
  glDeleteBuffers(1, &cornerBuffer_);
  glDeleteBuffers(1, &indexBuffer_);
  glDeleteVertexArrays(1, &vertexArray_);
}

// Draws the stage, unless it looks the same as in the last frame. Returns whether anything was drawn.
bool Renderer::draw(const Stage& stage, double now, std::size_t pictureMemory) {
  const bool isResized = width_ != stage.stageWidth() || height_ != stage.stageHeight();
  if (isResized) {
    freeLayers();  // because they have the old size
    width_ = stage.stageWidth();
    height_ = stage.stageHeight();
    hasLastFrame_ = false;
  }
  pages_.beginFrame(pictureMemory);

  const bool canReuseLastFrame = hasLastFrame_;
  hasLastFrame_ = false;  // stays false if an object throws while it is drawn
  // Collects what all objects draw, and compares it with the last frame.
  const Canvas::Background background = backgroundOf(stage);
  const bool differsFromLastFrame = canvas_.collect(stage, /*place=*/{}, width_, height_, &background);
  const bool mustDraw = differsFromLastFrame || !canReuseLastFrame || isRedrawRequested_;
  if (mustDraw) {
    resetDrawingState();
    // `paintChanges` sets this time if most of a frame has changed, since comparing frames is useless then.
    const bool isComparisonPaused = now < compareAgainAt_;
    if (canReuseLastFrame && !isComparisonPaused) {
      paintChanges(now);
    } else {
      paintWholeStage();
    }
    if (target_ == Target::window) copyToWindow();
    isRedrawRequested_ = false;
  }
  hasLastFrame_ = true;
  return mustDraw;
}

// Draws an object into a new picture. `place` maps the object's own space to the picture.
PicturePtr Renderer::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  pages_.freeUnused();
  const Stage* stage = object.stage();
  const bool isStageItself = &object == stage;
  if (isStageItself) {
    const Canvas::Background background = backgroundOf(*stage);
    pictureCanvas_.collect(object, place, width, height, &background);
  } else {
    pictureCanvas_.collect(object, place, width, height);
  }

  // Draws into new layers of the picture's size, and then restores those of the stage. The other settings
  // needn't be restored, because `resetDrawingState` is called before each frame that is drawn.
  const int stageWidth = std::exchange(width_, width);
  const int stageHeight = std::exchange(height_, height);
  std::vector<Layer> stageLayers = std::exchange(layers_, {});
  resetDrawingState();
  const Layer pictureLayer = findOrMakeLayer(outputLayer);
  glBindFramebuffer(GL_FRAMEBUFFER, pictureLayer.frameBuffer);
  limitDrawingTo({0, 0, width, height});
  glClear(GL_COLOR_BUFFER_BIT);
  paint(pictureCanvas_.frame(), pictureLayer);
  const PicturePtr picture = readPicture();
  freeLayers();
  layers_ = std::move(stageLayers);
  width_ = stageWidth;
  height_ = stageHeight;
  return picture;
}

void Renderer::setBackdrop(unsigned texture, int left, int top) {
  const int nextVersion = backdrop_.contentVersion + 1;  // makes the next frame draw it again
  backdrop_ = {.color = {}, .texture = texture, .contentVersion = nextVersion, .left = left, .top = top};
}

// Returns the texture from `setBackdrop`, or the stage's plain colour if there is none.
Canvas::Background Renderer::backgroundOf(const Stage& stage) const {
  const bool hasBackdrop = backdrop_.texture != 0;
  if (hasBackdrop) return backdrop_;
  return {.color = Color(stage.clearColor)};
}

// Painting

// Sets the state of OpenGL, since other code draws in this context, too.
void Renderer::resetDrawingState() {
  for (const unsigned unused : {GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE}) glDisable(unused);
  glEnable(GL_SCISSOR_TEST);  // for `limitDrawingTo`
  glBlendEquation(GL_FUNC_ADD);
  glColorMask(true, true, true, true);
  glViewport(0, 0, width_, height_);
  glClearColor(0, 0, 0, 0);
}

// Copies the frame's quads to the graphics memory.
void Renderer::upload(const Frame& frame) {
  const std::size_t numQuads = frame.numQuads;
  glBindVertexArray(vertexArray_);
  if (numIndexedQuads_ < numQuads) enlargeIndexBuffer(2 * numQuads);  // rarely needed again
  glBindBuffer(GL_ARRAY_BUFFER, cornerBuffer_);
  glBufferData(GL_ARRAY_BUFFER, numQuads * sizeof(Frame::Quad), frame.quads.data(), GL_STREAM_DRAW);
}

// The corners of a quad's two triangles, as indices in the list of all corners.
using QuadIndices = std::array<std::uint32_t, 6>;

// Fills the index buffer for this many quads. Each quad is drawn as two triangles.
void Renderer::enlargeIndexBuffer(std::size_t numQuads) {
  numIndexedQuads_ = numQuads;
  std::vector<QuadIndices> indices(numQuads);
  for (std::uint32_t i = 0; i < numQuads; ++i) {
    const std::uint32_t topLeft = 4 * i;  // each quad has four corners
    const std::uint32_t topRight = topLeft + 1;
    const std::uint32_t bottomLeft = topLeft + 2;
    const std::uint32_t bottomRight = topLeft + 3;
    indices[i] = {topLeft, topRight, bottomLeft, bottomLeft, topRight, bottomRight};
  }
  glBufferData(GL_ELEMENT_ARRAY_BUFFER, numQuads * sizeof(QuadIndices), indices.data(), GL_STATIC_DRAW);
}

void Renderer::paintWholeStage() {
  stillPictures_.clear();  // they are only valid if each frame is compared with the last one
  paint(canvas_.frame(), findOrMakeLayer(outputLayer));
}

// Only draws what has changed since the previous frame, which the output layer still shows.
void Renderer::paintChanges(double now) {
  const Frame& frame = canvas_.frame();
  changes_.find(canvas_.previousFrame(), frame);
  // Objects that haven't changed for some frames are drawn into pictures once. Where something moves over
  // them, it is faster to draw the picture again than all the objects.
  stillPictures_.update(changes_);
  for (StillPictures::Still& still : stillPictures_.stills()) {
    if (!still.picture) makePicture(still);
  }
  const Frame& wholeFrame = stillPictures_.withPictures(frame, pages_);

  // Returns `wholeFrame` itself if drawing all of it is as fast.
  const Frame& frameToPaint = patches_.changedParts(changes_, wholeFrame);
  paint(frameToPaint, findOrMakeLayer(outputLayer));

  const bool isPaintedWhole = &frameToPaint == &wholeFrame;
  const bool wasComparisonUseless = isPaintedWhole && changes_.isMostlyNew();
  if (wasComparisonUseless) {
    compareAgainAt_ = now + 333;  // milliseconds; until then, `draw` paints the whole stage
    stillPictures_.clear();
  }
}

// Draws the quads of a still picture into a layer, and copies the picture from there.
void Renderer::makePicture(StillPictures::Still& still) {
  const Layer spareLayer = findOrMakeLayer(1);  // only filters use it, and these quads have none
  glBindFramebuffer(GL_FRAMEBUFFER, spareLayer.frameBuffer);
  limitDrawingTo(still.box);
  glClear(GL_COLOR_BUFFER_BIT);
  paint(stillPictures_.quadsOf(still, canvas_.frame()), spareLayer);

  const auto& [left, top, right, bottom] = still.box;
  still.picture = pages_.copyFromFramebuffer(left, top, right - left, bottom - top);
}

// Draws the frame into `target`, and the input of its filters into their layers.
void Renderer::paint(const Frame& frame, Layer target) {
  upload(frame);
  int boundLayer = -1;
  for (const Frame::Batch& batch : frame.batches) {
    const bool isLayerBound = batch.layer == boundLayer;
    if (!isLayerBound) {
      const Layer destination = batch.isFilterInput() ? findOrMakeLayer(batch.layer) : target;
      glBindFramebuffer(GL_FRAMEBUFFER, destination.frameBuffer);
      boundLayer = batch.layer;
    }
    limitDrawingTo(frame.clips[batch.clip]);
    if (batch.clearsLayer()) {
      glClear(GL_COLOR_BUFFER_BIT);
    } else {
      paint(batch, frame.recoloringsOf(batch));
    }
  }
  glBindFramebuffer(GL_FRAMEBUFFER, target.frameBuffer);
}

const Renderer::Program& Renderer::programFor(const Frame::Batch& batch) {
  if (batch.effect.kind == Frame::Effect::blur) return program(blur);
  if (batch.effect.kind == Frame::Effect::displacement) return program(displacement);
  if (batch.isRecolored()) return program(recolored);
  return program(plain);
}

static void setBlending(Frame::Batch::Blend blend) {
  using Batch = Frame::Batch;
  if (blend == Batch::opaque) {
    glDisable(GL_BLEND);
  } else {
    glEnable(GL_BLEND);
  }
  // The quad's colours and those behind it are multiplied by these factors, and then added.
  unsigned quadFactor = GL_ONE;
  unsigned backgroundFactor = GL_ONE_MINUS_SRC_ALPHA;
  if (blend == Batch::multiply) quadFactor = GL_DST_COLOR;
  if (blend == Batch::screen) backgroundFactor = GL_ONE_MINUS_SRC_COLOR;
  glBlendFunc(quadFactor, backgroundFactor);
}

static void drawQuads(int first, int count) {
  // Software drivers fill upright boxes in half the time, but only in calls with at most this many quads.
  constexpr int quadsPerCall = 20;
  for (int i = 0; i < count; i += quadsPerCall) {
    const int numQuads = std::min(quadsPerCall, count - i);
    const int numIndices = 6 * numQuads;
    const std::size_t offset = (first + i) * sizeof(QuadIndices);  // in bytes of the index buffer
    glDrawElements(GL_TRIANGLES, numIndices, GL_UNSIGNED_INT, reinterpret_cast<const void*>(offset));
  }
}

// Draws the quads of a batch into the frame buffer that is bound.
void Renderer::paint(const Frame::Batch& batch, std::span<const Frame::Recoloring> recolorings) {
  const Program& program = programFor(batch);
  glUseProgram(program.name);
  glUniform4f(program.view, 2.f / width_, 2.f / height_, -1, -1);  // maps pixels to -1 to 1
  glActiveTexture(GL_TEXTURE0 + pageUnit);
  glBindTexture(GL_TEXTURE_2D, batch.page.name);
  glBindSampler(pageUnit, samplers_[batch.page.sampling]);
  if (batch.effect.kind != Frame::Effect::none) setEffect(batch.effect, program);
  if (!recolorings.empty()) {
    const int numRows = 3 * static_cast<int>(recolorings.size());
    const float* const firstRow = recolorings[0][0].data();  // the others follow it in memory
    glUniform4fv(program.recolorings, numRows, firstRow);
  }
  setBlending(batch.blend);
  drawQuads(batch.firstQuad, batch.numQuads);
}

// Binds the filter's input layer and sets its shader's uniforms. Lengths are shares of the layer's size.
void Renderer::setEffect(const Frame::Effect& effect, const Program& program) {
  glActiveTexture(GL_TEXTURE0 + layerUnit);
  glBindTexture(GL_TEXTURE_2D, findOrMakeLayer(effect.inputLayer).texture);
  glBindSampler(layerUnit, samplers_[Frame::Page::smooth]);

  const auto width = static_cast<float>(width_);
  const auto height = static_cast<float>(height_);
  if (effect.kind == Frame::Effect::blur) {
    glUniform2f(program.blurOffset, effect.blurOffset.x / width, effect.blurOffset.y / height);
    glUniform2f(program.blurLength, effect.blurLength.x / width, effect.blurLength.y / height);
    glUniform1f(program.blurStrength, effect.blurStrength);
  } else {
    // A displacement shifts each pixel by the red and green of another picture, the map. The map is on the
    // batch's page, which `paint` has already bound.
    const Frame::Effect::Distance& red = effect.shiftForRed;
    const Frame::Effect::Distance& green = effect.shiftForGreen;
    glUniform4fv(program.map, 1, effect.map.data());  // its left, top, right and bottom edge on the page
    glUniform4f(program.shifts, red.x / width, red.y / height, green.x / width, green.y / height);
  }
}

// Copies the output layer, which `paint` has left bound, to the window. The scissor test is switched off,
// because drivers then just copy the memory.
void Renderer::copyToWindow() {
  constexpr int window = 0;
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, window);
  glDisable(GL_SCISSOR_TEST);
  // Swaps top and bottom, because OpenGL counts a window's rows from below.
  glBlitFramebuffer(0, 0, width_, height_, 0, height_, width_, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

// Returns what the output layer shows. As in a picture, a layer's first row is the top one.
PicturePtr Renderer::readPicture() const {
  auto picture = std::make_shared<Picture>(width_, height_);
  Picture::Pixel* const pixels = picture->pixels();
  glBindFramebuffer(GL_FRAMEBUFFER, layers_[outputLayer].frameBuffer);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);

  Picture::Pixel* const endOfPixels = pixels + width_ * height_;
  std::transform(pixels, endOfPixels, pixels, toPicturePixel);
  return picture;
}

void Renderer::freeLayers() {
  for (const Layer& layer : layers_) layer.free();
  layers_.clear();
}

Layer Renderer::findOrMakeLayer(int index) {
  const auto numNeeded = static_cast<std::size_t>(index) + 1;
  while (layers_.size() < numNeeded) layers_.push_back(Layer::make(width_, height_));
  return layers_[index];
}

}  // namespace runtime
