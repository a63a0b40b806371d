import { clamp } from '../../../base/clamp.ts'
import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asColor, asFinite, asNumber, asPoint } from '../catalogue/param-values.ts'
import { IN_RANGE_GLSL } from './color-models-glsl.ts'
import { GENERATED_PICTURE_GLSL } from './generated-picture-glsl.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms } from './pass-conventions.ts'

// 12 to 15 the colour; 21 fills the cells, 22 the opacity, 23 the blend mode, 24, 25 a crossing of lines, 26 the angle
// in radians, 28, 29 the size of a cell, 30 and 31 the width of a line and of its soft edge.
const GRID_FRAG = `// How much of a pixel lies on lines of a width, at every multiple of the cell.
float lineLength(float x, float cell, float width) { return floor(x / cell) * width + min(mod(x, cell), width); }
float lineShare(float x, float cell, float width, float pixel) {
  x += 0.5 * width;
  return (lineLength(x + 0.5 * pixel, cell, width) - lineLength(x - 0.5 * pixel, cell, width)) / pixel;
}
float gridAt(vec2 p) {
  vec2 cell = max(U_PARAMS2.xy, 1.0);
  vec2 pixel = vec2(length(vec2(dFdx(p.x), dFdy(p.x))), length(vec2(dFdx(p.y), dFdy(p.y))));
  float border = U_PARAMS2.z;
  if (border < 0.001) return 0.0;
  if (U_PARAMS2.w <= max(pixel.x, pixel.y)) {
    vec2 width = min(vec2(border), cell);
    pixel = max(pixel, 1e-4);
    float across = lineShare(p.x, cell.x, width.x, pixel.x);
    return 1.0 - (1.0 - across) * (1.0 - lineShare(p.y, cell.y, width.y, pixel.y));
  }
  vec2 q = mod(p, cell);
  q = min(q, cell - q);
  return 1.0 - smoothstep(0.5 * (border - U_PARAMS2.w), 0.5 * (border + U_PARAMS2.w), min(q.x, q.y));
}
void main() {
  vec4 base = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec2 d = toLocal(gl_FragCoord.xy) - U_PARAMS1.xy;
  vec2 turn = vec2(cos(U_PARAMS1.z), sin(U_PARAMS1.z));
  float lines = gridAt(vec2(d.x * turn.x + d.y * turn.y, d.y * turn.x - d.x * turn.y));
  if (U_PARAMS0.y > 0.5) lines = 1.0 - lines;
  float alpha = clamp(lines * U_PARAMS0.z * U_COLOR1.a, 0.0, 1.0);
  fragColor = vec4(U_COLOR1.rgb, alpha);
  if (U_PARAMS0.w < 0.5) return;
  vec3 colour = inRangeOf(base.rgb, basicBlend(U_COLOR1.rgb, base.rgb, U_PARAMS0.w - 1.0));
  fragColor = laidOver(vec4(U_COLOR1.rgb, alpha), base, colour);
}
`

const GRID_GLSL = `${EFFECT_PRELUDE_GLSL}${IN_RANGE_GLSL}${GENERATED_PICTURE_GLSL}${GRID_FRAG}`

/** Grids of older projects have other parameters. */
function cellSize(params: EvaluatedParams): Readonly<Vec2> {
  const size = asFinite(params['size'], NaN)
  if (!Number.isNaN(size)) return { x: clamp(size, 1, 4000), y: clamp(size, 1, 4000) }
  if (!['sizeFrom', 'width', 'height'].some((id) => params[id] !== undefined)) return { x: 64, y: 64 }
  const from = asNumber(params['sizeFrom'])
  if (from < 0.5) {
    const [corner, anchor] = [asPoint(params['corner'], { x: 96, y: 72 }), asPoint(params['anchor'])]
    return { x: Math.abs(corner.x - anchor.x), y: Math.abs(corner.y - anchor.y) }
  }
  const width = asNumber(params['width']) || 32
  return { x: width, y: from < 1.5 ? width : asNumber(params['height']) || 24 }
}

export const GRID_PASS: EffectPass = {
  key: 'grid',
  glsl: GRID_GLSL,
  uniforms: (params) =>
    packUniforms((slots) => {
      const { r, g, b, a } = asColor(params['color'], { r: 1, g: 1, b: 1, a: 1 })
      const anchor = asPoint(params['anchor'])
      const cell = cellSize(params)
      const angle = ((asFinite(params['rotation']) % 360) * Math.PI) / 180
      slots.set([r, g, b, a], 12)
      slots.set([asNumber(params['invert']), asNumber(params['opacity'], 100) / 100, asNumber(params['blend'])], 21)
      slots.set([anchor.x, anchor.y, angle], 24)
      slots.set([cell.x, cell.y, Math.max(0, asNumber(params['border'])), Math.max(0, asNumber(params['feather']))], 28)
    }),
}
