import { describe, expect, it } from 'vitest'
import { overlayLines } from './overlay-lines.ts'

const count = (d: string, command: string) => d.split(command).length - 1

describe('lines over a composition', () => {
  it.each([
    [1920, 1080, 21, 11],
    [1080, 1920, 11, 21],
    [1000, 1000, 11, 11],
  ])('make a grid of square cells on %d × %d', (width, height, vertical, horizontal) => {
    const d = overlayLines('grid', width, height)
    expect([count(d, 'V'), count(d, 'H')]).toEqual([vertical, horizontal])
    expect(d).toMatch(/^M(90|83\.3\d*) 0V/)
  })

  it('wind a golden spiral in, from a corner that depends on its variant', () => {
    const pointsOf = (variant: number) =>
      overlayLines('golden-spiral', 1000, 500, variant)
        .slice(1)
        .split('L')
        .map((pair) => pair.split(',').map((text) => Number(text) + 0))
    const points = pointsOf(0)
    expect(points).toHaveLength(225)
    expect([points[0], points[24], points[49]]).toEqual([
      [0, 500],
      [618.03, 0],
      [1000, 309.02],
    ])
    const [x = 0, y = 0] = points.at(-1)!
    expect(Math.hypot(x - 721.4, y - 354.1)).toBeLessThan(12)
    expect([1, 2, 4, 7].map((variant) => pointsOf(variant)[0])).toEqual([
      [1000, 500],
      [0, 0],
      [1000, 0],
      [0, 500],
    ])
  })
})
