/*
 * Checks the solver against synthetic shots whose true camera is known. One group films the shots
 * and tracks features in the pictures; the other projects random points straight into tracks, so
 * that noise, moving objects and missing frames can be set exactly. Both go through `solve`, and
 * `expectTrue` holds a result to the truth within fixed limits.
 */
import { describe, expect, it } from 'vitest'
import type { Triple } from '../../../document/records/tracking-types.ts'
import { seededRandom } from '../../../render/content/particles/seeded-random.ts'
import type { CameraSolveOptions } from '../camera-analysis-messages.ts'
import type { FeatureTrack, TrackingResult } from '../features/feature-tracker.ts'
import { toCameraFrame } from '../math/poses.ts'
import { compareWithTruth, fastPan, filmShot, FOCAL_IN_WIDTHS } from '../testing/synthetic-shots.ts'
import { type Shot, SHOTS, trackFilm } from '../testing/synthetic-shots.ts'
import { CameraSolveError, solveCamera } from './solve-camera.ts'

const SIZE: [number, number] = [480, 270]
const FOCAL = FOCAL_IN_WIDTHS * SIZE[0]

function solve(tracking: TrackingResult, options: Partial<CameraSolveOptions> = {}, stages: [string, number][] = []) {
  return solveCamera(tracking, { method: 'auto', turbo: false, ...options }, (...stage) => stages.push(stage))
}

const trackShot = (shot: Shot, frames: number) => trackFilm(filmShot(shot, frames, SIZE), SIZE, 200)

function expectTrue(found: ReturnType<typeof compareWithTruth>, methodUsed: string) {
  expect(found).toMatchObject({ methodUsed, unsolved: 0 })
  expect(found.averageError).toBeLessThan(0.5)
  expect(found.focalError).toBeLessThan(0.03)
  expect(found.turnError).toBeLessThan(0.5)
  expect(found.wayError).toBeLessThan(0.02)
}

describe('from pictures', () => {
  it.each([
    ['a dolly', SHOTS.dolly, 'typical'],
    ['an orbit', SHOTS.orbit, 'typical'],
    ['a tripod pan', SHOTS.tripodPan, 'tripodPan'],
    ['a fast pan', fastPan(18), 'tripodPan'],
  ])('finds the lens and every camera of %s', (_, shot, methodUsed) => {
    const found = compareWithTruth(solve(trackShot(shot, 18)), shot)
    expectTrue(found, methodUsed)
    // Features that creep over the floor would bend the orbit by nearly a degree.
    expect(found.turnError).toBeLessThan(0.1)
  })

  // Each case stops at a different check of `solveCamera`: too few frames, fewer than two
  // keyframes, and no reconstruction from the keyframes.
  it.each([
    ['one frame', () => trackFilm([new Float32Array(480 * 270)], SIZE), 'The clip must be at least two frames long.'],
    [
      'blank footage',
      () =>
        trackFilm(
          [0, 1, 2, 3].map(() => new Float32Array(480 * 270).fill(0.5)),
          SIZE,
        ),
      'Not enough features were tracked to solve the camera.',
    ],
    [
      'a camera that stands still',
      () => trackShot(() => SHOTS.dolly(0), 15),
      'The camera could not be solved: not enough parallax or features.',
    ],
  ])('refuses %s', (_, track, sentence) => {
    expect(() => solve(track())).toThrow(new CameraSolveError(sentence))
  })
})

describe('from tracks', () => {
  /** Features seen with noise from the first frame on. Every tenth is on something that moves. */
  function observe(shot: Shot, frames: number, isFlat = false): TrackingResult {
    const random = seededRandom(5)
    const tracks = Array.from({ length: 120 }, (_, index): FeatureTrack => {
      const [x, y] = [6 * random() - 3, 3 * random() - 1]
      // With y from -1 to 2, the flat scene is a slanted plane at depths from 5 to 8; otherwise
      // depths spread from 5 to 11 whatever y is.
      const point: Triple = [x, y, isFlat ? 7 - y : 5 + 6 * random()]
      // Tracks 0, 10, 20 and so on, 12 of the 120, drift by 40 to 100 pixels over the clip, far
      // beyond the 2 pixels that the solver accepts at first.
      const speed = index % 10 === 0 ? 40 + 60 * random() : 0
      const positions = Array.from({ length: frames }, (_, frame) => {
        const t = frame / (frames - 1)
        const [u, v, depth] = toCameraFrame(shot(t), point)
        return [(FOCAL * u) / depth + SIZE[0] / 2, (FOCAL * v) / depth + SIZE[1] / 2 + speed * t]
      })
      return { start: 0, positions: positions.flat().map((value) => value + 0.3 * (random() - 0.5)) }
    })
    return { size: SIZE, frames, factor: 1, tracks }
  }

  // `3 * t - 2` stays negative until t = 2/3, so of 130 frames those from 0 to 86 show the same
  // view, and the whole orbit is run in the last third.
  const resting: Shot = (t) => SHOTS.orbit(Math.max(0, 3 * t - 2))

  // The lengths matter: 20 cameras are adjusted together in the final step, while 70 and 130
  // exceed its limit of 60 and take the path that refits frames one by one.
  it.each([
    ['a flat scene', SHOTS.orbit, 20, true, false, 'mostlyFlat'],
    ['a long clip from its strongest views', SHOTS.dolly, 70, false, true, 'typical'],
    ['a shot that begins at rest', resting, 130, false, false, 'typical'],
  ])('solves %s, and leaves out what moves in it', (_, shot, frames, isFlat, turbo, methodUsed) => {
    const stages: [string, number][] = []
    const result = solve(observe(shot, frames, isFlat), { turbo }, stages)
    expectTrue(compareWithTruth(result, shot), methodUsed)
    expect(result.points.length).toBeGreaterThan(90)
    // The ids are read as track indexes, so at most two of the 12 moving tracks may survive as
    // points.
    expect(result.points.filter(({ id }) => id % 10 === 0).length).toBeLessThan(3)
    const fractions = stages.map(([, fraction]) => fraction)
    expect(fractions).toEqual(fractions.toSorted((a, b) => a - b))
  })

  it('keeps a known lens, starts at the first solved camera, and holds it on the frames without features', () => {
    const seen = observe(SHOTS.orbit, 12)
    const stages: [string, number][] = []
    // The 12 observed frames become frames 2 to 13 of a clip of 15, which leaves 0, 1 and 14
    // without features.
    const tracks = seen.tracks.map((track) => ({ ...track, start: 2 }))
    const { frames, points } = solve({ ...seen, frames: 15, tracks }, { focal: FOCAL }, stages)
    expect(frames.map(({ solved }) => solved)).toEqual(frames.map((_, frame) => frame >= 2 && frame < 14))
    expect(frames.every(({ focal }) => focal === FOCAL)).toBe(true)
    expect(Math.hypot(...frames[2]!.rot, ...frames[2]!.center)).toBeCloseTo(0, 9)
    expect([frames[0], frames[14]]).toEqual([frames[2], frames[13]].map((frame) => ({ ...frame, solved: false })))
    // Tracks alone don't tell the size of a scene, so the result is expected at a median depth of
    // 1.
    expect(points.map(({ pos }) => pos[2]).sort((a, b) => a - b)[points.length >> 1]).toBeCloseTo(1, 9)
    expect(points[0]).toMatchObject({ first: 2, last: 13 })
    expect(stages.map(([stage]) => stage)).not.toContain('Estimating focal length')
  })
})
