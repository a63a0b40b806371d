import { beforeEach, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import { SmoothZoomAnimator, wheelZoomScale } from './smooth-zoom-animator.ts'
import { initSmoothZoomPreference, SmoothZoomStore } from './smooth-zoom-preference.ts'

it('zooms by steps of the wheel, within the viewers’ limits', () => {
  expect(wheelZoomScale(1, 100, 0)).toBeCloseTo(0.869, 3)
  expect(wheelZoomScale(1, -3, 1)).toBeCloseTo(Math.exp(0.0672))
  expect(wheelZoomScale(1, 1, 2, 100)).toBeCloseTo(0.869, 3)
  expect([wheelZoomScale(8, -50, 0), wheelZoomScale(0.05, 50, 0)]).toEqual([8, 0.05])
})

it('moves towards the newest target and rests there', () => {
  let time = 0
  let frame: ((time: number) => void) | null = null
  const scales: number[] = []
  const animator = new SmoothZoomAnimator({
    request: (callback) => {
      frame = callback
      return 1
    },
    cancel: () => (frame = null),
    now: () => time,
  })
  animator.setOutput((scale) => scales.push(scale))
  const run = () => {
    const callback = frame
    frame = null
    callback?.((time += 1000 / 60))
  }
  animator.zoomTo(1, 1.5)
  run()
  animator.zoomTo(scales[0]!, 2)
  expect(animator.targetScale(1)).toBe(2)
  while (frame) run()
  expect(scales).toEqual(scales.toSorted((a, b) => a - b))
  expect([scales.at(-1), animator.targetScale(1)]).toEqual([2, 1])
  expect(scales.length).toBeGreaterThan(25)
  expect(scales.length).toBeLessThan(35)
  animator.zoomTo(2, 4)
  animator.cancel()
  expect([frame, animator.targetScale(2)]).toEqual([null, 2])
})

const KEY = 'quorvel-smooth-zoom-v1'
beforeEach(() => {
  const restore = replaceKeyValueStore(createMemoryKeyValueStore())
  return () => {
    SmoothZoomStore.setEnabled(false)
    restore()
  }
})

it('takes the stored preference and stores later changes in order', async () => {
  await keyValueStore.set(KEY, true)
  const stop = initSmoothZoomPreference()
  await vi.waitFor(() => expect(SmoothZoomStore.get().enabled).toBe(true))
  SmoothZoomStore.setEnabled(false)
  await vi.waitFor(async () => expect(await keyValueStore.get(KEY)).toBe(false))
  stop()
})

it('keeps a change that was made before the stored preference came', async () => {
  await keyValueStore.set(KEY, false)
  const stop = initSmoothZoomPreference()
  SmoothZoomStore.setEnabled(true)
  await vi.waitFor(async () => expect(await keyValueStore.get(KEY)).toBe(true))
  expect(SmoothZoomStore.get().enabled).toBe(true)
  stop()
})
