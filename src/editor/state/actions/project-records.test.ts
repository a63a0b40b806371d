import { beforeEach, describe, expect, it } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { drawnWorldMatrix } from '../../../document/layers/layer-placement.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import { earlierEmitters } from '../../../render/content/particles/earlier-emitters.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { editorStore } from '../editor-store.ts'
import { layerAssetId } from '../layers/source-range.ts'
import { drawnLayers } from '../testing/drawn-layers.ts'
import { addSound, installEvaluation, modify, trackFilm } from '../testing/picture-trial.ts'
import { activeComp, actions, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const state = () => editorStore.getState()
const clip: Asset = { id: 'clip', name: 'clip', type: 'video', duration: 8 }

beforeEach(() => {
  openTestComp([
    testLayer('video', 'video', {}, { assetId: 'clip' }),
    testLayer('shape', 'null', {}, { nullLayer: true }),
  ])
  actions.addAsset(clip)
})

it('names folders apart and keeps them three deep', () => {
  const a = actions.createFolder()
  const b = actions.createFolder(undefined, a)
  const c = actions.createFolder(undefined, b)
  expect(state().project.folders?.map(({ name }) => name)).toEqual(['New Folder', 'New Folder 2', 'New Folder 3'])
  const { docVersion } = state()
  expect([actions.createFolder('deep', c), actions.createFolder('lost', 'gone')]).toEqual(['', ''])
  expect(state().docVersion).toBe(docVersion)
})

it('lets particles live as long at another frame rate, also while its settings are tried out', () => {
  actions.addEffect('null', 'particle-emitter', { lifetime: staticProperty(60) })
  const lifetime = () => layerNamed('null').effects[0]!.params['lifetime']!.value
  const setRate = (fps: number) => (comp: Composition) => void (comp.fps = fps)
  const { fps } = state().project.compositions[0]!
  actions.beginCompSettingsPreview('comp')
  actions.previewCompSettings(setRate(2 * fps), setRate(fps))
  expect(lifetime()).toBe(120)
  actions.revertCompSettingsPreview()
  expect(lifetime()).toBe(60)
  actions.updateCompById('comp', setRate(fps / 2))
  expect(lifetime()).toBe(30)
  actions.undo()
  expect(lifetime()).toBe(60)
})

it('cuts smoke into pieces that go on as one', () => {
  actions.addEffect('null', 'particle-emitter', { lifetime: staticProperty(60) })
  for (const time of [4, 2]) actions.splitLayers(['null'], time)
  const comp = activeComp()
  const pieces = comp.layers.filter(({ name }) => name === 'null')
  expect(pieces.map((piece) => earlierEmitters(comp, piece, piece.effects[0]!.id))).toEqual([[], [], []])
})

it('changes project items, and cuts layers to a shorter medium', () => {
  actions.renameComp('comp', `  ${'x'.repeat(40)}`)
  expect(state().project.compositions[0]?.name).toBe('x'.repeat(25))
  actions.setProjectItemLabelColor(['comp', 'clip'], 'red')
  expect(state().project.assets).toEqual([{ ...clip, labelColor: 'red' }])
})

it('leaves layers as they are when a film comes that is too short for them, until the right one comes', () => {
  actions.trimLayersToTime(['video'], 'in', 2)
  actions.trimLayersToTime(['video'], 'out', 5)
  const layer = layerNamed('video')
  const lengths = [1, 4.9, 5, 12].map((duration) => [
    actions.replaceAsset('clip', { fps: 25, duration }),
    state().project.assets[0]?.duration,
  ])
  expect(lengths).toEqual([
    [false, 5],
    [false, 5],
    [true, 5],
    [true, 12],
  ])
  expect(layerNamed('video')).toEqual(layer)
})

it('counts only layers that are cut by more than a rounding error, however often they were moved and split', () => {
  openTestComp([])
  const titles = actions.createComp({ name: 'Titles', duration: 2 })
  actions.openComp('comp')
  for (let frame = 1; frame < 40; frame++) {
    const id = actions.addCompAsLayer(titles)!
    actions.moveLayersInTime([{ id, targetIn: frame / 30 }])
    actions.splitLayers([id], 1 + frame / 30)
  }
  expect(actions.clampLayersToSources()).toBe(0)
  actions.updateCompById(titles, (comp) => void (comp.duration = 1.5))
  expect(actions.clampLayersToSources()).toBe(39)
})

it('takes a film that ends with its layer for long enough, wherever the layer lies', () => {
  openTestComp([testLayer('video', 'video', { inPoint: 0.04, outPoint: 0.28 }, { assetId: 'clip' })])
  actions.addAsset(clip)
  // Layers end with whole frames: the second film still has one for the layer's last, the third doesn't.
  expect([0.24, 0.23, 0.19].map((duration) => actions.replaceAsset('clip', { duration }))).toEqual([true, true, false])
  expect(state().project.assets[0]!.duration).toBe(0.23)
})

it('calls layers after the version of their medium that is shown, unless they have names of their own', () => {
  const names = ['clip 3', 'Guest', 'clip 2', 'clip']
  openTestComp([
    ...names.map((name) => testLayer('video', name, {}, { assetId: 'clip' })),
    testLayer('video', 'clip 4', {}, { assetId: 'other' }),
  ])
  actions.addAsset(clip)
  actions.replaceAsset('clip', { name: 'mayor' })
  expect(layerNames()).toEqual(['mayor 3', 'Guest', 'mayor 2', 'mayor', 'clip 4'])
})

it('keeps masks, trackers and pins on the picture when a larger version of it comes, and leaves other pictures alone', () => {
  installEffectCatalogue()
  actions.replaceAsset('clip', { width: 320, height: 180, fps: 25 })
  const mask = actions.addMaskEffect('video')
  const path = (size: number) => primitiveShapePath('rectangle', { x: size, y: 0 }, { x: size, y: size })
  actions.setPropertyValue('video', `effects.${mask}.path`, path(10), 0)
  actions.toggleStopwatch('video', `effects.${mask}.path`, 0)
  actions.setPropertyValue('video', `effects.${mask}.path`, path(20), 1)
  const tracker = actions.addTracker('video', { x: 80, y: 90 })
  actions.writeTrackerSamples('video', tracker, { 0: { x: 80, y: 90, ok: true } })
  const pin = actions.addPuppetPin('video', { x: 30, y: 40 }, 0, { x: 35, y: 50 })!
  const places = () => {
    const { effects, props } = layerNamed('video')
    const { trackers, sourceSize } = (props.type === 'video' && props.video.tracking) || {}
    const { meshData, [pin]: posed } = effects.find(({ effectId }) => effectId === 'puppet')!.params
    const outlines = effects.find(({ id }) => id === mask)!.params['path']!.keyframes.map(({ value }) => value)
    return [outlines, trackers![0]!.samples[0], sourceSize, meshData!.value, posed!.value]
  }
  const before = places()
  const pinned = { pins: [{ id: pin, restX: 60, restY: 80 }] }
  const twice = [[path(20), path(40)], { x: 160, y: 180, ok: true }, { x: 640, y: 360 }, pinned, { x: 70, y: 100 }]
  actions.replaceAsset('clip', { width: 640, height: 360 })
  expect(places()).toEqual(twice)
  actions.addEffect('video', 'mesh-warp', { meshData: staticProperty({ x: -320, y: -180, w: 640, h: 360 }) })
  actions.replaceAsset('clip', { width: 640, height: 640 })
  // Trackers count from the corner, and are as far from the middle as before.
  expect(places()).toEqual(twice.with(1, { x: 160, y: 320, ok: true }).with(2, { x: 640, y: 640 }))
  const grid = layerNamed('video').effects.find(({ effectId }) => effectId === 'mesh-warp')!
  expect(grid.params['meshData']!.value).toEqual({ x: -320, y: -320, w: 640, h: 640 })
  actions.undo()
  actions.undo()
  actions.addAsset({ ...clip, id: 'proxy', width: 320, height: 180 })
  actions.replaceLayerSource('video', { kind: 'asset', id: 'proxy' })
  expect(places()).toEqual(before)
})

it('spreads the pins of a puppet over another picture that is larger, and takes them back with the first one', () => {
  installEffectCatalogue()
  actions.replaceAsset('clip', { width: 320, height: 180 })
  const pin = actions.addPuppetPin('video', { x: 30, y: 40 }, 0, { x: 35, y: 50 })!
  const places = [
    { width: 1280, height: 540 },
    { width: 640, height: 640 },
    { width: 320, height: 180 },
  ].map((size) => {
    actions.replaceAsset('clip', size)
    const { meshData, [pin]: posed } = layerNamed('video').effects[0]!.params
    return [meshData!.value, posed!.value]
  })
  expect(places).toEqual([
    [{ pins: [{ id: pin, restX: 90, restY: 120 }] }, { x: 105, y: 150 }],
    [{ pins: [{ id: pin, restX: 90, restY: 120 }] }, { x: 105, y: 150 }],
    [{ pins: [{ id: pin, restX: 30, restY: 40 }] }, { x: 35, y: 50 }],
  ])
})

it('leaves what follows a film where it was in the picture, and as large there, when a larger version of it comes', () => {
  openTestComp([
    testLayer('video', 'film', {}, { assetId: 'clip' }),
    testLayer('shape', 'label', { parentId: 'film' }),
    testLayer('video', 'inset', { parentId: 'film' }, { assetId: 'clip' }),
    testLayer('shape', 'logo'),
  ])
  actions.addAsset({ ...clip, width: 320, height: 180 })
  const names = ['label', 'inset', 'logo']
  for (const name of names) {
    actions.setPropertyValue(name, 'transform.position', { x: 40, y: -30 }, 0)
    actions.setPropertyValue(name, 'transform.scale', { x: 50, y: 60 }, 0)
  }
  actions.replaceAsset('clip', { width: 640, height: 360 })
  const places = names.map((name) => {
    const { position, scale } = layerNamed(name).transform
    return [position.value, scale.value]
  })
  expect(places).toEqual([
    [
      { x: 80, y: -60 },
      { x: 100, y: 120 },
    ],
    [
      { x: 80, y: -60 },
      { x: 50, y: 60 },
    ],
    [
      { x: 40, y: -30 },
      { x: 50, y: 60 },
    ],
  ])
})

it('shows a larger version of a picture as large as the smaller one, and all that hangs on it in its place', () => {
  const layers = [
    testLayer('image', 'scan', {}, { assetId: 'clip' }),
    testLayer('image', 'detail', { parentId: 'scan' }, { assetId: 'clip' }),
    testLayer('text', 'label', { parentId: 'detail' }),
    testLayer('image', 'plane', {}, { assetId: 'clip' }),
    testLayer('text', 'caption', { parentId: 'plane' }),
  ]
  for (const layer of layers.slice(3)) setLayer3D(layer, true)
  openTestComp(layers)
  actions.addAsset({ ...clip, type: 'image', width: 320, height: 180 })
  for (const [index, { id }] of layers.entries()) {
    actions.setPropertyValue(id, 'transform.position', { x: 90 * index, y: 70 }, 0)
    actions.setPropertyValue(id, 'transform.anchor', { x: 12, y: 30 }, 0)
    actions.setPropertyValue(id, 'transform.rotation', 25 * index, 0)
  }
  for (const id of ['plane', 'caption']) actions.setPropertyValue(id, 'transform.yRotation', 40, 0)
  actions.toggleStopwatch('scan', 'transform.scale', 0)
  actions.setPropertyValue('scan', 'transform.scale', { x: 150, y: 150 }, 2)

  /** Where the corners of the pictures, and places on the texts, are in space. */
  const places = (enlarged: number) =>
    activeComp().layers.flatMap((layer) => {
      const size = layer.type === 'image' ? enlarged : 1
      return [0, 1, 2].flatMap((time) =>
        [-160, 160].flatMap((x) => {
          const at = transformPoint3(drawnWorldMatrix(activeComp(), layer, time), { x: x * size, y: 90 * size, z: 0 })
          return [at.x, at.y, at.z]
        }),
      )
    })
  const before = places(1).map((value) => expect.closeTo(value, 6))
  actions.replaceAsset('clip', { width: 640, height: 360 })
  expect(layerNamed('plane').transform.scale.value).toMatchObject({ x: 50, y: 50 })
  expect(places(2)).toEqual(before)
})

it('shows a picture as large as it was when it comes back after others, also in another size', () => {
  openTestComp([testLayer('image', 'logo', {}, { assetId: 'clip' }), testLayer('text', 'label', { parentId: 'logo' })])
  actions.addAsset({ ...clip, type: 'image', width: 320, height: 180 })
  actions.setPropertyValue('label', 'transform.position', { x: 90, y: 70 }, 0)
  actions.setPropertyValue('logo', 'transform.scale', { x: 80, y: 80 }, 0)
  const place = () => drawnWorldMatrix(activeComp(), layerNamed('label'), 0).map((value) => expect.closeTo(value, 6))
  const before = place()
  const scales = [320, 640, -400, -800, 160, -400, 320].map((size) => {
    // Below zero: a square.
    actions.replaceAsset('clip', { width: Math.abs(size), height: size < 0 ? -size : (size * 9) / 16 })
    return layerNamed('logo').transform.scale.value.x
  })
  expect(scales).toEqual([80, 40, 40, 20, 160, 40, 80])
  expect(drawnWorldMatrix(activeComp(), layerNamed('label'), 0)).toEqual(before)
})

it('keeps sizes that are driven or followed when a larger version of a picture comes', () => {
  openTestComp([
    testLayer('image', 'scan', {}, { assetId: 'clip' }),
    testLayer('image', 'copy', {}, { assetId: 'clip' }),
    testLayer('shape', 'logo'),
    testLayer('shape', 'guide'),
  ])
  actions.addAsset({ ...clip, type: 'image', width: 320, height: 180 })
  const follow = (name: string, layerId: string) => {
    actions.addModifier(name, 'transform.scale', 'parent')
    const { id } = layerNamed(name).transform.scale.modifiers![0]!
    actions.updateModifier(name, 'transform.scale', id, { source: { layerId, path: 'transform.scale' } })
  }
  follow('scan', 'guide')
  actions.addModifier('scan', 'transform.scale', 'wiggle')
  for (const name of ['copy', 'logo']) follow(name, 'scan')
  const sizes = () => activeComp().layers.map((layer) => drawnWorldMatrix(activeComp(), layer, 0.35)[0])
  const [scan, copy, logo, guide] = sizes() as [number, number, number, number]
  expect(scan).not.toBe(guide)
  actions.replaceAsset('clip', { width: 640, height: 360 })
  expect(sizes()).toEqual([scan / 2, copy / 2, logo, guide].map((size) => expect.closeTo(size, 9)))
})

it('keeps what sound, formulas and effects make of a picture as large when a larger version of it comes', () => {
  installEvaluation()
  const pictures = ['shaken', 'loud', 'typed', 'copy']
  const layers = pictures.map((id) => testLayer('image', id, {}, { assetId: 'clip' }))
  const followers = ['label', 'badge'].map((id) => testLayer('text', id, { parentId: 'typed' }))
  openTestComp([...layers, ...followers, testLayer('text', 'other')])
  actions.addAsset({ ...clip, type: 'image', width: 320, height: 180 })
  const scale = 'transform.scale'
  const followLoud = { source: { layerId: 'loud', path: scale }, shift: staticProperty(5) }
  modify('shaken', scale, 'wiggle')
  modify('loud', scale, 'audio', { layerId: addSound('audio') })
  modify('typed', scale, 'formula', { expression: 's = 100 + 20 * Math.sin(time);\n[s, s / 2]' })
  modify('badge', scale, 'formula', { expression: '[60 + time, 80]' })
  modify('badge', 'transform.position', 'formula', { expression: 'value + [9 * time, 4]' })
  modify('label', 'transform.position', 'wiggle', { amplitude: staticProperty(50) })
  for (const follower of ['copy', 'label', 'other']) modify(follower, scale, 'parent', followLoud)
  actions.addEffect('shaken', 'radial-array', defaultEffectParams(EffectRegistry.get('radial-array')!))
  const drawn = (size: number) =>
    drawnLayers(state().project, 'comp', [1.1, 2.7]).flatMap((frame) =>
      frame.flatMap(({ name, matrix: [a, b, c, d, x, y] }) => {
        const factor = pictures.includes(name) ? size : 1
        return [a * factor, b * factor, c * factor, d * factor, x, y]
      }),
    )
  const before = drawn(1).map((value) => expect.closeTo(value, 6))
  actions.replaceAsset('clip', { width: 640, height: 360 })
  expect(drawn(2)).toEqual(before)
  expect(layerNamed('shaken').effects[0]!.params).toMatchObject({ radius: { value: 400 }, copies: { value: 6 } })
  actions.replaceAsset('clip', { width: 320, height: 180 })
  expect(drawn(1)).toEqual(before)
})

it('leaves what follows a tracker as it is when pieces of the film get a larger version one after the other', () => {
  installEvaluation()
  openTestComp([testLayer('text', 'label'), testLayer('video', 'film', {}, { assetId: 'clip', assetDuration: 8 })])
  const size = { width: 320, height: 180, fps: 25 }
  for (const asset of [
    { ...clip, ...size },
    { ...clip, id: 'final', width: 640, height: 360, fps: 50 },
  ]) {
    actions.addAsset(asset)
  }
  const [trackerId, secondaryTrackerId] = trackFilm('film')
  const mode = 'position-rotation-scale'
  actions.setLayerParentTracker('label', 'film', { trackerId: trackerId!, secondaryTrackerId, mode })
  actions.splitLayers(['film'], 2)
  const places = () => [1, 3].map((time) => drawnWorldMatrix(activeComp(), layerNamed('label'), time))
  const before = places().map((matrix) => matrix.map((value) => expect.closeTo(value, 6)))
  const pieces = activeComp().layers.flatMap(({ id, type }) => (type === 'video' ? id : []))
  for (const id of [...pieces, ...pieces.toReversed()]) {
    const isLarge = layerAssetId(layerNamed(id)) === 'final'
    actions.replaceLayerSource(id, { kind: 'asset', id: isLarge ? 'clip' : 'final' })
    expect(places()).toEqual(before)
  }
})

it('keeps one swatch for colours that look the same', () => {
  const red = { r: 1, g: 0, b: 0, a: 1 }
  actions.addSwatch(red)
  actions.addSwatch({ ...red, g: 0.001 })
  actions.addSwatch({ ...red, g: 0.5 })
  actions.removeSwatch(5)
  expect(state().project.swatches).toEqual([{ ...red, g: 0.5 }, red])
})

it('completes the settings of rigid bodies, and leaves nulls out', () => {
  actions.setRigidBody(['video', 'null'], { type: 'active' })
  expect(layerNamed('video').rigidBody).toMatchObject({ type: 'active', friction: 40 })
  expect(layerNamed('null').rigidBody).toBeUndefined()
  actions.setRigidBodyWorld('comp', { walls: { left: true } })
  expect(state().project.compositions[0]?.rigidBodyWorld?.walls).toMatchObject({ left: true, bottom: true })
})

describe('trackers', () => {
  const trackers = () => {
    const { props } = layerNamed('video')
    return props.type === 'video' ? props.video.tracking?.trackers : undefined
  }
  const tracker = {
    id: 't',
    name: 't',
    point: { x: 0, y: 0 },
    samples: {},
    rev: 2,
    samplesRev: 0,
  } as unknown as Tracker

  it('write a whole run as one undo step', () => {
    actions.prepareTracking('video', { fps: 0 })
    actions.prepareTracking('video', { fps: 25 })
    const { docVersion } = state()
    actions.prepareTracking('video', { fps: 25 })
    expect(state().docVersion).toBe(docVersion)
    actions.updateCompById('comp', ({ layers }) => {
      const { props } = layers[0]!
      if (props.type === 'video') props.video.tracking?.trackers.push(tracker)
    })
    actions.snapshotBeforeTrackingRun()
    for (let frame = 0; frame < 10; frame++) {
      actions.writeTrackerSamples('video', 't', { [frame]: { x: frame, y: 0, ok: true } })
    }
    actions.placeTrackerAtFrame('video', 't', 4, { x: 9, y: 9 })
    expect(trackers()?.[0]).toMatchObject({
      samplesRev: 2,
      point: { x: 9 },
      samples: { 3: { x: 3 }, 4: { x: 9, m: 1 } },
    })
    actions.undo()
    expect(Object.keys(trackers()![0]!.samples)).toHaveLength(10)
    actions.undo()
    expect(trackers()).toEqual([tracker])
  })
})
