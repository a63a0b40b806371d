import { expect, it } from 'vitest'
import { PaintedPart } from './painted-part.ts'

it('the part of a long text that shows one of its ends stays in use there, however large the text is seen', () => {
  const whole = { width: 900, height: 48_000, origin: { x: 450, y: 24_000 } }
  for (const percent of [37, 70, 73, 100, 109, 130]) {
    for (const scale of [1, 1.73]) {
      for (const end of [-1, 1]) {
        const half = 54_000 / percent
        const seenAt = (y: number) => ({ minX: -half, maxX: half, minY: y - half, maxY: y + half })
        const part = new PaintedPart(whole, seenAt(end * 24_000), { scale })
        const isInUse = [0, 100, -100].map((moved) => part.shows(seenAt(end * 24_000 + moved)))
        expect(isInUse, `${percent} percent, painted at ${scale}`).toEqual([true, true, true])
      }
    }
  }
})

it('a picture that is drawn in its own size has its pixels on those of the buffer, however little of it is painted', () => {
  const whole = { width: 1160, height: 286, origin: { x: 580, y: 143 } }
  const offset = { x: 0.3, y: 0.85 }
  for (const scale of [0.695, 1.2, 4.305]) {
    const { rect, ...part } = new PaintedPart(whole, { minX: -200, maxX: 100, minY: -60, maxY: 50 }, { scale, offset })
    expect(part.scale).toBe(scale)
    const start = [(rect.x - 580) * scale + offset.x, (rect.y - 143) * scale + offset.y]
    for (const value of [...start, rect.w * scale, rect.h * scale]) expect(value).toBeCloseTo(Math.round(value), 6)
    expect([rect.x <= 380, rect.y <= 83, rect.x + rect.w >= 680, rect.y + rect.h >= 193]).not.toContain(false)
  }
})

it('next to nothing is painted of a picture beside the frame, until some of it comes into view', () => {
  const whole = { width: 64, height: 64, origin: { x: 32, y: 32 } }
  const seenFrom = (x: number) => ({ minX: x, maxX: x + 100, minY: -30, maxY: 30 })
  for (const grid of [{ scale: 0.3 }, { scale: 1 }, { scale: 34.6, offset: { x: 0.4, y: 0.7 } }]) {
    const beside = new PaintedPart(whole, seenFrom(40), grid)
    expect(Math.max(beside.rect.w, beside.rect.h) * grid.scale).toBeLessThanOrEqual(2)
    expect([200, 33, 31, -20, -131, -133].map((x) => beside.shows(seenFrom(x)))).toEqual([
      ...[true, true, false, false, false, true],
    ])
    const inView = new PaintedPart(whole, seenFrom(-50), grid)
    expect([200, 31, -131, -133].map((x) => inView.shows(seenFrom(x)))).toEqual([true, true, true, true])
  }
  const speck = new PaintedPart({ width: 5, height: 5, origin: { x: 2, y: 2 } }, seenFrom(40), { scale: 0.15 })
  expect(speck.shows(seenFrom(-50))).toBe(false)
})
