import type { EffectPass } from '../../../document/effects/effect-types.ts'
import { asColor, asNumber, asPoint } from '../catalogue/param-values.ts'
import { acrossCellsGlsl } from './cell-borders-glsl.ts'
import { CELL_NOISE_GLSL } from './cell-noise-glsl.ts'
import { packUniforms } from './pass-conventions.ts'
import { packTransition, progressOf, radians, wipePass } from './wipe-passes.ts'

// Transitions that cut the layer away along an edge.

// 21 the direction, 22 the feather.
const LINEAR_WIPE = `float kept(vec2 p) {
  vec2 way = vec2(cos(U_PARAMS0.y), sin(U_PARAMS0.y));
  float extent = dot(abs(way), U_M1.zw);
  return remaining(dot(p, way) + 0.5 * extent, extent, U_PARAMS0.x, U_PARAMS0.z, pixelSpan(way));
}
`

/** At 90 degrees it goes from left to right. */
export const LINEAR_WIPE_PASS: EffectPass = {
  ...wipePass(
    'linear-wipe',
    LINEAR_WIPE,
    packTransition((params) => [radians(params, 'wipeAngle') - Math.PI / 2, asNumber(params['feather'])]),
  ),
  spansCopies: true,
}

// 21 where it starts, from the bottom by way of the right side, 22 blades, 23 that way, the other way or both, 24, 25
// the centre, 26 the feather as a part of a blade.
const CLOCK_WIPE = `float keptAt(float t, float span) {
  float folded = U_PARAMS0.w > 1.5 ? 2.0 * min(t, 1.0 - t) : U_PARAMS0.w > 0.5 ? 1.0 - t : t;
  return opened(folded, 1.0, 1.0, U_PARAMS0.x, U_PARAMS1.z, span);
}
float kept(vec2 p) {
  p -= U_PARAMS1.xy;
  float radius = max(length(p), 1e-3);
  float t = fract(fract((angleOf(p.yx) - U_PARAMS0.y) / TAU) * U_PARAMS0.z);
  float span = min(pixelSpan(vec2(-p.y, p.x) / radius) * U_PARAMS0.z / (TAU * radius), 1.0);
  // Where a blade begins, the pixel also shows the end of the one before.
  float seam = clamp(0.5 - min(t, 1.0 - t) / span, 0.0, 0.5);
  return mix(keptAt(t, span), keptAt(t < 0.5 ? 1.0 : 0.0, span), seam);
}
`

export const CLOCK_WIPE_PASS = wipePass(
  'clock-wipe',
  CLOCK_WIPE,
  packTransition((params) => {
    const { x, y } = asPoint(params['center'])
    const blades = Math.max(1, asNumber(params['blades'], 12))
    return [radians(params, 'startAngle'), blades, asNumber(params['wipe']), x, y, asNumber(params['feather']) / 100]
  }),
)

export const RADIAL_WIPE_PASS = wipePass(
  'clock-wipe',
  CLOCK_WIPE,
  packTransition((params) => {
    const { x, y } = asPoint(params['center'])
    return [radians(params, 'startAngle'), 1, asNumber(params['wipe']), x, y, asNumber(params['feather']) / 100]
  }),
)

// 21, 22 the centre, 23 points, 24 roundness, 25 the rotation, 26 the feather.
const IRIS_WIPE = `float sizeAt(vec2 p) {
  float part = TAU / max(U_PARAMS0.w, 3.0);
  float turn = mod(angleOf(p) - U_PARAMS1.y, part) - 0.5 * part;
  return length(p) * mix(cos(turn) / cos(0.5 * part), 1.0, clamp(U_PARAMS1.x, 0.0, 1.0));
}
float kept(vec2 p) {
  vec2 center = U_PARAMS0.yz;
  vec2 corner = 0.5 * U_M1.zw;
  float most = max(max(sizeAt(corner - center), sizeAt(-corner - center)),
    max(sizeAt(vec2(corner.x, -corner.y) - center), sizeAt(vec2(-corner.x, corner.y) - center)));
  return opened(sizeAt(p - center), 0.75 * diagonal(), most, U_PARAMS0.x, U_PARAMS1.z, pixelSize());
}
`

export const IRIS_WIPE_PASS = wipePass(
  'iris-wipe',
  IRIS_WIPE,
  packTransition((params) => {
    const { x, y } = asPoint(params['center'])
    const shape = [asNumber(params['points'], 6), asNumber(params['roundness']) / 100, radians(params, 'rotation')]
    return [x, y, ...shape, asNumber(params['feather'])]
  }),
)

// 21 the direction in which the slats lie one after another, 22 their width, 23 the feather.
const VENETIAN_BLINDS = `float kept(vec2 p) {
  vec2 way = vec2(cos(U_PARAMS0.y), sin(U_PARAMS0.y));
  float width = max(U_PARAMS0.z, 2.0);
  float fromMiddle = 2.0 * abs(fract(dot(p, way) / width) - 0.5);
  return opened(fromMiddle, 1.0, 1.0, U_PARAMS0.x, U_PARAMS0.w / width, 2.0 * pixelSpan(way) / width);
}
`

export const VENETIAN_BLINDS_PASS = wipePass(
  'venetian-blinds',
  VENETIAN_BLINDS,
  packTransition((params) => [
    radians(params, 'direction') + Math.PI / 2,
    asNumber(params['width'], 30),
    asNumber(params['feather']),
  ]),
)

// 21 the angle, 22, 23 the centre, 24 width and 25 height of the teeth, 26 the feather.
const ZIGZAG_WIPE = `float kept(vec2 p) {
  vec2 center = U_PARAMS0.zw;
  vec2 q = turned(p - center, -U_PARAMS0.y);
  float width = max(U_PARAMS1.x, 2.0);
  float height = U_PARAMS1.y;
  float teeth = (2.0 * abs(fract(q.x / width) - 0.5) - 0.5) * height;
  float most = farthestFrom(center) + 0.5 * height;
  float span = pixelSize() * length(vec2(1.0, 2.0 * height / width));
  return opened(abs(q.y - teeth), 0.6 * diagonal(), most, U_PARAMS0.x, U_PARAMS1.z, span);
}
`

export const ZIGZAG_WIPE_PASS = wipePass(
  'cc-jaws',
  ZIGZAG_WIPE,
  packTransition((params) => {
    const { x, y } = asPoint(params['center'])
    const teeth = [asNumber(params['toothWidth'], 60), asNumber(params['toothHeight'], 40)]
    return [radians(params, 'direction'), x, y, ...teeth, asNumber(params['feather'], 1)]
  }),
)

// 21 the direction, 22 the width of the steps, 23 how ragged they are, 24 the feather.
const STAIRCASE_WIPE = `${CELL_NOISE_GLSL}float keptInStep(float strip, float along, float extent, float span) {
  float jag = U_PARAMS0.w;
  float delay = cellValue(ivec3(strip, 7, 0)) * jag;
  return remaining(along + 0.5 * extent + delay, extent + jag, U_PARAMS0.x, U_PARAMS1.x, span);
}
float kept(vec2 p) {
  vec2 way = vec2(cos(U_PARAMS0.y), sin(U_PARAMS0.y));
  float extent = dot(abs(way), U_M1.zw);
  float width = max(U_PARAMS0.z, 2.0);
  float along = clamp(dot(p, way), -0.5 * extent, 0.5 * extent);
  float across = dot(p, vec2(-way.y, way.x)) / width;
  float span = pixelSpan(way);
  float strip = floor(across);
  float fromEdge = across - strip;
  float other = clamp(0.5 - min(fromEdge, 1.0 - fromEdge) * width / pixelSpan(vec2(-way.y, way.x)), 0.0, 0.5);
  float here = keptInStep(strip, along, extent, span);
  if (other <= 0.0) return here;
  return mix(here, keptInStep(strip + (fromEdge < 0.5 ? -1.0 : 1.0), along, extent, span), other);
}
`

export const STAIRCASE_WIPE_PASS: EffectPass = {
  ...wipePass(
    'cc-line-sweep',
    STAIRCASE_WIPE,
    packTransition((params) => {
      const steps = [asNumber(params['thickness'], 60), asNumber(params['slant'], 80)]
      return [radians(params, 'direction'), ...steps, asNumber(params['feather'], 1)]
    }),
  ),
  spansCopies: true,
}

// 21, 22 the size of the blocks, 23 the softness.
const CORRUPTION = `${CELL_NOISE_GLSL}float inCell(vec2 cell, vec2 p) {
  return remaining(cellValue(ivec3(cell, 0)), 1.0, U_PARAMS0.x, U_PARAMS0.w, 0.0);
}
${acrossCellsGlsl('float')}float kept(vec2 p) { return acrossCells(p + 0.5 * U_M1.zw, max(U_PARAMS0.yz, 1.0)); }
`

export const CORRUPTION_PASS = wipePass(
  'block-dissolve',
  CORRUPTION,
  packTransition((params) => {
    const size = [asNumber(params['blockWidth'], 16), asNumber(params['blockHeight'], 16)]
    return [...size, asNumber(params['softness']) / 100]
  }),
)

// 21 the size of the tiles, 22 makes them diamonds, 23 the softness. Each begins a little later than its neighbours.
const GRID_DISSOLVE = `${CELL_NOISE_GLSL}float inCell(vec2 cell, vec2 p) {
  float size = max(U_PARAMS0.y, 2.0);
  vec2 fromMiddle = 2.0 * abs(p / size - cell - 0.5);
  float progress = clamp(1.3 * U_PARAMS0.x - 0.3 * cellValue(ivec3(cell, 0)), 0.0, 1.0);
  return opened(1.0 - max(fromMiddle.x, fromMiddle.y), 1.0, 1.0, progress, U_PARAMS0.w, 2.0 * pixelSize() / size);
}
${acrossCellsGlsl('float')}float kept(vec2 p) {
  p += 0.5 * U_M1.zw;
  if (U_PARAMS0.z > 0.5) p = vec2(p.x + p.y, p.y - p.x) * 0.70710678;
  return acrossCells(p, vec2(max(U_PARAMS0.y, 2.0)));
}
`

export const GRID_DISSOLVE_PASS = wipePass(
  'cc-grid-wipe',
  GRID_DISSOLVE,
  packTransition((params) => {
    const isDiamond = asNumber(params['shape']) < 0.5
    return [asNumber(params['tileSize'], 60), Number(isDiamond), asNumber(params['softness'], 10) / 100]
  }),
)

// 21 the softness, 22 inverted. Brighter than white counts as white, or it would never vanish.
const LUMA_DISSOLVE = `float kept(vec2 p) {
  float value = clamp(luma601(texelHere().rgb), 0.0, 1.0);
  return remaining(U_PARAMS0.z > 0.5 ? 1.0 - value : value, 1.0, U_PARAMS0.x, U_PARAMS0.y, 0.0);
}
`

export const LUMA_DISSOLVE_PASS = wipePass(
  'cc-image-wipe',
  LUMA_DISSOLVE,
  packTransition((params) => [asNumber(params['softness'], 10) / 100, asNumber(params['invert'])]),
)

// 12 to 14 the colour of the glow, 21, 22 the centre, 23 the feather, 24 width and 25 intensity of the glow.
const ECLIPSE = `void main() {
  vec2 center = U_PARAMS0.yz;
  float away = distance(toLocal(gl_FragCoord.xy), center);
  float reach = 0.75 * diagonal();
  float hole = frontAt(reach, farthestFrom(center), U_PARAMS0.x);
  float light = exp(-abs(away - hole) / max(U_PARAMS1.x, 1.0)) * smoothstep(0.0, 0.02, U_PARAMS0.x) * U_PARAMS1.y;
  float kept = opened(away, reach, farthestFrom(center), U_PARAMS0.x, U_PARAMS0.w, pixelSize());
  vec4 c = texelHere();
  fragColor = dithered(vec4(c.rgb + U_COLOR1.rgb * light * kept, c.a * kept));
}
`

export const ECLIPSE_PASS = wipePass(
  'cc-light-wipe',
  '',
  (params) =>
    packUniforms((slots) => {
      const { r, g, b } = asColor(params['glowColor'], { r: 1, g: 0.95, b: 0.8, a: 1 })
      const { x, y } = asPoint(params['center'])
      slots.set([r, g, b, 1], 12)
      const glow = [asNumber(params['glowWidth'], 40), asNumber(params['glowIntensity'], 100) / 100]
      slots.set([progressOf(params), x, y, asNumber(params['feather'], 30), ...glow], 20)
    }),
  ECLIPSE,
)
