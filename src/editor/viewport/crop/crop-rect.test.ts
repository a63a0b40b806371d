import { expect, it } from 'vitest'
import { CROP_HANDLES, dragCropBox } from './crop-rect.ts'

const frame = { width: 1920, height: 1080 }
const box = { x: 100, y: 100, w: 400, h: 200 }
const edges = (id: string | null) => CROP_HANDLES.find((handle) => handle.id === id)?.edges ?? null

it.each([
  ['the whole box to the edge', null, 5000, -5000, false, [1520, 0, 400, 200]],
  ['an edge past the other', 'w', 900, 0, false, [499, 100, 1, 200]],
  ['a corner out of the frame', 'se', 5000, 5000, false, [100, 100, 1820, 980]],
  ['a corner in proportion, as far as both sides have room', 'nw', -400, 0, true, [0, 50, 500, 250]],
  ['a corner in proportion', 'se', 200, 20, true, [100, 100, 600, 300]],
  ['a side in proportion, evenly', 'e', 100, 0, true, [100, 75, 500, 250]],
  ['a side in proportion, up to the frame', 'e', 900, 0, true, [100, 0, 800, 400]],
  ['the lower side in proportion', 's', 0, 300, true, [0, 100, 600, 300]],
])('drags %s', (_name, handle, x, y, keepsAspect, expected) => {
  const { x: left, y: top, w, h } = dragCropBox(box, edges(handle), { x, y }, frame, keepsAspect)
  expect([left, top, w, h]).toEqual(expected)
})
