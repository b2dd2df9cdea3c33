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
  context_.bound_ = {};
}

Resource::~Resource() {
  std::erase(context_.resources_, this);
  // Forgets which vertices and textures are bound, because a new resource may reuse this one's address or
  // OpenGL name.
  context_.boundVertices_ = {};
  context_.bound_ = {};
}

bool Resource::makeCurrent() const { return context_.makeCurrent(); }

ManagedContext3D::ManagedContext3D(runtime::Application& application, Options options)
    : application_(application), options_(options) {
  if (!application_.window()) return;
  device_ = application_.window()->deviceNumber();
  makeCurrent();
  createObjects();
}

ManagedContext3D::~ManagedContext3D() {
  white_.reset();
  textures_ = {};
  if (!application_.window()) return;
  application_.window()->setBackdrop(0);
  if (!makeCurrent()) return;
  freeTargets();
  for (const Program& program : programs_) glDeleteProgram(program.name);
  for (const Stage* stage : {&vertex_, &pixel_}) glDeleteBuffers(1, &stage->buffer);
  glDeleteSamplers(static_cast<int>(samplers_.size()), samplers_.data());
  glDeleteVertexArrays(1, &vertexArray_);
}

// The device

bool ManagedContext3D::makeCurrent() const {
  runtime::Window* window = application_.window();
  if (!window || window->deviceNumber() != device_) return false;
  window->makeCurrent();
  return true;
}

void ManagedContext3D::createObjects() {
  glGenVertexArrays(1, &vertexArray_);
  glGenSamplers(static_cast<int>(samplers_.size()), samplers_.data());
  for (Stage* stage : {&vertex_, &pixel_}) {
    glGenBuffers(1, &stage->buffer);
    glBindBuffer(GL_UNIFORM_BUFFER, stage->buffer);
    glBufferData(GL_UNIFORM_BUFFER, static_cast<GLsizeiptr>(stage->registers.size() * sizeof(Register)),
                 nullptr, GL_DYNAMIC_DRAW);
    stage->changed = true;
  }
}

// Creates everything again after the device was lost. The previous OpenGL names are invalid, or belong to
// other objects now.
void ManagedContext3D::recover() {
  device_ = application_.window()->deviceNumber();
  makeCurrent();
  width_ = height_ = 0;
  drawn_ = shown_ = {};
  samples_ = sampledColor_ = depth_ = 0;
  programs_.clear();
  createObjects();
  for (Resource* resource : resources_) resource->recover();
  if (onRecreated) onRecreated();
}

void ManagedContext3D::freeTargets() {
  drawn_.free();
  shown_.free();
  glDeleteFramebuffers(1, &samples_);
  glDeleteRenderbuffers(1, &sampledColor_);
  glDeleteRenderbuffers(1, &depth_);
}

void ManagedContext3D::resize() {
  const int width = application_.stage.stageWidth(), height = application_.stage.stageHeight();
  if (width_ == width && height_ == height) return;
  freeTargets();
  width_ = width, height_ = height;
  // Multisampled colours can only be copied to the same format.
  const int merged = options_.antialiasing ? GL_RGBA : runtime::blueFirst;
  drawn_ = runtime::Layer::make(width, height, merged);
  shown_ = runtime::Layer::make(width, height, merged);
  glGenFramebuffers(1, &samples_);
  const int samples = options_.antialiasing ? 4 : 0;
  const auto makeBuffer = [&](unsigned& buffer, unsigned format) {
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
  };
  if (options_.antialiasing) makeBuffer(sampledColor_, GL_RGBA8);
  if (options_.depthstencil) makeBuffer(depth_, GL_DEPTH24_STENCIL8);
}

// A frame

void ManagedContext3D::Clear(unsigned selector, runtime::Rgb color, float depth, int stencil) {
  if (!application_.window()) return;
  if (!makeCurrent()) recover();
  resize();
  unsigned target = drawn_.frameBuffer;
  if (options_.antialiasing) {
    target = samples_;
    glBindFramebuffer(GL_FRAMEBUFFER, target);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, sampledColor_);
  }
  glBindFramebuffer(GL_FRAMEBUFFER, target);
  glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depth_);
  resetState();
  glDisable(GL_SCISSOR_TEST);
  glDepthMask(true);
  glStencilMask(255);
  const runtime::Color channels(selector & COLOR ? color : 0);
  glClearColor(channels.red, channels.green, channels.blue, 1);
  glClearDepthf(depth);
  glClearStencil(stencil);
  glClear((selector & COLOR ? GL_COLOR_BUFFER_BIT : 0) | (selector & DEPTH ? GL_DEPTH_BUFFER_BIT : 0) |
          (selector & STENCIL ? GL_STENCIL_BUFFER_BIT : 0));
}

// Resets OpenGL's state, since drawing the stage has changed it after the last frame.
void ManagedContext3D::resetState() {
  sent_.reset();
  bound_ = {};
  program_ = 0;
  boundVertices_ = {};
  glBindVertexArray(vertexArray_);
  for (int stage = 0; stage < 2; ++stage)
    glBindBufferBase(GL_UNIFORM_BUFFER, stage, (stage ? pixel_ : vertex_).buffer);
  glViewport(0, 0, width_, height_);
  glColorMask(true, true, true, true);
}

void ManagedContext3D::Present() {
  if (!makeCurrent()) return;
  if (options_.antialiasing) {
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, drawn_.frameBuffer);
    glBlitFramebuffer(0, 0, width_, height_, 0, 0, width_, height_, GL_COLOR_BUFFER_BIT, GL_NEAREST);
  }
  std::swap(drawn_, shown_);
  Scroll(0, 0);
}

void ManagedContext3D::ClearPart(Target target, const runtime::Frame::Box& part, runtime::Rgb color) {
  ASSERT(!options_.antialiasing && !options_.depthstencil, "only flat pictures are drawn in parts");
  if (!application_.window()) return;
  if (!makeCurrent()) recover();
  resize();
  glBindFramebuffer(GL_FRAMEBUFFER, (target == Target::shown ? shown_ : drawn_).frameBuffer);
  resetState();
  glEnable(GL_SCISSOR_TEST);
  glScissor(part.left, part.top, part.right - part.left, part.bottom - part.top);
  const runtime::Color channels(color);
  glClearColor(channels.red, channels.green, channels.blue, 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

void ManagedContext3D::Scroll(int left, int top) {
  if (makeCurrent()) application_.window()->setBackdrop(shown_.texture, left, top);
}

// Drawing

void ManagedContext3D::SetShaderConstants(ShaderStage shader, std::size_t index,
                                          std::span<const Register> registers) {
  Stage& stage = shader == vertex_shader ? vertex_ : pixel_;
  ASSERT(index + registers.size() <= stage.registers.size());
  std::ranges::copy(registers, stage.registers.begin() + static_cast<std::ptrdiff_t>(index));
  stage.changed = true;
}

void ManagedContext3D::SetShaderMatrixConstant(ShaderStage shader, std::size_t index,
                                               std::span<const double, 16> column_major, MatrixPart part) {
  std::array<Register, 4> columns;
  for (std::size_t i = 0; i < 16; ++i) columns[i / 4][i % 4] = static_cast<float>(column_major[i]);
  SetShaderConstants(shader, index, std::span(columns).first(part == only_3_columns ? 3 : 4));
}

void ManagedContext3D::select(Stage& stage, ShaderSourcePtr source) {
  if (stage.source == source) return;
  stage.source = std::move(source);
  if (!stage.source) return;
  const ShaderStage shader = &stage == &vertex_ ? vertex_shader : pixel_shader;
  for (const auto& [index, registers] : stage.source->constant_blocks) {
    SetShaderConstants(shader, index, registers);
  }
}

void ManagedContext3D::DrawTriangles(ManagedVertexBuffer& vertices, ManagedIndexBuffer& indices,
                                     std::size_t first_index, std::size_t num_tris) {
  ASSERT(vertex_.source && pixel_.source);
  ASSERT(num_tris > 0 && first_index + 3 * num_tris <= indices.elementsNumber());
  for (const std::size_t stage : pixel_.source->stages) {
    ASSERT(textures_[stage], ("sampler " + std::to_string(stage) + " texture not set").c_str());
  }
  bindVertices(vertices);
  if (!makeCurrent()) return;

  vertices.upload();
  for (Stage* stage : {&vertex_, &pixel_}) {
    if (!std::exchange(stage->changed, false)) continue;
    glBindBuffer(GL_UNIFORM_BUFFER, stage->buffer);
    glBufferSubData(GL_UNIFORM_BUFFER, 0, static_cast<GLsizeiptr>(stage->registers.size() * sizeof(Register)),
                    stage->registers.data());
  }
  if (const unsigned wanted = program(); wanted != program_) glUseProgram(program_ = wanted);
  releaseUnusedTextures();
  bindTextures();
  apply(state, sent_ ? &*sent_ : nullptr, samplers_);
  sent_ = state;
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices.upload());
  glDrawElements(GL_TRIANGLES, static_cast<int>(3 * num_tris), GL_UNSIGNED_SHORT,
                 reinterpret_cast<const void*>(first_index * sizeof(std::uint16_t)));
}

void ManagedContext3D::bindVertices(ManagedVertexBuffer& vertices) {
  const std::pair<const ShaderSource*, const ManagedVertexBuffer*> pair(vertex_.source.get(), &vertices);
  if (boundVertices_ == pair) return;
  const VertexDeclaration& declaration = vertices.vertexDeclaration;
  for (const auto& [stream, semantic] : vertex_.source->attributes) {
    ASSERT(declaration.find(semantic),
           ("cannot find attribute with semantic " + std::string(nameOf(semantic)) +
            " in vertex declaration: " + declaration.toString())
               .c_str());
  }
  if (!makeCurrent()) return;
  glBindBuffer(GL_ARRAY_BUFFER, vertices.upload());
  for (unsigned stream = 0; stream < 8; ++stream) glDisableVertexAttribArray(stream);
  for (const auto& [stream, semantic] : vertex_.source->attributes) {
    const VertexDeclaration::Element& element = *declaration.find(semantic);
    const bool bytes = element.type == VertexAttributeType::BYTES4;
    glEnableVertexAttribArray(stream);
    glVertexAttribPointer(stream, bytes ? 4 : static_cast<int>(element.type),
                          bytes ? GL_UNSIGNED_BYTE : GL_FLOAT, bytes,
                          static_cast<int>(declaration.vertexSizeInBytes()),
                          reinterpret_cast<const void*>(4 * std::size_t{element.offset}));
  }
  boundVertices_ = pair;
}

void ManagedContext3D::releaseUnusedTextures() {
  for (std::size_t stage = 0; stage < textures_.size(); ++stage) {
    if (!runtime::holds(pixel_.source->stages, stage)) textures_[stage].reset();
  }
}

void ManagedContext3D::bindTextures() {
  for (const std::size_t stage : pixel_.source->stages) {
    const ManagedTexture& texture = *textures_[stage];
    if (bound_[stage] == texture.native()) continue;
    bound_[stage] = texture.native();
    glActiveTexture(GL_TEXTURE0 + static_cast<unsigned>(stage));
    glBindTexture(texture.cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, texture.native());
    glBindSampler(static_cast<unsigned>(stage), samplers_[stage]);
  }
}

unsigned ManagedContext3D::program() {
  for (const Program& known : programs_) {
    if (known.vertex.lock() == vertex_.source && known.pixel.lock() == pixel_.source) return known.name;
  }
  std::erase_if(programs_, [](const Program& old) {
    const bool ended = old.vertex.expired() || old.pixel.expired();
    if (ended) glDeleteProgram(old.name);
    return ended;
  });
  const unsigned program = runtime::makeProgram(vertex_.source->code, pixel_.source->code);
  programs_.push_back({vertex_.source, pixel_.source, program});
  constexpr const char* pools[]{"VertexConstants", "PixelConstants"};
  for (unsigned i = 0; i < 2; ++i) {
    const unsigned block = glGetUniformBlockIndex(program, pools[i]);
    if (block != GL_INVALID_INDEX) glUniformBlockBinding(program, block, i);
  }
  glUseProgram(program_ = program);
  for (const std::size_t stage : pixel_.source->stages) {
    const std::string name = "stage" + std::to_string(stage);
    glUniform1i(glGetUniformLocation(program, name.c_str()), static_cast<int>(stage));
  }
  return program;
}

// Textures

template <class Source, class... More>
TexturePtr ManagedContext3D::findOrCreate(const Source& source, More... more) {
  std::erase_if(cache_, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<ManagedTexture>& known = cache_[source.get()];
  TexturePtr texture = known.lock();
  if (!texture) known = texture = std::make_shared<ManagedTexture>(*this, source, more...);
  return texture;
}

TexturePtr ManagedContext3D::TextureInstance(const std::shared_ptr<const std::string>& container) {
  return findOrCreate(container);
}

TexturePtr ManagedContext3D::TextureInstanceFromBitmapData(const runtime::PicturePtr& picture, bool mipmaps,
                                                           TextureFormat format) {
  return findOrCreate(picture, mipmaps, format);
}

TexturePtr ManagedContext3D::defaultWhiteTexture() {
  if (!white_) {
    white_ = std::make_shared<ManagedTexture>(*this, std::make_shared<runtime::Picture>(1, 1, ~0u), false);
  }
  return white_;
}

}  // namespace gpu
