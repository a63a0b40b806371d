/*
 * Checks where a tracked video puts its points and layers at a given time, and how stabilisation
 * moves and zooms the picture. Most tests hand-write samples, hang them on a video layer and read
 * the resulting matrix, so that time becomes a film frame, the frame a tracked place and the place
 * a shift. Expected shifts are source pixels from the middle of a 200 by 100 picture. Sample lists
 * and zooms are cached by object identity, so new samples need a new samples object and new
 * settings a new tracking object.
 */
import { describe, expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../layers/layer-factory.ts'
import type { Layer } from '../records/layer-types.ts'
import type { StabilizeSettings, Tracker, TrackSample } from '../records/tracking-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import { frameIndexAtTime } from './frame-index.ts'
import { stabilizationFit, stabilizationMotionAt } from './stabilization.ts'
import { nestedPictureTime, remappedSourceTime, videoSourceTime } from './time-remap.ts'
import { interpolatedTrackerPosition, smoothedTrackerSamples, trackerMatrix } from './tracker-samples.ts'

/**
 * Frame n starts at n / 10 seconds: 0.1 shows frame 1, and 0.05 lies halfway through frame 0.
 */
const FPS = 10

/**
 * Gives the points consecutive frame numbers from `firstFrame` on. Each counts as found unless it
 * brings its own `ok: false`, which wins because the point is spread last.
 */
function tracker(id: string, points: readonly (Partial<TrackSample> & Vec2)[], firstFrame = 0): Tracker {
  const samples = Object.fromEntries(points.map((point, i) => [String(firstFrame + i), { ok: true, ...point }]))
  const sizes = { trackSize: 20, searchSize: { x: 40, y: 40 }, confidence: 0.8, quality: 'medium' as const }
  // The fallback point (-5, -5) matches no sample here, so a result with it shows that no frame
  // was found.
  return { id, name: id, point: { x: -5, y: -5 }, ...sizes, samples, rev: 0, samplesRev: 0 }
}

/**
 * The overrides are spread last, so a test names only what differs. Tracker 'b' may be absent: the
 * default kind, 'position', doesn't read it.
 */
function trackedVideo(trackers: Tracker[], stabilize?: Partial<StabilizeSettings>): Layer {
  const layer = createLayer('video', createComposition())
  if (layer.props.type !== 'video') throw new Error('not a video')
  layer.props.video.tracking = {
    fps: FPS,
    sourceSize: { x: 200, y: 100 },
    trackers,
    stabilize: {
      enabled: true,
      type: 'position',
      axes: 'both',
      positionTrackerId: 'a',
      rotationTrackerId: 'b',
      scaleTrackerId: null,
      referenceFrame: 0,
      ...stabilize,
    },
  }
  return layer
}

describe('source time', () => {
  it('falls on the frames of a film, and of a composition with fewer of them than the one around it', () => {
    const drawnAt = (time: number, fps: number, outerFps: number) =>
      nestedPictureTime(time, { duration: 2, fps }, outerFps)
    // 1.04 s is frame 24.96 at 24 fps, which is cut down to frame 24, or 1 s.
    expect(drawnAt(1.04, 24, 30)).toBe(1)
    expect([drawnAt(1.04, 30, 30), drawnAt(1.04, 30, 24)]).toEqual([1.04, 1.04])
    // A rounding error just below a frame still counts as that frame: 9 of 30. At 24 fps the same
    // time is frame 7.2, so it falls back to 7.
    expect([drawnAt(0.3 - 1e-12, 30, 30), drawnAt(0.3 - 1e-12, 24, 30)]).toEqual([0.3, 7 / 24])
    // The last of the 60 frames begins at 59 / 30. 1.99 is held there, while 2 and 2.01 lie past
    // the end and pass through.
    expect([1.99, 2, 2.01].map((time) => drawnAt(time, 30, 30))).toEqual([59 / 30, 2, 2.01])
    expect(drawnAt(1.04, 0, 30)).toBe(1.04)
    // 2.9999 frames are near enough to count as 3, but 2.999 are not. Negative times and NaN give
    // frame 0.
    expect([0.1 * 3, 0.2999, 0.29999, -1, NaN].map((time) => frameIndexAtTime(time, 10))).toEqual([3, 2, 3, 0, 0])
  })

  it('follows a remap, which never goes below 0 but may run backwards', () => {
    const layer = createLayer('video', createComposition())
    layer.inPoint = 2
    expect(videoSourceTime(layer, 5, {})).toBe(3)
    if (layer.props.type !== 'video') throw new Error('not a video')
    layer.props.video.timeRemap = {
      value: 0,
      keyframes: [
        { id: 'k1', time: 0, value: 4, easing: 'linear' },
        { id: 'k2', time: 4, value: -4, easing: 'linear' },
      ],
    }
    // The remap falls by 2 a second from 4, so it is 2 after one second and would be -2 after
    // three, which is raised to 0.
    expect([remappedSourceTime(layer, 1, {}), remappedSourceTime(layer, 3, {})]).toEqual([2, 0])
  })
})

describe('tracked points', () => {
  it('hold where the tracker was first and last seen', () => {
    const found = tracker(
      'a',
      [
        { x: 1, y: 2 },
        { x: 3, y: 4 },
      ],
      10,
    )
    // Frames 10 and 11 hold samples: 3 and 40 take the nearest end, and 10.5 the mean of 1 and 3.
    expect([3, 10.5, 40].map((frame) => interpolatedTrackerPosition(found, frame).x)).toEqual([1, 2, 3])
    expect(interpolatedTrackerPosition(tracker('a', [{ x: 1, y: 2, ok: false }]), 0)).toEqual({ x: -5, y: -5 })
  })

  it('go on to where the tracker is found again after something has passed before it', () => {
    const covered = tracker('a', [
      { x: 0, y: 10 },
      { x: 90, y: 90, ok: false },
      { x: 90, y: 90, ok: false },
      { x: 30, y: 40 },
    ])
    // The places at (90, 90) are ignored because they aren't ok. From frame 0 to 3, x grows by 10
    // a frame. Index 2 below is frame 1, where y is 10 + 30 / 3 = 20.
    const positions = [0, 0.5, 1, 2, 2.5, 3].map((frame) => interpolatedTrackerPosition(covered, frame))
    expect(positions.map(({ x }) => Math.round(x))).toEqual([0, 5, 10, 20, 25, 30])
    expect(positions[2]!.y).toBeCloseTo(20, 9)
  })

  it('are smoothed, except at the ends of a run and where they were placed by hand', () => {
    const jumpy = tracker(
      'a',
      [0, 8, 0, 8, 0].map((x, i) => ({ x, y: 0, ...(i === 3 && { m: 1 as const }) })),
    )
    const once = smoothedTrackerSamples({ ...jumpy, smooth: 1 })
    // A pass moves a sample halfway to the mean of its neighbours, read from before the pass:
    // frame 1 goes from 8 to 4, and frame 2 from 0 to 4 because it still sees 8 on both sides.
    // Frame 3 is pinned by `m`.
    expect([0, 1, 2, 3, 4].map((frame) => once[frame]?.x)).toEqual([0, 4, 4, 8, 0])
    expect(smoothedTrackerSamples(jumpy)).toBe(jumpy.samples)
  })

  it('move between frames only where Optical Flow draws what was there', () => {
    const points = [100, 110].map((x) => ({ x, y: 50 }))
    const layer = trackedVideo([tracker('a', points)])
    // A function, because the layer is changed between the two readings.
    const matrix = () => [trackerMatrix(layer, 'a', 0.05, {})[4], stabilizationMotionAt(layer, 0.05, {})?.[4]]
    expect(matrix()).toEqual([0, 0])
    if (layer.props.type !== 'video') throw new Error('not a video')
    const [on, off] = [staticProperty(1), staticProperty(0)]
    layer.props.video.opticalFlow = { enabled: on, engine: on, motionBlur: off, shutterAngle: off, blurQuality: off }
    // Halfway between 100 and 110 is 5 from the middle. The following layer moves there, and
    // stabilisation takes the same 5 back.
    expect(matrix()).toEqual([5, -5])
  })

  it('carry a layer that follows two trackers, turned and scaled with the line between them', () => {
    const layer = trackedVideo([
      tracker('a', [
        { x: 100, y: 50 },
        { x: 110, y: 50 },
      ]),
      tracker('b', [
        { x: 110, y: 50 },
        { x: 110, y: 70 },
      ]),
    ])
    const ref = { trackerId: 'a', mode: 'position-rotation-scale', secondaryTrackerId: 'b' } as const
    expect(trackerMatrix(layer, 'a', 0.1, {})).toEqual([1, 0, 0, 1, 10, 0])
    const matrix = trackerMatrix(layer, ref, 0.1, {})
    // The line goes from (10, 0) to (0, 20), a quarter turn at twice the length, hence cosine 0
    // and sine 2.
    for (const [i, expected] of [0, 2, -2, 0, 10, 0].entries()) expect(matrix[i]).toBeCloseTo(expected, 9)
  })
})

describe('stabilisation', () => {
  const moving = [
    tracker('a', [
      { x: 100, y: 50 },
      { x: 120, y: 60 },
    ]),
    tracker('b', [
      { x: 110, y: 50 },
      { x: 120, y: 70 },
    ]),
  ]

  /** Whole numbers, without the minus of a zero. */
  const motionOf = (layer: Layer) => stabilizationMotionAt(layer, 0.1, {})?.map((value) => Math.round(value) + 0)

  it('brings the tracked points back to where they were', () => {
    expect(motionOf(trackedVideo(moving))).toEqual([1, 0, 0, 1, -20, -10])
    expect(motionOf(trackedVideo(moving, { axes: 'horizontal' }))).toEqual([1, 0, 0, 1, -20, 0])
    // The line from a to b goes from (10, 0) to (0, 10), so the matrix turns it back by a quarter:
    // [0, -1, 1, 0, -10, 20].
    const [a, b, c, d, e, f] = stabilizationMotionAt(trackedVideo(moving, { type: 'position-rotation' }), 0.1, {})!
    // The second point, (20, 20) from the middle in the moved frame, comes back to (10, 0).
    expect([a * 20 + c * 20 + e, b * 20 + d * 20 + f].map((value) => Math.round(value * 1e6) / 1e6)).toEqual([10, 0])
    expect(stabilizationMotionAt(trackedVideo(moving, { enabled: false }), 0.1, {})).toBeNull()
  })

  it('neither turns nor jumps while dust covers one of two trackers in a shaking film', () => {
    const shake = [0, 8, -6, 9, -7, 5]
    const shaken = (id: string, x: number, lost: readonly number[]) =>
      tracker(
        id,
        shake.map((y, frame) => (lost.includes(frame) ? { x: 0, y: 0, ok: false } : { x, y: 50 + y })),
      )
    // In frame 1 only b is seen, at y 58. The line (100, 0) from frames 0 and 2 puts a at 58 too;
    // a path of its own would give 47 and tilt the picture. In frame 5 nothing follows, so the
    // line of frame 4 is kept.
    const trackers = [shaken('a', 60, [1]), shaken('b', 160, [3, 5])]
    const layer = trackedVideo(trackers, { type: 'position-rotation-scale' })
    const pair = { trackerId: 'a', mode: 'position-rotation-scale', secondaryTrackerId: 'b' } as const
    for (const [frame, y] of shake.entries()) {
      const steadied = stabilizationMotionAt(layer, frame / FPS, {})!
      const followed = trackerMatrix(layer, pair, frame / FPS, {})
      ;[1, 0, 0, 1, 0, -y].forEach((value, i) => expect(steadied[i]).toBeCloseTo(value, 9))
      ;[1, 0, 0, 1, -40, y].forEach((value, i) => expect(followed[i]).toBeCloseTo(value, 9))
    }
  })

  it('goes on evenly while a hand covers both trackers one after the other, and stays when both have left', () => {
    const seenIn = (id: string, x: number, frames: readonly number[]) =>
      tracker(
        id,
        [0, 4, 9, 13, 16, 18, 19].map((y, frame) => ({ x, y: 50 + y, ok: frames.includes(frame) })),
      )
    const trackers = [seenIn('a', 60, [0, 4]), seenIn('b', 160, [0, 1, 5])]
    const layer = trackedVideo(trackers, { type: 'position-rotation-scale' })
    const shifts = [0, 1, 2, 3, 4, 5, 6].map((frame) => stabilizationMotionAt(layer, frame / FPS, {})!)
    // Frames 1, 4 and 5 each have one tracker to go by, giving 4, 16 and 18. In frames 2 and 3
    // both are lost, so the shift runs evenly through 8 and 12, not the 9 and 13 of the samples
    // that aren't ok. Frame 6 keeps 18.
    expect(shifts.map((matrix) => Math.round(matrix[5]))).toEqual([0, -4, -8, -12, -16, -18, -18])
    for (const matrix of shifts) expect(matrix[1]).toBeCloseTo(0, 9)
  })

  it('zooms just far enough to hide the moving edges', () => {
    expect(stabilizationFit(trackedVideo(moving))).toEqual({ scale: 1, center: { x: 0, y: 0 } })
    // Moved by 20 of 200 and 10 of 100 px: nine tenths of the picture remain, around (-10, -5).
    const fit = stabilizationFit(trackedVideo(moving, { scaleToFit: true }))
    // In halves of the picture, frame 1 covers -1.2 to 0.8 on both axes. What it shares with frame
    // 0, -1 to 0.8, has half-size 0.9 and its middle at -0.1.
    expect(fit.scale).toBeCloseTo(1 / 0.9, 6)
    expect(fit.center.x).toBeCloseTo(-10, 6)
    expect(fit.center.y).toBeCloseTo(-5, 6)
    // Half the strength moves the picture by only 0.1 of its half-size, leaving -1 to 0.9.
    expect(stabilizationFit(trackedVideo(moving, { scaleToFit: true }), 0.5).scale).toBeCloseTo(1 / 0.95, 6)
    const still = trackedVideo([tracker('a', [{ x: 100, y: 50 }])], { scaleToFit: true })
    // Exactly 1, since the full half-size is tried before any halving, which would end just below
    // it.
    expect(stabilizationFit(still).scale).toBe(1)
    const lost = trackedVideo(
      [
        tracker('a', [
          { x: 0, y: 0 },
          { x: 900, y: 0 },
        ]),
      ],
      { scaleToFit: true },
    )
    // Moved by 900 of 200 px, the second frame shares nothing with the first, so the zoom stops at
    // its upper limit.
    expect(stabilizationFit(lost).scale).toBe(8)
  })
})
