import { afterEach, beforeEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mouse, unmount } from '../../kit/testing/browser-input.ts'
import { timelineTracks } from '../element-markers.ts'
import { layerOf, mountRows, pointAt, store } from './testing/rows-fixture.tsx'

type Key = 'Shift' | 'Control'
const FRAME = 1 / 30

beforeEach(() => store().newProject())
afterEach(unmount)

function addShape(inPoint: number, outPoint: number): string {
  const id = store().addLayer('shape')
  store().updateLayer(id, (layer) => Object.assign(layer, { inPoint, outPoint }))
  return id
}

/** From a place on the bar, by pixels. */
async function drag(id: string, seconds: number, pixels: number, ...keys: Key[]) {
  await mouse.moveTo(pointAt(id, seconds))
  await mouse.press()
  await mouse.moveBy(Math.sign(pixels), 0)
  await mouse.moveBy(pixels - Math.sign(pixels), 0, ...keys)
  await mouse.release()
}

const times = (id: string) => [layerOf(id).inPoint, layerOf(id).outPoint].map((time) => Math.round(time / FRAME))

it('moves all selected layers that are free by whole frames, as one undo step', async () => {
  const ids = [addShape(1, 3), addShape(2, 4), addShape(1, 2)]
  store().selectLayers(ids)
  store().updateLayer(ids[1]!, (layer) => (layer.locked = true))
  await mountRows()
  await drag(ids[0]!, 2, 1)
  expect(times(ids[0]!)).toEqual([30, 90])
  await drag(ids[0]!, 2, 52)
  expect(ids.map(times)).toEqual([
    [46, 106],
    [60, 120],
    [46, 76],
  ])
  store().undo()
  expect(ids.map((id) => layerOf(id).inPoint)).toEqual([1, 2, 1])
})

it('snaps with Shift, by whichever end is nearest to something', async () => {
  const id = addShape(1, 1.5)
  store().setTime(3)
  await mountRows()
  await drag(id, 1.2, 152)
  expect(times(id)).toEqual([76, 91])
  store().undo()
  await drag(id, 1.2, 152, 'Shift')
  expect(times(id)).toEqual([75, 90])
})

it('brings a copied rhythm and a song with a marker on each beat onto the playhead with Shift', async () => {
  const beats = Array.from({ length: 8 }, (_, beat) => Math.round(beat * 14.0625) * FRAME)
  const pieces = beats.map((time) => addShape(time, time + 7 * FRAME))
  const song = addShape(0, 4)
  store().updateLayer(song, (layer) => (layer.markers = beats.map((time, index) => ({ id: `${index}`, time }))))
  store().setTime(113 * FRAME)
  await mountRows({ height: 400 })
  for (const [grabbed, selected] of [
    [pieces[0]!, pieces],
    [song, [song]],
  ] as const) {
    store().selectLayers(selected)
    for (const beside of [-6, 6]) {
      await drag(grabbed, 0.1, Math.round(113 * FRAME * 100) + beside, 'Shift')
      expect(times(grabbed)[0]).toBe(113)
      store().undo()
    }
  }
})

it('trims what was grabbed of a copied rhythm to the playhead with Shift', async () => {
  const pieces = Array.from({ length: 8 }, (_, beat) => Math.round(beat * 14.0625) * FRAME).map((time) =>
    addShape(time, time + 20 * FRAME),
  )
  store().setTime(7 * FRAME)
  await mountRows({ height: 400 })
  store().selectLayers(pieces)
  for (const beside of [-6, 6]) {
    await drag(pieces[0]!, 19.5 * FRAME, Math.round(-13 * FRAME * 100) + beside, 'Shift')
    expect(times(pieces[0]!)[1]).toBe(7)
    store().undo()
  }
})

it('trims down to a frame, and film only as far as it reaches, without moving it in time', async () => {
  store().addAsset({ id: 'film', name: 'Film', type: 'video', duration: 4 })
  const film = store().addLayer('video', { assetId: 'film', assetDuration: 4 })
  const shape = addShape(1, 3)
  store().moveLayersInTime([{ id: film, targetIn: 1 }])
  await mountRows()
  await drag(film, 1.02, 100)
  expect(layerOf(film)).toMatchObject({ inPoint: 2, outPoint: 5, props: { video: { startTime: 1 } } })
  await drag(film, 2.02, -300)
  expect(layerOf(film)).toMatchObject({ inPoint: 1, props: { video: { startTime: 0 } } })
  await drag(film, 4.98, 200)
  expect(layerOf(film).outPoint).toBe(5)
  await drag(shape, 2.98, -400)
  expect(times(shape)).toEqual([30, 31])
})

it('goes on being trimmed by a press that has made it too short to be taken by its ends', async () => {
  const id = addShape(1, 3)
  await mountRows()
  await mouse.moveTo(pointAt(id, 2.98))
  await mouse.press()
  await mouse.moveBy(-300, 0)
  await expect.poll(() => times(id)).toEqual([30, 31])
  await mouse.moveBy(250, 0)
  await mouse.release()
  expect(times(id)).toEqual([30, 75])
})

it('is moved by its middle however short it is', async () => {
  const id = addShape(1, 1.1)
  await mountRows()
  await drag(id, 1.05, 100)
  expect(times(id)).toEqual([60, 63])
  // Like a beep in a long composition, it has no ends to take it by.
  const brief = addShape(1, 1 + FRAME)
  await mountRows()
  for (const place of [0.1, 0.5, 0.9]) {
    await drag(brief, 1 + place * FRAME, 100)
    expect(times(brief)).toEqual([60, 61])
    store().undo()
  }
})

it('steps by the arrow keys when it was reached by keyboard, and is what other keys are meant for', async () => {
  const [id, other] = [addShape(1, 3), addShape(1, 3)]
  await mountRows()
  const bar = document.querySelector<HTMLElement>(`[role="slider"][data-layer-id="${id}"]`)!
  store().selectLayers([other])
  await mouse.click(bar)
  await userEvent.keyboard('{ArrowRight}')
  expect(times(id)).toEqual([30, 90])
  store().selectLayers([other])
  bar.blur()
  bar.focus()
  await userEvent.keyboard('{ArrowRight>3/}{ArrowLeft}')
  expect([times(id), times(other)]).toEqual([
    [32, 92],
    [30, 90],
  ])
  store().undo()
  store().undo()
  expect(times(id)).toEqual([30, 90])
  await userEvent.keyboard('{F2}')
  expect(store().selectedLayerIds).toEqual([id])
})

it('ends a drag when the window loses the focus, and goes on with the tracks when they scroll', async () => {
  const id = addShape(1, 3)
  await mountRows()
  await mouse.moveTo(pointAt(id, 2))
  await mouse.press()
  await mouse.moveBy(100, 0)
  await expect.poll(() => times(id)).toEqual([60, 120])
  timelineTracks()!.scrollLeft = 50
  await expect.poll(() => times(id)).toEqual([75, 135])
  window.dispatchEvent(new Event('blur'))
  await mouse.moveBy(100, 0)
  await mouse.release()
  expect(times(id)).toEqual([75, 135])
  store().undo()
  expect(times(id)).toEqual([30, 90])
})
