//! entry 1
//! switch TEXTURED GROUND
//! stage 0 TEXTURED
#version 300 es
precision highp float;
layout(std140) uniform PixelConstants { vec4 pixelConstants[28]; };
uniform sampler2D stage0;
in vec3 place;
in vec3 facing;
in vec2 coordinates;
out vec4 pixel;

void main() {
#if defined(GROUND) && defined(TEXTURED)
  if (texture(stage0, coordinates).a < 0.5) discard;
#endif
#ifdef GROUND
  // 0 is the ground's colour, 1 the colour into which it fades with the distance, completely at the radius w.
  float distant = smoothstep(0.25, 1.0, length(place.xz) / pixelConstants[1].w);
  pixel = vec4(mix(pixelConstants[0].rgb, pixelConstants[1].rgb, distant), 1.0);
#else
  vec3 diffuse = pixelConstants[4].rgb;
#ifdef TEXTURED
  vec4 drawn = texture(stage0, coordinates);
  if (drawn.a < 0.5) discard;
  diffuse *= drawn.rgb / drawn.a;
#endif
  vec3 normal = normalize(facing), eye = normalize(pixelConstants[7].xyz - place);
  if (pixelConstants[7].w > 0.0 && dot(normal, eye) < 0.0) normal = -normal;  // the back of a cloth
  vec3 light = pixelConstants[0].xyz;
  float lit = smoothstep(-0.1, 1.0, dot(normal, light));
  vec3 sky = mix(pixelConstants[3].rgb, pixelConstants[2].rgb, normal.y * 0.5 + 0.5);
  vec3 color = diffuse * (sky + pixelConstants[1].rgb * lit) + pixelConstants[6].rgb;
  float shine = pow(max(dot(normal, normalize(light + eye)), 0.0), max(pixelConstants[5].w, 1.0));
  color += pixelConstants[5].rgb * shine * lit;
  float edge = pow(1.0 - max(dot(normal, eye), 0.0), 3.0);
  color += pixelConstants[8].rgb * edge;
  pixel = vec4(color, 1.0);
#endif
}
