import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { CameraTrack, Triple } from '../../../document/records/tracking-types.ts'
import { createFrameTrials } from '../../../render/testing/frame-trials.ts'
import { effect } from '../../../render/testing/layer-effects.ts'
import { bytesAt, type Picture, picture, largestDifference, pixelAt } from '../../../render/testing/pass-bench.ts'
import {
  box,
  centered,
  inSpace,
  lensCamera,
  nested,
  paintedImage,
  scene,
  transformed,
} from '../../../render/testing/scene-bench.ts'
import { editorStore } from '../../state/editor-store.ts'
import { activeComp, openTestComp } from '../../state/testing/test-store.ts'
import {
  applyCompSettings,
  applyCropToForm,
  cropShift,
  formOfComp,
  takeBackCompSettings,
} from './comp-settings-form.ts'

const draw = createFrameTrials()

const ROOM = { width: 240, height: 200 }
const WALL = { width: 180, height: 60 }
const SCREEN = { x: 0, y: 10, w: 60, h: 45 }

const cards = [30, 90, 150].map((x, index) => {
  const color = { r: index / 2, g: 1 - index / 2, b: 0.3, a: 1 }
  return inSpace(box(WALL, { at: { x: x - 20, y: 15 }, size: { x: 40, y: 30 }, color }), {
    z: 40 * index,
    yRotation: 30,
  })
})

const camera = lensCamera(WALL, { depthOfField: false })
const orthographic = lensCamera(WALL, { projection: 'orthographic', orthoScale: staticProperty(200) })
const bulge = effect('bulge', { center: { x: -60, y: 5 }, height: 2 })
const adjustment = box(WALL, { size: { x: 180, y: 60 }, color: { r: 1, g: 1, b: 1, a: 1 }, adjustment: true })

function cut(whole: Picture, { x: left, y: top, w, h }: typeof SCREEN): Picture {
  return picture(w, h, (x, y) => pixelAt(whole, left + x, top + y) as [number, number, number, number])
}

it.each<[string, Layer[]]>([
  ['no camera', cards],
  ['a camera', [camera, ...cards]],
  ['an orthographic camera', [orthographic, ...cards]],
  ['an adjustment around a point', [{ ...adjustment, effects: [bulge] }, camera, ...cards]],
])('what is cropped looks as before: %s', async (_name, layers) => {
  const comp = scene(WALL.width, WALL.height, layers)
  const whole = await draw({ comp, time: 0 })
  const form = applyCropToForm(formOfComp(comp), SCREEN, comp)
  const cropped = structuredClone(comp)
  applyCompSettings(cropped, form, comp)
  const part = await draw({ comp: cropped, time: 0 })
  expect(Math.max(...part.data)).toBe(1)
  expect(largestDifference(part, cut(whole, SCREEN))).toBeLessThanOrEqual(2)
  takeBackCompSettings(cropped, form, comp)
  expect(cropped).toEqual(comp)
})

it('a cropped composition stays where it is in others, with what lies on it', async () => {
  const card = box(WALL, { at: { x: 5, y: 14 }, size: { x: 46, y: 36 }, color: { r: 1, g: 0.5, b: 0, a: 1 } })
  const dot = box(WALL, { at: { x: 30, y: 20 }, size: { x: 9, y: 9 }, color: { r: 0, g: 0, b: 1, a: 1 } })
  const comp = scene(WALL.width, WALL.height, [dot, card])
  const place = { rotation: staticProperty(25), scale: staticProperty({ x: 150, y: 120 }) }
  const corner = (x: number, y: number) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })
  const path = { closed: true, vertices: [corner(-88, -25), corner(-45, -22), corner(-45, 15), corner(-80, 12)] }
  const effects = [
    effect('bulge', { center: { x: -60, y: 0 }, height: 2 }),
    effect('mask', { path }),
    effect('clock-wipe', { center: { x: -65, y: -5 }, completion: 20 }),
    effect('mesh-warp', { meshData: { x: -90, y: -30, w: 180, h: 60 }, mv_1_0: { x: -70, y: 0 } }),
  ]
  const shown = transformed(nested(ROOM, comp, { effects }), place)
  const pin = box(ROOM, { at: { x: -70, y: -20 }, size: { x: 6, y: 6 }, color: { r: 0, g: 1, b: 0, a: 1 } })
  openTestComp([{ ...pin, parentId: shown.id }, shown], scene(ROOM.width, ROOM.height, []))
  const store = editorStore.getState()
  store.addComposition(comp)
  function frame() {
    const { compositions } = editorStore.getState().project
    return draw({ comp: activeComp(), time: 0, compositions })
  }
  const before = await frame()
  const form = applyCropToForm(formOfComp(comp), SCREEN, comp)
  store.updateCompById(comp.id, (inner) => applyCompSettings(inner, form, comp))
  expect(largestDifference(before, await frame())).toBeGreaterThan(99)
  store.keepPictureOfComp(comp.id, cropShift(form, comp)!)
  expect(largestDifference(before, await frame())).toBeLessThanOrEqual(2)
})

it('thin lines stay sharp in a frame that becomes odd', async () => {
  const lines = await paintedImage('lines', WALL, (context) => {
    context.fillStyle = '#fff'
    for (let x = 0; x < WALL.width; x += 2) context.fillRect(x, 0, 1, WALL.height)
  })
  const comp = scene(WALL.width, WALL.height, [centered('image', WALL, { assetId: 'lines' })])
  const odd = structuredClone(comp)
  applyCompSettings(odd, { ...formOfComp(comp), width: 121, height: 33 }, comp)
  const image = await draw({ comp: odd, time: 0, assets: [lines] })
  expect([60, 61].map((x) => bytesAt(image, x, 16)[3])).toEqual([0, 255])
})

it('further surfaces of a solved film come where its scene is in the new frame', () => {
  const film = centered('video', WALL, { assetId: 'film' })
  const corner = inSpace(box(WALL, { size: { x: 9, y: 9 }, color: { r: 1, g: 0, b: 0, a: 1 } }), {})
  corner.transform.position = staticProperty({ x: 90, y: 30, z: 0 })
  if (film.props.type !== 'video') throw new TypeError(film.type)
  const [x, y, z]: [Triple, Triple, Triple] = [
    [1, 0, 0],
    [0, 1, 0],
    [0, 0, 1],
  ]
  const solve: CameraTrack = {
    ...{ startFrame: 0, fps: 25, size: [180, 60], method: 'auto', methodUsed: 'typical', averageError: 0 },
    ...{ frames: [], points: [] },
    scene: { origin: [0, 0, 0], middle: [90, 30, 0], axes: [x, y, z], unit: 1, cameraId: camera.id },
  }
  film.props.video.tracking = { fps: 25, trackers: [], camera: solve }
  const comp = scene(WALL.width, WALL.height, [camera, corner, film])
  const upright = structuredClone(comp)
  applyCompSettings(upright, { ...formOfComp(comp), width: 60, height: 180 }, comp)
  const [, { transform }, { props }] = upright.layers as [Layer, Layer, Layer]
  const { position } = transform
  const middle = props.type === 'video' && props.video.tracking?.camera?.scene?.middle
  expect(middle).toEqual([30, 90, 0])
  expect(position.value).toEqual({ x: 30, y: 90, z: 0 })
})
