import { bench, describe } from 'vitest'
import { openFootage, renderShot, track, trackerAt } from './testing/sliding-shot.ts'

// A pass should take at most a tenth of a second a frame, decoding included.

const FRAMES = 30
const boards = [{ middle: { x: 960, y: 540, z: 0 }, side: 2100 }]
const reader = await openFootage(await renderShot({ width: 1920, height: 1080, frames: FRAMES + 1, boards }), 'mp4')
const once = { iterations: 3, time: 0, warmupIterations: 0, warmupTime: 0 }

describe(`10 trackers over ${FRAMES} frames of 1080p`, () => {
  for (const quality of ['low', 'medium', 'high'] as const) {
    const trackers = Array.from({ length: 10 }, (_, i) => trackerAt({ x: 200 + 160 * i, y: 200 + 70 * i }, { quality }))
    const pass = (from: number, to: number) => async () => {
      await track(reader, trackers, from, to)
    }
    bench(quality, pass(0, FRAMES), once)
    if (quality === 'medium') bench('medium, backwards', pass(FRAMES, 0), once)
  }
})
