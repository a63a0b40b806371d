import { asNumber, asPoint } from '../catalogue/param-values.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsOnLayer } from './pass-reach.ts'
import { PINNED_EDGE_GLSL, warpPass } from './warp-passes.ts'

// 20 how far and 21 how large the bends are, 22 the octaves, 23 the evolution in turns, 24 which edges stand still,
// 25, 26 the offset, 27 the seed, 28 how much wider than high the bends are.
// Projects are made with just these random numbers.
const TURBULENCE_MAP = `${PINNED_EDGE_GLSL}vec3 randomOf(vec3 v) { return fract(sin(v) * 43758.5453123); }
vec3 gradient(vec3 cell) {
  vec3 v = vec3(dot(cell, vec3(127.1, 311.7, 74.7)), dot(cell, vec3(269.5, 183.3, 246.1)), dot(cell, vec3(113.5, 271.9, 124.6)));
  return normalize(randomOf(v) * 2.0 - 1.0 + 1e-4);
}
float noise(vec3 place) {
  vec3 cell = floor(place);
  vec3 f = place - cell;
  vec3 w = f * f * f * (f * (6.0 * f - 15.0) + 10.0);
  float sum = 0.0;
  for (int i = 0; i < 8; i++) {
    vec3 corner = vec3(i & 1, (i >> 1) & 1, i >> 2);
    vec3 share = mix(1.0 - w, w, corner);
    sum += share.x * share.y * share.z * dot(gradient(cell + corner), f - corner);
  }
  return sum;
}
float layeredNoise(vec3 place, float octaves) {
  const mat3 TURN = mat3(0.0, 0.8, 0.6, -0.8, 0.36, -0.48, -0.6, -0.48, 0.64);
  float sum = 0.0;
  float weight = 0.55;
  float weights = 0.0;
  for (float i = 0.0; i < min(octaves, 6.0); i++) {
    // The last one sets in softly.
    float share = weight * min(octaves - i, 1.0);
    sum += noise(place) * share;
    weights += share;
    place = TURN * place * 1.97 + vec3(13.7, 9.2, 5.4);
    weight *= 0.52;
  }
  return sum / weights;
}
vec2 exactDisplacement(vec2 p) {
  float octaves = clamp(U_PARAMS0.z, 1.0, 6.0);
  vec2 cells = max(U_PARAMS0.y, 2.0) * vec2(max(U_PARAMS2.x, 0.05), 1.0);
  vec3 place = vec3((p + U_SIZE.xy - U_PARAMS1.yz) / cells, U_PARAMS0.w);
  place += 128.0 * randomOf(U_PARAMS1.w * vec3(12.9898, 78.233, 37.719));
  // Slow bends lead the quick ones, so that neighbours flow together.
  vec3 slow = 0.62 * place;
  float few = min(octaves, 3.0);
  vec2 flow = vec2(layeredNoise(slow + vec3(2.4, 8.1, 0.0), few), layeredNoise(slow + vec3(-6.7, 3.5, 11.3), few));
  place.xy += 0.72 * flow;
  return U_PARAMS0.x *
    vec2(layeredNoise(place + vec3(0.0, 0.0, 7.1), octaves), layeredNoise(place + vec3(17.8, -9.6, 21.4), octaves));
}
// The noise is worked out once for a pixel: within that, the displacement changes as it does towards the neighbours.
vec2 displacementHere;
mat2 displacementSlope;
vec2 displacement(vec2 p) { return displacementHere + displacementSlope * (toInput(p) - gl_FragCoord.xy); }
vec2 sourceOf(vec2 p) {
  float mode = U_PARAMS1.x;
  if (mode < 0.5) return p - displacement(p);
  vec2 pixel = abs(U_M0.xy) + abs(U_M0.zw);
  vec2 near = (p + halfSize()) / pixel - 0.5;
  vec2 far = (halfSize() - p) / pixel - 0.5;
  vec2 q = p - displacement(p) * smoothstep(0.0, 2.0, pinnedEdge(mode, near, far));
  if (any(greaterThan(abs(p), halfSize()))) return q;
  // Nothing comes in from beyond a pinned edge.
  vec2 limit = max(halfSize() - 1.5 * pixel, min(abs(p), halfSize() - 0.5 * pixel));
  bool isAll = mode < 1.5;
  if (isAll || mode > 6.5 || (mode > 3.5 && mode < 4.5)) q.x = max(q.x, -limit.x);
  if (isAll || mode > 6.5 || (mode > 4.5 && mode < 5.5)) q.x = min(q.x, limit.x);
  if (isAll || (mode > 5.5 && mode < 6.5) || (mode > 1.5 && mode < 2.5)) q.y = max(q.y, -limit.y);
  if (isAll || (mode > 5.5 && mode < 6.5) || (mode > 2.5 && mode < 3.5)) q.y = min(q.y, limit.y);
  return q;
}
`

const TURBULENCE_MAIN = `void main() {
  displacementHere = exactDisplacement(toLocal(gl_FragCoord.xy));
  displacementSlope = mat2(dFdx(displacementHere), dFdy(displacementHere));
  fragColor = isFlat() ? unchanged() : straight(warpedPixel());
}
`

export const TURBULENCE_PASS = warpPass({
  key: 'turbulent-displace',
  reads: readsOnLayer((params) => Math.abs(asNumber(params['amount'], 50)) * Math.sqrt(3)),
  map: TURBULENCE_MAP,
  main: TURBULENCE_MAIN,
  isSmooth: true,
  mostSamples: 4,
  isNeutral: (params) => Math.abs(asNumber(params['amount'], 50)) < 0.01,
  uniforms: (params) =>
    packUniforms((slots) => {
      const { x, y } = asPoint(params['offset'])
      const noise = [asNumber(params['complexity'], 1), asNumber(params['evolution']) / 360]
      const bends = [asNumber(params['amount'], 50), asNumber(params['size'], 100)]
      slots.set([...bends, ...noise, asNumber(params['pinning']), x, y, asNumber(params['seed'])], 20)
      slots[28] = asNumber(params['aspectRatio'], 1)
    }),
  // A layer of noise is as much work as some reads.
  readsPerPixel: (slots) => {
    const steepness = Math.abs(slots[20]!) / Math.max(2, slots[21]!)
    return 16 * (3 + slots[22]!) + 4 * Math.min(16, (1 + steepness) ** 2)
  },
})
