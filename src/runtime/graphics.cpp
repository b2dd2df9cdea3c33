/*
 * Creates shader programs and textures with a frame buffer to draw into them. Compiling isn't
 * checked by itself: an error shows up when the program is linked, and the logs of both shaders
 * and the program then go into one exception. `Layer::make` leaves its texture and frame buffer
 * bound, so callers must bind their own again.
 */
#include "runtime/graphics.h"

#include <GLES3/gl3.h>

#include <stdexcept>

namespace runtime {

static unsigned compileShader(unsigned type, const std::string& code) {
  const unsigned shader = glCreateShader(type);
  const char* text = code.c_str();
  glShaderSource(shader, /*count=*/1, &text, /*lengths=*/nullptr);
  glCompileShader(shader);  // if it fails, the program can't be linked
  return shader;
}

unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader) {
  const unsigned program = glCreateProgram();
  const unsigned shaders[] = {compileShader(GL_VERTEX_SHADER, vertexShader),
                              compileShader(GL_FRAGMENT_SHADER, fragmentShader)};
  for (const unsigned shader : shaders) {
    glAttachShader(program, shader);
    glDeleteShader(shader);  // takes effect when the program is deleted
  }
  glLinkProgram(program);

  int isLinked = 0;
  glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
  if (isLinked) return program;

  std::string error = "the graphics driver rejects a shader: ";
  char messages[1000] = "";
  for (const unsigned shader : shaders) {
    // The shaders still exist here, because they are attached to the program. Each log is cut to
    // the size of the array.
    glGetShaderInfoLog(shader, sizeof messages, /*length=*/nullptr, messages);
    error += messages;
  }
  glGetProgramInfoLog(program, sizeof messages, /*length=*/nullptr, messages);
  error += messages;
  // Also frees the two shaders, so this must come after their logs are read.
  glDeleteProgram(program);
  throw std::runtime_error(error);
}

Layer Layer::make(int width, int height, int format) {
  Layer layer;
  glGenTextures(1, &layer.texture);
  glBindTexture(GL_TEXTURE_2D, layer.texture);
  // The default filter for shrinking uses mipmaps, without which the texture would count as
  // incomplete.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);  // it has no mipmaps
  glGenFramebuffers(1, &layer.frameBuffer);
  glBindFramebuffer(GL_FRAMEBUFFER, layer.frameBuffer);

  const auto reserveMemory = [&](int chosenFormat) {
    // Without pixels, the content is undefined until something is drawn or cleared.
    glTexImage2D(GL_TEXTURE_2D, /*level=*/0, chosenFormat, width, height, /*border=*/0, chosenFormat,
                 GL_UNSIGNED_BYTE, /*pixels=*/nullptr);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, layer.texture, /*level=*/0);
  };
  reserveMemory(format);
  // A rejected format leaves the texture without an image, so the frame buffer is incomplete. The
  // second attempt reuses both objects.
  const bool isSupported = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
  if (!isSupported) reserveMemory(GL_RGBA);  // OpenGL ES 3 guarantees this format
  return layer;
}

// The names are kept, so call this only once for a layer. OpenGL ignores the name 0 of an unused
// one.
void Layer::free() const {
  glDeleteFramebuffers(1, &frameBuffer);
  glDeleteTextures(1, &texture);
}

}  // namespace runtime
