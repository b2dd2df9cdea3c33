//! entry 3584231070
//! switch USE_DIFFUSE USE_TEX2
//! uniform 3697949316 MAT2X3 0 2 mproj
//! attribute 0 XYZRHW
//! attribute 1 DIFFUSE
//! attribute 2 TEXCOORD0
//! attribute 3 TEXCOORD1
#version 300 es
layout(std140) uniform VertexConstants { vec4 vertexConstants[128]; };
layout(location = 0) in vec4 place;
layout(location = 1) in vec4 diffuse;
layout(location = 2) in vec2 texture1;
layout(location = 3) in vec2 texture2;
out vec4 color;
out vec2 place1;
out vec2 place2;

void main() {
  vec3 point = vec3(place.xy, 1.0);
  // The first row of a texture that is drawn into is its top.
  gl_Position = vec4(dot(vertexConstants[0].xyz, point), -dot(vertexConstants[1].xyz, point), 0.0, 1.0);
#ifdef USE_DIFFUSE
  color = diffuse;
#else
  color = vec4(1.0);
#endif
  place1 = texture1;
  place2 = texture2;
}
