#include "runtime/graphics.h"

#include <GLES3/gl3.h>

#include <stdexcept>

namespace runtime {

static unsigned compile(unsigned type, const std::string& code) {
  const unsigned shader = glCreateShader(type);
  const char* text = code.c_str();
  glShaderSource(shader, 1, &text, nullptr);
  glCompileShader(shader);
  return shader;
}

unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader) {
  const unsigned program = glCreateProgram();
  for (const unsigned shader :
       {compile(GL_VERTEX_SHADER, vertexShader), compile(GL_FRAGMENT_SHADER, fragmentShader)}) {
    glAttachShader(program, shader);
    glDeleteShader(shader);  // takes effect when the program is deleted
  }
  glLinkProgram(program);
  int linked = 0;
  glGetProgramiv(program, GL_LINK_STATUS, &linked);
  if (!linked) {
    char why[1000] = "";
    glGetProgramInfoLog(program, sizeof why, nullptr, why);
    glDeleteProgram(program);
    throw std::runtime_error("the graphics driver rejects a shader: " + std::string(why));
  }
  return program;
}

Layer Layer::make(int width, int height, int format) {
  Layer layer;
  glGenTextures(1, &layer.texture);
  glBindTexture(GL_TEXTURE_2D, layer.texture);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
  glGenFramebuffers(1, &layer.frameBuffer);
  glBindFramebuffer(GL_FRAMEBUFFER, layer.frameBuffer);
  for (const int triedFormat : {format, GL_RGBA}) {
    glTexImage2D(GL_TEXTURE_2D, 0, triedFormat, width, height, 0, triedFormat, GL_UNSIGNED_BYTE, nullptr);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, layer.texture, 0);
    if (glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE) break;
  }
  return layer;
}

void Layer::free() const {
  glDeleteFramebuffers(1, &frameBuffer);
  glDeleteTextures(1, &texture);
}

}  // namespace runtime
