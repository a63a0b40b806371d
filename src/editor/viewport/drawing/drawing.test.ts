import { beforeEach, describe, expect, it } from 'vitest'
import { createMaskEffect, staticProperty } from '../../../document/layers/layer-factory.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { ownOutlines, type PathSnapContext } from './own-outlines.ts'
import { pathPointToComp, resolvePenTarget } from './pen-target.ts'
import { ToolSnapper } from './tool-snapper.ts'

const square = [cornerVertex(0, 0), cornerVertex(100, 0), cornerVertex(100, 100), cornerVertex(0, 100)]

function mask(id: string): EffectInstance {
  const effect = createMaskEffect()
  return { ...effect, id, params: { ...effect.params, path: staticProperty({ closed: true, vertices: square }) } }
}

function open(layer: Partial<Layer> = {}) {
  const shape = testLayer('shape', 'shape', layer, { shapeSize: { x: 100, y: 100 }, defaultStrokeWidth: 0 })
  const transform = { ...shape.transform, position: staticProperty({ x: 500, y: 500 }) }
  openTestComp([{ ...shape, transform, effects: [mask('first'), mask('second')] }])
  editorStore.setState({ snappingEnabled: true, activeTool: 'shape', selectedLayerIds: ['shape'] })
}

beforeEach(() => open())

describe('a layer that is drawn on', () => {
  const names = (context: Partial<PathSnapContext> = {}) =>
    ownOutlines(activeComp(), { layerId: 'shape', ...context }, 0).map(({ id }) => id.split(':')[2])

  it('offers its outline and its masks, but not the path that is being changed', () => {
    expect(names()).toEqual(['props.shape.path', 'effects.first.path', 'effects.second.path'])
    expect(names({ path: 'effects.first.path', excludePath: true })).toEqual([
      'props.shape.path',
      'effects.second.path',
    ])
    open({ inPoint: 1 })
    expect(names()).toEqual([])
  })

  it('leaves out vertices that are dragged, with the segments at them', () => {
    const context = { layerId: 'shape', path: 'effects.first.path', excludedVertices: [2, 3] }
    const path = ownOutlines(activeComp(), context, 0)[1]!
    expect(path.vertices).toEqual([
      { x: 500, y: 500 },
      { x: 600, y: 500 },
    ])
    expect(path.segments).toHaveLength(1)
  })
})

describe('snapping of a drawing tool', () => {
  it('takes points to guides and outlines, and tells what it found until that changes', () => {
    const snapper = new ToolSnapper()
    actions.addGuide('comp', 'x', 200)
    expect(snapper.snap({ x: 204, y: 333 }, 1)).toEqual({ x: 200, y: 333 })
    expect(snapper.shown.get().snap?.lines).toMatchObject([{ source: 'guide', pos: 200 }])
    actions.setSnapTarget('paths', true)
    const onMask = { excludedLayerIds: ['shape'], context: { layerId: 'shape' } }
    expect(snapper.snap({ x: 601, y: 602 }, 1, onMask)).toEqual({ x: 600, y: 600 })
    expect(snapper.snap({ x: 601, y: 602 }, 1, { excludedLayerIds: ['shape'] })).toEqual({ x: 601, y: 602 })
    editorStore.setState({ snappingEnabled: false })
    expect(snapper.snap({ x: 204, y: 333 }, 1)).toEqual({ x: 204, y: 333 })
    expect(snapper.shown.get().snap).toBeNull()
  })
})

describe('the path that the pen edits', () => {
  const path = () => resolvePenTarget()?.path

  it('is the last selected mask, or the chosen path while its layer is selected or drawn', () => {
    expect(path()).toBeUndefined()
    editorStore.setState({ selectedEffectIds: ['second', 'first'] })
    expect(path()).toBe('effects.second.path')
    actions.setPenTarget({ layerId: 'shape', path: 'effects.first.path' })
    expect(pathPointToComp(resolvePenTarget()!, { x: 10, y: 0 })).toEqual({ x: 510, y: 500 })
    editorStore.setState({ selectedLayerIds: [] })
    expect(path()).toBeUndefined()
    actions.setPenDrawing(true)
    expect(path()).toBe('effects.first.path')
    actions.updateLayer('shape', (layer) => {
      layer.visible = false
    })
    expect(path()).toBeUndefined()
  })
})
