import { expect, it } from 'vitest'
import { PaintedPart } from './painted-part.ts'

it('the part of a long text that shows one of its ends stays in use there, however large the text is seen', () => {
  const whole = { width: 900, height: 48_000, origin: { x: 450, y: 24_000 } }
  for (const percent of [37, 70, 73, 100, 109, 130]) {
    for (const scale of [1, 1.73]) {
      for (const end of [-1, 1]) {
        const half = 54_000 / percent
        const seenAt = (y: number) => ({ minX: -half, maxX: half, minY: y - half, maxY: y + half })
        const part = new PaintedPart(whole, seenAt(end * 24_000), scale)
        const isInUse = [0, 100, -100].map((moved) => part.shows(seenAt(end * 24_000 + moved)))
        expect(isInUse, `${percent} percent, painted at ${scale}`).toEqual([true, true, true])
      }
    }
  }
})
