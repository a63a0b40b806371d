import { PARTICLES_PER_ROW } from './particle-instances.ts'

// uParticles holds three texels for each particle: its middle and half sizes, its colour in straight alpha, and its
// angle. Six vertices make its square: much faster than instances of so little, above all without a GPU. Particles
// smaller than a pixel are drawn as large as one and the fainter for it, so that they don't flicker. The square reaches
// a pixel farther than the particle, for its smooth border.
export const PARTICLE_VERTEX = `#version 300 es
precision highp float;
uniform highp sampler2D uParticles;
uniform int uFirst;
uniform vec2 uSize;
uniform vec4 uMatrix;
uniform vec2 uTranslation;
uniform float uPixel;
out vec2 vPoint;
out vec4 vColor;
const vec2 CORNERS[6] = vec2[6](
  vec2(-1.0, -1.0), vec2(1.0, -1.0), vec2(-1.0, 1.0), vec2(-1.0, 1.0), vec2(1.0, -1.0), vec2(1.0, 1.0)
);
void main() {
  int index = uFirst + gl_VertexID / 6;
  ivec2 at = ivec2(3 * (index % ${PARTICLES_PER_ROW}), index / ${PARTICLES_PER_ROW});
  vec4 geometry = texelFetch(uParticles, at, 0);
  vec4 color = texelFetch(uParticles, at + ivec2(1, 0), 0);
  float angle = texelFetch(uParticles, at + ivec2(2, 0), 0).r;
  vec2 extent = max(geometry.zw, uPixel * 0.5);
  vec2 corner = CORNERS[gl_VertexID % 6];
  vec2 p = corner * (extent + uPixel);
  vPoint = p / extent;
  vec2 shrunk = geometry.zw / extent;
  vColor = vec4(color.rgb, color.a * shrunk.x * shrunk.y);
  float s = sin(angle);
  float c = cos(angle);
  vec2 q = geometry.xy + vec2(c * p.x - s * p.y, s * p.x + c * p.y);
  vec2 pixel = vec2(uMatrix.x * q.x + uMatrix.z * q.y, uMatrix.y * q.x + uMatrix.w * q.y) + uTranslation;
  gl_Position = vec4(pixel / uSize * 2.0 - 1.0, 0.0, 1.0);
}
`

// vPoint goes from -1 to 1 over the particle. Writes premultiplied colour. Shapes: 0 circle, 1 square, 2 diamond,
// 3 triangle, 4 soft glow, 5 streak, 6 a layer, whose premultiplied picture uSprite holds.
export const PARTICLE_FRAG = `#version 300 es
precision highp float;
uniform int uShape;
uniform sampler2D uSprite;
in vec2 vPoint;
in vec4 vColor;
out vec4 outColor;
vec2 acrossX;
vec2 acrossY;
// How much of the pixel lies behind a border at a distance, whose normal is given.
float behind(float distance, vec2 normal) {
  float width = length(vec2(dot(acrossX, normal), dot(acrossY, normal)));
  return clamp(0.5 - distance / max(width, 1e-4), 0.0, 1.0);
}
void main() {
  acrossX = dFdx(vPoint);
  acrossY = dFdy(vPoint);
  vec2 q = abs(vPoint);
  vec2 towards = vec2(vPoint.x < 0.0 ? -1.0 : 1.0, vPoint.y < 0.0 ? -1.0 : 1.0);
  float radius = length(q);
  float coverage;
  if (uShape == 1 || uShape == 6) coverage = behind(q.x - 1.0, vec2(1.0, 0.0)) * behind(q.y - 1.0, vec2(0.0, 1.0));
  else if (uShape == 2) coverage = behind((q.x + q.y - 1.0) * 0.70710678, towards * 0.70710678);
  else if (uShape == 3) {
    float sides = behind(q.x * 0.8660254 + vPoint.y * 0.5 - 0.5, vec2(towards.x * 0.8660254, 0.5));
    coverage = min(behind(-vPoint.y - 0.8, vec2(0.0, -1.0)), sides);
  } else coverage = behind(radius - 1.0, vPoint / max(radius, 1e-6));
  if (uShape == 4) coverage *= exp(-radius * radius * 4.5);
  float alpha = vColor.a * coverage;
  outColor = uShape == 6 ? texture(uSprite, vPoint * 0.5 + 0.5) * alpha : vec4(vColor.rgb * alpha, alpha);
}
`
