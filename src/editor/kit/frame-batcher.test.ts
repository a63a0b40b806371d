import { expect, it, vi } from 'vitest'
import { FrameBatcher } from './frame-batcher.ts'

it('applies everything that came within a frame at once', () => {
  let frame: (() => void) | null = null
  const apply = vi.fn<(value: number) => void>()
  const batcher = new FrameBatcher<number>({
    merge: (pending = 0, value) => pending + value,
    apply,
    request: (callback) => {
      frame = callback
      return 1
    },
    cancelRequest: () => (frame = null),
  })
  for (const value of [1, 2, 3]) batcher.push(value)
  frame!()
  expect(apply.mock.calls).toEqual([[6]])
  batcher.push(4)
  batcher.flush()
  expect(apply).toHaveBeenLastCalledWith(4)
  batcher.push(5)
  batcher.cancel()
  batcher.flush()
  expect(apply).toHaveBeenCalledTimes(2)
  expect([batcher.pending, frame]).toEqual([false, null])
})
