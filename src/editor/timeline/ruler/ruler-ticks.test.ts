import { expect, it } from 'vitest'
import { formatTimecode, snapToRulerStep } from '../../state/time-functions.ts'
import { rulerTicks } from './ruler-ticks.ts'

const everything = { start: -Infinity, end: Infinity }
const labels = (duration: number, pxPerSec: number, visibleWidth = 0, fps = 30) =>
  rulerTicks({ duration, fps, pxPerSec, trackPad: 20, visibleWidth }, everything).map(({ label }) => label)

it('labels frames, seconds and minutes as the zoom wants it', () => {
  expect(labels(1, 96)).toEqual(['0f', '15f', '30f'])
  expect(labels(9, 20)).toEqual(['0s', '2s', '4s', '6s', '8s'])
  expect(labels(12, 10, 700)).toEqual(['0:00s', '0:05s', '0:10s'])
  expect(labels(12, 10, 500)).toEqual(['0s', '5s', '10s'])
  expect(labels(130, 0.5)).toEqual(['0m', '2m'])
})

it('has a tick at the end that fractions of seconds just miss', () => {
  expect(labels(0.3, 400)).toHaveLength(4)
})

it('makes only what is in view of an hour, frame by frame', () => {
  const scale = { duration: 3600, fps: 60, pxPerSec: 2400, trackPad: 20, visibleWidth: 1000 }
  const ticks = rulerTicks(scale, { start: 2_400_000, end: 2_401_000 })
  expect(ticks.length).toBeLessThan(30)
  expect(ticks[0]!.x).toBeLessThanOrEqual(2_400_000)
  expect(ticks.at(-1)!.x).toBeGreaterThanOrEqual(2_401_000)
})

it.each([24_000 / 1001, 30_000 / 1001, 60_000 / 1001, 25])('counts the seconds of the timecode at %f fps', (fps) => {
  for (const [pxPerSec, label, timecode] of [
    [40, '1799s', '0:29:59:00'],
    [1, '30m', '0:30:00:00'],
  ] as const) {
    const scale = { duration: 3600, fps, pxPerSec, trackPad: 20, visibleWidth: 600 }
    const tick = rulerTicks(scale, everything).find((each) => each.label === label)!
    expect(formatTimecode(tick.time, fps)).toBe(timecode)
    expect(tick.time * fps).toBeCloseTo(Math.round(tick.time * fps), 6)
    expect(snapToRulerStep(tick.time + 0.1, pxPerSec, 3600, fps)).toBe(tick.time)
  }
})
