/*
 * Covers what actions do inside single effects, above all which calls are ignored, and how drawing
 * a mask ends when its layer is locked.
 */
import { expect, it } from 'vitest'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { editorStore } from '../editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

/**
 * The id also serves as the kind unless `members` names another, as for the locked corner pin.
 */
const effect = (id: string, members: Partial<EffectInstance> = {}): EffectInstance => ({
  id,
  effectId: id,
  enabled: true,
  params: {},
  ...members,
})
const effectOf = (index: number) => layerNamed('a').effects[index]!

it('links the corners of a pin to one layer at a time', () => {
  openTestComp([
    testLayer('shape', 'a', {
      effects: [effect('corner-pin'), effect('locked', { effectId: 'corner-pin', locked: true })],
    }),
  ])
  // Neither call may do anything: no layer is linked yet for the tracker, and a layer can't follow
  // itself.
  actions.setCornerPinTracker('a', 'corner-pin', 'upperLeft', 't1')
  actions.setCornerPinTrackerLayer('a', 'corner-pin', 'a')
  expect(effectOf(0).cornerPinTracking).toBeUndefined()
  actions.setCornerPinTrackerLayer('a', 'corner-pin', 'video')
  actions.setCornerPinTracker('a', 'corner-pin', 'upperLeft', 't1')
  expect(effectOf(0).cornerPinTracking).toEqual({ layerId: 'video', corners: { upperLeft: 't1' } })
  // Trackers belong to the layer that was linked, so `t1` mustn't outlive the change to `other`.
  actions.setCornerPinTrackerLayer('a', 'corner-pin', 'other')
  expect(effectOf(0).cornerPinTracking).toEqual({ layerId: 'other', corners: {} })
  actions.setCornerPinMode('a', 'corner-pin', 'tracker')
  actions.setCornerPinMode('a', 'locked', 'tracker')
  expect([effectOf(0).cornerPinMode, effectOf(1).cornerPinMode]).toEqual(['tracker', undefined])
})

it('adds and removes single points of effects', () => {
  const point = { value: { x: 0, y: 0 }, keyframes: [] }
  const meshData = { value: { pins: [{ id: 'pin_1' }, { id: 'pin_2' }] }, keyframes: [] }
  openTestComp([
    testLayer('shape', 'a', {
      effects: [effect('mesh-warp'), effect('puppet', { params: { meshData, pin_1: point, pin_2: point } })],
    }),
  ])
  // A pin is both an entry in `meshData` and a parameter named by its id; both have to go.
  actions.removePuppetPins('a', 'puppet', ['pin_1'])
  expect(effectOf(1).params).toEqual({ meshData: { value: { pins: [{ id: 'pin_2' }] }, keyframes: [] }, pin_2: point })

  const rect = { x: 0, y: 0, w: 10, h: 10 }
  // Only the middle call counts: a rectangle without width is ignored, and the first valid one
  // isn't replaced by that of width 99.
  actions.initMeshWarpRect('a', 'mesh-warp', { ...rect, w: 0 })
  actions.initMeshWarpRect('a', 'mesh-warp', rect)
  actions.initMeshWarpRect('a', 'mesh-warp', { ...rect, w: 99 })
  const value = { x: 1, y: 2 }
  // `quality` isn't a mesh point, so it gets no parameter.
  actions.ensureMeshWarpParams('a', 'mesh-warp', [
    { id: 'mv_0_1', value },
    { id: 'quality', value },
  ])
  expect(effectOf(0).params).toEqual({ meshData: { value: rect, keyframes: [] }, mv_0_1: { value, keyframes: [] } })
  actions.resetMeshWarpPoints('a', 'mesh-warp')
  expect(Object.keys(effectOf(0).params)).toEqual(['meshData'])
})

it('gives the tool back when the layer whose mask is drawn gets locked', () => {
  openTestComp([testLayer('shape', 'a')])
  actions.setActiveTool('text')
  actions.addMaskAndDraw('a')
  // Locking has to end the drawing, bring back `text`, the tool from before, and clear the
  // selection.
  actions.updateLayer('a', (layer) => {
    layer.locked = true
  })
  expect(editorStore.getState()).toMatchObject({
    activeTool: 'text',
    penTarget: null,
    penDrawing: false,
    selectedLayerIds: [],
    selectedEffectIds: [],
  })
})
