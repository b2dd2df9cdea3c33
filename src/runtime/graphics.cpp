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
  const unsigned vertexPart = compileShader(GL_VERTEX_SHADER, vertexShader);
  const unsigned fragmentPart = compileShader(GL_FRAGMENT_SHADER, fragmentShader);
  for (const unsigned shader : {vertexPart, fragmentPart}) {
    glAttachShader(program, shader);
    glDeleteShader(shader);  // takes effect when the program is deleted
  }
  glLinkProgram(program);

  int isLinked = 0;
  glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
  if (!isLinked) {
    char reason[1000] = "";
    glGetProgramInfoLog(program, sizeof reason, nullptr, reason);
    glDeleteProgram(program);
    throw std::runtime_error("the graphics driver rejects a shader: " + std::string(reason));
  }
  return program;
}

Layer Layer::make(int width, int height, int format) {
  Layer layer;
  glGenTextures(1, &layer.texture);
  glBindTexture(GL_TEXTURE_2D, layer.texture);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);  // it has no mipmaps
  glGenFramebuffers(1, &layer.frameBuffer);
  glBindFramebuffer(GL_FRAMEBUFFER, layer.frameBuffer);

  for (const int triedFormat : {format, GL_RGBA}) {
    glTexImage2D(GL_TEXTURE_2D, /*level=*/0, triedFormat, width, height, /*border=*/0, triedFormat,
                 GL_UNSIGNED_BYTE, /*pixels=*/nullptr);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, layer.texture, /*level=*/0);
    const bool isSupported = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    if (isSupported) break;
  }
  return layer;
}

void Layer::free() const {
  glDeleteFramebuffers(1, &frameBuffer);
  glDeleteTextures(1, &texture);
}

}  // namespace runtime
