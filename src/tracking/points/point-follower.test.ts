import { expect, it } from 'vitest'
import { seededRandom } from '../../render/content/particles/seeded-random.ts'
import type { GrayPatch } from './gray-patch.ts'
import { type FollowSettings, PointFollower } from './point-follower.ts'

/** A façade of equal windows, 24 pixels apart, that slides to the right, with a camera's noise. */
function facade(shift: number, random: () => number): GrayPatch {
  const [width, height] = [140, 140]
  const data = new Float64Array(width * height).map((_, at) => {
    const [x, y] = [((at % width) - shift + 240) % 24, Math.floor(at / width) % 24]
    return (x > 6 && x < 18 && y > 4 && y < 20 ? 60 + 5 * x : 170) + 24 * (random() - 0.5)
  })
  return { x: 0, y: 0, width, height, data }
}

it.each(['low', 'medium', 'high'] as const)('stays at its window among equal ones at quality %s', (quality) => {
  const random = seededRandom(1)
  const settings: FollowSettings = { trackSize: 30, confidence: 0.55, quality }
  const follower = new PointFollower(settings, facade(0, random), { x: 60, y: 70 })
  const errors = Array.from({ length: 20 }, (_, index) => {
    const { x, y } = follower.follow(facade(2 * (index + 1), random))
    return Math.hypot(x - 62 - 2 * index, y - 70)
  })
  expect(Math.max(...errors)).toBeLessThan(1.5)
})
