import { expect, it } from 'vitest'
import type { Bounds } from '../../../document/geometry/bounds.ts'
import { recenterOffset } from './array-source.ts'
import { padGeometry } from './pad-geometry.ts'

const frame = { width: 640, height: 360 }
const area = (minX: number, minY: number, maxX: number, maxY: number): Bounds => ({ minX, minY, maxX, maxY })

it.each([
  ['nothing beyond the frame', area(0, 0, 640, 360), { left: 0, top: 0, width: 640, height: 360 }],
  ['a little, in few sizes', area(-3, 0, 650, 360), { left: 16, top: 0, width: 672, height: 360 }],
  ['as much on both sides', area(-300, -10, 940, 370), { left: 304, top: 16, width: 1408, height: 392 }],
  ['at most four frames', area(-1920, 0, 2560, 360), { left: 960, top: 0, width: 2560, height: 360 }],
  ['no more than the GPU allows', area(-3000, 0, 3000.25, 360), { left: 208, top: 0, width: 1000, height: 360 }],
])('a buffer holds %s', (_name, wanted, expected) => {
  const maxSide = expected.width === 1000 ? 1000 : 8192
  expect(padGeometry(wanted, frame, maxSide)).toEqual(expected)
})

it('content that lies outside of a buffer is moved into it by whole pairs of pixels, on that axis only', () => {
  expect(recenterOffset(area(-902, 10, -800, 110), 640, 360, { x: 0, y: 0 })).toEqual({ x: 1172, y: 0 })
  expect(recenterOffset(area(10, 10, 110, 110), 640, 360, { x: 0, y: 0 })).toBeNull()
  expect(recenterOffset(area(-900, 10, -100, 110), 640, 360, { x: 0, y: 0 })).toBeNull()
})
