/*
 * Checks how simulated particles become the numbers that are drawn for each. `picture` builds a
 * small simulation with known values, `instancesOf` fills a new `ParticleInstances` from it and
 * cuts the flat data back into one list per particle within each group, and the tests compare
 * these lists. The cases vary parameters, time, layers or frame rate and leave the rest as it is.
 */
import { expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Gradient } from '../../../document/records/value-types.ts'
import {
  FLOATS_PER_PARTICLE,
  ParticleInstances,
  type ParticlePicture,
  type ParticleSprite,
} from './particle-instances.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
/**
 * The stops are out of order on purpose: the colours expected below only come out when they are
 * sorted by `pos` first.
 */
const ramp: Gradient = [
  { pos: 1, color: blue },
  { pos: 0, color: red },
]
const PLAIN = { size: 10, sizeVariation: 0, endSize: 100, fadeIn: 0, fadeOut: 0, rotationVariation: 0 }

/** Particles that lived for half of their eight frames, side by side, all flying down at 100 pixels a second. */
function picture(params: EvaluatedParams = {}, count = 1): ParticlePicture {
  const each = Array.from({ length: count }, (_unused, index) => index)
  const frame = {
    indices: Uint32Array.from(each),
    states: Float32Array.from(each.flatMap((index) => [20 * index, 30, 0, 100])),
  }
  // Frames 0 to 8 cover the whole life of eight, so time 0.8 still falls on a frame. All nine are
  // the same object, so between two times only the age differs.
  const simulation = {
    ...{ fps: 10, start: 0, count, frames: Array(9).fill(frame) },
    records: {
      numbers: Uint32Array.from(each),
      births: new Uint32Array(count),
      lifetimes: new Uint16Array(count).fill(8),
      colors: Float32Array.from(each.flatMap(() => [0, 1, 0, 0.5])),
      variations: new Float32Array(count).fill(0.5),
      rotations: new Float32Array(count).fill(0.5),
    },
  }
  const { colors } = simulation.records
  const view = { matrix: [1, 0, 0, 1, 0, 0] as const, width: 100, height: 100, sprites: [] }
  return { simulation, time: 0.4, params: { ...PLAIN, ...params }, colors, ...view }
}

function instancesOf(given: ParticlePicture) {
  const instances = new ParticleInstances()
  instances.fill(given)
  return instances.groups.map(({ first, count }) =>
    Array.from({ length: count }, (_unused, index) => {
      // `first` and `count` are in particles, `data` in floats. The nine read here are x, y, half
      // width, half height, red, green, blue, alpha and the angle in radians.
      const at = FLOATS_PER_PARTICLE * (first + index)
      return [...instances.data.subarray(at, at + 9)].map((value) => Math.round(value * 1000) / 1000)
    }),
  )
}

const one = (params: EvaluatedParams) => instancesOf(picture(params))[0]![0]!
const RIGHT_ANGLE = 1.571

// At 0.4 s and 10 fps the age is 4 of 8 frames, or 0.5. Fading gives 0.5 × 0.5 × 0.5 × 0.5 =
// 0.0625, from the colour's alpha, the opacity and both fades. The speed of 100 out of 400 lies at
// 0.25 on the ramp. Turning adds -90 + 0.5 × 180 + 225 × 0.4 = 90 degrees, while a streak takes
// its angle from the velocity alone.
it.each<[string, EvaluatedParams, number[]]>([
  ['as it was born', {}, [0, 30, 5, 5, 0, 1, 0, 0.5, 0]],
  ['its size', { sizeVariation: 100, endSize: 0 }, [0, 30, 3.75, 3.75, 0, 1, 0, 0.5, 0]],
  ['faded in and out', { opacity: 50, fadeIn: 100, fadeOut: 100 }, [0, 30, 5, 5, 0, 1, 0, 0.063, 0]],
  ['one colour', { colorMode: 1, color: red }, [0, 30, 5, 5, 1, 0, 0, 1, 0]],
  ['by its age', { colorMode: 2, lifeRamp: ramp }, [0, 30, 5, 5, 0.5, 0, 0.5, 1, 0]],
  ['by its speed', { colorMode: 3, velocityRamp: ramp, velocityMax: 400 }, [0, 30, 5, 5, 0.75, 0, 0.25, 1, 0]],
  ['turned', { rotationVariation: 180, rotation: -90, spin: 225 }, [0, 30, 5, 5, 0, 1, 0, 0.5, RIGHT_ANGLE]],
  ['a streak', { shape: 5, streakLength: 3, rotationVariation: 180 }, [0, 30, 15, 5, 0, 1, 0, 0.5, RIGHT_ANGLE]],
])('a particle shows %s', (_what, params, expected) => {
  const shown = one(params)
  for (const [index, value] of expected.entries()) expect(shown[index]).toBeCloseTo(value, 2)
})

it('particles that nobody can see cost nothing', () => {
  // Of those in a row, the ones up to 100 + 1.42 × 5 pixels.
  expect(instancesOf(picture({}, 10))[0]).toHaveLength(6)
  const hidden: EvaluatedParams[] = [{ opacity: 0 }, { size: 0 }, { shape: 6 }]
  for (const params of hidden) expect(instancesOf(picture(params)).flat()).toEqual([])
  // At 0.8 s the age equals the lifetime, which already counts as dead; the group remains, but
  // empty.
  expect(instancesOf({ ...picture(), time: 0.8 })).toEqual([[]])
})

it('each particle keeps its layer, until the seed changes', () => {
  const sprite: ParticleSprite = { texture: {}, width: 40, height: 20, opacity: 0.5 }
  const groups = (seed: number, sprites: (ParticleSprite | null)[]) =>
    instancesOf({ ...picture({ shape: 6, seed }, 5), sprites }).map((group) => group.map(([x]) => x))
  const both = groups(1, [sprite, sprite])
  expect(both.flat().toSorted((a, b) => a! - b!)).toEqual([0, 20, 40, 60, 80])
  expect(groups(1, [sprite, sprite])).toEqual(both)
  // A missing sprite leaves its group empty, and its particles don't move over to the other layer.
  expect(groups(1, [null, sprite])).toEqual([[], both[1]])
  // Three seeds are tried because a single one could deal out the same layers by chance.
  expect([2, 3, 4].map((seed) => groups(seed, [sprite, sprite]))).not.toEqual([both, both, both])
  const [, , halfWidth, halfHeight, , , , alpha] = instancesOf({ ...picture({ shape: 6 }), sprites: [sprite] })[0]![0]!
  expect([halfWidth, halfHeight, alpha]).toEqual([5, 2.5, 0.5])
})

// Dividing a frame by the rate and multiplying again can end just below it, as 29 / 25 × 25 does,
// which must not make a particle seem unborn.
it.each([
  [25, 29],
  [25, 57],
  [30, 123],
])('shows the particles that are born at %d fps on frame %d', (fps, born) => {
  const { simulation, ...view } = picture()
  const late = { ...simulation, fps, start: born, records: { ...simulation.records, births: Uint32Array.of(born) } }
  expect(instancesOf({ ...view, simulation: late, time: born / fps }).flat()).toHaveLength(1)
})
