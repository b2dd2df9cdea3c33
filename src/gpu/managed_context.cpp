#include "gpu/managed_context.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <string>

#include "runtime/lists.h"
#include "runtime/window.h"

namespace gpu {

Resource::Resource(ManagedContext3D& context) : context_(context) {
  context_.resources_.push_back(this);
  // Forgets which textures are bound, because a new texture is bound while it is filled.
  context_.boundTextures_ = {};
}

Resource::~Resource() {
  std::erase(context_.resources_, this);
  // Forgets which vertices and textures are bound, because a new resource may reuse this one's address or
  // OpenGL name.
  context_.boundVertices_ = {};
  context_.boundTextures_ = {};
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
  whiteTexture_.reset();
  textures_ = {};
  runtime::Window* window = application_.window();
  if (!window) return;
  window->setBackdrop(/*texture=*/0);  // since its texture is deleted below
  if (!makeCurrent()) return;          // if the device was lost, nothing is left to delete

  frames_.free();
  programs_.free();
  for (const Shader* shader : {&vertexShader_, &pixelShader_}) glDeleteBuffers(1, &shader->constantsBuffer);
  glDeleteSamplers(static_cast<int>(samplers_.size()), samplers_.data());
  glDeleteVertexArrays(1, &vertexArray_);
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
  glGenVertexArrays(1, &vertexArray_);
  glGenSamplers(static_cast<int>(samplers_.size()), samplers_.data());
  for (Shader* shader : {&vertexShader_, &pixelShader_}) {
    const auto sizeInBytes = static_cast<GLsizeiptr>(shader->constants.size() * sizeof(Register));
    glGenBuffers(1, &shader->constantsBuffer);
    glBindBuffer(GL_UNIFORM_BUFFER, shader->constantsBuffer);
    glBufferData(GL_UNIFORM_BUFFER, sizeInBytes, /*data=*/nullptr, GL_DYNAMIC_DRAW);
    shader->hasNewConstants = true;  // the next draw fills the buffer
  }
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

// A frame

// Returns false if there is no device. If it was lost, everything is created again.
bool ManagedContext3D::prepareToDraw() {
  if (!application_.window()) return false;
  const bool isReady = makeCurrent();
  if (!isReady) recover();
  frames_.fit(application_.stage.stageWidth(), application_.stage.stageHeight());
  return true;
}

// Begins a frame. `selector` says what is cleared, such as COLOR | DEPTH.
void ManagedContext3D::Clear(unsigned selector, runtime::Rgb color, float depth, int stencil) {
  const bool hasDevice = prepareToDraw();
  if (!hasDevice) return;
  frames_.bind(Target::next);
  resetState();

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

// Resets OpenGL's state, since drawing the stage has changed it after the last frame.
void ManagedContext3D::resetState() {
  sentState_.reset();
  boundTextures_ = {};
  programs_.forgetUsed();
  boundVertices_ = {};
  glBindVertexArray(vertexArray_);
  // The shaders read their constants from these binding points.
  glBindBufferBase(GL_UNIFORM_BUFFER, vertex_shader, vertexShader_.constantsBuffer);
  glBindBufferBase(GL_UNIFORM_BUFFER, pixel_shader, pixelShader_.constantsBuffer);
  glViewport(0, 0, frames_.width(), frames_.height());
  glColorMask(true, true, true, true);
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
  const bool hasDevice = prepareToDraw();
  if (!hasDevice) return;
  frames_.bind(target);
  resetState();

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
  Shader& changed = shaderOf(shader);
  ASSERT(index + registers.size() <= changed.constants.size());
  const auto firstChanged = changed.constants.begin() + static_cast<std::ptrdiff_t>(index);
  std::ranges::copy(registers, firstChanged);
  changed.hasNewConstants = true;  // the next draw sends them to the device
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
  for (const std::size_t stage : pixelShader_.source->textureStages) {
    ASSERT(textures_[stage], ("sampler " + std::to_string(stage) + " texture not set").c_str());
  }
  bindVertices(vertices);  // checks them even if there is no device
  if (!makeCurrent()) return;

  vertices.upload();  // since vertices that stay bound may have changed
  sendConstants(vertexShader_);
  sendConstants(pixelShader_);
  programs_.use(vertexShader_.source, pixelShader_.source);
  releaseUnusedTextures();
  bindTextures();
  const RenderState* last = sentState_ ? &*sentState_ : nullptr;  // null after `resetState`
  apply(state, last, samplers_);  // sends the settings that have changed since then
  sentState_ = state;

  const unsigned indexBuffer = indices.upload();
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
  const auto numIndices = static_cast<int>(3 * numTris);
  const std::size_t offsetInBytes = firstIndex * sizeof(std::uint16_t);
  glDrawElements(GL_TRIANGLES, numIndices, GL_UNSIGNED_SHORT, reinterpret_cast<const void*>(offsetInBytes));
}

// Sends a shader's constants to the device if they have changed.
void ManagedContext3D::sendConstants(Shader& shader) {
  if (!shader.hasNewConstants) return;
  shader.hasNewConstants = false;
  const auto sizeInBytes = static_cast<GLsizeiptr>(shader.constants.size() * sizeof(Register));
  glBindBuffer(GL_UNIFORM_BUFFER, shader.constantsBuffer);
  glBufferSubData(GL_UNIFORM_BUFFER, /*offset=*/0, sizeInBytes, shader.constants.data());
}

// Tells OpenGL where the bound vertices contain an attribute. `stream` is its number in the shader.
static void bindAttribute(unsigned stream, const VertexDeclaration::Element& element,
                          std::size_t vertexSize) {
  const auto stride = static_cast<int>(vertexSize);
  const std::size_t offsetInBytes = sizeof(std::uint32_t) * element.offset;
  const auto* offset = reinterpret_cast<const void*>(offsetInBytes);  // OpenGL expects a pointer
  glEnableVertexAttribArray(stream);
  if (element.type == VertexAttributeType::BYTES4) {
    constexpr bool isNormalized = true;  // the shader gets numbers from 0 to 1
    glVertexAttribPointer(stream, 4, GL_UNSIGNED_BYTE, isNormalized, stride, offset);
  } else {
    const int numFloats = static_cast<int>(element.type);  // FLOAT1 is 1, and so on
    glVertexAttribPointer(stream, numFloats, GL_FLOAT, false, stride, offset);
  }
}

// Binds the vertices' attributes to the inputs of the vertex shader. Throws if the shader needs others.
void ManagedContext3D::bindVertices(ManagedVertexBuffer& vertices) {
  const ShaderSource& shader = *vertexShader_.source;
  // The binding is valid as long as neither the shader nor the buffer changes.
  const std::pair<const ShaderSource*, const ManagedVertexBuffer*> shaderAndVertices(&shader, &vertices);
  const bool areBoundAlready = boundVertices_ == shaderAndVertices;
  if (areBoundAlready) return;

  const VertexDeclaration& declaration = vertices.vertexDeclaration;
  for (const auto& [stream, semantic] : shader.attributes) {
    ASSERT(declaration.find(semantic),
           ("cannot find attribute with semantic " + std::string(nameOf(semantic)) +
            " in vertex declaration: " + declaration.toString())
               .c_str());
  }
  if (!makeCurrent()) return;

  const unsigned vertexBuffer = vertices.upload();
  glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
  constexpr unsigned maxShaderAttributes = 8;
  for (unsigned stream = 0; stream < maxShaderAttributes; ++stream) glDisableVertexAttribArray(stream);
  for (const auto& [stream, semantic] : shader.attributes) {
    bindAttribute(stream, *declaration.find(semantic), declaration.vertexSizeInBytes());
  }
  boundVertices_ = shaderAndVertices;
}

// Releases the textures that the pixel shader doesn't read.
void ManagedContext3D::releaseUnusedTextures() {
  for (std::size_t stage = 0; stage < textures_.size(); ++stage) {
    const bool isUsed = runtime::holds(pixelShader_.source->textureStages, stage);
    if (!isUsed) textures_[stage].reset();
  }
}

// Binds the textures that the pixel shader reads. Each of them has a number, its stage.
void ManagedContext3D::bindTextures() {
  for (const std::size_t stage : pixelShader_.source->textureStages) {
    const ManagedTexture& texture = *textures_[stage];
    const unsigned name = texture.glName();
    const bool isBoundAlready = boundTextures_[stage] == name;
    if (isBoundAlready) continue;
    boundTextures_[stage] = name;

    const auto unit = static_cast<unsigned>(stage);
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(texture.cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, name);
    glBindSampler(unit, samplers_[stage]);  // determines how the texture is scaled and repeated
  }
}

// Textures

// The options are for a new texture. One that exists is returned as it is.
template <class Source, class... TextureOptions>
TexturePtr ManagedContext3D::findOrCreateTexture(const Source& source, TextureOptions... options) {
  // Removes the entries of destroyed textures.
  std::erase_if(textureCache_, [](const auto& entry) {
    const auto& [address, texture] = entry;
    return texture.expired();
  });

  // A texture keeps its source alive, so no other source can have the same address.
  std::weak_ptr<ManagedTexture>& cached = textureCache_[source.get()];
  if (TexturePtr known = cached.lock()) return known;
  const auto texture = std::make_shared<ManagedTexture>(*this, source, options...);
  cached = texture;
  return texture;
}

TexturePtr ManagedContext3D::TextureInstance(const std::shared_ptr<const std::string>& container) {
  return findOrCreateTexture(container);
}

TexturePtr ManagedContext3D::TextureInstanceFromBitmapData(const runtime::PicturePtr& picture, bool mipmaps,
                                                           TextureFormat format) {
  return findOrCreateTexture(picture, mipmaps, format);
}

// Returns a single white pixel, with which things without a texture of their own can be drawn.
TexturePtr ManagedContext3D::defaultWhiteTexture() {
  if (!whiteTexture_) {
    constexpr runtime::Picture::Pixel white = 0xFFFFFFFF;
    const auto pixel = std::make_shared<runtime::Picture>(/*width=*/1, /*height=*/1, white);
    whiteTexture_ = std::make_shared<ManagedTexture>(*this, pixel, /*mipmaps=*/false);
  }
  return whiteTexture_;
}

}  // namespace gpu
