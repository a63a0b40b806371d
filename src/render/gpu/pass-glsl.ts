// What the engine's fragment shaders start with, and the helpers that they share.

/**
 * Precision, the uniform block with its names, and where the composition's corner lies in the buffer; follows the version
 * line.
 */
export const UBLOCK_PRELUDE_GLSL = `precision highp float;
precision highp int;
precision highp sampler2D;
uniform vec4 uBlock[8];
uniform vec2 uOrigin;
#define U_M0 uBlock[0]
#define U_M1 uBlock[1]
#define U_SIZE uBlock[2]
#define U_COLOR1 uBlock[3]
#define U_COLOR2 uBlock[4]
#define U_PARAMS0 uBlock[5]
#define U_PARAMS1 uBlock[6]
#define U_PARAMS2 uBlock[7]
`

/** The start of every engine pass: version line, uniforms, the three inputs and the output. */
export const PASS_HEAD_GLSL = `#version 300 es
${UBLOCK_PRELUDE_GLSL}
uniform sampler2D uTex0;
uniform sampler2D uTex1;
uniform sampler2D uTex2;
out vec4 outColor;
`

/** toLocal: a buffer position in layer pixels; slots 0 to 5 hold the inverse of the layer's buffer matrix. */
export const TO_LOCAL_GLSL = `vec2 toLocal(vec2 p) {
  return vec2(U_M0.x * p.x + U_M0.z * p.y + U_M1.x, U_M0.y * p.x + U_M0.w * p.y + U_M1.y);
}
`

/** fromLocal: the way back; far outside when there is none. */
export const FROM_LOCAL_GLSL = `vec2 fromLocal(vec2 q) {
  vec2 r = q - U_M1.xy;
  float det = U_M0.x * U_M0.w - U_M0.z * U_M0.y;
  if (abs(det) < 1e-12) return vec2(-1e6);
  return vec2(U_M0.w * r.x - U_M0.z * r.y, U_M0.x * r.y - U_M0.y * r.x) / det;
}
`

/**
 * coverage: how much of one screen pixel lies on the layer's rectangle, so that turned and shifted layers have smooth
 * borders and aligned ones exact borders.
 */
export const COVERAGE_GLSL = `float coverage(vec2 local, vec2 size) {
  vec2 pixel = max(vec2(length(vec2(dFdx(local.x), dFdy(local.x))), length(vec2(dFdx(local.y), dFdy(local.y)))), 1e-6);
  vec2 overlap = min(local + pixel * 0.5, size * 0.5) - max(local - pixel * 0.5, size * -0.5);
  vec2 share = clamp(overlap / pixel, 0.0, 1.0);
  return share.x * share.y;
}
`

/** turned: a place turned round the origin, in radians. angleOf: the angle of a place, which GPUs leave open at 0. */
export const ANGLES_GLSL = `vec2 turned(vec2 p, float angle) {
  return vec2(p.x * cos(angle) - p.y * sin(angle), p.x * sin(angle) + p.y * cos(angle));
}
float angleOf(vec2 p) { return p == vec2(0.0) ? 0.0 : atan(p.y, p.x); }
`

/** Averages and stacks work on premultiplied colour; buffers hold straight alpha. */
export const ALPHA_GLSL = `vec4 premultiplied(vec4 c) { return vec4(c.rgb * c.a, c.a); }
vec4 straight(vec4 c) { return c.a > 1e-5 ? vec4(c.rgb / c.a, c.a) : vec4(0.0); }
`

/**
 * Reads a straight-alpha picture between its texels. The filter of the GPU would mix the colour of transparent texels
 * into every edge; this weights each of the four by its alpha. Positions are pixels, texel centres at half-integers,
 * and the border texel repeats outside. `samplePremultiplied` gives a summand for averages; `sampleStraight` the colour
 * as passes write it, and on a centre the very texel, with the colour that it has while transparent.
 */
export const SAMPLE_STRAIGHT_GLSL = `${ALPHA_GLSL}
vec4 sampleWeighted(sampler2D image, vec2 position, out vec4 first, out vec2 f) {
  ivec2 last = textureSize(image, 0) - 1;
  vec2 corner = clamp(position - 0.5, vec2(-1.0), vec2(last) + 1.0);
  vec2 cell = floor(corner);
  f = corner - cell;
  ivec2 low = clamp(ivec2(cell), ivec2(0), last);
  ivec2 high = clamp(ivec2(cell) + 1, ivec2(0), last);
  first = texelFetch(image, low, 0);
  if (f.x < 1e-3 && f.y < 1e-3) return premultiplied(first);
  vec4 top = mix(premultiplied(first), premultiplied(texelFetch(image, ivec2(high.x, low.y), 0)), f.x);
  vec4 bottom = mix(premultiplied(texelFetch(image, ivec2(low.x, high.y), 0)), premultiplied(texelFetch(image, high, 0)), f.x);
  return mix(top, bottom, f.y);
}
vec4 samplePremultiplied(sampler2D image, vec2 position) {
  vec4 first;
  vec2 f;
  return sampleWeighted(image, position, first, f);
}
vec4 sampleStraight(sampler2D image, vec2 position) {
  vec4 first;
  vec2 f;
  vec4 mean = sampleWeighted(image, position, first, f);
  return f.x < 1e-3 && f.y < 1e-3 ? first : straight(mean);
}
`

/** A shader that goes on once it has its result, which `ending` finds in the variable that it is given the name of. */
export function continuedGlsl(glsl: string, declarations: string, ending: (result: string) => string): string {
  const result = /\bout vec4 (\w+);/.exec(glsl)![1]!
  return `${glsl.replace('void main()', 'void drawResult()')}${declarations}void main() {
  drawResult();
  ${ending(result)}
}
`
}

const vertexGlsl = (head: string, body: string) => `#version 300 es
uniform vec2 uCorners[4];
${head}void main() {
  vec2 whole = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4.0 - 1.0;
  gl_Position = vec4(gl_VertexID < 4 ? whole : uCorners[gl_VertexID & 3], 0.0, 1.0);
${body}}
`
/** Without any vertex data: one triangle over the whole viewport, or from vertex 4 on a strip through `uCorners`. */
export const VERTEX_GLSL = vertexGlsl('', '')

/**
 * The same for passes that hand their fragments more than a place: what changes evenly over the target costs least when
 * it is worked out here. `at` is the corner in the target's pixels.
 */
export const placedVertexGlsl = (head: string, body: string) =>
  vertexGlsl(
    `${UBLOCK_PRELUDE_GLSL}uniform vec2 uTargetSize;
uniform sampler2D uTex0;
${head}`,
    `  vec2 at = (gl_Position.xy * 0.5 + 0.5) * uTargetSize;
${body}`,
  )
