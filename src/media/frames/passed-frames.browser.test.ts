/*
 * Clears the kept frames while a copy is under way, and expects that copy to be closed and not
 * stored.
 */
import { VideoSample } from 'mediabunny'
import { expect, it, onTestFinished, vi } from 'vitest'
import { PassedFrames } from './passed-frames.ts'

it('keeps no frame whose film was closed while it was copied', async () => {
  const size = { codedWidth: 2, codedHeight: 2 }
  const sample = new VideoSample(new Uint8Array(16), { ...size, format: 'RGBA', timestamp: 0, duration: 1 })
  onTestFinished(() => sample.close())
  const passed = new PassedFrames(2, 2)
  const closing = vi.spyOn(VideoSample.prototype, 'close')
  onTestFinished(() => closing.mockRestore())
  // Not awaited, so that `clear` replaces the map before the copy is there.
  const kept = passed.keep(0, sample)
  passed.clear()
  await kept
  expect(passed.get(0)).toBeNull()
  expect(closing).toHaveBeenCalledOnce()
})
