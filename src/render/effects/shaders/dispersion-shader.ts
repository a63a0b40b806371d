import type { ShownJob } from '../../../document/effects/effect-types.ts'
import {
  type Bounds,
  boundsAround,
  centerOfBounds,
  cornersOf,
  EVERYWHERE,
  growBounds,
  mapBounds,
  sizeOfBounds,
  uniteBounds,
} from '../../../document/geometry/bounds.ts'
import { asColor, asNumber, asPoint } from '../catalogue/param-values.ts'
import { qualityScale } from '../catalogue/quality.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsAnywhere, scaledAbout } from './pass-reach.ts'

// Each colour is the mean of what lies along its part of a way through the pixel. 12 to 14, 16 to 18 and 28 to 30 the
// three colours; 20 the lens distortion, 21 zooms, moves or turns, 22 how far, in percent of the content, 23 the angle in
// degrees, 24 the fewest samples, 25 keeps the layer's outline, 26, 27 the centre. Long ways are read more often, and
// what is left out then differs from pixel to pixel.
const DISPERSION_FRAG = `vec4 tap(vec2 place) {
  vec2 limit = 0.5 * max(U_M1.zw, 1.0) - 0.5;
  if (U_PARAMS1.y > 0.5) place = clamp(place, -max(limit, 0.0), max(limit, 0.0));
  vec2 at = fromLocal(place);
  bool isInside = all(greaterThanEqual(at, vec2(0.0))) && all(lessThanEqual(at, vec2(textureSize(uTex0, 0))));
  return isInside ? samplePremultiplied(uTex0, at) : vec4(0.0);
}
vec3 colourOf(float t) {
  vec3 share = clamp(2.0 - 4.0 * vec3(1.0 - t, abs(t - 0.5), t), 0.0, 1.0);
  return U_COLOR1.rgb * share.x + U_COLOR2.rgb * share.y + U_PARAMS2.xyz * share.z;
}
void main() {
  fragColor = texelHere();
  vec2 size = max(U_M1.zw, 1.0);
  vec2 p = toLocal(gl_FragCoord.xy);
  if (U_PARAMS1.y > 0.5 && any(greaterThan(abs(p), 0.5 * size))) return;
  vec2 q = p / size;
  q *= 1.0 + U_PARAMS0.x * dot(q, q);
  vec2 d = q - U_PARAMS1.zw / size;
  float angle = radians(U_PARAMS0.w);
  vec2 way = U_PARAMS0.y < 0.5 ? d : U_PARAMS0.y < 1.5 ? vec2(cos(angle), sin(angle)) : vec2(-d.y, d.x);
  way *= size * U_PARAMS0.z * 0.01;
  float steps = length(way) / pixelSize();
  float count = clamp(ceil(steps), clamp(U_PARAMS1.x, 3.0, 256.0), 256.0);
  float shift = steps > 1.5 * count ? noiseHere() : 0.5;
  vec3 colour = vec3(0.0);
  vec3 weights = vec3(0.0);
  float alpha = 0.0;
  for (float i = 0.0; i < count; i++) {
    float t = (i + shift) / count;
    vec4 c = tap(q * size + way * (t - 0.5));
    vec3 weight = colourOf(t);
    colour += c.rgb * weight;
    weights += c.a * weight;
    alpha += c.a;
  }
  colour = mix(vec3(0.0), colour / max(weights, 1e-5), greaterThan(weights, vec3(1e-5)));
  fragColor = dithered(vec4(colour, alpha / count));
}
`

/** Every place from which a way through it can meet the picture. */
function dispersedBounds({ local, params, place }: ShownJob): Bounds {
  const spread = Math.max(0, asNumber(params['amount'])) / 200
  const mode = asNumber(params['mode'])
  if (asNumber(params['distortion']) !== 0 || (mode < 0.5 && spread > 0.9)) return EVERYWHERE
  const size = sizeOfBounds(place.content)
  const middle = centerOfBounds(place.content)
  const offset = asPoint(params['center'])
  const center = { x: middle.x + offset.x, y: middle.y + offset.y }
  if (mode < 0.5) return onPicture(uniteBounds(local, scaledAbout(local, center, 1 / (1 - spread))), place)
  if (mode < 1.5) {
    const angle = (asNumber(params['angle']) * Math.PI) / 180
    const [x, y] = [Math.abs(Math.cos(angle)) * size.x * spread, Math.abs(Math.sin(angle)) * size.y * spread]
    return onPicture({ minX: local.minX - x, minY: local.minY - y, maxX: local.maxX + x, maxY: local.maxY + y }, place)
  }
  const shares = cornersOf(local).map(({ x, y }) => Math.hypot((x - center.x) / size.x, (y - center.y) / size.y))
  const farthest = 2 * Math.max(...shares)
  return onPicture(boundsAround(center, farthest * size.x, farthest * size.y), place)
}

const onPicture = (local: Bounds, { matrix }: ShownJob['place']) => growBounds(mapBounds(matrix, local), 1, 1)

export const DISPERSION_PASS = layerPicturePass('dispersion', DISPERSION_FRAG, {
  contentSpace: true,
  reads: readsAnywhere,
  shows: dispersedBounds,
  staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
  readsPerPixel: (slots) => 4 * Math.min(256, Math.max(slots[24]!, 8 * slots[22]!)),
  uniforms: (params) =>
    packUniforms((slots) => {
      const colors = ['color1', 'color2', 'color3'].map((id, index) => {
        const { r, g, b } = asColor(params[id], {
          r: Number(index === 0),
          g: Number(index === 1),
          b: Number(index === 2),
          a: 1,
        })
        return [r, g, b]
      })
      ;[12, 16, 28].forEach((slot, index) => slots.set(colors[index]!, slot))
      const amount = Math.max(0, asNumber(params['amount']))
      const samples = Math.ceil((5 + 4 * Math.sqrt(amount)) * qualityScale(params['quality']))
      const { x, y } = asPoint(params['center'])
      slots.set([asNumber(params['distortion']), asNumber(params['mode']), amount, asNumber(params['angle'])], 20)
      slots.set([Math.min(256, Math.max(3, samples)), asNumber(params['repeatEdge']), x, y], 24)
    }),
})
