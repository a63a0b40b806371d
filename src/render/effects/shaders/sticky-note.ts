import type { EffectPass, PassUniforms } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { asPoint } from '../catalogue/param-values.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsAnywhere } from './pass-reach.ts'
import { bounded, colorWithAlpha } from './pattern-param-values.ts'

// A corner of the page is pulled to another place: the page rises over a roll that lies along the fold, and beyond it
// goes on flat, face down. The flap throws a soft shadow, which the first three passes draw.
// 8, 9 the middle of the content; 12 to 14 the colour of the back; 16, 17 how far the shadow is moved; 20 the corner,
// 21 the roll's radius as a part of the shorter side, 22 how much the back is tinted, 23 what it shows, 24, 25 where the
// corner is pulled to, 26 the back's opacity, 27 the shadow's, 28 its softness as a part of the shorter side, 31 how dark
// the roll gets.

const FOLD_GLSL = `const float PI = 3.14159265359;
struct Fold { bool exists; vec2 normal; float offset; float radius; };
// A place is at dot(place, normal) - offset from the fold: below 0 it lies flat, above it is lifted.
Fold foldOf(vec2 size) {
  vec2 side = vec2(mod(U_PARAMS0.x, 2.0) > 0.5 ? -1.0 : 1.0, U_PARAMS0.x > 1.5 ? -1.0 : 1.0);
  vec2 corner = 0.5 * size * side;
  // Paper doesn't stretch: past an edge of its own, the corner only slides along it.
  vec2 way = side * max(side * (corner - (U_PARAMS1.xy - U_SIZE.xy)), 0.0);
  float pull = length(way);
  if (min(size.x, size.y) <= 0.0 || pull < 1e-4) return Fold(false, vec2(1.0, 0.0), 0.0, 1.0);
  float radius = max(min(size.x, size.y) * U_PARAMS0.y, 1e-4);
  // How much of the page lies between fold and corner.
  float arc = 0.5 * (pull + PI * radius);
  if (pull < PI * radius) {
    // The corner is still on the roll.
    float u = min(pow(6.0 * pull / radius, 1.0 / 3.0), PI);
    for (int i = 0; i < 6; i++) u = clamp(u - (u - sin(u) - pull / radius) / max(1.0 - cos(u), 1e-6), 0.0, PI);
    arc = u * radius;
  }
  vec2 normal = way / pull;
  return Fold(true, normal, dot(corner, normal) - arc, radius);
}
// The page at a place that counts from its middle, with smooth edges.
vec4 pageAt(sampler2D page, vec2 p, vec2 size) {
  vec2 pixel = vec2(pixelSpan(vec2(1.0, 0.0)), pixelSpan(vec2(0.0, 1.0)));
  vec2 room = (0.5 * size - abs(p)) / pixel;
  float coverage = clamp(0.5 + min(room.x, room.y), 0.0, 1.0);
  vec2 limit = max(0.5 * (size - pixel), 0.0);
  vec2 at = fromLocal(clamp(p, -limit, limit));
  bool isInside = all(greaterThanEqual(at, vec2(0.0))) && all(lessThan(at, vec2(textureSize(page, 0))));
  if (coverage <= 0.0 || !isInside) return vec4(0.0);
  vec4 c = sampleStraight(page, at);
  return vec4(c.rgb, c.a * coverage);
}
`

const SHADOW_MASK_FRAG = `${FOLD_GLSL}void main() {
  fragColor = vec4(0.0);
  vec2 size = U_M1.zw;
  Fold fold = foldOf(size);
  if (U_PARAMS1.w <= 0.0 || !fold.exists) return;
  vec2 p = toLocal(gl_FragCoord.xy);
  float pixel = pixelSpan(fold.normal);
  // The shadow is moved by more the farther the flap is from the fold.
  vec2 offset = U_COLOR2.xy;
  float ramp = 1.5 * length(offset) + 2.0 * fold.radius + pixel;
  vec2 q = p - offset * clamp((fold.offset - dot(p, fold.normal)) / (ramp - dot(offset, fold.normal)), 0.0, 1.0);
  float d = dot(q, fold.normal) - fold.offset;
  if (d > pixel) return;
  vec2 onPage = q + fold.normal * (PI * fold.radius - 2.0 * min(d, 0.0));
  fragColor.a = pageAt(uTex0, onPage, size).a * U_PARAMS1.z * clamp(0.5 - d / pixel, 0.0, 1.0);
}
`

// 29, 30 the direction.
const SHADOW_BLUR_FRAG = `void main() {
  fragColor = texelHere();
  if (U_PARAMS1.w <= 0.0) return;
  vec2 way = fromLocal(U_PARAMS2.yz) - fromLocal(vec2(0.0));
  float texel = 1.0 / max(length(way), 1e-5);
  float sigma = max(0.5 * min(U_M1.z, U_M1.w) * U_PARAMS2.x, 0.5 * texel);
  float apart = max(3.0 * sigma / 32.0, texel);
  float count = clamp(ceil(3.0 * sigma / apart), 1.0, 32.0);
  vec2 size = vec2(textureSize(uTex0, 0));
  float sum = 0.0;
  float weights = 0.0;
  for (float i = -count; i <= count; i++) {
    float away = i * apart;
    float weight = exp(-0.5 * away * away / (sigma * sigma));
    vec2 at = (gl_FragCoord.xy + way * away) / size;
    if (all(greaterThanEqual(at, vec2(0.0))) && all(lessThan(at, vec2(1.0)))) sum += textureLod(uTex0, at, 0.0).a * weight;
    weights += weight;
  }
  fragColor = dithered(vec4(0.0, 0.0, 0.0, sum / weights));
}
`

// uTex0 the shadow, uTex1 the page.
const PAGE_FRAG = `uniform sampler2D uTex1;
${FOLD_GLSL}void main() {
  fragColor = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  vec2 size = U_M1.zw;
  Fold fold = foldOf(size);
  if (!fold.exists) return;
  vec2 p = toLocal(gl_FragCoord.xy);
  float pixel = pixelSpan(fold.normal);
  float radius = fold.radius;
  float d = dot(p, fold.normal) - fold.offset;
  float angle = asin(clamp(d / radius, 0.0, 1.0));
  float light = 1.0 - (1.0 - cos(angle)) * U_PARAMS2.w;
  float shadow = clamp(texelHere().a * U_PARAMS1.w, 0.0, 1.0) * clamp(0.5 - d / pixel, 0.0, 1.0);
  vec4 front = fragColor;
  if (d > 0.0) front = pageAt(uTex1, p + fold.normal * (radius * angle - d), size);
  front.rgb *= light * (1.0 - shadow);
  float behind = d < 0.0 ? PI * radius - d : radius * (PI - angle);
  vec4 back = pageAt(uTex1, p + fold.normal * (behind - d), size);
  if (U_PARAMS0.w > 0.5) back.rgb = mix(back.rgb, U_COLOR1.rgb, U_PARAMS0.w < 1.5 ? 1.0 : U_PARAMS0.z);
  back = vec4(back.rgb * light, back.a * U_PARAMS1.z);
  vec4 sheet = straight(premultiplied(back) + premultiplied(front) * (1.0 - back.a));
  fragColor = dithered(vec4(sheet.rgb, sheet.a * clamp(0.5 + (radius - d) / pixel, 0.0, 1.0)));
}
`

const PAPER = { r: 1, g: 0.97, b: 0.82, a: 1 }

function packStickyNoteUniforms(params: EvaluatedParams): PassUniforms {
  const share = (id: string, fallback: number, min = 0, max = 100) => bounded(params, id, fallback, min, max) / 100
  const direction = (bounded(params, 'shadowDirection', 135, -360, 360) * Math.PI) / 180
  const distance = bounded(params, 'shadowDistance', 0, 0, 4000)
  const { x, y } = asPoint(params['center'])
  return packUniforms((slots) => {
    slots.set(colorWithAlpha(params, 'backColor', PAPER), 12)
    slots.set([Math.sin(direction) * distance, -Math.cos(direction) * distance], 16)
    slots.set([Math.round(bounded(params, 'corner', 0, 0, 3)), share('radius', 8, 0.1, 50), share('tint', 55)], 20)
    slots.set([Math.round(bounded(params, 'backPage', 1, 0, 2)), x, y, share('backOpacity', 100)], 23)
    slots.set([share('shadow', 45), share('softness', 4, 0.1, 50)], 27)
    slots[31] = share('curlShadow', 40)
  })
}

const hasNoShadow = (params: EvaluatedParams) => bounded(params, 'shadow', 45, 0, 100) === 0

const blurPass = (axisSlot: number): EffectPass =>
  layerPicturePass('stick-note-shadow-blur', SHADOW_BLUR_FRAG, {
    contentSpace: true,
    reads: readsAnywhere,
    isNeutral: hasNoShadow,
    readsPerPixel: () => 65,
    uniforms: (params) => {
      const slots = packStickyNoteUniforms(params)
      slots[axisSlot] = 1
      return slots
    },
  })

export const STICKY_NOTE_PASSES: readonly EffectPass[] = [
  layerPicturePass('stick-note-shadow-mask', SHADOW_MASK_FRAG, {
    contentSpace: true,
    contentCenterSlot: 8,
    reads: readsAnywhere,
    isNeutral: hasNoShadow,
    uniforms: packStickyNoteUniforms,
  }),
  blurPass(29),
  blurPass(30),
  layerPicturePass('stick-note', PAGE_FRAG, {
    contentSpace: true,
    contentCenterSlot: 8,
    needsOriginal: true,
    reads: readsAnywhere,
    uniforms: packStickyNoteUniforms,
  }),
]
