import { beforeEach, describe, expect, it } from 'vitest'
import { layerSourceTime } from '../../../document/evaluation/time-remap.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { findComp } from '../document-lookups.ts'
import { editorStore } from '../editor-store.ts'
import { layerSourceOffset } from '../layers/source-range.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { actions, activeComp, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const compNamed = (id: string): Composition => findComp(editorStore.getState().project, id)!
const remapOf = (id: string) => {
  const { props } = layerNamed(id)
  return props.type === 'video' || props.type === 'precomp' ? props[props.type as never]['timeRemap'] : undefined
}

function videoLayer(inPoint: number, startTime: number): Layer {
  const layer = testLayer('video', 'video', { inPoint, outPoint: inPoint + 4 }, { assetId: 'clip' })
  if (layer.props.type === 'video') layer.props.video.startTime = startTime
  return layer
}

beforeEach(() => {
  const parent = testLayer('shape', 'parent')
  parent.transform.rotation = staticProperty(30)
  const line = testLayer('connector', 'line')
  if (line.props.type === 'connector') line.props.shape.layerIds = ['early', 'parent', 'late']
  openTestComp([
    parent,
    testLayer('shape', 'early', { inPoint: 2, outPoint: 5, parentId: 'parent' }),
    testLayer('shape', 'matte', { visible: false }),
    line,
    testLayer('shape', 'late', { inPoint: 3, outPoint: 8, matteLayerId: 'matte' }),
    videoLayer(2, 1),
  ])
  actions.addAsset({ id: 'clip', name: 'clip', type: 'video', duration: 10, width: 640, height: 360 })
  actions.addAsset({ id: 'other', name: 'other', type: 'video', duration: 3 })
})

describe('pre-composing', () => {
  it('moves layers into a composition as long as they are, and leaves one in their place', () => {
    const id = actions.precompose(['late', 'early'], { duration: 'trim', name: 'Part' })
    expect(layerNames()).toEqual(['parent', 'Part', 'matte', 'line', 'video'])
    expect(layerNamed('Part')).toMatchObject({ inPoint: 2, outPoint: 8, props: { precomp: { compId: id } } })
    const { duration, layers } = compNamed(id)
    expect(duration).toBe(6)
    expect(layers.map(({ name, inPoint, outPoint }) => [name, inPoint, outPoint])).toEqual([
      ['early', 0, 3],
      ['late', 1, 6],
      ['matte', -2, 8],
    ])
    expect(layerNamed('line').props).toMatchObject({ shape: { layerIds: ['parent'] } })
    expect([layers[0]!.parentId, layers[1]!.matteLayerId]).toEqual([null, layers[2]!.id])
    expect([layers[2]!.visible, layerNamed('matte').visible]).toEqual([false, false])
    actions.undo()
    expect(editorStore.getState().project.compositions).toHaveLength(1)
  })

  it('keeps the look of a layer with a parent, and the work of a single matte', () => {
    const before = composeLayerMatrix2D(activeComp(), layerNamed('early'), 0, new Set(['early']))
    const inner = compNamed(actions.precompose(['early']))
    const after = composeLayerMatrix2D(inner, inner.layers[0]!, 0, new Set(['early']))
    after.forEach((value, index) => expect(value).toBeCloseTo(before[index]!))
    expect(inner).toMatchObject({ duration: 10, layers: [{ inPoint: 2 }] })

    const mattes = compNamed(actions.precompose(['matte'], { name: 'Matte' }))
    expect(layerNamed('late').matteLayerId).toBe(layerNamed('Matte').id)
    expect([layerNamed('Matte').visible, mattes.layers[0]!.visible]).toEqual([false, true])
    actions.precompose(['late'], { name: 'Matted' })
    expect(layerNamed('Matted').matteLayerId).toBe(layerNamed('Matte').id)
  })

  it('makes the markers of a single layer those of the composition', () => {
    const target = { kind: 'layer', layerId: 'early' } as const
    actions.updateMarker(target, actions.addMarker(target, 4)!, { duration: 10 })
    for (const time of [1, 20]) actions.addMarker(target, time)
    const { markers, layers } = compNamed(actions.precompose(['early'], { duration: 'trim' }))
    expect(markers).toMatchObject([{ time: 2, duration: 1 }])
    expect(layers[0]).not.toHaveProperty('markers')
  })

  it('can leave everything but the source on the layer', () => {
    actions.setLayerParent('early', 'video')
    actions.setPropertyValue('video', 'transform.rotation', 20)
    const before = layerNamed('video')
    const inner = compNamed(actions.precompose(['video'], { mode: 'leave' }))
    expect(inner).toMatchObject({ width: 640, height: 360, duration: 10 })
    expect(inner.layers).toMatchObject([{ inPoint: 0, outPoint: 10, transform: { rotation: { value: 0 } } }])
    const after = layerNamed('video')
    expect(after).toMatchObject({ type: 'precomp', inPoint: 2, outPoint: 6, name: 'video' })
    expect(after.transform).toBe(before.transform)
    expect(layerSourceTime(after, layerSourceOffset(after), 5, {})).toBe(4)
    expect(layerNamed('early').parentId).toBe('video')

    actions.addOrUpdateKeyframe('late', 'props.shape.strokeWidth', 4, 5)
    const shapes = compNamed(actions.precompose(['late'], { mode: 'leave' }))
    const late = layerNamed('late')
    expect(layerSourceTime(late, layerSourceOffset(late), 4, {})).toBe(4)
    expect(shapes.layers[0]!.props).toMatchObject({ shape: { strokeWidth: { keyframes: [{ time: 4 }] } } })
    expect(late.matteLayerId).toBe('matte')
  })
})

it('leaves a title in front of a scene that goes inside with its camera, its null and its music', () => {
  const scene = [
    testLayer('camera', 'camera'),
    testLayer('shape', 'null', { isNull: true }),
    testLayer('audio', 'music'),
  ]
  openTestComp([...scene, testLayer('text', 'title'), testLayer('shape', 'floor'), testLayer('shape', 'sky')])
  actions.precompose([...scene.map(({ id }) => id), 'floor'], { name: 'Scene' })
  expect(layerNames()).toEqual(['title', 'Scene', 'sky'])
})

it('shows another source of the same kind, within its length', () => {
  expect(actions.replaceLayerSource('early', { kind: 'asset', id: 'clip' })).toBe(false)
  actions.renameLayer('video', 'clip')
  expect(actions.replaceLayerSource('video', { kind: 'asset', id: 'other' })).toBe(true)
  expect(layerNamed('video')).toMatchObject({ name: 'other', inPoint: 2, outPoint: 5 })
  const inner = actions.precompose(['late'], { name: 'Late' })
  actions.setActiveComp(inner)
  expect(actions.addCompAsLayer('comp')).toBe('')
})

it('keeps the length of a clip whose new film is long enough, and names it after that', () => {
  openTestComp(['clip', 'clip 2', 'clip 3', 'my clip'].map((name) => ({ ...videoLayer(1, 6), id: name, name })))
  actions.addAsset({ id: 'clip', name: 'clip', type: 'video', duration: 10 })
  actions.addAsset({ id: 'other', name: 'other', type: 'video', duration: 7 })
  for (const { id } of activeComp().layers) actions.replaceLayerSource(id, { kind: 'asset', id: 'other' })
  expect(layerNames()).toEqual(['other', 'other 2', 'other 3', 'my clip'])
  for (const layer of activeComp().layers) {
    expect([layer.inPoint, layer.outPoint, layerSourceOffset(layer)]).toEqual([1, 5, 3])
  }
})

it('keeps a song on its beat when a shorter version takes its place', () => {
  const song = testLayer('audio', 'song', { inPoint: 2, outPoint: 9 }, { assetId: 'long' })
  if (song.props.type === 'audio') song.props.audio.startTime = 3
  openTestComp([song])
  actions.addAsset({ id: 'long', name: 'long', type: 'audio', duration: 10 })
  actions.addAsset({ id: 'short', name: 'short', type: 'audio', duration: 8 })
  actions.replaceLayerSource('song', { kind: 'asset', id: 'short' })
  expect(layerSourceOffset(layerNamed('song'))).toBe(3)
  expect(layerNamed('song')).toMatchObject({ inPoint: 2, outPoint: 7 })
})

it('plays a voice to its end when a longer one takes its place, unless it was cut', () => {
  const cut = testLayer('audio', 'cut', { inPoint: 1, outPoint: 4 }, { assetId: 'german' })
  openTestComp([testLayer('audio', 'voice', { inPoint: 1, outPoint: 5 }, { assetId: 'german' }), cut])
  actions.addAsset({ id: 'german', name: 'german', type: 'audio', duration: 4 })
  actions.addAsset({ id: 'arabic', name: 'arabic', type: 'audio', duration: 6 })
  const ends = () => activeComp().layers.map(({ outPoint }) => outPoint)
  for (const { id } of activeComp().layers) actions.replaceLayerSource(id, { kind: 'asset', id: 'arabic' })
  expect(ends()).toEqual([7, 4])
  actions.replaceAsset('arabic', { duration: 6.5 })
  expect(ends()).toEqual([7.5, 4])
  // A file that is half written, and then whole again.
  for (const { id } of activeComp().layers) actions.trimLayersToTime([id], 'out', 4)
  for (const duration of [2, 6.5]) actions.replaceAsset('arabic', { duration })
  expect(ends()).toEqual([4, 4])
})

it('keeps titles in time when a shorter translation takes their place in a layer that was cut', () => {
  openTestComp([])
  const [english, german] = [10, 9].map((duration) => actions.createComp({ name: `Titles ${duration}`, duration }))
  actions.openComp('comp')
  actions.addCompAsLayer(english!)
  actions.splitLayers([activeComp().layers[0]!.id], 5)
  for (const { id } of activeComp().layers) actions.replaceLayerSource(id, { kind: 'comp', id: german! })
  const spans = activeComp().layers.map((layer) => [layer.inPoint, layer.outPoint, layerSourceOffset(layer)])
  expect(spans.toSorted(([a], [b]) => a! - b!)).toEqual([
    [0, 5, 0],
    [5, 9, 5],
  ])
})

it.each([
  { duration: 9, offsets: [0, 3, 7], end: 9 },
  // No version of the film, but another one that fills the pieces as well as it can.
  { duration: 6, offsets: [0, 2, 3], end: 10 },
])('a film of $duration s takes the place of a cut one of 10 s', ({ duration, offsets, end }) => {
  openTestComp([testLayer('video', 'choir', { inPoint: 0, outPoint: 10 }, { assetId: 'long' })])
  actions.addAsset({ id: 'long', name: 'long', type: 'video', duration: 10 })
  actions.addAsset({ id: 'short', name: 'short', type: 'video', duration })
  for (const time of [7, 3]) actions.splitLayers(['choir'], time)
  const { layers } = activeComp()
  for (const { id } of layers) actions.replaceLayerSource(id, { kind: 'asset', id: 'short' }, layers)
  const pieces = activeComp().layers.toSorted((a, b) => a.inPoint - b.inPoint)
  expect(pieces.map(layerSourceOffset)).toEqual(offsets)
  expect(pieces[2]!.outPoint).toBe(end)
})

it('starts time remapping as the medium plays, and freezes it at the playhead', () => {
  actions.toggleTimeRemap(['video', 'early'])
  expect(remapOf('video')).toMatchObject({
    keyframes: [
      { time: 1, value: 0 },
      { time: 11, value: 10 },
    ],
  })
  actions.trimLayersToTime(['video'], 'out', 14)
  expect(layerNamed('video').outPoint).toBe(14)
  const path = 'props.video.timeRemap'
  const { keyframes } = getPropertyAtPath(layerNamed('video'), path)!
  actions.selectKeyframes(keyframes.map(({ id }) => ({ layerId: 'video', path, kfId: id })))
  actions.toggleTimeRemap(['video'])
  expect(editorStore.getState().selectedKeyframes).toEqual([])
  expect(remapOf('video')).toBeUndefined()
  expect(layerNamed('video').outPoint).toBe(11)
  actions.setTime(4)
  actions.freezeFrame(['video'])
  expect(remapOf('video')).toMatchObject({ keyframes: [{ time: 4, value: 3, easing: 'hold' }] })
  actions.toggleTimeRemap(['video'])
  // Frame Drop still shows the picture of 3.8 s.
  actions.addEffect('video', 'stutter', { frameRate: staticProperty(5) })
  actions.setTime(3.96)
  actions.freezeFrame(['video'])
  expect(remapOf('video')).toMatchObject({ value: 2.8 })
  actions.removeEffect('video', layerNamed('video').effects[0]!.id)
  actions.toggleTimeRemap(['video'])
  actions.replaceLayerSource('video', { kind: 'asset', id: 'other' })
  actions.toggleTimeRemap(['video'])
  actions.addModifier('video', 'props.video.timeRemap', 'loop')
  // In its second round, which begins at 5 s.
  actions.setTime(6)
  actions.freezeFrame(['video'])
  expect(remapOf('video')).toMatchObject({ keyframes: [{ time: 6, value: 1 }] })
})
