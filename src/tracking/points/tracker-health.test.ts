/*
 * Checks diagnoseTrackers on made-up paths of 40 frames. One tracker is judged beside three
 * others, enough for a consensus, and the whole result is compared, so blaming one of the others
 * fails the test too.
 */
import { expect, it } from 'vitest'
import type { Tracker, TrackSample } from '../../document/records/tracking-types.ts'
import { diagnoseTrackers } from './tracker-health.ts'

type Path = (frame: number) => Partial<TrackSample> | null

/** Goes 2 pixels to the right each frame, unless the path says otherwise; null leaves a frame out. */
function trackerAlong(id: string, path: Path): Tracker {
  const samples: Tracker['samples'] = {}
  for (let frame = 0; frame < 40; frame++) {
    const change = path(frame)
    if (change) samples[frame] = { x: 100 + 2 * frame, y: 200, ok: true, ...change }
  }
  return { id, trackSize: 40, samples } as Tracker
}

const steady: Path = () => ({})
const jolted: Path = (frame) => ({ y: frame < 20 ? 200 : 230 })

// With a track size of 40 the border margin is 21, so 20.9 touches and 21.1 doesn't. Two failed
// frames of 40 are gaps; ten are 25 percent and also lost. A speed of 12 differs from the others
// by more than 0.25 * 40 = 10.
it.each<[string, Path, string[], Path?]>([
  ['steady', steady, []],
  ['only placed', () => null, ['untracked']],
  ['failed at both ends', (frame) => ({ ok: frame % 39 !== 0 }), ['gaps']],
  ['missing a quarter', (frame) => (frame < 30 ? {} : null), ['lost', 'gaps']],
  ['snapping', jolted, ['jumpy']],
  ['jolted with all the others', jolted, [], jolted],
  ['going its own way smoothly', (frame) => ({ y: 100 + 12 * frame }), ['outliers']],
  ['on the border', () => ({ y: 20 }), ['edge']],
  ['touching the border twice', (frame) => ({ y: frame % 20 < 2 ? 20.9 : 21.1 }), []],
])('judges a tracker that is %s', (_name, path, issues, others = steady) => {
  const trackers = [trackerAlong('judged', path), ...['a', 'b', 'c'].map((id) => trackerAlong(id, others))]
  const health = diagnoseTrackers(trackers, { x: 1000, y: 1000 }, { start: 0, end: 39 })
  const found = Object.entries(health).filter(([, ids]) => ids.length > 0)
  expect(found).toEqual(issues.map((issue) => [issue, ['judged']]))
})
