// Draws a background below the display tree, with custom shaders, in the window's OpenGL context. Its buffers
// and textures are restored if the graphics device is lost. Without a display everything works except
// drawing.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "gpu/frame_buffers.h"
#include "gpu/managed_buffer.h"
#include "gpu/render_state.h"
#include "gpu/shader_constants.h"
#include "gpu/shader_programs.h"
#include "gpu/texture_cache.h"
#include "gpu/texture_stages.h"
#include "gpu/vertex_array.h"
#include "runtime/application.h"
#include "runtime/frame.h"
#include "runtime/window.h"

namespace gpu {

class ManagedContext3D {
 public:
  using Options = FrameBuffers::Options;
  explicit ManagedContext3D(runtime::Application& application, Options options);
  explicit ManagedContext3D(runtime::Application& application) : ManagedContext3D(application, Options()) {}
  // All resources have to be destroyed first.
  ~ManagedContext3D();
  ManagedContext3D(const ManagedContext3D&) = delete;

  TextureCache textures{*this};

  std::function<void()> onRecreated;  // called after the device was lost and everything has been restored

  bool isLost() const {  // whether the device was lost; the next frame restores everything
    const runtime::Window* window = application_.window();
    return window && window->deviceNumber() != deviceNumber_;
  }

  // A frame begins with Clear and ends with Present, which shows it beneath the stage until the next one. In
  // between, nothing else may draw in the window's context.
  enum ClearMask : unsigned { COLOR = 1, DEPTH = 2, STENCIL = 4, ALL = 7 };
  void Clear(unsigned selector = ALL, runtime::Rgb color = 0, float depth = 1, int stencil = 0);
  void Present();

  // Clears a part of the next frame or of the shown one, so that only this part has to be drawn again. Use
  // this instead of Clear. The next frame can be drawn in several steps before Present. Both frames are lost
  // if the device was lost or the stage's size has changed.
  using Target = FrameBuffers::Target;
  void ClearPart(Target target, const runtime::Frame::Box& part, runtime::Rgb color);
  void Scroll(int left, int top);  // moves the shown frame, see Window::setBackdrop

  // Settings for the next draws. They stay until they are changed, except for textures: each draw releases
  // those that its pixel shader doesn't use.
  RenderState state;
  void SetVertexShader(ShaderSourcePtr source) { select(vertex_shader, std::move(source)); }
  void SetPixelShader(ShaderSourcePtr source) { select(pixel_shader, std::move(source)); }
  void SetShaderConstants(ShaderStage shader, std::size_t index, std::span<const Register> registers);
  // Sets a shader's constants to a matrix, column by column. Only projections need the fourth column.
  enum MatrixPart { all_columns, only_3_columns };
  void SetShaderMatrixConstant(ShaderStage shader, std::size_t index, std::span<const double, 16> columnMajor,
                               MatrixPart part);
  void SetTextureAt(std::size_t stage, TexturePtr texture) { stages_.set(stage, std::move(texture)); }
  void DrawTriangles(ManagedVertexBuffer& vertices, ManagedIndexBuffer& indices, std::size_t firstIndex,
                     std::size_t numTris);

  std::size_t numResources() const { return resources_.size(); }

 private:
  friend class Resource;
  struct Shader {
    ShaderConstants constants;
    ShaderSourcePtr source = {};
  };

  bool makeCurrent() const;
  void createObjects();
  void recover();
  void forgetBindings();
  bool prepareFrame(Target target);
  Shader& shaderOf(ShaderStage stage) { return stage == vertex_shader ? vertexShader_ : pixelShader_; }
  void select(ShaderStage stage, ShaderSourcePtr source);

  runtime::Application& application_;
  const Options options_;
  int deviceNumber_ = 0;  // the window gets another number if its device is lost
  std::vector<Resource*> resources_;

  // The objects on the device
  FrameBuffers frames_;
  ShaderPrograms programs_;
  Shader vertexShader_{ShaderConstants(vertexRegisters)}, pixelShader_{ShaderConstants(pixelRegisters)};
  VertexArray vertexArray_;
  TextureStages stages_;

  std::optional<RenderState> sentState_;  // OpenGL's current state; not set at the beginning of a frame
};

}  // namespace gpu
