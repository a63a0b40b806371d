import { describe, expect, it } from 'vitest'
import { clamp } from '../../../base/clamp.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect } from '../../testing/effect-bench.ts'
import { bytesAt, picture, type Picture, type Pixel } from '../../testing/pass-bench.ts'
import { blurStages } from './blur-stages.ts'

const WHITE: Pixel = [1, 1, 1, 1]
const BLACK: Pixel = [0, 0, 0, 1]
const CLEAR: Pixel = [0, 0, 0, 0]

/** Of odd size, with what halving could spoil: a border of one pixel, stripes, a thin line, hidden colour. */
const harsh = picture(151, 93, (x, y) => {
  if (x === 0 || y === 92) return WHITE
  if (x < 45) return Math.floor(x * 0.97) % 2 ? WHITE : BLACK
  if (x < 100) return x === 61 || (x > 74 && x < 88 && y > 40 && y < 53) ? WHITE : BLACK
  return y < 31 ? [0, 1, 0, 0] : y < 60 ? [1, 0, 0, 0.4] : [0, 0.2, 1, 1]
})

const premultiplied = (image: Picture): Picture => ({
  ...image,
  data: image.data.map((value, at) => (at % 4 === 3 ? value : value * image.data[at - (at % 4) + 3]!)),
})

type Taps = [offset: number, weight: number][]

const taps = (reach: number, weightAt: (offset: number) => number): Taps =>
  Array.from({ length: 2 * reach + 1 }, (_unused, index) => [index - reach, weightAt(index - reach)])
const gaussian = (radius: number) => taps(Math.ceil(1.5 * radius), (at) => Math.exp(-2 * (at / radius) ** 2))
const twoBoxes = (radius: number) => taps(2 * radius, (at) => 2 * radius + 1 - Math.abs(at))

/** The plain way: every tap of every pixel, the border repeated. */
function along(image: Picture, kernel: Taps, [wayX, wayY]: readonly [number, number]): Picture {
  const { width, height, data } = image
  const total = kernel.reduce((sum, [, weight]) => sum + weight, 0)
  return picture(width, height, (x, y) => {
    const sum: [number, number, number, number] = [0, 0, 0, 0]
    for (const [offset, weight] of kernel) {
      const column = Math.min(width - 1, Math.max(0, x + wayX * offset))
      const row = Math.min(height - 1, Math.max(0, y + wayY * offset))
      for (let c = 0; c < 4; c++) sum[c]! += (data[(row * width + column) * 4 + c]! * weight) / total
    }
    return sum
  })
}

const plainBlur = (kernel: Taps) => along(along(premultiplied(harsh), kernel, [1, 0]), kernel, [0, 1])

/** Of 255. */
const largestDifference = (a: Picture, b: Picture) =>
  255 * a.data.reduce((most, value, at) => Math.max(most, Math.abs(value - b.data[at]!)), 0)

const fast = (id: string, params: EvaluatedParams, image = harsh) => premultiplied(drawEffect(id, image, params))

describe('blurs on halved pictures', () => {
  it.each([3, 5.9, 6, 12, 23.9, 24, 48, 100, 400])(
    'stay within 3 levels of a plain gaussian of radius %d',
    (radius) => {
      expect(largestDifference(fast('gaussian-blur', { radius }), plainBlur(gaussian(radius)))).toBeLessThan(3)
    },
  )

  it.each([6, 8, 15, 23])('stay within 3 levels of plain boxes of radius %d', (radius) => {
    expect(largestDifference(fast('fast-box-blur', { radius }), plainBlur(twoBoxes(radius)))).toBeLessThan(3)
  })

  it('keep to the outline row by row, and then column by column', () => {
    const radius = 5
    const outlined = (blurred: Picture): Picture => ({
      ...blurred,
      data: blurred.data.map((value, at) => (value * harsh.data[at | 3]!) / (blurred.data[at | 3] || 1)),
    })
    const rows = outlined(along(premultiplied(harsh), gaussian(radius), [1, 0]))
    const plain = outlined(along(rows, gaussian(radius), [0, 1]))
    expect(largestDifference(fast('gaussian-blur', { radius, repeatEdge: 1 }), plain)).toBeLessThan(3)
  })

  it.each([3, 8, 20])('give a shadow of softness %d the edge of a disc', (softness) => {
    const points = taps(100, () => 1).map(([step]) => step / 100)
    const disc = points.flatMap((x) => points.filter((y) => Math.hypot(x, y) <= 1).map((y) => [x, y] as const))
    const weighed = (alphaAt: (x: number) => number) =>
      disc.reduce((sum, [x, y]) => sum + alphaAt(x * softness) * Math.exp(-2 * (x * x + y * y)), 0)
    const half = picture(96, 64, (x) => (x < 48 ? CLEAR : WHITE))
    const drawn = drawEffect('drop-shadow', half, { softness, distance: 0, opacity: 100, shadowOnly: 1 })
    const errors = taps(softness + 2, () => 1).map(([step]) => {
      const plain = weighed((x) => clamp(step + 1 + x, 0, 1)) / weighed(() => 1)
      return Math.abs(bytesAt(drawn, 48 + step, 32)[3]! - 255 * plain)
    })
    expect(Math.max(...errors)).toBeLessThan(3)
  })

  it('leave the other axis sharp', () => {
    const plain = along(premultiplied(harsh), gaussian(50), [0, 1])
    expect(largestDifference(fast('directional-blur', { length: 50 }), plain)).toBeLessThan(3)
  })

  it('find nothing beyond a transparent border, also when they are slanted and take two stages', () => {
    const sheet = (border: number) =>
      picture(60 + 2 * border, 60 + 2 * border, (x, y) =>
        Math.min(x, y) >= border && Math.max(x, y) < border + 60 ? WHITE : CLEAR,
      )
    const cornerOf = (border: number) =>
      bytesAt(drawEffect('directional-blur', sheet(border), { length: 40, direction: 40 }), border + 3, border + 3)[3]!
    expect(Math.abs(cornerOf(2) - cornerOf(70))).toBeLessThanOrEqual(1)
  })

  it.each([6, 24, 48, 96])('do not jump where a growing radius, at %d, halves once more', (radius) => {
    const [before, after] = [radius - 0.001, radius + 0.001]
    const smallerPictures = (size: number) => blurStages({ size }, 1).filter(({ shrink }) => shrink?.x === 2).length
    expect(smallerPictures(after)).toBe(smallerPictures(before) + 1)
    const draw = (size: number) =>
      premultiplied(drawEffect('gaussian-blur', harsh, { radius: size }, { format: 'rgba32f' }))
    expect(largestDifference(draw(before), draw(after))).toBeLessThan(2)
  })

  it.each([24, 48, 72, 96])('do not jump where a growing radius, at %d, takes another box', (radius) => {
    const draw = (size: number) => fast('fast-box-blur', { radius: size })
    const [before, after] = [draw(radius - 0.1), draw(radius + 0.1)]
    expect(largestDifference(before, after)).toBeLessThan(3)
  })
})

describe('blurs that repeat edge pixels', () => {
  const step = picture(200, 3, (x) => (x < 16 ? CLEAR : x < 36 ? BLACK : WHITE))

  it.each<[string, EvaluatedParams]>([
    ['gaussian-blur', { radius: 60 }],
    ['gaussian-blur', { radius: 150, quality: 3 }],
    ['directional-blur', { length: 60, direction: 90 }],
    ['directional-blur', { length: 60, direction: 80 }],
    ['channel-blur', { redBlur: 60, greenBlur: 10 }],
    ['fast-box-blur', { radius: 70 }],
  ])('draw no stripes along the outline: %s %j', (id, params) => {
    const drawn = drawEffect(id, step, { ...params, repeatEdge: 1 })
    const row = Array.from({ length: 184 }, (_unused, x) => bytesAt(drawn, x + 16, 1))
    const falls = row.slice(1).map(([red], x) => row[x]![0]! - red!)
    expect(Math.max(...falls)).toBeLessThanOrEqual(1)
    expect(row[0]![0]).toBeGreaterThan(60)
    expect([bytesAt(drawn, 15, 1)[3], row[0]![3]]).toEqual([0, 255])
  })
})
