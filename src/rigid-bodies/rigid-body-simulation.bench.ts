import { bench } from 'vitest'
import type { ShapeProps } from '../document/records/layer-types.ts'
import { RigidBodySimulation } from './rigid-body-simulation.ts'
import { body, ramp, scene, sized, solved, withTransform } from './testing/test-scenes.ts'

const walls = { left: true, right: true, bottom: true, top: false }
const once = { iterations: 1, warmupIterations: 0, time: 0, warmupTime: 0 }

function hundred(shape: Partial<ShapeProps>) {
  const place = (i: number) => [300 + (i % 12) * 110 + ((i * 7) % 13), 900 - Math.floor(i / 12) * 110] as const
  return Array.from({ length: 100 }, (_, i) => body(`${i}`, place(i), {}, shape))
}

/** While a passive body moves, overlaps are corrected in every substep. */
const paddle = withTransform(body('paddle', [960, 1000], { type: 'passive' }, sized(400, 30)), {
  rotation: ramp(0, 720, 10),
})

// 4000 ms for these 120 frames is 30 frames a second.
for (const [name, shape] of Object.entries({
  boxes: {},
  discs: { kind: 'ellipse' },
  stars: { kind: 'star' },
} as const)) {
  const layers = hundred(shape)
  bench(`120 frames of 100 ${name} falling into a pile`, () => void solved(scene(layers, { walls }), 120), once)
  bench(
    `120 frames of 100 ${name} that are stirred`,
    () => void solved(scene([...layers, paddle], { walls }), 120),
    once,
  )
}

const stars = hundred({ kind: 'star' })
let gravity = 0
bench('one step of dragging Gravity with 100 stars', () => {
  new RigidBodySimulation(scene(stars, { gravity: ++gravity })).displayShapesAt(0)
})
