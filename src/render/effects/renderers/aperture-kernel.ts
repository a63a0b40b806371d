import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { LEAST_RADIUS } from '../shaders/lens-blur-rows.ts'

/** An aperture cut into parts of picture rows. */
interface ApertureSpans {
  /** Four numbers each: left and right end, row (which may lie between two), weight. The weights make up 1. */
  spans: number[]
  count: number
}

interface Iris {
  radius: number
  /** None for a disc. */
  corners: Vec2[]
  bottom: number
  top: number
  area: number
}

/** A thinner aperture is worked out as one that is so many pixels high, whose rows are then pushed together. */
const LEAST_HEIGHT = 4

/** The aperture that the slots 11, 14, 16, 18 and 20 to 22 of a lens blur's uniforms describe, in buffer pixels. */
export function buildApertureKernel(uniforms: PassUniforms): ApertureSpans {
  const slot = (index: number) => uniforms[index]!
  const wanted = Math.max(0, slot(20)) * (slot(11) > 0 ? slot(11) : 1)
  if (wanted < 0.01) return { spans: [], count: 0 }
  const radius = Math.max(wanted, LEAST_RADIUS)
  const share = Math.min(1, (wanted / LEAST_RADIUS) ** 2)
  const iris = irisOf(radius, Math.min(12, Math.max(0, Math.floor(slot(21) + 0.5))), slot(22))
  const ratio = Math.max(0, slot(14))
  const rowsPerHeight = Math.max(ratio, Math.min(1, LEAST_HEIGHT / radius))
  const parts = Math.ceil(Math.max(1, slot(16)))
  const reach = radius * rowsPerHeight
  const spans = share < 1 ? [-0.5, 0.5, 0, 1 - share] : []
  for (let row = Math.floor(0.5 - reach); row <= Math.ceil(reach - 0.5); row++) {
    const bottom = Math.max((row - 0.5) / rowsPerHeight, iris.bottom)
    const height = (Math.min((row + 0.5) / rowsPerHeight, iris.top) - bottom) / parts
    if (height <= 0) continue
    for (let part = 0; part < parts; part++) {
      const [left, right] = meanEnds(iris, bottom + part * height, height)
      if (right <= left) continue
      const middle = ((left + right) / 2) * Math.max(0, slot(18))
      // Never narrower than a pixel, so that a flat aperture keeps its weight.
      const width = Math.max((right - left) * Math.max(0, slot(18)), 1)
      const weight = (share * (right - left) * height) / (width * iris.area)
      spans.push(middle - width / 2, middle + width / 2, (row * ratio) / rowsPerHeight, weight)
    }
  }
  return { spans, count: spans.length / 4 }
}

function irisOf(radius: number, blades: number, rotation: number): Iris {
  if (blades < 3) return { radius, corners: [], bottom: -radius, top: radius, area: Math.PI * radius * radius }
  const corners = Array.from({ length: blades }, (_, index) => {
    const angle = rotation + ((index + 0.5) * 2 * Math.PI) / blades
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) }
  })
  const heights = corners.map(({ y }) => y)
  const area = 0.5 * blades * radius * radius * Math.sin((2 * Math.PI) / blades)
  return { radius, corners, bottom: Math.min(...heights), top: Math.max(...heights), area }
}

/** Where a band of the iris begins and ends on average. */
function meanEnds({ radius, corners }: Iris, low: number, height: number): [left: number, right: number] {
  const high = low + height
  if (corners.length === 0) {
    const mean = (circleArea(high, radius) - circleArea(low, radius)) / height
    return [-mean, mean]
  }
  const ends: [number, number] = [0, 0]
  for (const [index, b] of corners.entries()) {
    const a = corners.at(index - 1)!
    const from = Math.max(low, Math.min(a.y, b.y))
    const to = Math.min(high, Math.max(a.y, b.y))
    if (Math.abs(b.y - a.y) < 1e-6 * radius || to <= from) continue
    const middle = a.x + ((b.x - a.x) * ((from + to) / 2 - a.y)) / (b.y - a.y)
    ends[b.y > a.y ? 1 : 0] += (middle * (to - from)) / height
  }
  return ends
}

/** The area under a circle from its middle up to a height, halved by its axis. */
function circleArea(height: number, radius: number): number {
  const t = Math.min(1, Math.max(-1, height / radius))
  return 0.5 * radius * radius * (t * Math.sqrt(1 - t * t) + Math.asin(t))
}
