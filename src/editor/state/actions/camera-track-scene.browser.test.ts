/*
 * Runs the whole way once on a small take: film a synthetic orbit, solve its camera, compare that
 * with the truth, then measure how far a square slips on the solved floor.
 */
import { expect, it } from 'vitest'
import { compareWithTruth, SHOTS } from '../../../tracking/camera-solver/testing/synthetic-shots.ts'
import { analyzeFootage, measureSlip, shootFootage } from '../testing/camera-track-trial.ts'

// The bench beside this file does the same for every kind of shot, larger and longer.
it('a square on the solved floor stays there in the rendered film, at another frame rate and beside the middle', async () => {
  const take = { shot: SHOTS.orbit, frames: 20, fps: 24, width: 480, height: 270 }
  const footage = await shootFootage(take)
  const solve = await analyzeFootage(footage)
  const found = compareWithTruth(solve, take.shot)
  expect(found).toMatchObject({ methodUsed: 'typical', unsolved: 0 })
  expect(found.averageError).toBeLessThan(0.5)
  expect(found.focalError).toBeLessThan(0.03)
  const slip = await measureSlip(footage, solve, { fps: 30, offset: { x: 40, y: -20 } })
  // The 20 frames at 24 fps last 0.833 seconds, which is 25 frames at 30 fps.
  expect(slip.framesSeen).toBe(25)
  expect(slip.corners).toBeLessThan(0.8)
  expect(slip.rendered).toBeLessThan(0.8)
})
