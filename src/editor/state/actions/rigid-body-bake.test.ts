import { beforeEach, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { editorStore } from '../editor-store.ts'
import { actions, activeComp, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const pose = (frame: number) => ({ frame, position: { x: frame, y: 0 }, rotation: frame * 2 })
const half = { ...testLayer('shape', '').transform, scale: staticProperty({ x: 50, y: 50 }) }

beforeEach(() => {
  openTestComp(
    [
      testLayer('shape', 'body', { parentId: 'null', rigidBody: { enabled: true, weight: 9 }, matteLayerId: 'deep' }),
      testLayer('shape', 'null', { transform: half }, { nullLayer: true }),
      testLayer('shape', 'deep', { threeD: true }),
    ],
    { fps: 30, name: 'Comp 1', markers: [{ id: 'm', time: 3 }] },
  )
  actions.setWorkArea('comp', { start: 2, end: 5 })
})

it('writes solved poses into a copy of the work area, which moves without simulating', () => {
  actions.openRigidBodyWindow()
  const before = editorStore.getState().project
  const id = actions.bakeRigidBodySimulation('comp', [
    { layerId: 'body', poses: [pose(59), pose(60), pose(150), pose(151)] },
    { layerId: 'deep', poses: [pose(60)] },
  ])
  expect(editorStore.getState()).toMatchObject({
    currentTime: 0,
    rigidBodyWindowCompId: null,
    openCompIds: ['comp', id],
  })
  expect(activeComp()).toMatchObject({ id, name: 'Comp 1 (Simulated) 2', duration: 3, markers: [{ time: 1 }] })
  expect(layerNames()).toEqual(['body', 'null', 'deep'])
  const [body, , deep] = activeComp().layers
  expect(body).toMatchObject({
    parentId: null,
    matteLayerId: deep!.id,
    rigidBody: { enabled: false, weight: 9 },
    transform: {
      position: {
        keyframes: [
          { time: 0, value: { x: 60, y: 0 } },
          { time: 3, value: { x: 150, y: 0 } },
        ],
      },
      rotation: { value: 120 },
      scale: staticProperty({ x: 50, y: 50 }),
    },
  })
  actions.undo()
  expect(editorStore.getState().project).toBe(before)
  expect(actions.bakeRigidBodySimulation('comp', [{ layerId: 'deep', poses: [pose(60)] }])).toBeNull()
})

it('changes single settings of force fields, on 2D nulls only', () => {
  const fieldOf = () => activeComp().layers[1]!.rigidBodyField
  actions.setRigidBodyField(['null', 'body'], { wind: { reach: 0 } })
  actions.setRigidBodyField(['null'], { type: 'wind', wind: { angle: 45 } })
  expect(fieldOf()).toMatchObject({
    type: 'wind',
    intensity: 50,
    wind: { angle: 45, reach: 400 },
    magnet: { core: 40 },
  })
  expect(activeComp().layers[0]).not.toHaveProperty('rigidBodyField')
})
