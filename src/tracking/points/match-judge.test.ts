import { expect, it } from 'vitest'
import { MatchJudge } from './match-judge.ts'

it('expects no better match than the last one where a feature moves on, and a usual one anywhere else', () => {
  const judge = new MatchJudge({ x: 0, y: 0 }, 0.55, 40)
  // While the background beside a feature changes, it is followed all the same.
  for (let frame = 1; frame <= 20; frame++) expect(judge.accepts({ x: 4 * frame, y: 0 }, 1 - frame / 60)).toBe(true)
  expect(judge.expectedScore({ x: 84, y: 0 })).toBeCloseTo(2 / 3)
  expect(judge.expectedScore({ x: 40, y: 40 })).toBeGreaterThan(0.85)
})
