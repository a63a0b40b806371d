import { beforeEach, expect, it } from 'vitest'
import { layerSourceTime } from '../../../document/evaluation/time-remap.ts'
import type { MarkerTarget } from '../editor-store-types.ts'
import { editorStore } from '../editor-store.ts'
import { layerSourceOffset } from '../layers/source-range.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const inComp: MarkerTarget = { kind: 'comp', compId: 'comp' }
const onLayer = (layerId: string): MarkerTarget => ({ kind: 'layer', layerId })

beforeEach(() =>
  openTestComp([
    testLayer('shape', 'long'),
    testLayer('shape', 'late', { inPoint: 6, outPoint: 8 }),
    testLayer('shape', 'locked', { locked: true }),
  ]),
)

it('adds markers in the order of time, and none where there is one', () => {
  const id = actions.addMarker(inComp, 2)
  expect(actions.addMarker(inComp, 2.01)).toBe(id)
  actions.addMarker(inComp, 1)
  expect(activeComp().markers?.map(({ time }) => time)).toEqual([1, 2])
  expect(actions.addMarker(onLayer('locked'), 1)).toBeNull()
})

it('changes markers and drops what is empty', () => {
  const id = actions.addMarker(onLayer('long'), 1)!
  actions.updateMarker(onLayer('long'), id, { comment: 'Here', duration: 2, color: 'red' })
  expect(layerNamed('long').markers).toEqual([{ id, time: 1, comment: 'Here', duration: 2, color: 'red' }])
  const { project } = editorStore.getState()
  actions.updateMarker(onLayer('long'), id, { comment: 'Here' })
  expect(editorStore.getState().project).toBe(project)
  actions.updateMarker(onLayer('long'), id, { comment: '', duration: 0, color: undefined, time: 3 })
  expect(layerNamed('long').markers).toEqual([{ id, time: 3 }])
})

it('makes the work area the whole composition, wherever that is shown', () => {
  actions.addOrUpdateKeyframe('long', 'transform.opacity', 3, 50)
  actions.addMarker(inComp, 3)
  const outer = actions.createComp({ fps: 25, duration: 20 })
  const plain = actions.addCompAsLayer('comp')
  const remapped = actions.addCompAsLayer('comp')
  actions.toggleTimeRemap([remapped])
  actions.setActiveComp('comp')
  actions.setTime(2)
  actions.setWorkArea('comp', { start: 1.01, end: 4.99 })
  actions.trimCompToWorkArea('comp')
  expect(activeComp()).toMatchObject({ duration: 4, markers: [{ time: 2 }] })
  expect(layerNamed('long')).toMatchObject({
    inPoint: 0,
    outPoint: 4,
    transform: { opacity: { keyframes: [{ time: 2 }] } },
  })
  expect(layerNamed('late')).toMatchObject({ inPoint: 5, outPoint: 7 })
  expect(layerNamed('locked')).toMatchObject({ inPoint: -1, outPoint: 9 })
  expect(editorStore.getState()).toMatchObject({ currentTime: 1, workAreas: {} })
  actions.setActiveComp(outer)
  // What was at 3 s in the composition is now at 2 s, and still seen at 3 s from outside.
  for (const id of [plain, remapped])
    expect(layerSourceTime(layerNamed(id), layerSourceOffset(layerNamed(id)), 3, {})).toBeCloseTo(2)
  expect(layerNamed(plain)).toMatchObject({ inPoint: 1, outPoint: 5 })
  actions.undo()
  expect(editorStore.getState().workAreas['comp']).toEqual({ start: 1.01, end: 4.99 })
})
