import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import {
  copyPinnedGroup,
  listPinnedGroupIds,
  pastePinnedGroup,
  pinnedMenuOps,
  resetPinnedGroup,
} from './pinned-groups.ts'

const comp = createComposition()
const shapeOf = (layer: Layer) => (layer.props.type === 'shape' ? layer.props.shape : null)!

it('offers for several effects and sections only what all of them allow', () => {
  expect([...pinnedMenuOps(['fx1', 'pinned:transform'])]).toEqual(['copy', 'paste', 'reset'])
  expect([...pinnedMenuOps(['pinned:text'])]).toEqual(['reset'])
  expect([...pinnedMenuOps(['pinned:retime'])]).toEqual(['copy', 'paste'])
  expect([...pinnedMenuOps([])]).toEqual([])
  expect(listPinnedGroupIds(createLayer('video', comp))).toEqual([
    'pinned:transform',
    'pinned:optical-flow',
    'pinned:audio',
  ])
})

it('restyles another shape without changing its outline, and resets it', () => {
  const source = createLayer('shape', comp, { shapeKind: 'star', defaultFillPaint: { type: 'none' } })
  shapeOf(source).points = staticProperty(9)
  shapeOf(source).strokeWidth = { value: 7, keyframes: [{ id: 'k', time: 1, value: 8, easing: 'linear' }] }
  const target = createLayer('shape', comp, { defaultStrokePaint: { type: 'none' } })
  expect(pastePinnedGroup(target, copyPinnedGroup(source, 'shape')!)).toBeGreaterThan(0)
  expect(shapeOf(target).points.value).toBe(5)
  expect(shapeOf(target).strokeWidth).toEqual(shapeOf(source).strokeWidth)
  expect(shapeOf(target)).toMatchObject({ fillPaint: { type: 'none' } })
  expect(shapeOf(target)).not.toHaveProperty('strokePaint')
  resetPinnedGroup(target, createLayer('shape', comp), 'shape')
  expect(shapeOf(target).strokeWidth).toEqual(staticProperty(0))
  expect(shapeOf(target)).not.toHaveProperty('fillPaint')
  expect(pastePinnedGroup({ ...target, locked: true }, copyPinnedGroup(source, 'shape')!)).toBe(0)
})

it('pastes a transform onto any layer that has one, and never a text', () => {
  const snapshot = copyPinnedGroup(createLayer('video', comp), 'transform')!
  const flat = createLayer('shape', comp)
  expect(pastePinnedGroup(flat, snapshot)).toBe(5)
  expect(flat.transform.scale.value).toEqual({ x: 100, y: 100 })
  const camera = createLayer('camera', comp)
  pastePinnedGroup(camera, snapshot)
  expect(camera.transform.scale.value).toEqual({ x: 100, y: 100, z: 100 })
  expect(pastePinnedGroup(createLayer('audio', comp), snapshot)).toBe(0)
  expect(copyPinnedGroup(createLayer('text', comp), 'text')).toBeNull()
})
