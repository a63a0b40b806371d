import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { ShapeKind } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { ANGLES_GLSL, COVERAGE_GLSL, PASS_HEAD_GLSL, TO_LOCAL_GLSL } from '../../gpu/pass-glsl.ts'
import { type Drawing, SHOWN_GLSL, isSolid } from './drawing.ts'

export type PlainShapeKind = Exclude<ShapeKind, 'path'>

// Each shape is drawn from its signed distance, in layer pixels and straight alpha. 0 to 5 buffer to layer, 8, 9 size,
// 12 fill, 16 stroke, 20 corner radius, 21 stroke width, 22 points, 23 inner radius, 24 phase in radians.
const HEAD_GLSL = `${PASS_HEAD_GLSL}${SHOWN_GLSL}${TO_LOCAL_GLSL}${ANGLES_GLSL}
const float PI = 3.141592653589793;
`
/** distanceToShape: negative inside. */
const DISTANCE_GLSL = {
  rectangle: `float distanceToShape(vec2 p, vec2 extent) {
  float r = min(U_PARAMS0.x, min(extent.x, extent.y));
  vec2 q = abs(p) - extent + r;
  return length(max(q, 0.0)) + min(max(q.x, q.y), 0.0) - r;
}
`,
  ellipse: `float distanceToShape(vec2 p, vec2 axes) {
  float k0 = length(p / axes);
  float k1 = length(p / (axes * axes));
  return k1 < 1e-5 ? -min(axes.x, axes.y) : k0 * (k0 - 1.0) / k1;
}
`,
  polygon: `float distanceToShape(vec2 at, vec2 extent) {
  vec2 p = turned(at, -U_PARAMS1.x);
  float step = PI / max(3.0, U_PARAMS0.z);
  float a = abs(mod(angleOf(p) + PI / 2.0, 2.0 * step) - step);
  return length(p) * cos(a) - min(extent.x, extent.y) * cos(step);
}
`,
  star: `float distanceToShape(vec2 at, vec2 extent) {
  vec2 p = turned(at, -U_PARAMS1.x);
  float radius = min(extent.x, extent.y);
  float step = PI / max(3.0, U_PARAMS0.z);
  float a = abs(mod(angleOf(p) + PI / 2.0 + step, 2.0 * step) - step);
  vec2 q = length(p) * vec2(cos(a), sin(a));
  vec2 tip = vec2(radius, 0.0);
  vec2 e = radius * clamp(U_PARAMS0.w, 0.05, 0.95) * vec2(cos(step), sin(step)) - tip;
  vec2 w = q - tip;
  if (radius < 1e-6) return length(p);
  float t = clamp(dot(w, e) / dot(e, e), 0.0, 1.0);
  return length(w - e * t) * sign(e.y * w.x - e.x * w.y);
}
`,
}

// within: how much of the pixel lies inside the outline, grown by `reach`.
const WIDE_GLSL = `float d;
// The distance in screen pixels across the edge, however unevenly the layer is scaled.
float gradient;
void measure() {
  d = distanceToShape(toLocal(gl_FragCoord.xy), U_SIZE.xy * 0.5);
  gradient = max(length(vec2(dFdx(d), dFdy(d))), 1e-6);
}
float within(float reach) { return clamp(0.5 - (d - reach) / gradient, 0.0, 1.0); }
`
// Where several edges are near, one distance tells too little: small stars and thin arms would flicker as they move.
const partsGlsl = (parts: number) => `const int PARTS = ${parts};
void measure() {}
float within(float reach) {
  // A thin line that is turned leaves most of its region free.
  float middle = distanceToShape(toLocal(gl_FragCoord.xy), U_SIZE.xy * 0.5);
  vec2 pixel = vec2(length(U_M0.xy), length(U_M0.zw));
  if (middle > max(reach, 0.0) + pixel.x + pixel.y) return 0.0;
  // By the side on which the layer is scaled most, so that no edge is blurred.
  float part = min(pixel.x, pixel.y) / float(PARTS);
  float sum = 0.0;
  for (int i = 0; i < PARTS * PARTS; i++) {
    vec2 aside = (vec2(i % PARTS, i / PARTS) + 0.5) / float(PARTS) - 0.5;
    float d = distanceToShape(toLocal(gl_FragCoord.xy + aside), U_SIZE.xy * 0.5);
    sum += clamp(0.5 - (d - reach) / part, 0.0, 1.0);
  }
  return sum / float(PARTS * PARTS);
}
`
const mainGlsl = (color: string) => `void main() {
  measure();
  float fill = U_COLOR1.a * within(0.0);
  ${color}
}
`
const FILLED_GLSL = mainGlsl('outColor = shown(U_COLOR1.rgb, fill);')
const STROKED_GLSL = mainGlsl(`float reach = 0.5 * U_PARAMS0.y;
  // Also of a line that is finer than a pixel.
  float stroke = U_COLOR2.a * (within(reach) - within(-reach));
  float a = stroke + fill * (1.0 - stroke);
  outColor = shown((U_COLOR2.rgb * stroke + U_COLOR1.rgb * fill * (1.0 - stroke)) / a, a);`)

/** In screen pixels. */
const NARROW = 4
const WITHIN = {
  wide: WIDE_GLSL,
  slender: partsGlsl(4),
  narrow: partsGlsl(8),
}

/** As a share of a shape's size: stars are as narrow as one of their arms. */
function slenderness(kind: PlainShapeKind, points: number, innerRadius: number): number {
  const step = Math.PI / Math.max(3, points)
  return kind === 'star' ? innerRadius * Math.sin(step) : kind === 'polygon' ? Math.cos(step) : 1
}

/** By the narrower side of the shape without its stroke. */
function widthOf(kind: PlainShapeKind, uniforms: PassUniforms): keyof typeof WITHIN {
  const [a, b, c, d] = uniforms as unknown as [number, number, number, number]
  const [width, height] = [Math.abs(uniforms[8]!), Math.abs(uniforms[9]!)]
  const side = Math.min(width * Math.hypot(b, d), height * Math.hypot(a, c))
  const limit = NARROW * Math.abs(a * d - b * c)
  if (side < limit) return 'narrow'
  return side * slenderness(kind, uniforms[22]!, uniforms[23]!) < limit ? 'slender' : 'wide'
}

// Distances are of no use at sharp corners.
const SHARP_RECTANGLE_FRAG = `${PASS_HEAD_GLSL}${SHOWN_GLSL}${TO_LOCAL_GLSL}${COVERAGE_GLSL}
void main() { outColor = shown(U_COLOR1.rgb, U_COLOR1.a * coverage(toLocal(gl_FragCoord.xy), U_SIZE.xy)); }
`

const FILL_FRAG = `${PASS_HEAD_GLSL}${SHOWN_GLSL}
void main() { outColor = shown(U_COLOR1.rgb, 1.0); }
`

/** A rectangle, ellipse, polygon or star with plain colours. Only ellipses carry a stroke. */
export function shapeDrawing(
  kind: PlainShapeKind,
  uniforms: PassUniforms,
  region: Rect | null,
  opaque: Rect | null = null,
): Drawing {
  const hasStroke = uniforms[21]! > 0.01 && uniforms[19]! > 0.001
  const width = widthOf(kind, uniforms)
  const source = HEAD_GLSL + DISTANCE_GLSL[kind] + WITHIN[width] + (hasStroke ? STROKED_GLSL : FILLED_GLSL)
  const key = `shape:${kind}${hasStroke ? ':stroked' : ''}:${width}`
  const drawing = { key, source, uniforms, inputs: [], region, opaque }
  if (isSolid(drawing)) {
    const [red, green, blue] = uniforms.subarray(12, 15) as unknown as [number, number, number]
    return { ...drawing, key: 'shape:fill', source: FILL_FRAG, color: [red, green, blue] }
  }
  const isSharp = kind === 'rectangle' && !(uniforms[20]! > 0)
  return isSharp ? { ...drawing, key: 'shape:sharp', source: SHARP_RECTANGLE_FRAG } : drawing
}
