import { asNumber } from '../catalogue/param-values.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsOnLayer } from './pass-reach.ts'
import { bounded, colorWithAlpha } from './pattern-param-values.ts'

const GAP_COLOR = { r: 0.04, g: 0.04, b: 0.04, a: 1 }

// 12 to 15 the colour of the gaps, 20 the size of the tiles, 21 how irregular they are, 24 width of the gaps, 25 the
// seed, 26 how much of the original shows. Each tile is what lies nearest to its site; sites count in tiles.
const MOSAIC_FRAG = `vec2 siteOf(vec2 cell) {
  vec3 h = fract(cell.xyx * vec3(0.1031, 0.1030, 0.0973) + U_PARAMS1.y * 0.001);
  h += dot(h, h.yzx + 33.33);
  return cell + 0.5 + (fract((h.xx + h.yz) * h.zy) - 0.5) * 0.9 * U_PARAMS0.y;
}
// The mean colour around a site, premultiplied. It doesn't change when the layer only moves.
vec4 colourOf(vec2 site) {
  vec4 sum = vec4(0.0);
  vec2 last = vec2(textureSize(uTex0, 0));
  for (int i = 0; i < 16; i++) {
    vec2 at = fromLocal((site + (vec2(i & 3, i >> 2) - 1.5) * 0.16) * U_PARAMS0.x);
    if (all(greaterThanEqual(at, vec2(0.0))) && all(lessThanEqual(at, last))) sum += samplePremultiplied(uTex0, at);
  }
  return sum / 16.0;
}
void main() {
  float size = U_PARAMS0.x;
  vec2 p = toLocal(gl_FragCoord.xy) / size;
  vec2 cell = vec2(0.0);
  vec2 site = vec2(1e9);
  for (float y = -2.0; y <= 2.0; y++) {
    for (float x = -2.0; x <= 2.0; x++) {
      vec2 candidate = siteOf(floor(p) + vec2(x, y));
      if (distance(candidate, p) >= distance(site, p)) continue;
      site = candidate;
      cell = floor(p) + vec2(x, y);
    }
  }
  float border = 1e9;
  vec2 neighbour = site;
  for (float y = -3.0; y <= 3.0; y++) {
    for (float x = -3.0; x <= 3.0; x++) {
      if (x == 0.0 && y == 0.0) continue;
      vec2 candidate = siteOf(cell + vec2(x, y));
      float away = dot(0.5 * (site + candidate) - p, normalize(candidate - site));
      if (away >= border) continue;
      border = away;
      neighbour = candidate;
    }
  }
  float pixel = pixelSize();
  border = max(border, 0.0) * size;
  vec4 tile = colourOf(site);
  // Where two tiles meet within a pixel, both show.
  float other = clamp(0.5 - border / pixel, 0.0, 0.5);
  if (other > 0.0) tile = mix(tile, colourOf(neighbour), other);
  float gap = min(U_PARAMS1.x, 0.9 * size);
  float open = clamp((0.5 * gap - border) / pixel + 0.5, 0.0, min(1.0, gap / pixel));
  tile = mix(tile, premultiplied(U_COLOR1) * tile.a, open);
  fragColor = straight(mix(tile, premultiplied(texelHere()), U_PARAMS1.z));
}
`

export const MOSAIC_PASS = layerPicturePass('voronoi-mosaic', MOSAIC_FRAG, {
  reads: readsOnLayer((params) => 2 * asNumber(params['size'], 24)),
  isNeutral: (params) => asNumber(params['blend']) >= 100,
  readsPerPixel: () => 200,
  uniforms: (params) =>
    packUniforms((slots) => {
      slots.set(colorWithAlpha(params, 'gapColor', GAP_COLOR), 12)
      slots.set([bounded(params, 'size', 24, 2, 500), bounded(params, 'irregularity', 100, 0, 100) / 100], 20)
      const seed = Math.round(bounded(params, 'seed', 0, 0, 65_535))
      slots.set([bounded(params, 'gap', 1, 0, 50), seed, bounded(params, 'blend', 0, 0, 100) / 100], 24)
    }),
})
