import { expect, it, vi } from 'vitest'
import type { CacheState } from '../preview-protocol.ts'
import { FrameCacheMirror, type MirrorLink } from './frame-cache-mirror.ts'

const state: CacheState = {
  ranges: {
    c: [
      [0, 12],
      [15, 17],
      [19, 30],
    ],
  },
  diskRanges: { c: [[40, 41]] },
  bytes: 900,
  budget: 1000,
  diskBytes: 0,
  diskBudget: 500,
  revision: 0,
}

function open(read: MirrorLink['read'] = async () => null) {
  const send = vi.fn<MirrorLink['send']>()
  const mirror = new FrameCacheMirror({ send, read, budget: () => 1000 })
  mirror.receive(state)
  return { mirror, send }
}

it('forgets at once what it has the worker forget, and ignores older news', () => {
  const { mirror, send } = open()
  expect([mirror.has('c', 16), mirror.has('c', 41), mirror.has('c', 18), mirror.has('x', 1)]).toEqual([
    true,
    true,
    false,
    false,
  ])
  mirror.invalidateFrames('c', 10, 20)
  expect(mirror.ranges('c')).toEqual([
    [0, 9],
    [21, 30],
  ])
  expect(send).toHaveBeenLastCalledWith({ kind: 'invalidate', compId: 'c', from: 10, to: 20 }, 1)
  mirror.receive(state)
  expect(mirror.has('c', 16)).toBe(false)
  mirror.receive({ ...state, revision: 1 })
  expect(mirror.has('c', 16)).toBe(true)
  mirror.invalidateComp('c')
  expect([mirror.ranges('c'), mirror.diskRanges('c')]).toEqual([[], []])
  mirror.purge()
  expect([mirror.gpuUsedBytes, mirror.gpuBudget]).toEqual([0, 1000])
})

it('has room while the GPU or the disk has', () => {
  const { mirror } = open()
  expect([mirror.canFill(100), mirror.canFill(500), mirror.canFill(501)]).toEqual([true, true, false])
})

it('gives no pixels that a command overtook, or of another size', async () => {
  const { mirror } = open(async () => new Uint8Array(16))
  expect(await mirror.readFrame('c', 1, 2, 2)).toHaveLength(16)
  expect(await mirror.readFrame('c', 1, 4, 4)).toBeNull()
  const reading = mirror.readFrame('c', 1, 2, 2)
  mirror.purge()
  expect(await reading).toBeNull()
})
