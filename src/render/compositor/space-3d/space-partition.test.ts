import { describe, expect, it } from 'vitest'
import { defaultCompCamera } from '../../../document/geometry/camera-projection.ts'
import {
  multiplyMat4,
  rotationYMat4,
  transformPoint3,
  translationMat4,
} from '../../../document/geometry/matrix-math.ts'
import { layerPlaneDepth } from '../../../document/layers/draw-order-3d.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import { doIntersect, paintersOrder, type PlacedPolygon } from './space-partition.ts'

const camera = defaultCompCamera(100, 100, 100)

interface Card extends PlacedPolygon {
  name: string
}

/** A square of 40 pixels; turned by 90 degrees it runs away from the camera. */
function card(name: string, { x = 50, y = 50, z = 0, turn = 0 }): Card {
  const world = multiplyMat4(translationMat4(x, y, z), rotationYMat4((turn * Math.PI) / 180))
  return {
    name,
    points: cornersIn(multiplyMat4(camera.view, world)),
    plane: layerPlaneDepth(world, camera, { x: 0, y: 0 }),
  }
}

function cornersIn(view: Mat4) {
  const corners = [
    [-20, -20],
    [20, -20],
    [20, 20],
    [-20, 20],
  ] as const
  return corners.map(([x, y]) => transformPoint3(view, { x, y, z: 0 }))
}

describe('cards in space', () => {
  it.each([
    ['cross in their middles', {}, { turn: 60 }, true],
    ['have planes that meet beside them', {}, { x: 120, turn: 60 }, false],
    ['are parallel', {}, { z: 10 }, false],
    ['lie in one plane', {}, { x: 60 }, false],
    ['touch along an edge', {}, { x: 70, z: 20, turn: 90 }, false],
  ])('that %s', (_name, first, second, expected) => {
    const [a, b] = [card('a', first), card('b', second)]
    expect([doIntersect(a, b), doIntersect(b, a)]).toEqual([expected, expected])
  })

  it('are painted from the farthest piece to the nearest, with soft edges on those in front', () => {
    const pieces = paintersOrder([card('whole', {}), card('split', { turn: 60 })])
    expect(pieces.map(({ source }) => source.name)).toEqual(['split', 'whole', 'split'])
    expect(pieces.map(({ cuts }) => cuts.map(({ isSoft }) => isSoft))).toEqual([[false], [], [true]])
    const sideOf = (index: number) => {
      const { normal, offset } = pieces[index]!.cuts[0]!
      // A point 10 pixels nearer to the camera than both cards.
      return Math.sign(normal.z * 90 - offset)
    }
    expect([sideOf(0), sideOf(2)]).toEqual([-1, 1])
  })
})
