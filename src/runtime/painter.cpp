#include "runtime/painter.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <vector>

namespace runtime {

namespace {

const char* const vertexShader = R"(#version 300 es
uniform vec4 view;  // maps pixels of the stage to the target: factors (x, y), then offsets (z, w)
layout(location = 0) in vec2 place;
layout(location = 1) in vec2 cornerOnPage;
layout(location = 2) in vec4 cornerColor;
layout(location = 3) in ivec2 cornerRecoloring;
out vec2 onPage;
out vec2 onLayer;
centroid out vec4 color;  // centroid keeps drivers from packing it with other outputs, which some mix up
flat out ivec2 recoloring;  // its number in `recolorings`, and whether the pixel loses its alpha

void main() {
  gl_Position = vec4(place * view.xy + view.zw, 0.0, 1.0);
  onPage = cornerOnPage;
  onLayer = place * abs(view.xy) * 0.5;
  color = cornerColor;
  recoloring = cornerRecoloring;
}
)";

const std::string fragmentHead = R"(#version 300 es
precision highp float;
uniform highp sampler2D page;  // with a lower precision, software drivers are slower
in vec2 onPage;
in vec2 onLayer;
centroid in vec4 color;
out vec4 pixel;
)";

const std::string plainShader = fragmentHead + R"(
void main() { pixel = color * texture(page, onPage); }
)";

// Shared by the shaders for recolouring and filters. A recolouring has three rows, see Recoloring.
const std::string effectHead =
    fragmentHead + "uniform vec4 recolorings[3 * " + std::to_string(Frame::recoloringsPerBlock) + R"(];
uniform sampler2D layer;
flat in ivec2 recoloring;  // see the vertex shader

vec4 recolored(vec4 from) {
  int number = recoloring.x;
  if (number == 0) return from;
  int row = 3 * (number - 1);  // the first one; the numbers of recolourings begin at 1
  float red = dot(recolorings[row], from);
  float green = dot(recolorings[row + 1], from);
  float blue = dot(recolorings[row + 2], from);
  vec3 to = clamp(vec3(red, green, blue), 0.0, from.a);
  bool losesAlpha = recoloring.y == 1;
  return vec4(to, losesAlpha ? 0.0 : from.a);
}
)";

const std::string recoloredShader = effectHead + R"(
void main() { pixel = recolored(color * texture(page, onPage)); }
)";

const std::string displacementShader = effectHead + R"(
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
const std::string blurShader = effectHead + R"(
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

}  // namespace

// Links the common vertex shader with this fragment shader, and sets the texture units that they read.
Painter::Program::Program(const std::string& fragmentShader)
    : name(makeProgram(vertexShader, fragmentShader)),
      view(locationOf("view")),
      recolorings(locationOf("recolorings")),
      map(locationOf("map")),
      shifts(locationOf("shifts")),
      blurOffset(locationOf("blurOffset")),
      blurLength(locationOf("blurLength")),
      blurStrength(locationOf("blurStrength")) {
  glUseProgram(name);
  glUniform1i(locationOf("page"), pageUnit);
  glUniform1i(locationOf("layer"), layerUnit);
}

Painter::Program::~Program() { glDeleteProgram(name); }

int Painter::Program::locationOf(const char* uniform) const { return glGetUniformLocation(name, uniform); }

Painter::Painter() {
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
  glVertexAttribIPointer(recoloringLocation, /*count=*/2, GL_SHORT, sizeof(Corner),  // and losesAlpha
                         reinterpret_cast<const void*>(offsetof(Corner, recoloring)));

  glGenSamplers(2, samplers_);
  setUpSampler(samplers_[Frame::Page::sharp], GL_NEAREST);
  setUpSampler(samplers_[Frame::Page::smooth], GL_LINEAR);
}

Painter::~Painter() {
  glDeleteSamplers(2, samplers_);
  glDeleteBuffers(1, &cornerBuffer_);
  glDeleteBuffers(1, &indexBuffer_);
  glDeleteVertexArrays(1, &vertexArray_);
}

void Painter::begin(const Layers& layers) {
  for (const unsigned unused : {GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE}) glDisable(unused);
  glEnable(GL_SCISSOR_TEST);  // for `limitDrawingTo`
  glBlendEquation(GL_FUNC_ADD);
  glColorMask(true, true, true, true);
  glViewport(0, 0, layers.width(), layers.height());
  glClearColor(0, 0, 0, 0);
}

void Painter::clear(Layers& layers, int layer, const Frame::Box& box) {
  glBindFramebuffer(GL_FRAMEBUFFER, layers.findOrMake(layer).frameBuffer);
  limitDrawingTo(box);
  glClear(GL_COLOR_BUFFER_BIT);
}

void Painter::paint(const Frame& frame, Layers& layers, int resultLayer) {
  upload(frame);
  int boundLayer = -1;
  for (const Frame::Batch& batch : frame.batches()) {
    const int layer = batch.isFilterInput() ? batch.layer : resultLayer;
    if (layer != boundLayer) {
      glBindFramebuffer(GL_FRAMEBUFFER, layers.findOrMake(layer).frameBuffer);
      boundLayer = layer;
    }
    limitDrawingTo(frame.clipOf(batch));
    if (batch.effect.kind == Frame::Effect::clear) {
      glClear(GL_COLOR_BUFFER_BIT);
    } else {
      paint(batch, frame.recoloringsOf(batch), layers);
    }
  }
  glBindFramebuffer(GL_FRAMEBUFFER, layers.findOrMake(resultLayer).frameBuffer);
}

// Copies the frame's quads to the graphics memory.
void Painter::upload(const Frame& frame) {
  const std::size_t numQuads = frame.quads().size();
  glBindVertexArray(vertexArray_);
  if (numIndexedQuads_ < numQuads) enlargeIndexBuffer(2 * numQuads);  // rarely needed again
  glBindBuffer(GL_ARRAY_BUFFER, cornerBuffer_);
  glBufferData(GL_ARRAY_BUFFER, numQuads * sizeof(Frame::Quad), frame.quads().data(), GL_STREAM_DRAW);
}

// The corners of a quad's two triangles, as indices in the list of all corners.
using QuadIndices = std::array<std::uint32_t, 6>;

// Fills the index buffer for this many quads. Each quad is drawn as two triangles.
void Painter::enlargeIndexBuffer(std::size_t numQuads) {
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

// Returns the program. Links it when it is first needed, because that takes time.
static const auto& findOrLink(auto& program, const std::string& fragmentShader) {
  if (!program) program.emplace(fragmentShader);
  return *program;
}

const Painter::Program& Painter::programFor(const Frame::Batch& batch) {
  if (batch.effect.kind == Frame::Effect::blur) return findOrLink(blur_, blurShader);
  if (batch.effect.kind == Frame::Effect::displacement) return findOrLink(displacement_, displacementShader);
  if (batch.isRecolored()) return findOrLink(recolored_, recoloredShader);
  return findOrLink(plain_, plainShader);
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
void Painter::paint(const Frame::Batch& batch, std::span<const Recoloring> recolorings, Layers& layers) {
  const Program& program = programFor(batch);
  glUseProgram(program.name);
  glUniform4f(program.view, 2.f / layers.width(), 2.f / layers.height(), -1, -1);  // maps pixels to -1 to 1
  glActiveTexture(GL_TEXTURE0 + pageUnit);
  glBindTexture(GL_TEXTURE_2D, batch.page.name);
  glBindSampler(pageUnit, samplers_[batch.page.sampling]);
  if (batch.effect.kind != Frame::Effect::none) setEffect(batch.effect, program, layers);
  if (!recolorings.empty()) {
    const int numRows = 3 * static_cast<int>(recolorings.size());
    const float* const firstRow = recolorings[0].rows[0].data();  // the others follow it in memory
    glUniform4fv(program.recolorings, numRows, firstRow);
  }
  setBlending(batch.blend);
  drawQuads(batch.firstQuad, batch.numQuads);
}

// Binds the filter's input layer and sets its shader's uniforms. Lengths are shares of the layer's size.
void Painter::setEffect(const Frame::Effect& effect, const Program& program, Layers& layers) {
  glActiveTexture(GL_TEXTURE0 + layerUnit);
  glBindTexture(GL_TEXTURE_2D, layers.findOrMake(effect.inputLayer).texture);
  glBindSampler(layerUnit, samplers_[Frame::Page::smooth]);

  const auto width = static_cast<float>(layers.width());
  const auto height = static_cast<float>(layers.height());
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

}  // namespace runtime
