/*
 * Finds or links the OpenGL program for a pair of shaders and puts it in use. `use` searches the
 * known programs first; a new pair also triggers the removal of programs whose shaders are gone.
 * Weak pointers let the shaders be destroyed while their programs are still listed.
 */
#include "gpu/shader_programs.h"

#include <GLES3/gl3.h>

#include <string>

#include "runtime/graphics.h"

namespace gpu {

void ShaderPrograms::use(const ShaderSourcePtr& vertex, const ShaderSourcePtr& pixel) {
  const unsigned program = findOrCreate(vertex, pixel);
  // After `forgetUsed`, `used_` is 0, which is no program's name, so the program is selected
  // again.
  if (program == used_) return;
  glUseProgram(program);
  used_ = program;
}

// `name` is the name of the shader's constants in its code.
static void bindConstants(unsigned program, const char* name, ShaderStage bindingPoint) {
  const unsigned block = glGetUniformBlockIndex(program, name);
  const bool hasConstants = block != GL_INVALID_INDEX;
  if (hasConstants) glUniformBlockBinding(program, block, bindingPoint);
}

// Links the shaders. Sets where they find their constants and textures.
static unsigned createProgram(const ShaderSource& vertex, const ShaderSource& pixel) {
  const unsigned program = runtime::makeProgram(vertex.code, pixel.code);
  // The buffer with the constants has to be bound to the same number: 0 for vertices, 1 for
  // pixels.
  bindConstants(program, "VertexConstants", vertex_shader);
  bindConstants(program, "PixelConstants", pixel_shader);

  glUseProgram(program);  // since glUniform1i changes the program in use
  for (const std::size_t stage : pixel.textureStages) {
    const std::string nameInShader = "stage" + std::to_string(stage);
    // Stage 3 is the sampler "stage3". If the linker dropped it, the location is -1, which
    // glUniform1i ignores.
    const int location = glGetUniformLocation(program, nameInShader.c_str());
    glUniform1i(location, static_cast<int>(stage));
  }
  return program;
}

unsigned ShaderPrograms::findOrCreate(const ShaderSourcePtr& vertex, const ShaderSourcePtr& pixel) {
  for (const Program& known : programs_) {
    // A destroyed shader gives null here, so its entry can't match a new shader at the same
    // address.
    const bool hasVertexShader = known.vertex.lock() == vertex;
    if (hasVertexShader && known.pixel.lock() == pixel) return known.name;
  }

  deleteUnneeded();
  const unsigned program = createProgram(*vertex, *pixel);
  programs_.push_back({vertex, pixel, program});
  return program;
}

// Deletes the programs whose shaders no longer exist.
void ShaderPrograms::deleteUnneeded() {
  std::erase_if(programs_, [](const Program& program) {
    const bool isUnneeded = program.vertex.expired() || program.pixel.expired();
    if (isUnneeded) glDeleteProgram(program.name);
    return isUnneeded;
  });
}

void ShaderPrograms::free() {
  for (const Program& program : programs_) glDeleteProgram(program.name);
  programs_.clear();
}

void ShaderPrograms::forget() {
  programs_.clear();
  // A new device may give out the same names again, and `use` would then skip a program that isn't
  // selected.
  used_ = 0;
}

}  // namespace gpu
