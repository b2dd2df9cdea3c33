//! entry 3584231070
//! switch USE_DIFFUSE USE_TEX2
//! uniform 3940032341 SAMPLER2D 0 1 tex1_sampler
//! stage 0
//! stage 1 USE_TEX2
#version 300 es
precision highp float;
uniform highp sampler2D stage0;  // software drivers are slower at a lower precision
uniform highp sampler2D stage1;
in vec4 color;
in vec2 place1;
in vec2 place2;
out vec4 pixel;

void main() {
  pixel = color * texture(stage0, place1);
#ifdef USE_TEX2
  pixel *= texture(stage1, place2);
#endif
}
