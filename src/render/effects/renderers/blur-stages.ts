import type { PassBlur } from '../../../document/effects/effect-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { BLUR_STAGE_PROGRAMS, MAX_STAGE_WEIGHTS } from '../shaders/blur-stage-shaders.ts'
import type { PassProgram } from '../shaders/pass-conventions.ts'
import { type BlurKernel, kernelOf, weightsOfVariance } from './blur-kernels.ts'

// A blur is worked out on a picture that is halved until the blur is a few of its pixels wide. So a wide blur costs no
// more than a narrow one.

export interface BlurStage {
  program: PassProgram
  slots: readonly number[]
  /** For stages that make a picture of another size: how many pixels become one. */
  shrink?: Vec2
  /** Pixels round such a picture that hold what lies beyond the border, so that reading further out repeats that. */
  margin?: number
  /** How far it reads, in its own pixels. */
  reach: Vec2
  readsPerPixel: number
}

const MARGIN = 2
/** So that a margin that grows from frame to frame finds textures of its size. */
const MARGIN_STEP = 32
/** In small pixels. A blur that wide is so smooth that straight lines between its pixels stay within 2 of 255. */
const SMALLEST_SIGMA = 3
/** The widest gaussian whose weights one stage holds. */
const WIDEST_SIGMA = Math.floor(MAX_STAGE_WEIGHTS / 3)

/** `resScale` is buffer pixels per composition pixel. */
export function blurStages(blur: PassBlur, resScale: number): BlurStage[] {
  const { direction, profile, isTransparentOutside = false, leastPixels = 0 } = blur
  // A box holds its middle pixel whole, which is less of a pixel in smaller pictures.
  const middle = profile?.kind === 'boxes' ? (1 - resScale) / 2 : 0
  const size = Math.max(leastPixels, blur.size * resScale - middle) || 0
  const kernel = kernelOf(profile)
  const premultiply = shrinking(BLUR_STAGE_PROGRAMS.premultiply, { x: 1, y: 1 }, isTransparentOutside)
  if (size < 0.01) return [premultiply]
  if (direction && direction.x * direction.y !== 0) return slantedBlur(size / 2, direction, isTransparentOutside)
  const halvings = halvingCount(profile ? Math.sqrt(kernel.variance(size)) : size / 2, blur)
  const shrink = { x: direction?.x === 0 ? 1 : 2, y: direction?.y === 0 ? 1 : 2 }
  const weights = halvings > 0 ? smallWeights(kernel, size, 2 ** halvings) : kernel.weights(size)
  const rows = blur.isWithinAlpha ? BLUR_STAGE_PROGRAMS.withinAlpha : BLUR_STAGE_PROGRAMS.alongAxis
  return [
    halvings > 0 ? shrinking(BLUR_STAGE_PROGRAMS.firstHalving, shrink, isTransparentOutside) : premultiply,
    ...Array.from({ length: halvings - 1 }, () => shrinking(BLUR_STAGE_PROGRAMS.halving, shrink, false)),
    ...(shrink.x > 1 ? [taps(rows, { x: 1, y: 0 }, weights)] : []),
    ...(shrink.y > 1 ? [taps(BLUR_STAGE_PROGRAMS.alongAxis, { x: 0, y: 1 }, weights)] : []),
  ]
}

function halvingCount(sigma: number, { profile, quality = 1 }: PassBlur): number {
  const smallest = SMALLEST_SIGMA * Math.sqrt(Math.min(1, quality))
  const count = Math.max(0, Math.floor(Math.log2(sigma / smallest)))
  // At half the size all pixels lie equally far from the small ones, so a soft bell can be narrower there.
  const isSoft = !profile || profile.kind === 'disc'
  return isSoft && quality <= 1 && sigma >= SMALLEST_SIGMA ? Math.max(1, count) : count
}

/** Halving and enlarging blur too, which is taken off: the result doesn't jump where the factor doubles. */
function smallWeights(kernel: BlurKernel, size: number, factor: number): number[] {
  const ofHalving = (factor ** 2 - 1) / 4
  const ofEnlarging = (2 * factor ** 2 + 1) / 12
  return weightsOfVariance(kernel, (kernel.variance(size) - ofHalving - ofEnlarging) / factor ** 2)
}

/** Its margin holds all that the earlier stages carry beyond the border, for the last one to read. */
function slantedBlur(sigma: number, direction: Vec2, isTransparentOutside: boolean): BlurStage[] {
  const stages = slantedStages(sigma, direction)
  const carried = stages.slice(0, -1).reduce((sum, { reach }) => sum + Math.max(reach.x, reach.y), 0)
  const margin = MARGIN + MARGIN_STEP * Math.ceil(carried / MARGIN_STEP)
  return [shrinking(BLUR_STAGE_PROGRAMS.premultiply, { x: 1, y: 1 }, isTransparentOutside, margin), ...stages]
}

/**
 * Across a slanted blur the picture stays sharp, so it can't be made smaller. A narrow blur makes it so smooth that
 * the wide one needs only every n-th pixel.
 */
function slantedStages(sigma: number, direction: Vec2): BlurStage[] {
  const { weights } = kernelOf(undefined)
  if (sigma <= WIDEST_SIGMA) return [taps(BLUR_STAGE_PROGRAMS.slanted, direction, weights(2 * sigma))]
  const spacing = Math.max(Math.sqrt(1.5 * sigma), sigma / WIDEST_SIGMA)
  const narrow = 0.65 * spacing
  const rest = Math.sqrt(sigma ** 2 - narrow ** 2) / spacing
  const way = { x: direction.x * spacing, y: direction.y * spacing }
  return [...slantedStages(narrow, direction), taps(BLUR_STAGE_PROGRAMS.slanted, way, weights(2 * rest))]
}

function shrinking(program: PassProgram, shrink: Vec2, isTransparentOutside: boolean, margin = MARGIN): BlurStage {
  const slots = [shrink.x, shrink.y, Number(isTransparentOutside), margin]
  return { program, slots, shrink, margin, reach: { x: 1, y: 1 }, readsPerPixel: 4 }
}

function taps(program: PassProgram, way: Vec2, weights: readonly number[]): BlurStage {
  const count = weights.length - 1
  const reach = { x: Math.abs(way.x) * count, y: Math.abs(way.y) * count }
  return { program, slots: [way.x, way.y, count, ...weights], reach, readsPerPixel: 2 * count }
}
