import { describe, expect, it } from 'vitest'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { ghostSampleTimes, MAX_BACKDROP_ECHOES, stutterTime } from './sample-times.ts'

const effect = (effectId: string, params: EvaluatedParams = {}): EvaluatedEffect => ({
  effectId,
  instanceId: '',
  params,
})

describe('echoes', () => {
  it('follow each other back in time and fade', () => {
    const samples = ghostSampleTimes([effect('ghosts', { echoTime: -40, numEchoes: 2, decay: 0.5 })], 1)
    expect(samples.map(({ time }) => Number(time.toFixed(6)))).toEqual([1, 0.96, 0.92])
    expect(samples.map(({ intensity }) => intensity)).toEqual([1, 0.5, 0.25])
  })

  it('are as many as a layer or a backdrop can take, up to the last one', () => {
    const most = [effect('ghosts', { echoTime: -1000, numEchoes: 32, substeps: 64 })]
    const onLayer = ghostSampleTimes(most, 40)
    expect([onLayer.length, onLayer.at(-1)!.time]).toEqual([1025, 8])
    expect(ghostSampleTimes(most, 40, undefined, MAX_BACKDROP_ECHOES)).toHaveLength(25)
  })

  it('too faint to be seen are left out, the frame itself too', () => {
    expect(ghostSampleTimes([effect('ghosts', { numEchoes: 3, decay: 0 })], 1)).toHaveLength(1)
    expect(ghostSampleTimes([effect('ghosts', { numEchoes: 0, startingIntensity: 0 })], 1)).toEqual([])
    expect(ghostSampleTimes([], 1)).toEqual([{ time: 1, intensity: 1 }])
  })
})

it('frame drop at the rate of the composition changes nothing', () => {
  const held = (frameRate: number, frame: number) => stutterTime([effect('stutter', { frameRate })], frame / 25)
  for (let frame = 0; frame < 250; frame++) expect(held(25, frame)).toBeCloseTo(frame / 25, 9)
  expect(held(5, 9)).toBeCloseTo(0.2, 9)
})
