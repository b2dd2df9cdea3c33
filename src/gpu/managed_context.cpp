#include "gpu/managed_context.h"

#include <GLES3/gl3.h>

#include <array>
#include <string>

#include "runtime/log.h"

namespace gpu {

Resource::Resource(ManagedContext3D& context) : context_(context) {
  context_.resources_.push_back(this);
  context_.forgetBindings();
}

Resource::~Resource() {
  std::erase(context_.resources_, this);
  context_.forgetBindings();
}

bool Resource::makeCurrent() const { return context_.makeCurrent(); }

ManagedContext3D::ManagedContext3D(runtime::Application& application, Options options)
    : application_(application), options_(options), frames_(options) {
  const runtime::Window* window = application_.window();
  if (!window) return;  // without a display, nothing is drawn

  deviceNumber_ = window->deviceNumber();  // changes when the graphics device is lost
  makeCurrent();
  createObjects();
}

ManagedContext3D::~ManagedContext3D() {
  stages_.releaseExcept(/*usedStages=*/{});
  runtime::Window* window = application_.window();
  if (!window) return;
  window->setBackdrop(/*texture=*/0);  // since its texture is deleted below
  if (!makeCurrent()) return;          // if the device was lost, nothing is left to delete

  frames_.free();
  programs_.free();
  vertexShader_.constants.free();
  pixelShader_.constants.free();
  vertexArray_.free();
  stages_.free();
}

// The device

// Makes the window's OpenGL context current. Returns false if there is no device, or if it was lost.
bool ManagedContext3D::makeCurrent() const {
  runtime::Window* window = application_.window();
  if (!window || isLost()) return false;

  window->makeCurrent();
  return true;
}

// Creates the OpenGL objects that don't depend on the stage's size.
void ManagedContext3D::createObjects() {
  vertexArray_.create();
  stages_.create();
  vertexShader_.constants.create();
  pixelShader_.constants.create();
}

// Creates everything again after the device was lost. The previous OpenGL names are invalid, or belong to
// other objects now.
void ManagedContext3D::recover() {
  deviceNumber_ = application_.window()->deviceNumber();
  makeCurrent();
  frames_.forget();
  programs_.forget();
  createObjects();
  for (Resource* resource : resources_) resource->recover();
  if (onRecreated) onRecreated();
}

// Called when a resource is created or destroyed, so that the next draw binds everything again: a new texture
// is bound while it is filled, and a new resource may reuse the address or OpenGL name of an old one.
void ManagedContext3D::forgetBindings() {
  vertexArray_.forget();
  stages_.forgetBound();
}

// A frame

// Lets the next draws change this frame. If the device was lost, everything is created again. Returns false
// if there is no device.
bool ManagedContext3D::prepareFrame(Target target) {
  if (!application_.window()) return false;
  const bool isReady = makeCurrent();
  if (!isReady) recover();
  frames_.fit(application_.stage.stageWidth(), application_.stage.stageHeight());
  frames_.bind(target);

  // Resets OpenGL's state, since drawing the stage has changed it after the last frame.
  sentState_.reset();
  programs_.forgetUsed();
  vertexArray_.select();
  stages_.forgetBound();
  vertexShader_.constants.bindTo(vertex_shader);
  pixelShader_.constants.bindTo(pixel_shader);
  glViewport(0, 0, frames_.width(), frames_.height());
  glColorMask(true, true, true, true);
  return true;
}

// Begins a frame. `selector` says what is cleared, such as COLOR | DEPTH.
void ManagedContext3D::Clear(unsigned selector, runtime::Rgb color, float depth, int stencil) {
  const bool hasDevice = prepareFrame(Target::next);
  if (!hasDevice) return;

  // These settings also limit what is cleared.
  glDisable(GL_SCISSOR_TEST);
  glDepthMask(true);
  glStencilMask(255);
  const runtime::Color channels(color);
  glClearColor(channels.red, channels.green, channels.blue, /*alpha=*/1);
  glClearDepthf(depth);
  glClearStencil(stencil);
  unsigned cleared = 0;
  if (selector & COLOR) cleared |= GL_COLOR_BUFFER_BIT;
  if (selector & DEPTH) cleared |= GL_DEPTH_BUFFER_BIT;
  if (selector & STENCIL) cleared |= GL_STENCIL_BUFFER_BIT;
  glClear(cleared);
}

// Ends a frame, and shows it beneath the stage.
void ManagedContext3D::Present() {
  if (!makeCurrent()) return;
  frames_.showNext();
  application_.window()->setBackdrop(frames_.shownTexture());
}

// Clears a part of a frame. The next draws only change this part.
void ManagedContext3D::ClearPart(Target target, const runtime::Frame::Box& part, runtime::Rgb color) {
  ASSERT(!options_.antialiasing && !options_.depthstencil, "only flat pictures are drawn in parts");
  const bool hasDevice = prepareFrame(target);
  if (!hasDevice) return;

  const int width = part.right - part.left;
  const int height = part.bottom - part.top;
  glEnable(GL_SCISSOR_TEST);  // also limits the next draws to this part
  glScissor(part.left, part.top, width, height);
  const runtime::Color channels(color);
  glClearColor(channels.red, channels.green, channels.blue, /*alpha=*/1);
  glClear(GL_COLOR_BUFFER_BIT);
}

void ManagedContext3D::Scroll(int left, int top) {
  if (makeCurrent()) application_.window()->setBackdrop(frames_.shownTexture(), left, top);
}

// Drawing

// Sets a shader's constants from `index` on. Each is a register of four numbers.
void ManagedContext3D::SetShaderConstants(ShaderStage shader, std::size_t index,
                                          std::span<const Register> registers) {
  shaderOf(shader).constants.set(index, registers);
}

void ManagedContext3D::SetShaderMatrixConstant(ShaderStage shader, std::size_t index,
                                               std::span<const double, 16> columnMajor, MatrixPart part) {
  std::array<Register, 4> columns;  // each has four elements
  for (std::size_t i = 0; i < 16; ++i) columns[i / 4][i % 4] = static_cast<float>(columnMajor[i]);
  const std::size_t numColumns = part == only_3_columns ? 3 : 4;
  SetShaderConstants(shader, index, std::span(columns).first(numColumns));
}

// Lets the next draws use a shader, and sets the constants that are part of its source.
void ManagedContext3D::select(ShaderStage stage, ShaderSourcePtr source) {
  Shader& shader = shaderOf(stage);
  if (shader.source == source) return;
  shader.source = std::move(source);
  if (!shader.source) return;  // null deselects the shader

  for (const auto& [index, registers] : shader.source->constant_blocks) {
    SetShaderConstants(stage, index, registers);
  }
}

// Draws triangles with the selected shaders, textures and state.
void ManagedContext3D::DrawTriangles(ManagedVertexBuffer& vertices, ManagedIndexBuffer& indices,
                                     std::size_t firstIndex, std::size_t numTris) {
  ASSERT(vertexShader_.source && pixelShader_.source);
  ASSERT(numTris > 0 && firstIndex + 3 * numTris <= indices.elementsNumber());
  const std::vector<std::size_t>& usedStages = pixelShader_.source->textureStages;
  for (const std::size_t stage : usedStages) {
    ASSERT(stages_.has(stage), ("sampler " + std::to_string(stage) + " texture not set").c_str());
  }
  checkInputs(*vertexShader_.source, vertices.vertexDeclaration);
  if (!makeCurrent()) return;  // there is no device

  vertexArray_.bind(*vertexShader_.source, vertices);
  vertexShader_.constants.send();
  pixelShader_.constants.send();
  programs_.use(vertexShader_.source, pixelShader_.source);
  stages_.releaseExcept(usedStages);
  stages_.bind(usedStages);
  const RenderState* last = sentState_ ? &*sentState_ : nullptr;  // null in the first draw of a frame
  apply(state, last, stages_.samplers());  // sends the settings that have changed since then
  sentState_ = state;

  const unsigned indexBuffer = indices.upload();
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
  const auto numIndices = static_cast<int>(3 * numTris);
  const std::size_t offsetInBytes = firstIndex * sizeof(std::uint16_t);
  glDrawElements(GL_TRIANGLES, numIndices, GL_UNSIGNED_SHORT, reinterpret_cast<const void*>(offsetInBytes));
}

}  // namespace gpu
