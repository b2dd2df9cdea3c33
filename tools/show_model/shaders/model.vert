//! entry 1
//! switch SKINNED MORPHED
//! attribute 0 POSITION
//! attribute 1 NORMAL !MORPHED
//! attribute 2 TEXCOORD0
//! attribute 3 BLENDWEIGHT SKINNED
//! attribute 4 BLENDINDICES0 SKINNED
//! attribute 5 NORMALQ MORPHED
//! attribute 6 POSITION2 MORPHED
//! attribute 7 NORMALQ2 MORPHED
#version 300 es
// Matrices by their first constant, column by column: 0 to the screen, 4 to the world, 7 for normals, 10 for the
// texture. 12 contains the weights of an animation's frame and the next one. From 14 on, each bone of the chunk has
// three constants.
layout(std140) uniform VertexConstants { vec4 vertexConstants[128]; };
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 texture1;
layout(location = 3) in float weight;
layout(location = 4) in vec4 bones;
layout(location = 5) in vec4 normalq;
layout(location = 6) in vec3 position2;
layout(location = 7) in vec4 normalq2;
out vec3 place;
out vec3 facing;
out vec2 coordinates;

vec3 through(vec4 v, int first) {
  return vec3(dot(v, vertexConstants[first]), dot(v, vertexConstants[first + 1]),
              dot(v, vertexConstants[first + 2]));
}

int bone(float part) { return 14 + 3 * min(int(part * 255.0 + 0.5), 37); }

void main() {
  vec4 point = vec4(position, 1.0);
  vec3 direction = normal;
#ifdef MORPHED
  vec2 shares = vertexConstants[12].xy;
  point.xyz = position * shares.x + position2 * shares.y;
  direction = (normalq.xyz * shares.x + normalq2.xyz * shares.y) * 2.0 - 1.0;
#endif
#ifdef SKINNED
  point.xyz = through(point, bone(bones.x)) * weight + through(point, bone(bones.y)) * (1.0 - weight);
  direction = through(vec4(direction, 0.0), bone(bones.x)) * weight +
              through(vec4(direction, 0.0), bone(bones.y)) * (1.0 - weight);
#endif
  place = through(point, 4);
  facing = through(vec4(direction, 0.0), 7);
  coordinates = vec2(dot(vec3(texture1, 1.0), vertexConstants[10].xyz),
                     dot(vec3(texture1, 1.0), vertexConstants[11].xyz));
  vec4 shown = vec4(through(point, 0), dot(point, vertexConstants[3]));
  // Depths range from 0 to 1, and the first row of a texture that is drawn into is its top.
  gl_Position = vec4(shown.x, -shown.y, 2.0 * shown.z - shown.w, shown.w);
}
