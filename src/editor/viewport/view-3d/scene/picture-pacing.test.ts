/*
 * Drives PicturePacing with a faked clock, where play stands for playback: it lets time pass and
 * then moves the store's current time, which is what the pacing measures.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { editorStore } from '../../../state/editor-store.ts'
import { openTestComp } from '../../../state/testing/test-store.ts'
import { PicturePacing } from './picture-pacing.ts'

vi.mock('../../../../base/cooperative-tasks.ts', async (original) => ({
  ...(await original<object>()),
  // Resolves at once, so that only frames and the clock hold a turn back.
  nextTask: () => Promise.resolve(),
}))

it('gives pictures no turn while playback lags, and a rest after each while it keeps up', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
  vi.stubGlobal('requestAnimationFrame', (run: (now: number) => void) => setTimeout(() => run(performance.now()), 10))
  openTestComp([])
  const pacing = new PicturePacing()
  onTestFinished(() => {
    pacing.dispose()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  async function play(frames: number, frameMs: number) {
    for (let frame = 0; frame < frames; frame++) {
      await vi.advanceTimersByTimeAsync(frameMs)
      editorStore.setState({ currentTime: editorStore.getState().currentTime + 0.04 })
    }
  }
  const turns = vi.fn<() => void>()
  const { signal } = new AbortController()
  editorStore.setState({ isPlaying: true })
  await play(2, 200)

  void pacing.nextTurn(0, signal).then(turns)
  await play(5, 200)
  expect(turns).toHaveBeenCalledTimes(0)
  // The first short step still waits behind the last 200 ms one; the turn comes during the second.
  await play(2, 40)
  expect(turns).toHaveBeenCalledTimes(1)

  void pacing.nextTurn(100, signal).then(turns)
  // A picture of 100 ms asks for 200 ms of rest, and this is only 160.
  await play(4, 40)
  expect(turns).toHaveBeenCalledTimes(1)
  await play(2, 40)
  expect(turns).toHaveBeenCalledTimes(2)
})
