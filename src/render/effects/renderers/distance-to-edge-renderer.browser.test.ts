import { expect, it } from 'vitest'
import { clamp } from '../../../base/clamp.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { picture, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { rendererBench } from '../../testing/renderer-bench.ts'
import { DistanceToEdgeRenderer, jumpFloodSteps } from './distance-to-edge-renderer.ts'

const { tools, upload, draw } = rendererBench('rgba32f')
const renderer = new DistanceToEdgeRenderer(tools)

function measure(image: Picture, params: EvaluatedParams = {}): Picture {
  const frame = { x: 2, y: 0, w: image.width - 2, h: image.height }
  return draw(renderer.render({ input: upload(image), params, resScale: 1, frame }))!
}

/** Two discs that share no edge. */
const isInDiscs = (x: number, y: number) => Math.hypot(x - 20, y - 22) < 15 || Math.hypot(x - 50, y - 30) < 9
const discs = picture(70, 45, (x, y) => (isInDiscs(x, y) ? [1, 0, 0, 1] : [0, 0, 0, 0]))

/** The distance to the nearest pixel of an edge, by looking at all of them. */
function expectedDistances(isMeasured: (x: number, y: number) => boolean): number[] {
  const edges: [number, number][] = []
  const around = [-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => [dx, dy] as const))
  const all = Array.from({ length: 70 * 45 }, (_, index) => [index % 70, Math.floor(index / 70)] as const)
  for (const [x, y] of all) {
    if (isInDiscs(x, y) && around.some(([dx, dy]) => !isInDiscs(x + dx, y + dy))) edges.push([x, y])
  }
  const distances = all.map(([x, y]) =>
    isMeasured(x, y) ? Math.min(...edges.map(([ex, ey]) => Math.hypot(ex - x, ey - y))) : 0,
  )
  const most = Math.max(...distances)
  return distances.map((distance) => distance / most)
}

const grays = ({ data }: Picture) => Array.from({ length: data.length / 4 }, (_, index) => data[index * 4]!)
const largestDifference = (a: number[], b: number[]) =>
  Math.max(...a.map((value, index) => Math.abs(value - b[index]!)))

/** The flood misses the nearest edge of a few pixels by less than half a pixel. */
const TOLERANCE = 0.03

it('shows how far each pixel is from the edge of the layer, or of the whole frame', () => {
  expect(largestDifference(grays(measure(discs)), expectedDistances(isInDiscs))).toBeLessThan(TOLERANCE)
  const both = measure(discs, { bothSides: 1 })
  expect(
    largestDifference(
      grays(both),
      expectedDistances((x) => x >= 2),
    ),
  ).toBeLessThan(TOLERANCE)
  expect([pixelAt(both, 1, 5)[3], pixelAt(both, 2, 5)[3]]).toEqual([0, 1])
  expect(pixelAt(measure(discs, { invert: 1 }), 20, 8)).toEqual([1, 1, 1, 1])
})

it('knows layers without an edge or without an inside', () => {
  const clear = picture(8, 8, () => [0, 0, 0, 0])
  expect(pixelAt(measure(clear), 4, 4)).toEqual([0, 0, 0, 0])
  expect(pixelAt(measure(clear, { bothSides: 1 }), 4, 4)).toEqual([0, 0, 0, 1])
  const full = measure(picture(9, 9, () => [0, 0, 0, 1]))
  expect([0, 1, 2, 4].map((x) => pixelAt(full, x, 4)[0])).toEqual(
    [0, 0.25, 0.5, 1].map((v) => expect.closeTo(v, 5) as number),
  )
  expect(
    pixelAt(
      measure(
        picture(3, 3, (x, y) => [0, 0, 0, Number(x === 1 && y === 1)]),
        { invert: 1 },
      ),
      1,
      1,
    )[0],
  ).toBe(1)
  expect(jumpFloodSteps(1920, 1080)).toEqual([1024, 512, 256, 128, 64, 32, 16, 8, 4, 2, 1, 1])
  expect(jumpFloodSteps(1, 1)).toEqual([1, 1])
})

it('changes evenly while a layer grows', () => {
  const boxOf = (step: number) =>
    picture(70, 45, (x, y) => {
      const covered = (at: number, middle: number, half: number) =>
        clamp(half - Math.abs(at + 0.5 - middle) + 0.5, 0, 1)
      return [1, 0, 0, covered(x, 35, 20 + 0.225 * step) * covered(y, 22, 12 + 0.125 * step)]
    })
  const images = Array.from({ length: 10 }, (_, step) => grays(measure(boxOf(step))))
  const steps = images.slice(1).map((image, index) => {
    return image.reduce((sum, gray, at) => sum + Math.abs(gray - images[index]![at]!), 0)
  })
  expect(Math.max(...steps) / Math.min(...steps)).toBeLessThan(1.5)
})
