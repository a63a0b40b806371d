import type { Bounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite } from '../catalogue/param-values.ts'

// The Warp effect worked out with ranges in place of numbers: where its picture can show, without drawing it.

type Range = readonly [min: number, max: number]

const plus = (a: Range, b: Range): Range => [a[0] + b[0], a[1] + b[1]]
const times = (a: Range, b: Range): Range => {
  const products = [a[0] * b[0], a[0] * b[1], a[1] * b[0], a[1] * b[1]]
  return [Math.min(...products), Math.max(...products)]
}
const scaled = (a: Range, factor: number): Range => times(a, [factor, factor])
const atLeast = (a: Range, floor: number): Range => [Math.max(floor, a[0]), Math.max(floor, a[1])]
const hull = (a: Range, b: Range): Range => [Math.min(a[0], b[0]), Math.max(a[1], b[1])]
const square = ([min, max]: Range): Range => {
  const ends = [min * min, max * max]
  return [min <= 0 && max >= 0 ? 0 : Math.min(...ends), Math.max(...ends)]
}

const ONE: Range = [1, 1]
/** 1 minus the square: highest in the middle of the layer. */
const arch = (x: Range): Range => plus(ONE, scaled(square(x), -1))

interface Place {
  x: Range
  y: Range
}

/** Both in half sizes of the layer; `bend` from -10 to 10. */
function bent({ x, y }: Place, style: number, bend: number): Place {
  const lift = scaled(arch(x), bend)
  if (style <= 0) return { x, y: plus(times(y, atLeast(plus(ONE, scaled(lift, -0.35)), 0.25)), lift) }
  if (style <= 2) return { x, y: plus(times(y, plus(ONE, scaled(lift, 0.5))), scaled(lift, style === 1 ? -0.5 : 0.5)) }
  if (style === 3) return { x, y: plus(y, lift) }
  if (style <= 6) return { x, y: hull(y, times(y, atLeast(plus(ONE, lift), 0.2))) }
  if (style <= 8) {
    const height = Math.abs(bend) * (style === 8 ? 0.6 : 1)
    return { x, y: plus(y, [-height, height]) }
  }
  if (style === 9) return { x, y: plus(y, scaled(x, bend)) }
  if (style <= 12) return { x: hull(x, [-1.4, 1.4]), y: hull(y, [-1.4, 1.4]) }
  return { x: times(x, atLeast(plus(ONE, scaled(arch(y), -0.5 * bend)), 0.2)), y }
}

/** In layer pixels, as the given bounds. */
export function warpedBounds(local: Bounds, params: EvaluatedParams, contentSize: Vec2): Bounds {
  const half = { x: contentSize.x / 2, y: contentSize.y / 2 }
  // Warps count upwards.
  const across: Range = [local.minX / half.x, local.maxX / half.x]
  const up: Range = [-local.maxY / half.y, -local.minY / half.y]
  const isVertical = asFinite(params['axis']) > 0.5
  const place = isVertical ? { x: up, y: across } : { x: across, y: up }
  const moved = bent(place, Math.round(asFinite(params['style'])), asFinite(params['bend'], 50) / 100)
  const [x, y] = isVertical ? [moved.y, moved.x] : [moved.x, moved.y]
  const widened = times(x, atLeast(plus(ONE, scaled(y, asFinite(params['vDist']) / 100)), 0.2))
  const heightened = times(y, atLeast(plus(ONE, scaled(widened, asFinite(params['hDist']) / 100)), 0.2))
  return {
    minX: widened[0] * half.x,
    maxX: widened[1] * half.x,
    minY: -heightened[1] * half.y,
    maxY: -heightened[0] * half.y,
  }
}
