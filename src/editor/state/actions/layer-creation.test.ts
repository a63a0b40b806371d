/*
 * Runs the actions that put new layers into a composition, or put paths in place of old ones,
 * against the real editor store, and reads the result back from it. Before each test the
 * remembered styles are cleared and the same six-layer stack is opened, so an expected index or
 * name can be counted from that list. Many cases turn on what the new layer leaves as it was:
 * where others stand, their parents and mattes, and what an undo brings back.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { ShapeProps } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { editorStore } from '../editor-store.ts'
import { PATH_LAYER_LABEL_COLOR } from '../label-colors.ts'
import { forgetNewLayerStyles } from '../new-layer-styles.ts'
import { actions, activeComp, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const at = (x: number, y: number) => ({ ...testLayer('shape', '').transform, position: staticProperty({ x, y }) })
/**
 * The matrix takes in the parents, so it tells whether a layer still looks the same after its
 * parent has changed, which its own transform can't.
 */
const matrixOf = (id: string) => composeLayerMatrix2D(activeComp(), layerNamed(id), 0, new Set([id]))
const path: PathValue = { closed: true, vertices: [cornerVertex(0, 0), cornerVertex(100, 0), cornerVertex(100, 50)] }
const white = { r: 1, g: 1, b: 1, a: 1 }
const shape = { path, fill: white, stroke: white, strokeWidth: 2 }

// Remembered styles outlive a composition, so without the reset the colours of one test would show
// in the next. In the stack, 'b' hangs on 'a' both as child and by its matte, which the tests on
// replaced layers need.
beforeEach(() => {
  forgetNewLayerStyles()
  openTestComp([
    testLayer('camera', 'camera'),
    testLayer('shape', 'grade', {}, { adjustment: true }),
    testLayer('shape', 'a', { transform: at(100, 100) }),
    testLayer('shape', 'locked', { locked: true, parentId: 'b' }),
    testLayer('shape', 'b', { transform: at(300, 50), parentId: 'a', matteLayerId: 'a' }),
    testLayer('connector', 'line'),
  ])
})

describe('addLayer', () => {
  it('puts content below cameras and adjustment layers, under a free name, as visible as the others', () => {
    actions.addLayer('shape')
    const id = actions.addLayer('shape')
    // Content starts at index 2, below 'camera' and 'grade'. Both rectangles go in there, so the
    // later one ends up above the earlier.
    expect(layerNames()).toEqual(['camera', 'grade', 'Rectangle 2', 'Rectangle', 'a', 'locked', 'b', 'line'])
    expect(editorStore.getState().selectedLayerIds).toEqual([id])
    // One soloed layer would hide an unsoloed newcomer, so from here on new layers are expected to
    // be soloed too.
    actions.updateLayer(id, (layer) => {
      layer.solo = true
    })
    expect(layerNamed(actions.addLayer('text')).solo).toBe(true)
    // Formulas that name the first layer of a composition would read the second.
    const titles = actions.createComp({ name: 'Titles' })
    actions.openComp('comp')
    const added = [titles, titles].map((id) => layerNamed(actions.addCompAsLayer(id)))
    expect(added).toMatchObject([
      { name: 'Titles', solo: true },
      { name: 'Titles 2', solo: true },
    ])
    const [first, second, third] = ['Shot 1', 'Shot 2', 'Shot 3'].map((name) => actions.createComp({ name }))
    actions.openComp('comp')
    const shots = [first, first, second].map((id) => actions.addCompAsLayer(id!))
    const names = () => shots.map((id) => layerNamed(id).name)
    // A taken name gets a number after the whole of it. Counting 'Shot 1' up instead would give
    // 'Shot 2', the name that the third layer needs.
    expect(names()).toEqual(['Shot 1', 'Shot 1 2', 'Shot 2'])
    // The layer was named after its source, so it takes the name of the new source, and the number
    // that kept it apart goes.
    actions.replaceLayerSource(shots[1]!, { kind: 'comp', id: third! })
    expect(names()).toEqual(['Shot 1', 'Shot 3', 'Shot 2'])
  })

  it('lets a null adopt the selected layers, which stay in place', () => {
    const before = [matrixOf('a'), matrixOf('b')]
    actions.selectLayers(['b', 'a'])
    // The given targets win over the selection. Of the four, 'locked' can't be edited and 'line'
    // is a connector, so only 'b' and 'a' become children; the null goes in at the smaller of
    // their indices, 4 and 2.
    const id = actions.addLayer('shape', { nullLayer: true, targetIds: ['b', 'locked', 'a', 'line'] })
    expect(layerNames().indexOf('Null')).toBe(layerNames().indexOf('a') - 1)
    expect([layerNamed('a').parentId, layerNamed('b').parentId, layerNamed('locked').parentId]).toEqual([id, id, 'b'])
    expect([matrixOf('a'), matrixOf('b')]).toEqual(before)
    // Adding the null and changing the parents are one change to the document, so a single undo
    // must take back both.
    actions.undo()
    expect(layerNamed('b').parentId).toBe('a')
  })

  it('joins what is selected by a connector below it, or a hull around it', () => {
    actions.selectLayers(['b', 'a'])
    const connector = layerNamed(actions.addLayer('connector'))
    // The ids keep the order of the selection, not that of the stack, where 'a' comes first.
    expect(connector.props).toMatchObject({ shape: { layerIds: ['b', 'a'] } })
    expect(layerNames().indexOf(connector.name)).toBe(layerNames().indexOf('b') + 1)
    // A connector, an adjustment layer and a camera can't feed a hull, so only 'a' is left of the
    // four.
    const hull = layerNamed(actions.addLayer('convexHull', { targetIds: ['a', 'line', 'grade', 'camera'] }))
    expect(hull.props).toMatchObject({ shape: { layerIds: ['a'] } })
  })

  it('joins layers in space by a connector that parts none of them from each other', () => {
    const deep = (id: string) => testLayer('shape', id, { threeD: true })
    openTestComp([testLayer('text', 'number'), deep('board'), deep('hole'), testLayer('shape', 'wall'), deep('floor')])
    for (const [targetIds, below] of [
      [['number', 'board'], 'number'],
      [['hole', 'board'], 'hole'],
    ] as const) {
      // For 'number' and 'board' the place below the lowest is index 2, but 'hole' follows there
      // and a flat layer would part it from 'board'; the connector moves up to index 1. Below
      // 'hole' comes the flat 'wall', so index 3 can stay.
      const { name } = layerNamed(actions.addLayer('connector', { targetIds }))
      expect(layerNames()[layerNames().indexOf(name) - 1]).toBe(below)
      actions.undo()
    }
  })

  it('puts the pixels of a picture of odd size on those of the composition', () => {
    const { width, height } = activeComp()
    actions.addAsset({ id: 'screen', name: 'Screen', type: 'image', width: 375, height: 812 })
    const { x, y } = layerNamed(actions.addLayer('image', { assetId: 'screen' })).transform.position.value
    // With a width of 375 the middle falls on half a pixel, so the position must be half a pixel
    // off the centre for the edges to lie on whole ones. Either side will do; the even height
    // needs no shift.
    expect([x - width / 2, y - height / 2].map(Math.abs)).toEqual([0.5, 0])
  })

  it('selects the camera that there is instead of adding another', () => {
    const { project } = editorStore.getState()
    expect(actions.addLayer('camera')).toBe('camera')
    expect(editorStore.getState()).toMatchObject({ project, selectedLayerIds: ['camera'] })
  })

  it('starts with the colours that were chosen last', () => {
    actions.setPropertyValue('a', 'props.shape.fill', white)
    expect(layerNamed(actions.addLayer('shape')).props).toMatchObject({ shape: { fill: { value: white } } })
    // Options given by the caller are spread over the remembered ones, so this fill wins over the
    // white chosen before.
    expect(layerNamed(actions.addLayer('shape', { defaultFill: { ...white, r: 0 } })).props).toMatchObject({
      shape: { fill: { value: { r: 0 } } },
    })
  })

  it('is seen, also when the last colours were those of a line and of what has no outline', () => {
    const none = { type: 'none' } as const
    const paintsOf = (id: string) => {
      const { shape } = layerNamed(id).props as { shape: ShapeProps }
      return [shape.fillPaint?.type, shape.strokePaint?.type, shape.strokeWidth.value]
    }
    actions.setLayerPaint('a', 'fill', none)
    actions.setPropertyValue('a', 'props.shape.strokeWidth', 14)
    // A fill of 'none' may stay here, since the stroke of 14 can still be seen.
    expect(paintsOf(actions.addLayer('shape'))).toEqual(['none', undefined, 14])
    actions.setPropertyValue('b', 'props.shape.strokeWidth', 0)
    // With a stroke width of 0 the same 'none' would leave nothing to be seen, so the remembered
    // fill is dropped.
    expect(paintsOf(actions.addLayer('shape'))).toEqual([undefined, undefined, 0])
    actions.setLayerPaint('b', 'stroke', none)
    // A connector lives by its stroke: the 'none' just chosen for 'b' isn't taken over, and the
    // width is 15, not 0. The 'none' here is the connector's own fill, not the remembered one.
    expect(paintsOf(actions.addLayer('connector'))).toEqual(['none', undefined, 15])
  })
})

it('turns a vector picture into paths that take its place for all other layers', () => {
  // The numbers fit a picture of 100 × 50 shown at 200 × 100: around its middle (50, 25) the
  // corner (0, 0) goes to (-50, -25), doubled to (-100, -50), and the stroke width of 2 becomes 4.
  const [first, last] = actions.convertLayerToPaths('a', [shape, shape], { x: 100, y: 50 }, { x: 200, y: 100 })
  expect(layerNames()).toEqual(['camera', 'grade', 'a 2', 'a 1', 'locked', 'b', 'line'])
  expect(layerNamed('b')).toMatchObject({ parentId: first, matteLayerId: first })
  expect(layerNamed(last!)).toMatchObject({
    transform: at(100, 100),
    labelColor: PATH_LAYER_LABEL_COLOR,
    props: {
      shape: { path: { value: { vertices: [{ p: { x: -100, y: -50 } }, {}, {}] } }, strokeWidth: { value: 4 } },
    },
  })
  actions.undo()
  expect(layerNamed('b')).toMatchObject({ parentId: 'a', matteLayerId: 'a' })
})

it('replaces layers by static paths, centred, where the topmost stood', () => {
  const item = { name: 'Union', path, paint: shape }
  const before = matrixOf('b')
  const [id] = actions.replaceWithStaticPaths(['a', 'locked'], [item])
  expect(layerNames()).toEqual(['camera', 'grade', 'Union', 'b', 'line'])
  expect(layerNamed(id!).transform.position.value).toEqual({ x: 50, y: 25 })
  // The parent of 'b' is gone and no path takes over that role, so 'b' must get its old place into
  // its own transform; the matte does pass to the new layer.
  expect(layerNamed('b')).toMatchObject({ parentId: null, matteLayerId: id })
  expect(matrixOf('b')).toEqual(before)
  // Stored by columns: x stays x, y runs towards negative z, and the origin is (10, 20, 30). The
  // middle of the path, (50, 25), thus lands at x 10 + 50 = 60, y 20 and z 30 - 25 = 5.
  const plane = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 10, 20, 30, 1] as never
  const parts = actions.replaceWithStaticPaths([id!], [item, { ...item, plane }])
  expect(parts.map((part) => layerNamed(part).name)).toEqual(['Union 1', 'Union 2'])
  expect(layerNamed(parts[1]!)).toMatchObject({
    threeD: true,
    transform: { position: { value: { x: 60, y: 20, z: 5 } } },
  })
})

it('edits the points of a path in all its keyframes, or in none', () => {
  const id = actions.addLayer('shape', { shapeKind: 'path' })
  const prop = 'props.shape.path'
  actions.addOrUpdateKeyframe(id, prop, 0, path)
  actions.addOrUpdateKeyframe(id, prop, 1, { ...path, vertices: [cornerVertex(7, 7)] })
  const { project } = editorStore.getState()
  // The second keyframe has one vertex and answers null, which must drop the edit for the first
  // one too; toBe proves that the project wasn't even copied.
  actions.mutatePathTopology(id, prop, (value) => (value.vertices.length === 1 ? null : value))
  expect(editorStore.getState().project).toBe(project)
  actions.mutatePathTopology(id, prop, (value) => ({ ...value, closed: false, vertices: value.vertices.slice(1) }))
  const { props } = layerNamed(id)
  const edited = props.type === 'shape' ? props.shape.path!.keyframes.map(({ value }) => value.vertices.length) : []
  // Each keyframe loses its first vertex: 3 become 2, and 1 becomes 0, so an empty path is a valid
  // result where null is a refusal.
  expect(edited).toEqual([2, 0])
})
