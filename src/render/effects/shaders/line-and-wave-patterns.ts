import { GENERATED_PICTURE_GLSL } from './generated-picture-glsl.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { angleOf, bounded, colorWithAlpha, placeOf } from './pattern-param-values.ts'

// Hex Grid, Wave Texture and Scribble.

const BLACK = { r: 0, g: 0, b: 0, a: 1 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

// 12 to 15 the colour, 20 the cell size, 21 width of the lines, 22 feather, 23 the angle, 24, 25 the anchor,
// 26 inverted, 27 the opacity, 28 the blend mode: 0 replaces the layer.
const HEX_GRID_FRAG = `${GENERATED_PICTURE_GLSL}float distanceToLine(vec2 p, float size) {
  // Two lattices of rectangles, one moved by half a cell, are the middles of all hexagons.
  vec2 period = size * vec2(1.0, 1.73205081);
  vec2 a = mod(p + 0.5 * period, period) - 0.5 * period;
  vec2 b = mod(p, period) - 0.5 * period;
  vec2 q = abs(dot(a, a) < dot(b, b) ? a : b);
  return max(0.0, 0.5 * size - max(q.x, dot(q, vec2(0.5, 0.8660254))));
}
void main() {
  float size = U_PARAMS0.x;
  float border = U_PARAMS0.y;
  float pixel = pixelSize();
  float soft = 0.5 * max(U_PARAMS0.z, pixel);
  float away = distanceToLine(turned(toLocal(gl_FragCoord.xy) - U_PARAMS1.xy, -U_PARAMS0.w), size);
  float line = (1.0 - smoothstep(0.5 * border - soft, 0.5 * border + soft, away)) * min(1.0, border / pixel);
  // Cells as small as pixels are as grey as they would be on average.
  float open = max(0.0, 1.0 - border / size);
  line = mix(line, 1.0 - open * open, smoothstep(0.35, 0.7, pixel / size));
  if (U_PARAMS1.z > 0.5) line = 1.0 - line;
  vec4 grid = vec4(U_COLOR1.rgb, line * U_PARAMS1.w * U_COLOR1.a);
  vec4 layer = texelHere();
  vec3 blended = inRangeOf(layer.rgb, basicBlend(grid.rgb, layer.rgb, U_PARAMS2.x - 1.0));
  fragColor = U_PARAMS2.x < 0.5 ? grid : laidOver(grid, layer, blended);
}
`

export const HEX_GRID_PASS = layerPicturePass('hex-grid', HEX_GRID_FRAG, {
  uniforms: (params) =>
    packUniforms((slots) => {
      const { x, y } = placeOf(params, 'anchor')
      slots.set(colorWithAlpha(params, 'color', WHITE), 12)
      const lines = [bounded(params, 'border', 3, 0, 500), bounded(params, 'feather', 0, 0, 200)]
      slots.set([bounded(params, 'size', 64, 1, 4000), ...lines, angleOf(params, 'rotation'), x, y], 20)
      slots[26] = bounded(params, 'invert', 0, 0, 1)
      slots[27] = bounded(params, 'opacity', 100, 0, 100) / 100
      slots[28] = Math.round(bounded(params, 'blend', 0, 0, 7))
    }),
})

// 12 to 15 and 16 to 19 the colours, 20 the scale, 21 rings, 23 the profile, 24 distortion, 25 octaves of it and a part
// of one more, 26 its scale, 27 its roughness, 28 the phase in waves, 29 the angle, 30, 31 the centre.
const WAVE_TEXTURE_FRAG = `float cellTone(vec2 cell) {
  vec3 h = fract(cell.xyx * 0.1031);
  h += dot(h, h.yzx + 33.33);
  return fract((h.x + h.y) * h.z);
}
float softNoise(vec2 p) {
  vec2 i = floor(p);
  vec2 s = smoothstep(0.0, 1.0, p - i);
  vec2 line = mix(vec2(cellTone(i), cellTone(i + vec2(0, 1))), vec2(cellTone(i + vec2(1, 0)), cellTone(i + 1.0)), s.x);
  return mix(line.x, line.y, s.y);
}
float distortion(vec2 p) {
  if (U_PARAMS1.x <= 0.0) return 0.0;
  p *= U_PARAMS1.z;
  float sum = softNoise(p);
  float weight = 1.0;
  float weights = 1.0;
  for (float i = 0.0; i < U_PARAMS1.y; i++) {
    p = 2.0 * p + vec2(17.1, 9.2);
    weight *= U_PARAMS1.w;
    float share = weight * min(U_PARAMS1.y - i, 1.0);
    sum += softNoise(p) * share;
    weights += share;
  }
  return (sum / weights - 0.5) * U_PARAMS1.x;
}
float sawArea(float t) { return 0.5 * (floor(t) + fract(t) * fract(t)); }
void main() {
  vec2 p = turned((toLocal(gl_FragCoord.xy) - U_PARAMS2.zw) / (8.0 * U_PARAMS0.x), -U_PARAMS2.y);
  float cycle = (U_PARAMS0.y > 0.5 ? length(p) : p.x) + distortion(p) + U_PARAMS2.x;
  float pixel = max(fwidth(cycle), 1e-5);
  float tone = 0.5 - 0.5 * cos(TAU * cycle);
  if (U_PARAMS0.w > 1.5) tone = 1.0 - abs(2.0 * fract(cycle) - 1.0);
  else if (U_PARAMS0.w > 0.5) {
    // The mean over the pixel, since each wave ends with a jump. Counting from the last one keeps it exact.
    float at = fract(cycle);
    float reach = U_PARAMS0.y > 0.5 ? max(min(0.5 * pixel, length(p)), 1e-5) : 0.5 * pixel;
    tone = (sawArea(at + reach) - sawArea(at - reach)) / (2.0 * reach);
  }
  tone = mix(clamp(tone, 0.0, 1.0), 0.5, smoothstep(0.25, 1.0, pixel));
  fragColor = dithered(straight(mix(premultiplied(U_COLOR1), premultiplied(U_COLOR2), tone)));
}
`

export const WAVE_TEXTURE_PASS = layerPicturePass('wave-texture', WAVE_TEXTURE_FRAG, {
  uniforms: (params) =>
    packUniforms((slots) => {
      const { x, y } = placeOf(params, 'center')
      slots.set(colorWithAlpha(params, 'colorA', BLACK), 12)
      slots.set(colorWithAlpha(params, 'colorB', WHITE), 16)
      slots.set([bounded(params, 'scale', 5, 0.01, 100), Math.round(bounded(params, 'type', 0, 0, 1))], 20)
      slots.set([Math.round(bounded(params, 'profile', 0, 0, 2)), bounded(params, 'distortion', 0, 0, 100)], 23)
      const detail = [bounded(params, 'detail', 2, 0, 8), bounded(params, 'detailScale', 1, 0.01, 20)]
      slots.set([...detail, bounded(params, 'roughness', 0.5, 0, 1)], 25)
      slots.set([angleOf(params, 'phase') / (2 * Math.PI), angleOf(params, 'rotation'), x, y], 28)
    }),
})

// 20 the distance of the strokes, 21 their width, 22 the angle, 23 how much they wobble, 24 how dry the chalk is,
// 25 how much is drawn, 26 the evolution, 27 the seed.
const SCRIBBLE_FRAG = `float grainAt(vec2 cell) {
  vec3 h = fract(cell.xyx * 0.1031 + U_PARAMS1.w * 0.001);
  h += dot(h, h.yzx + 33.33);
  return fract((h.x + h.y) * h.z);
}
float chalkIn(vec2 cell) {
  return smoothstep(0.08, 0.75, grainAt(floor(1.5 * cell + 0.75 + 1.0 / 64.0) + floor(U_PARAMS1.z * 5.0)));
}
// The mean of the layer's pixels that this one covers, so that the grain moves evenly with the layer.
float chalkAt(vec2 place) {
  vec2 size = vec2(min(pixelSize(), 1.0));
  // The pixels of layers of an odd size begin half a pixel from the middle.
  vec2 corner = place + 0.5 * mod(floor(U_M1.zw + 0.5), 2.0) - 0.5 * size;
  vec2 cell = floor(corner);
  vec2 share = clamp((corner + size - cell - 1.0) / size, 0.0, 1.0);
  vec2 left = vec2(chalkIn(cell), chalkIn(cell + vec2(0.0, 1.0)));
  vec2 right = vec2(chalkIn(cell + vec2(1.0, 0.0)), chalkIn(cell + 1.0));
  vec2 column = mix(left, right, share.x);
  return mix(column.x, column.y, share.y);
}
float drawn(float row, vec2 p, vec2 reach) {
  float spacing = U_PARAMS0.x;
  float phase = U_PARAMS1.z;
  float wobble = sin(0.08 * p.x + 2.17 * row + phase) + 0.35 * sin(0.23 * p.x - row + 1.7 * phase);
  float away = abs(p.y - row * spacing + reach.y - wobble * spacing * 0.15 * U_PARAMS0.w);
  float pixel = pixelSize();
  float stroke = clamp((0.5 * U_PARAMS0.y - away) / pixel + 0.5, 0.0, min(1.0, U_PARAMS0.y / pixel));
  // Strokes go there and back.
  float rows = max(1.0, floor(2.0 * reach.y / spacing + 0.5) + 1.0);
  float along = clamp(0.5 + 0.5 * p.x / reach.x, 0.0, 1.0);
  float moment = (max(row, 0.0) + (mod(row, 2.0) > 0.5 ? 1.0 - along : along)) / rows;
  float progress = U_PARAMS1.y;
  if (progress <= 0.0 || progress >= 1.0) return stroke * step(0.5, progress);
  return stroke * (1.0 - smoothstep(progress - 0.001, progress + 0.001, moment));
}
void main() {
  vec4 c = texelHere();
  vec2 way = vec2(cos(U_PARAMS0.z), sin(U_PARAMS0.z));
  vec2 place = toLocal(gl_FragCoord.xy);
  vec2 p = vec2(dot(place, way), dot(place, vec2(-way.y, way.x)));
  vec2 reach = max(0.5 * vec2(dot(abs(way), U_M1.zw), dot(abs(way.yx), U_M1.zw)), 0.5);
  float row = floor((p.y + reach.y) / U_PARAMS0.x + 0.5);
  float strokes = max(drawn(row, p, reach), max(drawn(row - 1.0, p, reach), drawn(row + 1.0, p, reach)));
  float chalk = U_PARAMS1.x > 0.0 ? mix(1.0, chalkAt(place), U_PARAMS1.x) : 1.0;
  fragColor = vec4(c.rgb, c.a * strokes * chalk);
}
`

export const SCRIBBLE_PASS = layerPicturePass('scribble', SCRIBBLE_FRAG, {
  contentSpace: true,
  staysWithin: () => true,
  uniforms: (params) =>
    packUniforms((slots) => {
      const stroke = [bounded(params, 'spacing', 12, 1, 200), bounded(params, 'width', 3, 0.1, 100)]
      const angle = angleOf(params, 'angle', 45)
      const shares = ['roughness', 'chalk', 'progress'].map(
        (id, index) => bounded(params, id, [30, 65, 100][index]!, 0, 100) / 100,
      )
      const noise = [bounded(params, 'phase', 0, -1e6, 1e6), Math.round(bounded(params, 'seed', 0, 0, 65_535))]
      slots.set([...stroke, angle, ...shares, ...noise], 20)
    }),
})
