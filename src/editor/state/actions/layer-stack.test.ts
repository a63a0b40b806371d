import { beforeEach, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { editorStore } from '../editor-store.ts'
import { isScaleLinked } from '../scale-links.ts'
import { actions, activeComp, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const clip: Asset = { id: 'clip', name: 'clip', type: 'video', duration: 6 }
const selection = () => editorStore.getState().selectedLayerIds.map((id) => layerNamed(id))

/** The whole document stays the same record. */
function expectNoChange(act: () => void) {
  const { project } = editorStore.getState()
  act()
  expect(editorStore.getState().project).toBe(project)
}

function openWithVideo(inPoint: number, startTime: number) {
  const video = testLayer('video', 'video', { inPoint, outPoint: inPoint + 3 }, { assetId: 'clip' })
  if (video.props.type === 'video') video.props.video.startTime = startTime
  openTestComp([video, testLayer('shape', 'low')])
  actions.addAsset(clip)
}

beforeEach(() => {
  const link: Partial<Layer> = { parentId: 'parent', matteLayerId: 'matte' }
  const hull = testLayer('convexHull', 'hull')
  if (hull.props.type === 'convexHull') hull.props.shape.layerIds = ['child', 'matte']
  const linked = testLayer('shape', 'linked')
  actions.newProject()
  openTestComp([
    testLayer('camera', 'camera'),
    hull,
    testLayer('shape', 'child', link),
    linked,
    testLayer('shape', 'matte', { visible: false }),
    testLayer('shape', 'parent', { transform: { ...linked.transform, rotation: staticProperty(30) } }),
  ])
  actions.addModifier('linked', 'transform.rotation', 'parent')
  const [modifier] = layerNamed('linked').transform.rotation.modifiers!
  actions.updateModifier('linked', 'transform.rotation', modifier!.id, {
    source: { layerId: 'child', path: 'transform.rotation' },
  })
})

it('removes a layer without moving its children, and shows the matte that only it used', () => {
  const matrix = () => composeLayerMatrix2D(activeComp(), layerNamed('child'), 0, new Set(['child']))
  const before = matrix()
  actions.removeLayers(['parent'])
  expect(layerNamed('child').parentId).toBeNull()
  matrix().forEach((value, index) => expect(value).toBeCloseTo(before[index]!))
  actions.selectLayers(['child', 'matte'])
  actions.removeLayers(['child'])
  expect(layerNamed('matte').visible).toBe(true)
  expect(layerNamed('hull').props).toMatchObject({ shape: { layerIds: ['matte'] } })
  expect(layerNamed('linked').transform.rotation.modifiers).toMatchObject([{ source: null }])
  expect(selection().map(({ id }) => id)).toEqual(['matte'])
})

it('duplicates layers so that the copies name each other, but keep their parents, and alone what their sources do', () => {
  actions.duplicateLayers(['child', 'matte', 'parent', 'linked', 'hull', 'camera'])
  const [child, matte, , linked, hull] = selection()
  expect(selection()).toHaveLength(5)
  expect(child).toMatchObject({ name: 'child 2', parentId: 'parent', matteLayerId: matte!.id })
  expect(linked!.transform.rotation.modifiers).toMatchObject([{ source: { layerId: child!.id } }])
  expect(hull!.props).toMatchObject({ shape: { layerIds: [child!.id, matte!.id] } })
  expect(layerNames().slice(0, 5)).toEqual(['camera', 'hull 2', 'hull', 'child 2', 'child'])
  actions.duplicateLayers(['child'])
  expect(selection()[0]).toMatchObject({ name: 'child 3', parentId: 'parent', matteLayerId: 'matte' })
})

it('lets copies be scaled axis by axis like their sources, however they are made', () => {
  const isLinked = (path: string) => isScaleLinked(editorStore.getState(), activeComp().layers.at(-1)!.id, path)
  openTestComp([testLayer('shape', 'bar')])
  actions.toggleScaleLink('bar')
  const copyBy = [
    () => actions.duplicateLayers(['bar']),
    () => actions.splitLayers(['bar'], 5),
    () => (actions.copyLayers(['bar']), actions.pasteLayers()),
  ]
  for (const copy of copyBy) {
    copy()
    const [{ id }] = selection() as [Layer]
    expect(isScaleLinked(editorStore.getState(), id, 'transform.scale')).toBe(false)
    expect(isScaleLinked(editorStore.getState(), id, 'props.shape.size')).toBe(true)
  }
  actions.duplicateComp('comp')
  expect([isLinked('transform.scale'), isLinked('props.shape.size')]).toEqual([false, true])
})

it('cuts a layer in two without a jump in its medium', () => {
  openWithVideo(2, 0)
  actions.addMarker({ kind: 'layer', layerId: 'video' }, 3)
  actions.addMarker({ kind: 'layer', layerId: 'video' }, 4.5)
  actions.splitLayers(['video', 'low'], 4)
  const [late] = selection()
  expect(late).toMatchObject({ name: 'video', inPoint: 4, outPoint: 5, props: { video: { startTime: 2 } } })
  expect(late!.markers).toMatchObject([{ time: 4.5 }])
  expect(layerNamed('video')).toMatchObject({ outPoint: 4, markers: [{ time: 3 }] })
  expect(layerNames()).toEqual(['video', 'video', 'low', 'low'])
  expectNoChange(() => actions.splitLayers(['video'], 2))
})

it('feeds what begins after a cut from the later half', () => {
  const late = { inPoint: 3, outPoint: 5 }
  openTestComp([testLayer('shape', 'late', late), testLayer('shape', 'through'), testLayer('shape', 'matte')])
  actions.setLayersMatte(['late', 'through'], 'matte')
  actions.splitLayers(['matte'], 3)
  const [half] = selection()
  expect(layerNamed('late').matteLayerId).toBe(half!.id)
  expect(layerNamed('through').matteLayerId).toBe('matte')
})

it('keeps the pieces of a matte hidden as long as one of them is used, and hides none that it cuts out', () => {
  openTestComp([testLayer('shape', 'user'), testLayer('shape', 'matte')])
  const hidden = () => activeComp().layers.flatMap(({ name, visible }) => (visible ? [] : name))
  actions.setLayersMatte(['user'], 'matte')
  actions.splitLayers(['user', 'matte'], 3)
  actions.removeLayers(['user'])
  expect(hidden()).toEqual(['matte', 'matte'])
  const later = activeComp().layers.find(({ name }) => name === 'user')!
  actions.setLayersMatte([later.id], null)
  expect(hidden()).toEqual([])
  const half = activeComp().layers.find(({ name, id }) => name === 'matte' && id !== 'matte')!
  actions.setLayersMatte([half.id], 'matte')
  expect(activeComp().layers.flatMap(({ id, visible }) => (visible ? [] : id))).toEqual(['matte'])
})

it('moves layers as one block, below the camera', () => {
  actions.moveLayersInStack(['matte', 'child'], 'front')
  expect(layerNames()).toEqual(['camera', 'child', 'matte', 'hull', 'linked', 'parent'])
  expectNoChange(() => actions.moveLayersInStack(['child'], 'forward'))
  actions.moveLayersInStack(['child', 'hull'], 'backward')
  expect(layerNames()).toEqual(['camera', 'matte', 'child', 'hull', 'linked', 'parent'])
  expectNoChange(() => actions.reverseLayerOrder(['matte', 'hull']))
  actions.reverseLayerOrder(['child', 'matte', 'hull'])
  expect(layerNames()).toEqual(['camera', 'hull', 'child', 'matte', 'linked', 'parent'])
})

it('hides a matte while it is used, and refuses circles', () => {
  actions.setLayersMatte(['child', 'linked'], 'parent')
  expect([layerNamed('parent').visible, layerNamed('matte').visible]).toEqual([false, true])
  expectNoChange(() => actions.setLayersMatte(['parent'], 'child'))
  expectNoChange(() => actions.setLayersMatte(['child'], 'nobody'))
  actions.setLayersMatte(['child'], null)
  expect(layerNamed('parent').visible).toBe(false)
  actions.setLayersMatte(['linked'], null)
  expect(layerNamed('parent').visible).toBe(true)
})

it('keeps solo, lock and mattes consistent whatever an update does', () => {
  const update = (change: Partial<Layer>, id = 'matte') =>
    actions.updateLayer(id, (layer) => void Object.assign(layer, change))
  update({ solo: true })
  expect(layerNamed('matte')).toMatchObject({ solo: false, visible: false })
  actions.selectLayers(['child', 'linked'])
  update({ locked: true }, 'child')
  expect(selection().map(({ id }) => id)).toEqual(['linked'])
  expectNoChange(() => update({ matteLayerId: 'child' }))
  actions.setLayerLabelColor('linked', 'red')
  actions.updateLayer('linked', (layer) => {
    delete layer.labelColor
  })
  expect(layerNamed('linked')).not.toHaveProperty('labelColor')
})

it.each([
  { duration: 16.016, end: 16 },
  { duration: 12.512, end: 12.52 },
  { duration: 0.01, end: 0.04 },
])('ends films of $duration s with a whole frame, so that none flashes behind what follows', ({ duration, end }) => {
  actions.addAsset({ ...clip, id: 'film', duration })
  const id = actions.addLayer('video', { assetId: 'film', name: 'film', assetDuration: duration })
  expect(layerNamed('film').outPoint).toBeCloseTo(end, 9)
  actions.trimLayers([{ id, target: 100 }], 'out')
  expect(layerNamed('film').outPoint).toBeCloseTo(end, 9)
  actions.updateLayer(id, (layer) => (layer.outPoint = 20))
  actions.addAsset({ ...clip, id: 'other', duration })
  actions.replaceLayerSource(id, { kind: 'asset', id: 'other' })
  expect(layerNamed('film').outPoint).toBeCloseTo(end, 9)
})

it('keeps the length of films that end in the middle of a frame, wherever they are moved', () => {
  actions.addAsset({ ...clip, id: 'film', duration: 0.14 })
  const id = actions.addLayer('video', { assetId: 'film', name: 'film', assetDuration: 0.14 })
  for (let frame = 1; frame < 40; frame++) {
    actions.moveLayersInTime([{ id, targetIn: frame / 25 }])
    actions.clampLayersToSources()
    expect(layerNamed('film').outPoint).toBeCloseTo((frame + 4) / 25, 9)
  }
})

it('leaves no gap between films, nor their copies, when the frame rate is changed', () => {
  const rates = [25, 30, 24, 60, 29.97]
  for (const [index, duration] of [1.012, 1.024, 1.031].entries()) {
    openTestComp([])
    actions.addAsset({ ...clip, duration })
    const ids = ['first', 'second'].map((name) =>
      actions.addLayer('video', { assetId: 'clip', name, assetDuration: duration }),
    )
    actions.moveLayersInTime([{ id: ids[1]!, targetIn: layerNamed('first').outPoint }])
    for (const fps of rates) {
      actions.updateComp((comp) => void (comp.fps = fps))
      actions.clampLayersToSources()
      expect([index, fps, layerNamed('first').outPoint]).toEqual([index, fps, layerNamed('second').inPoint])
      actions.copyLayers(ids)
      actions.pasteLayers()
      expect([index, fps, layerNamed('first 2').outPoint]).toEqual([index, fps, layerNamed('second 2').inPoint])
      actions.undo()
    }
  }
})

it('begins films with a whole frame, also when they were cut between two', () => {
  actions.addAsset({ ...clip, id: 'film', duration: 8 })
  const id = actions.addLayer('video', { assetId: 'film', name: 'film', assetDuration: 2 })
  actions.updateLayer(id, ({ props }) => props.type === 'video' && (props.video.startTime = 13 / 30))
  actions.moveLayersInTime([{ id, targetIn: 1 }])
  actions.trimLayers([{ id, target: 0 }], 'in')
  // The film itself would begin at 0.567 s, between frames 14 and 15.
  expect(layerNamed('film').inPoint).toBeCloseTo(0.6, 9)
  expect(layerNamed('film').props).toMatchObject({ video: { startTime: expect.closeTo(1 / 30) } })
})

it('trims layers to their media and to at least a frame', () => {
  openWithVideo(2, 1)
  const trim = (edge: 'in' | 'out', target: number) => actions.trimLayers([{ id: 'video', target }], edge)
  trim('in', 0)
  expect(layerNamed('video')).toMatchObject({ inPoint: 1, props: { video: { startTime: 0 } } })
  trim('out', 100)
  expect(layerNamed('video').outPoint).toBe(7)
  trim('out', 0)
  expect(layerNamed('video').outPoint).toBeCloseTo(1.04)
  expectNoChange(() => actions.trimLayersToTime(['video'], 'in', 0))
  // Without its time remapping, a film goes on in the place that it had.
  openWithVideo(2, 1)
  actions.toggleTimeRemap(['video'])
  trim('in', 0.5)
  trim('in', 3)
  actions.toggleTimeRemap(['video'])
  expect(layerNamed('video')).toMatchObject({ inPoint: 3, props: { video: { startTime: 2 } } })
  // Beyond the end of media whose length wasn't known before.
  openWithVideo(2, 5)
  for (const duration of [undefined, 1]) actions.replaceAsset('clip', { duration })
  expectNoChange(() => trim('out', 4))
  expect(layerNamed('video')).toMatchObject({ inPoint: 2, outPoint: 2.04 })
})

it('offsets layers by more and more frames', () => {
  actions.staggerLayers(['hull', 'child', 'linked'], 'layers', 'desc', 5)
  expect(['linked', 'child', 'hull'].map((id) => layerNamed(id).inPoint)).toEqual([0, 0.2, 0.4])
  actions.moveLayersInTime(['linked', 'child', 'hull'].map((id) => ({ id, targetIn: -30 })))
  actions.staggerLayers(['hull', 'child', 'linked'], 'in', 'desc', 5)
  expect(['linked', 'child', 'hull'].map((id) => layerNamed(id).inPoint)).toEqual([-30, -29.8, -29.6])
  openWithVideo(2, 1)
  actions.staggerLayers(['video', 'low'], 'out', 'desc', 100)
  expect(layerNamed('video').outPoint).toBe(7)
})
