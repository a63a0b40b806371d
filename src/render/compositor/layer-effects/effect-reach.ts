import type { BlurProfile, PassBlur } from '../../../document/effects/effect-types.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import type { Affine2D } from '../../../document/geometry/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { EFFECT_PASSES } from '../../effects/catalogue/effect-passes.ts'
import { asFinite, asPoint } from '../../effects/catalogue/param-values.ts'

// Effects whose every pixel depends only on those around it. All lengths are composition pixels.

type ReachRule = (params: EvaluatedParams, matrix: Affine2D) => Vec2

const RADIANS = Math.PI / 180

const both = (reach: number): Vec2 => ({ x: reach, y: reach })
const length = (params: EvaluatedParams, id: string, fallback = 0) => Math.max(0, asFinite(params[id], fallback))
/** A gaussian of a radius ends at three times its sigma, which is half of the radius. */
const GAUSSIAN_REACH = 1.5
/** Halving and enlarging carry a disc's blur a little beyond its radius. */
const DISC_REACH = 1.25

/** To all sides of a place on the layer. */
const onLayer = (reach: number, [a, b, c, d]: Affine2D): Vec2 => ({
  x: reach * (Math.abs(a) + Math.abs(c)),
  y: reach * (Math.abs(b) + Math.abs(d)),
})

/** 1 horizontal only, 2 vertical only. */
function alongAxes(reach: number, dimensions: number): Vec2 {
  const axis = Math.round(dimensions)
  return { x: axis === 2 ? 0 : reach, y: axis === 1 ? 0 : reach }
}

/** In sizes of the blur. */
function reachOfProfile(profile: BlurProfile | undefined): number {
  if (!profile) return GAUSSIAN_REACH
  if (profile.kind === 'disc') return DISC_REACH
  return profile.kind === 'boxes' ? profile.count : 1 + 1 / profile.side
}

function reachOfBlur({ size, profile, direction = { x: 1, y: 1 } }: PassBlur): Vec2 {
  const reach = reachOfProfile(profile) * Math.max(0, size)
  return { x: Math.abs(direction.x) * reach, y: Math.abs(direction.y) * reach }
}

/** For effects that read nothing but the blurs of their passes. */
const reachOfBlurs =
  (effectId: string): ReachRule =>
  (params) => {
    const reaches = (EFFECT_PASSES.get(effectId) ?? [])
      .flatMap(({ blurs }) => blurs?.(params, 0) ?? [])
      .map(reachOfBlur)
    return { x: Math.max(0, ...reaches.map(({ x }) => x)), y: Math.max(0, ...reaches.map(({ y }) => y)) }
  }

const BLURRING_EFFECTS = [
  'gaussian-blur',
  'directional-blur',
  'cc-cross-blur',
  'channel-blur',
  'fast-box-blur',
  'high-pass-filter',
  'sharpen',
  'unsharp-mask',
  'detail-sharpen',
  'alpha-offset',
]

function shadowReach(params: EvaluatedParams): Vec2 {
  const { x, y } = shadowOffset(params)
  const softness = shadowSoftness(params)
  return { x: Math.abs(x) + softness, y: Math.abs(y) + softness }
}

/** How far a shadow's soft edge reaches. */
export function shadowSoftness(params: EvaluatedParams): number {
  return DISC_REACH * length(params, 'softness')
}

/** How far a shadow is moved from what throws it. */
export function shadowOffset(params: EvaluatedParams): Vec2 {
  const angle = asFinite(params['direction'], 135) * RADIANS
  const distance = asFinite(params['distance'] ?? params['length'])
  return { x: Math.sin(angle) * distance, y: -Math.cos(angle) * distance }
}

/** Grains look for their colour where their cell is, and may have moved up to 40 cells from there. */
function particleReach(params: EvaluatedParams): number {
  const move = asPoint(params['randPosition'])
  const grain = (length(params, 'shapeSize', 85) / 100) * (1 + Math.abs(asFinite(params['randScale'])) / 100)
  const cells = Math.max(Math.abs(move.x), Math.abs(move.y)) / 100 + grain
  return length(params, 'size', 16) * (Math.min(40, cells) + 1)
}

const progress = (params: EvaluatedParams) => Math.min(1, length(params, 'completion') / 100)

const REACH: ReadonlyMap<string, ReachRule> = new Map<string, ReachRule>([
  ...BLURRING_EFFECTS.map((id) => [id, reachOfBlurs(id)] as const),
  ['lens-blur', (params) => both(length(params, 'radius') * Math.max(1, asFinite(params['ratio'], 1)))],
  [
    'blur-map',
    (params) => {
      const widest = Math.round(asFinite(params['blurType'])) === 1 ? Math.max(1, asFinite(params['ratio'], 1)) : 1.5
      return both(length(params, 'maxRadius', 25) * widest)
    },
  ],
  ['glow', (params) => both(32 * Math.min(2000, length(params, 'radius')))],
  ['drop-shadow', shadowReach],
  ['inner-shadow', shadowReach],
  ['long-shadow', shadowReach],
  ['fill', () => both(0)],
  [
    'cc-light-sweep',
    (params, [a, b, c, d]) => {
      const edge = Math.max(0.5, asFinite(params['edgeThickness']))
      return { x: edge * Math.max(Math.abs(a), Math.abs(c)), y: edge * Math.max(Math.abs(b), Math.abs(d)) }
    },
  ],
  ['minimax', (params) => alongAxes(length(params, 'radius'), asFinite(params['direction']))],
  ['edge-detect', (params) => both(length(params, 'width', 1))],
  ['emboss', (params) => both(2 * Math.max(2, length(params, 'size', 5)))],
  ['pixelize', (params, matrix) => onLayer(length(params, 'size', 16), matrix)],
  ['voronoi-mosaic', (params, matrix) => onLayer(2 * length(params, 'size', 24), matrix)],
  ['sand', (params, matrix) => onLayer(particleReach(params), matrix)],
  ['vitrification', (params) => both(2 + length(params, 'displacement', 60) * progress(params))],
  ['acidic-decay', (params, matrix) => onLayer(0.5 * length(params, 'warpAmount', 200) * progress(params), matrix)],
  [
    'ripple',
    (params, [a, b, c, d]) => {
      const isAsymmetric = asFinite(params['conversion'], 1) > 0.5
      const height = length(params, 'height', 20) * Math.hypot(1, isAsymmetric ? 0.35 : 0)
      return { x: height * Math.hypot(a, c), y: height * Math.hypot(b, d) }
    },
  ],
  [
    'wave-distort',
    (params, [a, b, c, d]) => {
      const angle = asFinite(params['direction'], 90) * RADIANS
      const [sin, cos] = [Math.sin(angle), Math.cos(angle)]
      const height = length(params, 'height', 10)
      return { x: height * Math.abs(c * sin - a * cos), y: height * Math.abs(d * sin - b * cos) }
    },
  ],
  ['turbulent-displace', (params, matrix) => onLayer(Math.abs(asFinite(params['amount'], 50)) * Math.sqrt(3), matrix)],
])

/**
 * How far from each pixel an effect reads, by axis. Null for padded effects that fetch pixels from anywhere.
 * `matrix` leads from layer pixels to composition pixels.
 */
export function effectReach({ effectId, params }: EvaluatedEffect, matrix: Affine2D): Vec2 | null {
  return REACH.get(effectId)?.(params, matrix) ?? null
}

/** Whether an effect's pixels depend only on those around them, so that little of a buffer has to be drawn. */
export function hasReach(effectId: string): boolean {
  return REACH.has(effectId)
}
