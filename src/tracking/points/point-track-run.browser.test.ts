import { afterAll, beforeAll, expect, it } from 'vitest'
import { vectorDistance } from '../../document/geometry/vectors.ts'
import type { Tracker } from '../../document/records/tracking-types.ts'
import type { Vec3 } from '../../document/records/value-types.ts'
import type { TrackingFrameReader } from '../frames/tracking-frame-reader.ts'
import { findCornerFeatures } from './corner-features.ts'
import { PointTrackRun } from './point-track-run.ts'
import { openFootage, renderShot, track, trackerAt, truePosition, type SlidingShot } from './testing/sliding-shot.ts'

const LAST = 120
const SHOT: SlidingShot = {
  width: 400,
  height: 240,
  frames: LAST + 1,
  boards: [
    // Close to the lens, it sweeps through the lower half from the right.
    { middle: { x: 241, y: 124, z: -500 }, side: 11 },
    { middle: { x: 320, y: 40, z: 0 }, side: 180 },
    { middle: { x: 200, y: 120, z: 300 }, side: 800 },
  ],
}
const ON_BOARD = { x: 330.4, y: 60.3, z: 0 }
const ON_WALL = { x: 70.7, y: 35.2, z: 300 }
const COVERED = { x: 250, y: 195, z: 300 }

let pictures: ImageData[]
let film: TrackingFrameReader
beforeAll(async () => {
  pictures = await renderShot(SHOT)
  film = await openFootage(pictures, 'mp4')
})
afterAll(() => film.destroy())

const errorsOf = (samples: Tracker['samples'], point: Vec3) =>
  Object.entries(samples).map(([frame, sample]) => vectorDistance(sample, truePosition(SHOT, point, Number(frame))))

it.each([
  // Whole pixels can be off by half of one in both directions.
  ['low', 0.85],
  ['medium', 0.4],
  ['high', 0.4],
] as const)('sticks to its feature at quality %s', async (quality, worst) => {
  const points = [ON_BOARD, ON_WALL]
  const written = await track(
    film,
    points.map((point) => trackerAt(point, { quality })),
    0,
    LAST,
  )
  const errors = written.flatMap((samples, index) => errorsOf(samples, points[index]!))
  expect(written.flatMap(Object.values).filter(({ ok }) => ok)).toHaveLength(2 * SHOT.frames)
  expect(Math.max(...errors)).toBeLessThan(worst)
  expect(errors.reduce((a, b) => a + b) / errors.length).toBeLessThan(0.5)
})

it.each(['mp4', 'webm', 'sequence'] as const)('tracks backwards through every frame of %s footage', async (kind) => {
  const reader = await openFootage(pictures.slice(0, 61), kind)
  const [samples] = await track(reader, [trackerAt(truePosition(SHOT, ON_BOARD, 60))], 60, 0)
  reader.destroy()
  expect(errorsOf(samples!, ON_BOARD).filter((error) => error < 0.4)).toHaveLength(61)
})

it.each(['low', 'medium', 'high'] as const)('reports a covered point as lost at quality %s', async (quality) => {
  const [samples] = await track(film, [trackerAt(COVERED, { quality })], 0, LAST)
  const errors = errorsOf(samples!, COVERED)
  const all = Object.values(samples!)
  expect(all.filter(({ ok }) => !ok).length).toBeGreaterThan(15)
  expect(Math.max(...errors.filter((_, frame) => all[frame]!.ok))).toBeLessThan(1.5)
  expect(all[LAST]!.ok).toBe(true)
})

it('keeps what was stored until a correction by hand, and follows that from there', async () => {
  const other = { ...ON_WALL, x: ON_WALL.x + 30 }
  const [stored] = await track(film, [trackerAt(ON_WALL)], 0, 10)
  const samples: Tracker['samples'] = { ...stored, 3: { ...stored![3]!, old: 1 } }
  samples[5] = { ...truePosition(SHOT, other, 5), ok: true, c: 1, m: 1 }
  const trackers = [trackerAt(ON_WALL, { samples }), trackerAt(ON_WALL, { samples, id: 'resized', rev: 1 })]
  const [current, resized] = await track(film, trackers, 0, 10)
  expect(Object.keys(current!).map(Number)).toEqual([0, 3, 6, 7, 8, 9, 10])
  expect(Object.keys(resized!).map(Number)).toEqual([0, 1, 2, 3, 4, 6, 7, 8, 9, 10])
  expect(vectorDistance(current![10]!, truePosition(SHOT, other, 10))).toBeLessThan(0.4)
})

it('puts one frame after another right on the steps that follow a correction', async () => {
  const wrong = Object.fromEntries([0, 1, 2, 3, 4].map((frame) => [frame, { x: 90, y: 60, ok: true, c: 1 }]))
  const samples: Tracker['samples'] = { ...wrong, 5: { ...truePosition(SHOT, ON_WALL, 5), ok: true, c: 1, m: 1 } }
  for (let frame = 5; frame > 2; frame--) {
    const [found] = await track(film, [trackerAt(ON_WALL, { samples })], frame, frame - 1)
    Object.assign(samples, found)
  }
  const errors = errorsOf(samples, ON_WALL)
  expect(Math.max(...errors.slice(2))).toBeLessThan(0.4)
  expect(errors[1]).toBeGreaterThan(10)
})

it('loses a point that leaves the picture, instead of keeping to the edge', async () => {
  const points = [10, 60, 110, 160].map((y) => ({ x: 32, y: y + 20, z: 300 }))
  const found = await track(
    film,
    points.map((point) => trackerAt(point)),
    0,
    LAST,
  )
  const errors = found.map((samples, index) =>
    errorsOf(samples, points[index]!).filter((_, frame) => samples[frame]!.ok),
  )
  expect(Math.max(...errors.flat())).toBeLessThan(1.5)
})

it('stops in the middle of a long match', async () => {
  const run = new PointTrackRun()
  const huge = trackerAt(ON_WALL, { trackSize: 200, searchSize: { x: 600, y: 600 }, quality: 'high' })
  const reached: number[] = []
  const done = run.run({
    reader: film,
    trackers: [huge],
    startFrame: 0,
    endFrame: LAST,
    onProgress: ({ frame }) => reached.push(frame),
  })
  await expect.poll(() => film.frameIndex).toBe(1)
  run.cancel()
  await done
  expect(reached.at(-1)).toBe(0)
})

it('detects corners, but not edges, a blank picture or places that are taken', () => {
  const context = new OffscreenCanvas(1280, 720).getContext('2d')!
  const find = (...avoid: Vec3[]) => findCornerFeatures(context.canvas, { maxCount: 16, minDistance: 60, avoid })
  context.fillStyle = 'grey'
  context.fillRect(0, 0, 1280, 720)
  expect(find()).toEqual([])
  context.fillStyle = 'white'
  context.fillRect(400, 200, 880, 300)
  const cornersOf = (found: ReturnType<typeof find>) =>
    found.map(({ x, y }) => [x, y].map((v) => Math.round(v / 10) * 10))
  expect(cornersOf(find()).sort((a, b) => a[1]! - b[1]!)).toEqual([
    [400, 200],
    [400, 500],
  ])
  expect(cornersOf(find({ x: 420, y: 220, z: 0 }))).toEqual([[400, 500]])
})
