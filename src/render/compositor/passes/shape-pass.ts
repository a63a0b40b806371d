import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { COVERAGE_GLSL, PASS_HEAD_GLSL, TO_LOCAL_GLSL } from '../gpu/pass-glsl.ts'

/** Slot 10 of the pass. */
export const SHAPE_KIND_CODES = { rectangle: 0, ellipse: 1, polygon: 2, star: 3 } as const

// Draws one shape from its signed distance, in layer pixels and straight alpha. 0 to 5 buffer to layer, 8, 9 size,
// 10 kind, 12 fill, 16 stroke, 20 corner radius, 21 stroke width, 22 points, 23 inner radius, 24 phase in radians.
const SHAPE_FRAG = `${PASS_HEAD_GLSL}${TO_LOCAL_GLSL}${COVERAGE_GLSL}
const float PI = 3.141592653589793;
float sdRoundRect(vec2 p, vec2 extent, float radius) {
  float r = min(radius, min(extent.x, extent.y));
  vec2 q = abs(p) - extent + r;
  return length(max(q, 0.0)) + min(max(q.x, q.y), 0.0) - r;
}
float sdEllipse(vec2 p, vec2 axes) {
  float k0 = length(p / axes);
  float k1 = length(p / (axes * axes));
  return k1 < 1e-5 ? -min(axes.x, axes.y) : k0 * (k0 - 1.0) / k1;
}
float sdPolygon(vec2 p, float radius, float points) {
  float step = PI / points;
  float a = abs(mod(atan(p.y, p.x) + PI / 2.0, 2.0 * step) - step);
  return length(p) * cos(a) - radius * cos(step);
}
float sdStar(vec2 p, float radius, float points, float inner) {
  float step = PI / points;
  float a = abs(mod(atan(p.y, p.x) + PI / 2.0 + step, 2.0 * step) - step);
  vec2 q = length(p) * vec2(cos(a), sin(a));
  vec2 tip = vec2(radius, 0.0);
  vec2 e = radius * clamp(inner, 0.05, 0.95) * vec2(cos(step), sin(step)) - tip;
  vec2 w = q - tip;
  float t = clamp(dot(w, e) / dot(e, e), 0.0, 1.0);
  return length(w - e * t) * sign(e.y * w.x - e.x * w.y);
}
float distanceToShape(vec2 p, vec2 extent) {
  if (U_SIZE.z < 0.5) return sdRoundRect(p, extent, U_PARAMS0.x);
  if (U_SIZE.z < 1.5) return sdEllipse(p, extent);
  float c = cos(U_PARAMS1.x);
  float s = sin(U_PARAMS1.x);
  vec2 turned = vec2(c * p.x + s * p.y, c * p.y - s * p.x);
  float radius = min(extent.x, extent.y);
  float points = max(3.0, U_PARAMS0.z);
  return U_SIZE.z < 2.5 ? sdPolygon(turned, radius, points) : sdStar(turned, radius, points, U_PARAMS0.w);
}
void main() {
  vec2 local = toLocal(gl_FragCoord.xy);
  if (U_SIZE.z < 0.5 && U_PARAMS0.x <= 0.0) {
    // Distances are of no use at sharp corners.
    outColor = vec4(U_COLOR1.rgb, U_COLOR1.a * coverage(local, U_SIZE.xy));
    return;
  }
  float d = distanceToShape(local, U_SIZE.xy * 0.5);
  // The distance in screen pixels across the edge, however unevenly the layer is scaled.
  float gradient = max(length(vec2(dFdx(d), dFdy(d))), 1e-6);
  float fill = U_COLOR1.a * clamp(0.5 - d / gradient, 0.0, 1.0);
  if (U_PARAMS0.y <= 0.01 || U_COLOR2.a <= 0.001) {
    outColor = vec4(U_COLOR1.rgb, fill);
    return;
  }
  float stroke = U_COLOR2.a * clamp(0.5 - (abs(d) - U_PARAMS0.y * 0.5) / gradient, 0.0, 1.0);
  float a = stroke + fill * (1.0 - stroke);
  outColor = vec4(a < 1e-5 ? vec3(0.0) : (U_COLOR2.rgb * stroke + U_COLOR1.rgb * fill * (1.0 - stroke)) / a, a);
}
`

/** Draws a rectangle, ellipse, polygon or star with plain colours. */
export function runShape(pass: RunPass, output: RenderTarget, uniforms: PassUniforms, region: Rect | null): void {
  pass(output, 'shape', SHAPE_FRAG, uniforms, [], { region })
}
