import { bench, describe } from 'vitest'
import { compareWithTruth, fastPan, SHOTS } from '../../../tracking/camera-solver/testing/synthetic-shots.ts'
import { analyzeFootage, measureSlip, shootFootage } from '../testing/camera-track-trial.ts'

// What counts here is the line that each shot prints: how far the solve and a square on its floor are from the truth.

const FRAMES = 40
const once = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 }

describe(`${FRAMES} frames of 640 × 360 rendered, solved, and rendered with a square on the floor`, () => {
  for (const [name, shot] of Object.entries({ ...SHOTS, fastPan: fastPan(FRAMES) })) {
    const matchMove = async () => {
      const footage = await shootFootage({ shot, frames: FRAMES, fps: 25, width: 640, height: 360 })
      const solve = await analyzeFootage(footage)
      console.log(name, compareWithTruth(solve, shot))
      console.log(await measureSlip(footage, solve, { fps: 25, offset: { x: 0, y: 0 } }))
    }
    bench(name, matchMove, once)
  }
})
