import { beforeEach, expect, it } from 'vitest'
import { shapePropsOf } from '../../../document/records/value-predicates.ts'
import { trackPointPath } from '../../../document/records/property-paths.ts'
import {
  addNamed,
  addSound,
  changeOfPicture,
  installEvaluation,
  modify,
  pinToTrackers,
  trackFilm,
} from '../testing/picture-trial.ts'
import { keyedPartingsOf, partingsOf } from '../layers/partings.ts'
import { actions, activeComp, layerNamed, openTestComp } from '../testing/test-store.ts'
import type { PrecomposeOptions } from './precompose.ts'

installEvaluation()

const TIMES = [1, 1.4, 2.72, 3.96]
const ROTATION = 'transform.rotation'
const WIDTH = 'props.shape.strokeWidth'

beforeEach(() => openTestComp([]))

function turn(layerId: string) {
  actions.addOrUpdateKeyframe(layerId, ROTATION, 1, 10)
  actions.addOrUpdateKeyframe(layerId, ROTATION, 3, 90)
}

const WAYS: readonly PrecomposeOptions[] = [{ duration: 'match' }, { duration: 'trim' }, { mode: 'leave' }]

it.each(WAYS)('keeps motion that follows another layer, whichever of the two goes inside (%o)', (options) => {
  const [leader, linked, reader] = [addNamed('Leader'), addNamed('Linked'), addNamed('Reader')]
  turn(leader)
  modify(linked, ROTATION, 'parent', { source: { layerId: leader, path: ROTATION } })
  modify(linked, WIDTH, 'parent', { source: { layerId: leader, path: ROTATION } })
  modify(linked, WIDTH, 'overshoot')
  modify(reader, ROTATION, 'formula', { expression: 'thisComp.layer("Leader").transform.rotation / 2' })
  modify(reader, WIDTH, 'formula', { expression: 'thisComp.layer(3).transform.rotation + rotation' })
  const rarely = `Math.abs(time - 2.72) < 0.01 ? thisComp.layer("${leader}").rotation : 7`
  modify(reader, 'transform.opacity', 'formula', { expression: rarely })
  for (const id of [leader, linked, reader]) {
    expect(changeOfPicture(TIMES, () => actions.precompose([id], options))).toBeNull()
    actions.undo()
  }
})

it.each(WAYS.flatMap((options) => [{ ...options, type: 'audio' } as const, { ...options, type: 'video' } as const]))(
  'keeps what a sound moves, whichever of the two goes inside (%o)',
  ({ type, ...options }) => {
    const music = addSound(type)
    const dancer = addNamed('Dancer')
    modify(dancer, ROTATION, 'audio', { layerId: music })
    modify(dancer, WIDTH, 'audio', { layerId: music, additive: options.duration !== 'trim' })
    actions.addMaskEffect(dancer)
    actions.addEffect(dancer, 'audio-spectrum', { audioLayer: { value: music, keyframes: [] } })
    for (const id of [music, dancer]) {
      expect(changeOfPicture(TIMES, () => actions.precompose([id], options))).toBeNull()
      actions.undo()
    }
  },
)

it.each(WAYS)('keeps what music moves that is lowered beneath a voice (%o)', (options) => {
  const music = addSound('audio')
  const voice = actions.addLayer('audio', { assetId: 'audio', assetDuration: 20 })
  modify(music, 'props.audio.volume', 'audio', { layerId: voice, multiplier: { value: -20, keyframes: [] } })
  modify(addNamed('Dancer'), ROTATION, 'audio', { layerId: music })
  expect(changeOfPicture(TIMES, () => actions.precompose([music], options))).toBeNull()
})

it.each(WAYS)('keeps what all pieces of a cut sound move, whichever of them goes inside (%o)', (options) => {
  const music = addSound('audio')
  const dancer = addNamed('Dancer')
  for (const path of [ROTATION, WIDTH]) modify(dancer, path, 'audio', { layerId: music })
  actions.splitLayers([music], 2)
  const later = activeComp().layers.find(({ id, type }) => type === 'audio' && id !== music)!.id
  for (const ids of [[music], [later], [music, later], [dancer]]) {
    expect(changeOfPicture(TIMES, () => actions.precompose(ids, options))).toBeNull()
    actions.undo()
  }
})

it.each(WAYS)(
  'keeps what all pieces of a cut stencil or map leave of others, whichever goes inside (%o)',
  (options) => {
    for (const matte of [addNamed('Matte'), addSound('video')]) {
      const [cutOut, mapped] = [addNamed('Cut out'), addNamed('Mapped')]
      actions.setLayersMatte([cutOut], matte)
      actions.addEffect(mapped, 'displacement-map', { mapLayer: { value: matte, keyframes: [] } })
      actions.splitLayers([matte], 2)
      const later = activeComp().layers.find(
        ({ id, cutGroup }) => cutGroup === layerNamed(matte).cutGroup && id !== matte,
      )!
      for (const ids of [[matte], [later.id], [matte, later.id], [cutOut], [mapped]]) {
        expect([ids, changeOfPicture(TIMES, () => actions.precompose(ids, options))]).toEqual([ids, null])
        actions.undo()
      }
    }
  },
)

it('leaves a sound that is pinned to a tracker in a composition that goes on working', () => {
  const film = addSound('video')
  const music = addSound('audio')
  actions.setLayerParentTracker(music, film, trackFilm(film)[0]!)
  modify(addNamed('Dancer'), ROTATION, 'audio', { layerId: music })
  actions.precompose([music], { mode: 'leave' })
  const ids = activeComp().layers.map(({ id }) => id)
  expect(partingsOf(activeComp(), new Set(ids))).toEqual([])
  actions.duplicateLayers(ids)
  expect(activeComp().layers).toHaveLength(2 * ids.length)
})

it.each(WAYS.flatMap((options) => [false, true].map((isInSpace) => ({ ...options, isInSpace }))))(
  'keeps what follows the trackers of a film, whichever of the two goes inside (%o)',
  ({ isInSpace, ...options }) => {
    const film = addSound('video')
    if (isInSpace) {
      actions.addLayer('camera')
      actions.setLayersThreeD([film], true)
      actions.setPropertyValue(film, 'transform.yRotation', 30)
    }
    turn(film)
    const [first, second, ...others] = trackFilm(film) as [string, string, ...string[]]
    actions.setStabilization(film, { enabled: true, positionTrackerId: others[0]! })
    const [title, badge, still, linked, screen] = ['Title', 'Badge', 'Still', 'Linked', 'Screen'].map((name) =>
      addNamed(name),
    )
    actions.setLayerParentTracker(title!, film, first)
    const mode = 'position-rotation-scale'
    actions.setLayerParentTracker(badge!, film, { trackerId: first, mode, secondaryTrackerId: second })
    actions.setLayerParentStabilized(still!, film)
    modify(linked!, 'transform.position', 'parent', { source: { layerId: film, path: trackPointPath(second) } })
    pinToTrackers(screen!, film, [first, second, ...others])
    const expectPictureKept = () => {
      for (const { id, name, type } of activeComp().layers) {
        if (type === 'camera') continue
        const change = changeOfPicture(TIMES, () => actions.precompose([id], options))
        expect(change, `${name}`).toBeNull()
        actions.undo()
      }
    }
    expectPictureKept()
    actions.splitLayers([film], 2)
    actions.setTime(2)
    actions.freezeFrame([activeComp().layers.find(({ id, type }) => type === 'video' && id !== film)!.id])
    expectPictureKept()
  },
)

it('keeps a layer that begins before its composition, also when the project is opened again', () => {
  const shape = addNamed('Shape')
  turn(shape)
  actions.addOrUpdateKeyframe(shape, WIDTH, 1, 5)
  actions.addOrUpdateKeyframe(shape, WIDTH, 3, 50)
  actions.moveLayersInTime([{ id: shape, targetIn: -1 }])
  expect(changeOfPicture([0, 0.4, 0.96], () => actions.precompose([shape], { mode: 'leave' }))).toBeNull()
  const before = layerNamed(shape)
  actions.clampLayersToSources()
  expect([before.inPoint, layerNamed(shape)]).toEqual([-1, before])
})

it('names no layers that go on with a copy of the film whose trackers they follow', () => {
  const [film, dot] = [addSound('video'), addNamed('Dot')]
  const [tracker] = trackFilm(film)
  modify(dot, 'transform.position', 'parent', { source: { layerId: film, path: trackPointPath(tracker!) } })
  const partings = () => keyedPartingsOf(activeComp(), ({ layerId }) => layerId === dot, true)
  expect(partings()).toEqual([])
  modify(dot, ROTATION, 'parent', { source: { layerId: film, path: ROTATION } })
  expect(partings()).toHaveLength(1)
})

it('names layers whose parent slants them among those that lose something', () => {
  const [parent, child] = [addNamed('Parent'), addNamed('Child')]
  actions.setPropertyValue(parent, 'transform.scale', { x: 200, y: 100 })
  actions.setLayerParent(child, parent)
  const partings = () => partingsOf(activeComp(), new Set([child])).map(({ follower }) => follower.name)
  expect(partings()).toEqual([])
  actions.setPropertyValue(child, ROTATION, 30)
  expect(partings()).toEqual(['Child'])
})

it('names hulls round the later piece of a layer among them, too', () => {
  const [inner, other, hull] = [addNamed('Inner'), addNamed('Other'), addNamed('Hull', 'convexHull')]
  actions.updateLayer(hull, (layer) => void (shapePropsOf(layer)!.layerIds = [inner, other]))
  actions.splitLayers([inner], 2)
  const later = activeComp().layers.find(({ id, cutGroup }) => cutGroup && id !== inner)!
  expect(partingsOf(activeComp(), new Set([later.id])).map(({ follower }) => follower.name)).toEqual(['Hull'])
})

it('keeps the clocks of layers that move to the start of a shorter composition', () => {
  const [shape, text] = [addNamed('Shape'), addNamed('Text', 'text')]
  modify(shape, ROTATION, 'wiggle')
  modify(shape, ROTATION, 'time')
  const drift = { value: 30, keyframes: [] }
  modify(shape, 'transform.position', 'time', { axis: 'unlinked', multiplier: drift })
  modify(shape, WIDTH, 'parent', { source: { layerId: shape, path: ROTATION } })
  modify(shape, WIDTH, 'time', { multiplier: drift })
  actions.setPropertyValue(text, 'props.text.content', '<time> <frame> <left>', 0)
  modify(text, 'props.text.content', 'textvar', { varName: 'time' })
  modify(text, 'props.text.content', 'textvar', { varName: 'frame', mode: 'frames' })
  const countdown = [0, 4].map((time) => ({ id: `${time}`, time, value: 4 - 2 * time, easing: 'linear' as const }))
  const timeOffset = { value: 0, keyframes: countdown }
  modify(text, 'props.text.content', 'textvar', { varName: 'left', timeFormat: 'ss.d', timeOffset })
  modify(text, ROTATION, 'formula', { expression: 'value + 30 * Math.sin(time * 4) + wiggle(2, 30)' })
  expect(changeOfPicture(TIMES, () => actions.precompose([shape, text], { duration: 'trim' }))).toBeNull()
  actions.undo()
  const inner = actions.precompose([shape, text], { duration: 'match' })
  const trim = () => {
    actions.setWorkAreaStart(inner, 0.6)
    actions.trimCompToWorkArea(inner)
  }
  expect(changeOfPicture(TIMES, trim)).toBeNull()
})

it.each(['formula', 'parent'] as const)('keeps what a %s shows of a composition when that is trimmed', (kind) => {
  const [shape, leader] = [addNamed('Shape'), addNamed('Leader')]
  turn(shape)
  actions.addOrUpdateKeyframe(leader, WIDTH, 1, 1.5)
  actions.addOrUpdateKeyframe(leader, WIDTH, 3, 2.5)
  const inner = actions.precompose([shape])
  const shown = activeComp().layers.find(({ type }) => type === 'precomp')!.id
  actions.toggleTimeRemap([shown])
  const source = { layerId: leader, path: WIDTH }
  modify(shown, 'props.precomp.timeRemap', kind, kind === 'parent' ? { source } : { expression: '1 + time / 2' })
  const trim = () => {
    actions.setWorkAreaStart(inner, 0.6)
    actions.trimCompToWorkArea(inner)
  }
  expect(changeOfPicture(TIMES, trim)).toBeNull()
})
