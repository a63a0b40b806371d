import { beforeEach, expect, it, vi } from 'vitest'
import { VideoSourceManager } from '../../media/frames/video-source-manager.ts'
import { createTestFilm, grayOf, grayOfFrame, pngOfGray } from '../../media/testing/test-film.ts'
import { wavUrl } from '../../sound/testing/wav-url.ts'
import type { MediaRequest } from '../preview-protocol.ts'
import { MediaRequestClient } from '../worker/media-request-client.ts'
import { VideoFrameProxy } from '../worker/video-frame-proxy.ts'
import { PreviewMediaServer } from './preview-media-server.ts'

// The worker's side and the page's, joined by messages as between threads.

const film = URL.createObjectURL(await createTestFilm({ frames: 12 }))
let server: PreviewMediaServer
let client: MediaRequestClient
let proxy: VideoFrameProxy
let requests: MediaRequest[]

beforeEach(() => {
  requests = []
  server = new PreviewMediaServer(
    (call, transfer) => {
      const received = structuredClone(call, { transfer })
      client.receive(received.id, received.result, received.error)
    },
    () => new VideoSourceManager({ renderExrPreview: false }),
  )
  client = new MediaRequestClient((id, request) => {
    requests.push(request)
    void server.handle(id, structuredClone(request))
  })
  proxy = new VideoFrameProxy(client)
  return () => {
    proxy.destroy()
    server.destroy()
  }
})

/** Before the film's index was read, frames come from the browser's player, and are asked for again. */
async function readIndex() {
  await vi.waitFor(async () => {
    await proxy.seekExact('film', film, 0.4)
    expect(proxy.isFrameIncomplete('film')).toBe(false)
  })
  requests.length = 0
}

it('gives the worker each frame of a film once', async () => {
  await readIndex()
  for (const frame of [0, 5, 5, 2]) {
    const source = await proxy.seekExact('film', film, frame / 25)
    expect(Math.abs(grayOf(source as VideoFrame) - grayOfFrame(frame))).toBeLessThan(6)
  }
  expect(requests).toHaveLength(3)
  expect(proxy.assetIds()).toEqual(['film'])
  proxy.evict('film')
  expect(proxy.get('film')).toBeNull()
})

it('sends nothing when another time shows the same picture', async () => {
  const still = new OffscreenCanvas(2, 2)
  still.getContext('2d')!.fillRect(0, 0, 2, 2)
  const videos = new VideoSourceManager()
  Object.assign(videos, { seekExact: async () => still, get: () => still, frameStampOf: () => 7 })
  server = new PreviewMediaServer(
    ({ id, result, error }) => client.receive(id, result, error),
    () => videos,
  )
  const shown = await proxy.seekExact('still', 'url', 0)
  expect(await proxy.seekExact('still', 'url', 1)).toBe(shown)
  expect([requests.length, proxy.frameStampOf('still')]).toEqual([2, 7])
})

it('lets the newest of several seeks win', async () => {
  await readIndex()
  const seeks = [0, 3, 6].map((frame) => proxy.seekExact('film', film, frame / 25))
  const [first, second, last] = await Promise.all(seeks)
  expect([first, second]).toEqual([null, null])
  expect(Math.abs(grayOf(last as VideoFrame) - grayOfFrame(6))).toBeLessThan(6)
})

it('has films asked for again when their media are dropped meanwhile', async () => {
  await proxy.seekExact('film', film, 0)
  const seek = proxy.seekExact('film', film, 0.2)
  server.release()
  expect([await seek, proxy.get('film'), proxy.isFrameIncomplete('film')]).toEqual([null, null, true])
  expect(await proxy.seekExact('film', film, 0.2)).not.toBeNull()
})

it('describes an image sequence anew to a page that dropped it', async () => {
  const frames = await Promise.all([50, 150].map(pngOfGray))
  const url = URL.createObjectURL(new Blob(frames))
  const sequence = { fps: 10, sizes: frames.map(({ size }) => size), mime: 'image/png' }
  const grayAt = async (time: number) => {
    const frame = await proxy.seekExact('stills', url, time, sequence)
    return frame && grayOf(frame)
  }
  expect(await grayAt(0)).toBe(50)
  server.release()
  expect([await grayAt(0.1), await grayAt(0.1)]).toEqual([null, 150])
})

it('analyses a sound whatever media are dropped meanwhile', async () => {
  const url = wavUrl([0.5, 0.5], [0.5, 0.5])
  const analysis = client.request({ kind: 'analysis', request: { kind: 'pcm', url } })
  server.evict('another')
  server.release()
  expect((await analysis).data.pcm.length).toBeGreaterThan(0)
})

it('draws SVG images for the worker, and passes on why it can not', async () => {
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="2"><rect width="4" height="2" fill="red"/></svg>'
  const blob = new Blob([svg], { type: 'image/svg+xml' })
  const raster = await client.request({ kind: 'svg', blob, hiRes: false })
  expect([raster.width, raster.height, raster.canvas.width]).toEqual([4, 2, 16])
  raster.canvas.close()
  await expect(client.request({ kind: 'svg', blob: new Blob(['?']), hiRes: false })).rejects.toThrow('decode')
  const close = vi.fn<() => void>()
  client.receive(99, { kind: 'svg', canvas: { close } as never, width: 1, height: 1 })
  expect(close).toHaveBeenCalledTimes(1)
})
