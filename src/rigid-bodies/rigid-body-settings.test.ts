import { expect, it } from 'vitest'
import { createComposition, createLayer } from '../document/layers/layer-factory.ts'
import type { Layer } from '../document/records/layer-types.ts'
import {
  excludedThreeDLayers,
  isForceFieldNull,
  isRigidBodyCandidate,
  readForceField,
  readRigidBody,
  readRigidBodyWorld,
} from './rigid-body-settings.ts'

const comp = createComposition()
const box = createLayer('shape', comp)

it('reads partial and damaged records as complete, valid ones', () => {
  expect(readRigidBody(box)).toMatchObject({ enabled: true, type: 'passive', bounciness: 20, collider: 'precise' })
  const stored = { bounciness: 250, weight: null, friction: 'much' } as unknown as Layer['rigidBody']
  expect(readRigidBody({ ...box, rigidBody: stored! })).toMatchObject({ bounciness: 100, weight: 50, friction: 0 })
  const turbulence = { complexity: 2.5, radius: 'wide' } as never
  expect(readForceField({ ...box, rigidBodyField: { turbulence } }).turbulence).toMatchObject({
    complexity: 3,
    radius: 400,
  })
  expect(readRigidBodyWorld(comp).walls.bottom).toBe(true)
  const world = readRigidBodyWorld({ ...comp, rigidBodyWorld: { accuracy: 0 } })
  expect(world).toMatchObject({ accuracy: 1, gravity: 1000, walls: { bottom: false } })
})

it('lets flat layers take part and names the others', () => {
  const image = createLayer('image', comp)
  const nullLayer = createLayer('shape', comp, { nullLayer: true })
  const deepImage = { ...image, threeD: true }
  expect([box, image, nullLayer, deepImage].map(isRigidBodyCandidate)).toEqual([true, true, false, false])
  expect([nullLayer, { ...nullLayer, threeD: true }].map(isForceFieldNull)).toEqual([true, false])
  expect(excludedThreeDLayers({ ...comp, layers: [box, image, deepImage] })).toEqual([deepImage])
})
