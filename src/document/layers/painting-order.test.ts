import { expect, it } from 'vitest'
import { defaultCompCamera, layerPlaneUnprojector, projectLayerPoint } from '../geometry/camera-projection.ts'
import { eulerXYZToMat4, multiplyMat4, transformPoint3, translationMat4 } from '../geometry/matrix-math.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import { cornersInSpace } from './draw-order-3d.ts'
import { distanceToPlane, paintingOrder } from './painting-order.ts'

const SIDE = 400
const camera = defaultCompCamera(SIDE, SIDE)

interface Card {
  name: number
  world: Mat4
  size: Vec2
  points: Vec3[]
}

function cardOf(name: number, { x, y, z }: Vec3, turn: Vec3, size: Vec2): Card {
  const world = multiplyMat4(translationMat4(x, y, z), eulerXYZToMat4(turn))
  return { name, world, size, points: cornersInSpace(world, { center: { x: 0, y: 0 }, size }) }
}

/** The cards behind a point of the screen, the farthest first; those of one plane as they lie in the stack. */
function cardsAt(cards: readonly Card[], cam: CameraView, point: Vec2) {
  const hits = cards.flatMap((card) => {
    const place = layerPlaneUnprojector(card.world, cam)(point)
    if (!place || Math.abs(place.x) > card.size.x / 2 || Math.abs(place.y) > card.size.y / 2) return []
    const inSpace = transformPoint3(card.world, { ...place, z: 0 })
    return [{ card, inSpace, depth: projectLayerPoint(card.world, cam, place)!.depth }]
  })
  return hits.toSorted((a, b) => (Math.abs(a.depth - b.depth) < 0.01 ? a.card.name - b.card.name : b.depth - a.depth))
}

/** Evenly spread, and the same in every run. */
function numbersOf(seed: number): (from: number, to: number) => number {
  let state = seed
  return (from, to) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return from + ((to - from) * state) / 2 ** 32
  }
}

it('paints in each pixel from the farthest to the nearest, whatever stands, lies, leans and crosses there', () => {
  const inSteps = (value: number) => 50 * Math.round(value / 50)
  for (let seed = 1; seed <= 150; seed++) {
    const random = numbersOf(seed)
    const rightAngle = () => 90 * Math.round(random(-2, 2))
    // On a grid, so that many of them touch or lie in one plane.
    const cards = Array.from({ length: 8 }, (_, name) => {
      const place = { x: inSteps(random(0, 400)), y: inSteps(random(0, 400)), z: inSteps(random(-600, 800)) }
      const isUpright = random(0, 1) < 0.6
      const turn = isUpright
        ? { x: rightAngle(), y: rightAngle(), z: 0 }
        : { x: random(-90, 90), y: random(-90, 90), z: random(-90, 90) }
      return cardOf(name, place, turn, { x: inSteps(random(100, 900)), y: inSteps(random(100, 900)) })
    })
    const turned = eulerXYZToMat4({ x: random(-40, 40), y: random(-40, 40), z: random(-9, 9) })
    const view = multiplyMat4(multiplyMat4(translationMat4(0, 0, 500), turned), translationMat4(-200, -200, 0))
    const seen = { ...camera, view }
    const pieces = paintingOrder(cards, seen)
    for (let count = 0; count < 30; count++) {
      const hits = cardsAt(cards, seen, { x: random(0, SIDE), y: random(0, SIDE) })
      const painted = pieces.flatMap(({ source, cuts }) => {
        const hit = hits.find(({ card }) => card === source)
        return hit && cuts.every((cut) => distanceToPlane(cut, hit.inSpace) >= 0) ? [source.name] : []
      })
      expect([seed, painted]).toEqual([seed, hits.map(({ card }) => card.name)])
    }
  }
})

it('cuts only what no order would be right for', () => {
  const upright = { x: 0, y: 0, z: 0 }
  const floor = cardOf(0, { x: 200, y: 300, z: 400 }, { x: 90, y: 0, z: 0 }, { x: 2000, y: 2000 })
  const standing = [1, 2, 3].map((name) =>
    cardOf(name, { x: 200, y: 200, z: 300 * name }, { x: 0, y: 9 * name, z: 0 }, { x: 200, y: 200 }),
  )
  const namesOf = (cards: Card[]) => paintingOrder(cards, camera).map(({ source }) => source.name)
  expect(namesOf([...standing, floor])).toEqual([0, 3, 2, 1])
  // Each of three bars lies over the next one at one end, and under the last one at the other.
  const ring = [0, 120, 240].map((z, name) => {
    const angle = (z * Math.PI) / 180
    const place = { x: 200 + 50 * Math.sin(angle), y: 200 - 50 * Math.cos(angle), z: 0 }
    const size = { x: 260, y: 20 }
    const { world } = cardOf(name, place, { ...upright, z }, size)
    const tilted = multiplyMat4(world, eulerXYZToMat4({ ...upright, y: 15 }))
    return { name, size, world: tilted, points: cornersInSpace(tilted, { center: { x: 0, y: 0 }, size }) }
  })
  expect(namesOf(ring).filter((name) => name === 0)).toHaveLength(1)
  expect(namesOf(ring).length).toBeGreaterThan(3)
})

it('paints what is nearer later where only soft edges meet, also when it is cut', () => {
  const floor = cardOf(0, { x: 200, y: 300, z: 400 }, { x: 90, y: 0, z: 0 }, { x: 2000, y: 2000 })
  const upright = { x: 0, y: 0, z: 0 }
  const sunken = cardOf(1, { x: 100, y: 210, z: -100 }, upright, { x: 150, y: 200 })
  const farther = cardOf(2, { x: 300, y: 200, z: 300 }, upright, { x: 150, y: 190 })
  const order = paintingOrder([floor, sunken, farther], camera).map(({ source }) => source.name)
  expect(order).toEqual([1, 0, 2, 1])
})
