/*
 * Stands in for two OpenGL functions to measure how much area the drawn triangles cover. Linking a
 * program makes it record gl_Position, and a draw call then captures the corners in a temporary
 * buffer while the driver draws as usual. The corners are read back, cut to the target and the
 * scissor rectangle, and their area is added to the shared total. Programs must therefore be
 * linked through the replacement before their draws can be counted. When counting is off, a draw
 * goes straight to the driver.
 */
#include "painted_pixels.h"

#include <GLES3/gl32.h>
#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

bool countsPixels = false;
double paintedPixels = 0;

namespace {

using Corner = std::array<float, 4>;  // gl_Position: x and y are from -1 to 1 across the target

template <class Function>
Function* driversOwn(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// Returns the part of a polygon that is on one side of a vertical or horizontal line.
std::vector<Corner> cut(const std::vector<Corner>& polygon, int axis, float edge, float side) {
  std::vector<Corner> part;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Corner &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
    // Both are distances from the line, positive on the side that is kept. Going from x = 0 to x =
    // 2 with the edge at 1 and side -1 gives 1 and -1, so the crossing lies halfway, at x = 1.
    const float before = (from[axis] - edge) * side, after = (to[axis] - edge) * side;
    if (before >= 0) part.push_back(from);
    if ((before >= 0) == (after >= 0)) continue;
    Corner& crossing = part.emplace_back(from);
    for (const int other : {0, 1}) {
      crossing[other] += (to[other] - from[other]) * before / (before - after);
    }
  }
  return part;
}

double areaOf(const std::vector<Corner>& polygon) {
  double twice = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Corner &one = polygon[i], &next = polygon[(i + 1) % polygon.size()];
    twice += double(one[0]) * next[1] - double(next[0]) * one[1];
  }
  // The sum is negative for corners in clockwise order, so the sign is dropped.
  return std::abs(twice) / 2;
}

void count(const Corner* corners, int number) {
  std::array<int, 4> target, scissor;
  glGetIntegerv(GL_VIEWPORT, target.data());
  glGetIntegerv(GL_SCISSOR_BOX, scissor.data());
  for (int first = 0; first < number; first += 3) {
    std::vector<Corner> polygon(corners + first, corners + first + 3);
    for (const int axis : {0, 1}) {
      // Converts a pixel to the range from -1 to 1: in a target 800 wide that starts at 0, pixel
      // 200 becomes -0.5.
      const auto edge = [&](int pixel) { return 2 * float(pixel - target[axis]) / target[axis + 2] - 1; };
      const bool isCut = glIsEnabled(GL_SCISSOR_TEST);
      polygon = cut(polygon, axis, isCut ? std::max(-1.F, edge(scissor[axis])) : -1, 1);
      polygon = cut(polygon, axis, isCut ? std::min(1.F, edge(scissor[axis] + scissor[axis + 2])) : 1, -1);
    }
    // The whole target measures 2 by 2, so a quarter of the area is the covered share.
    paintedPixels += areaOf(polygon) / 4 * target[2] * target[3];
  }
}

}  // namespace

// Replaces the driver's function, and makes each shader program record the positions that it draws.
extern "C" void glLinkProgram(GLuint program) {
  static const auto link = driversOwn<decltype(glLinkProgram)>("glLinkProgram");
  const char* const place = "gl_Position";
  // The choice of recorded outputs takes effect only at the next link, so it has to come first.
  glTransformFeedbackVaryings(program, 1, &place, GL_INTERLEAVED_ATTRIBS);
  link(program);
}

extern "C" void glDrawElements(GLenum mode, GLsizei number, GLenum type, const void* indices) {
  static const auto draw = driversOwn<decltype(glDrawElements)>("glDrawElements");
  if (!countsPixels) return draw(mode, number, type, indices);
  const auto size = static_cast<GLsizeiptr>(number * sizeof(Corner));
  GLuint corners = 0;
  glGenBuffers(1, &corners);
  glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, corners);
  glBufferData(GL_TRANSFORM_FEEDBACK_BUFFER, size, nullptr, GL_STREAM_READ);
  glBeginTransformFeedback(mode);
  draw(mode, number, type, indices);
  glEndTransformFeedback();
  const void* placed = glMapBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, size, GL_MAP_READ_BIT);
  if (placed) count(static_cast<const Corner*>(placed), number);
  glUnmapBuffer(GL_TRANSFORM_FEEDBACK_BUFFER);
  glDeleteBuffers(1, &corners);
}
