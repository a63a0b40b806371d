import { expect, it, vi } from 'vitest'
import { LazyVideoSourceManager, setVideoSourceLoader, type VideoSourceLoader } from './lazy-video-sources.ts'
import type { DrawableSource, VideoSources } from './video-source-types.ts'

it('loads the decoders with the first film, again after a failure, and not for one that is gone', async () => {
  const frame = {} as DrawableSource
  const seeks: number[] = []
  const decoders: Partial<VideoSources> = {
    async seekExact(_key, _url, time) {
      seeks.push(time)
      return frame
    },
    evict() {},
  }
  const load = vi.fn<VideoSourceLoader>(async () => () => decoders as VideoSources)
  load.mockRejectedValueOnce(new Error('offline'))
  setVideoSourceLoader(load)
  const sources = new LazyVideoSourceManager()
  expect([sources.get('film'), load.mock.calls.length]).toEqual([null, 0])
  await expect(sources.seekExact('film', 'blob:film', 0)).rejects.toThrow('offline')
  const overtaken = sources.seekExact('film', 'blob:film', 1)
  sources.evict('film')
  expect(await overtaken).toBeNull()
  expect(await sources.seekExact('film', 'blob:film', 2)).toBe(frame)
  expect(seeks).toEqual([2])
})
