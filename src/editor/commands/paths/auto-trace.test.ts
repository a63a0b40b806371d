/*
 * Checks auto-tracing with a made-up renderer: layerAlphaHook answers with pictures of boxes
 * instead of real layers. Each case that traces sets up a picture and a composition, runs the
 * command, then reads the masks and the status message from the stores. The hook is replaced
 * before each test and cleared afterwards, so no picture leaks into the next one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { layerAlphaHook } from '../../../preview/client/layer-alpha-hook.ts'
import type { AlphaSnapshot } from '../../../preview/preview-protocol.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { pathBounds } from '../../state/layers/layer-paths.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { autoTraceAnimation, autoTraceLayers, framesToTrace } from './auto-trace.ts'

type Box = [left: number, top: number, right: number, bottom: number]

/** Of 1000 × 1000 pixels at a fifth of their size, with these boxes in it. */
function snapshot(boxes: readonly Box[]): AlphaSnapshot {
  // Right and bottom edges are not covered, so a box from 100 to 500 fills the samples at 100 to
  // 495, which is 80 a side.
  const isCovered = (x: number, y: number) => boxes.some(([l, t, r, b]) => x >= l && x < r && y >= t && y < b)
  // Sample k lies in column k % 200 and row k / 200, five pixels apart: k = 201 is the pixel at 5,
  // 5.
  const alpha = Float32Array.from({ length: 200 * 200 }, (_unused, k) =>
    isCovered((k % 200) * 5, Math.floor(k / 200) * 5) ? 1 : 0,
  )
  return { alpha, width: 200, height: 200, scale: 0.2 }
}

const masksOf = (id: string) => layerNamed(id).effects.map(({ params }) => params['path']!)
const message = () => StatusMessageStore.get().message?.text

function boundsOf(value: unknown): number[] {
  const { min, max } = pathBounds(value as PathValue)!
  return [min.x, min.y, max.x, max.y].map(Math.round)
}

const film = (members: Partial<Layer> = {}) => testLayer('video', 'film', members)

beforeEach(() => layerAlphaHook.set(async () => snapshot([])))
afterEach(() => layerAlphaHook.set(null))

it('gives a layer a mask for each object that it shows, without specks, as one undo step', async () => {
  layerAlphaHook.set(async () =>
    snapshot([
      [100, 100, 500, 500],
      [600, 600, 700, 700],
      [900, 100, 915, 115],
    ]),
  )
  openTestComp([film()])
  expect(await autoTraceLayers(['film'])).toBe(2)
  const bounds = masksOf('film').map(({ value }) => boundsOf(value))
  // Mask points count from the middle of the picture: 100 − 500 = −400 and 600 − 500 = 100. The
  // third box, three samples a side, is dropped as a speck. Sorting by the left edge keeps the
  // test independent of the order of the masks.
  expect(bounds.toSorted((a, b) => a[0]! - b[0]!)).toEqual([
    [-400, -400, 0, 0],
    [100, 100, 200, 200],
  ])
  expect(message()).toBe('Auto Trace: 2 masks on "film"')
  actions.undo()
  expect(masksOf('film')).toEqual([])
})

it('keeps the dots and the counters of small print beside a large shape in a picture', async () => {
  // The second box is only two samples a side, smaller than the speck dropped from the film above,
  // but this layer is an image and keeps it.
  const picture = snapshot([
    [0, 0, 800, 900],
    [900, 100, 910, 110],
    [900, 120, 930, 150],
  ])
  // A hole of two pixels by two.
  for (const k of [26 * 200 + 182, 26 * 200 + 183, 27 * 200 + 182, 27 * 200 + 183]) picture.alpha[k] = 0
  layerAlphaHook.set(async () => picture)
  openTestComp([testLayer('image', 'logo')])
  expect(await autoTraceLayers(['logo'])).toBe(3)
  // The hole belongs to the outline around it as a subpath and is not a fourth mask.
  const holes = masksOf('logo').flatMap(({ value }) => (value as PathValue).subpaths ?? [])
  expect(holes).toHaveLength(1)
})

it('takes no round object for a speck, however few vertices it has', async () => {
  const picture = snapshot([[100, 100, 500, 500]])
  // A disc around sample 150, 150 with a soft rim: full up to a distance of 7, one half at 7.5 and
  // nothing from 8 on.
  const coverage = (k: number) => Math.min(1, Math.max(0, 8 - Math.hypot((k % 200) - 150, Math.floor(k / 200) - 150)))
  layerAlphaHook.set(async () => ({ ...picture, alpha: picture.alpha.map((alpha, k) => alpha || coverage(k)) }))
  openTestComp([film()])
  expect(await autoTraceLayers(['film'])).toBe(2)
})

it('keeps the masks of earlier layers when one fails', async () => {
  // Keeps the expected failure out of the test output.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  layerAlphaHook.set(async (id) =>
    id === 'film' ? snapshot([[100, 100, 500, 500]]) : Promise.reject(new Error('lost')),
  )
  openTestComp([film(), film({ id: 'second' })])
  await autoTraceLayers(['film', 'second'])
  // The first layer has its mask although the command as a whole reports a failure.
  expect([masksOf('film').length, message()]).toEqual([1, expect.stringMatching(/failed/)])
  log.mockRestore()
})

it('says why there is nothing to trace', async () => {
  // The shape can't be traced, so only the film is, and its picture is empty by default.
  openTestComp([film(), testLayer('shape', 'box')])
  expect(await autoTraceLayers(['film', 'box'])).toBe(0)
  expect(message()).toMatch(/nothing to trace/)
  layerAlphaHook.set(null)
  expect(await autoTraceLayers(['film'])).toBe(0)
  expect(message()).toMatch(/not ready/)
})

it('follows a film frame by frame, also where it shows nothing', async () => {
  // Three frames of 0.04 s fit into 0.12 s. The left edge moves with time, and the third frame, at
  // 0.08 s, is empty.
  layerAlphaHook.set(async (_id, time) => snapshot(time > 0.05 ? [] : [[100 + 1000 * time, 100, 500, 500]]))
  openTestComp([film({ outPoint: 0.12 })])
  expect(await autoTraceAnimation('film')).toBe(true)
  const { keyframes } = masksOf('film')[0]!
  expect(keyframes.map(({ time, easing }) => [time, easing])).toEqual([
    [0, 'hold'],
    [0.04, 'hold'],
    [0.08, 'hold'],
  ])
  // At 0.04 s the left edge is at 100 + 40 = 140, which is −360 from the middle.
  expect(boundsOf(keyframes[1]!.value)[0]).toBe(-360)
  // The empty frame needs a keyframe of its own, or the shape held from the frame before would
  // stay.
  expect(keyframes[2]!.value).toMatchObject({ vertices: [] })
})

it('traces the frames on which the layer and the work area are', () => {
  const comp = { fps: 30, duration: 10 } as Parameters<typeof framesToTrace>[0]
  const layer = film({ inPoint: 2.5, outPoint: 5 })
  // 2.5 × 30 = 75 and 5 × 30 = 150, where 150 is the first frame no longer traced.
  expect(framesToTrace(comp, layer, null)).toEqual({ first: 75, last: 150 })
  // The work area ends before the layer begins, which gives an empty range.
  expect(framesToTrace(comp, layer, { start: 0, end: 2 })).toEqual({ first: 0, last: 0 })
})
