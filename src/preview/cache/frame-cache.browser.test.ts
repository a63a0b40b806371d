/*
 * Runs `FrameCache` on a real WebGL context with a map in place of the disk, and tests the real
 * disk store by itself at the end. Each test starts with a new cache and an empty map, fills GPU
 * memory with `draw` or `overfill`, and then checks what stayed, what moved to disk and what was
 * lost. A frame's number is its red value, so pixels that are read back prove which frame they
 * belong to.
 */
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'
import { otherContextsGpuBytes } from '../../render/gpu/gpu-footprint.ts'
import type { DiskFrameStore } from './disk-frame-store.ts'
import { createDiskFrameStore } from './disk-frame-store.ts'
import { FrameCache } from './frame-cache.ts'

const gl = createGpuContext(new OffscreenCanvas(1, 1))!
const SIZE = 1024
const FRAME_BYTES = SIZE * SIZE * 4
let files: Map<string, Uint8Array<ArrayBuffer>>
let isFull: boolean
let cache: FrameCache

/**
 * The methods look up `files` and `isFull` when they are called, so a test can fill the disk after
 * the cache was made.
 */
const memoryStore = (): DiskFrameStore => ({
  async write(name, bytes) {
    if (isFull) throw new Error('The disk is full.')
    files.set(name, bytes)
  },
  read: async (name) => files.get(name) ?? null,
  remove: (name) => void files.delete(name),
  destroy: () => files.clear(),
})

beforeEach(() => {
  files = new Map()
  isFull = false
  // Earlier tests on this page may have left contexts that hold memory.
  const budget = otherContextsGpuBytes(gl) + 8 * FRAME_BYTES
  cache = new FrameCache(gl, { budget, createStore: memoryStore })
})
afterEach(() => cache.destroy())
// Gives up the context, so that its memory does not weigh on later tests of the page.
afterAll(() => gl.getExtension('WEBGL_lose_context')!.loseContext())

/** A frame of one colour, whose red is the frame's number. */
function draw(frame: number, lacksMedia = false) {
  const target = cache.alloc(SIZE, SIZE)
  gl.bindFramebuffer(gl.FRAMEBUFFER, target.fbo)
  gl.clearColor(frame / 255, 0, 1, 1)
  gl.clear(gl.COLOR_BUFFER_BIT)
  gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  cache.put('c', frame, target, lacksMedia)
}

/**
 * Undefined when the cache answers null. The red of frame 200 is cleared to 200 / 255, which 8
 * bits hold as 200 exactly; numbers above 255 would not work.
 */
const redOf = async (frame: number) => (await cache.readFrame('c', frame, SIZE, SIZE))?.[0]

/** Draws until one frame more than fits was put in. Answers the first frames, which had to leave. */
function overfill(extra = 1): number {
  // Computed, not taken to be 8: the cache raises small budgets to 64 MiB, which is 16 frames of 4
  // MiB if no other textures take a share.
  const fit = Math.floor(cache.gpuBudget / FRAME_BYTES)
  for (let frame = 1; frame <= fit + extra; frame++) draw(frame)
  return fit
}

it('keeps the frames that were used last, in the memory that others leave', async () => {
  const fit = Math.floor(cache.gpuBudget / FRAME_BYTES)
  for (let frame = 1; frame <= fit; frame++) draw(frame)
  expect(cache.wouldEvict(SIZE, SIZE)).toBe(true)
  // Reading frame 1 makes it the newest, so frame 2 is now the oldest and has to leave for frame
  // 200.
  expect(cache.get('c', 1)).not.toBeNull()
  draw(200)
  expect([cache.has('c', 1), cache.has('c', 2), cache.has('c', 200)]).toEqual([true, false, true])
  expect(await Promise.all([redOf(1), redOf(200), redOf(2)])).toEqual([1, 200, undefined])
  expect(cache.gpuUsedBytes).toBe(fit * FRAME_BYTES)
  expect(await cache.readFrame('c', 1, SIZE, 8)).toBeNull()
})

it('gives a render no frame that lacks media, wherever that has been meanwhile, until it is drawn whole', async () => {
  cache.setDiskCache(100 * FRAME_BYTES)
  draw(250, true)
  overfill()
  // The mark for lacking media goes to disk with the frame and comes back with it; only the new
  // drawing at the end clears it.
  expect([cache.hasOnDisk('c', 250), await redOf(250)]).toEqual([true, undefined])
  expect(await cache.load('c', 250)).not.toBeNull()
  expect(await redOf(250)).toBeUndefined()
  draw(250)
  expect(await redOf(250)).toBe(250)
})

it('moves frames to disk and back, and writes each only once', async () => {
  cache.setDiskCache(100 * FRAME_BYTES)
  const fit = overfill(3)
  expect([cache.ranges('c'), cache.diskRanges('c')]).toEqual([[[4, fit + 3]], [[1, 3]]])
  expect(await redOf(2)).toBe(2)
  await vi.waitFor(() => expect([...files.keys()].toSorted()).toEqual(['f1', 'f2', 'f3']))
  expect(await redOf(3)).toBe(3)
  // Frame 1 is now in GPU memory as well as on disk, and frame 4 had to leave for it. When the
  // loop below pushes frame 1 out again, its file is still there. With room for 16 frames, that
  // makes 19 files, not 20.
  expect(await cache.load('c', 1)).toBe(cache.get('c', 1))
  expect(await redOf(1)).toBe(1)
  for (let frame = 100; frame < 100 + fit; frame++) draw(frame)
  expect(cache.diskRanges('c')).toEqual([[1, fit + 3]])
  await vi.waitFor(() => expect(files.size).toBe(fit + 3))
  expect(files.has(`f${fit + 4}`)).toBe(false)
})

it('loads ahead, round the end of the work area', async () => {
  cache.setDiskCache(20 * FRAME_BYTES)
  const fit = overfill(2)
  cache.setAllowedRange('c', 1, fit + 2)
  // The frame after the last allowed one is the first, so this loads frame 1 from disk.
  cache.prefetch('c', fit + 2, 1)
  await vi.waitFor(() => expect(cache.hasOnDisk('c', 1)).toBe(false))
  cache.setAllowedRange('c', 5, 9)
  expect([cache.ranges('c'), cache.diskRanges('c')]).toEqual([[[5, 9]], []])
  draw(10)
  expect(cache.has('c', 10)).toBe(false)
})

it('forgets what became invalid, also while it is on its way', async () => {
  cache.setDiskCache(20 * FRAME_BYTES)
  overfill(2)
  const { generation } = cache
  const loading = cache.load('c', 1)
  const reading = cache.readFrame('c', 2, SIZE, SIZE)
  // Runs before either promise can settle, so both find a newer generation when they go on.
  cache.invalidateFrames('c', 1, 4)
  expect(await Promise.all([loading, reading])).toEqual([null, null])
  expect([cache.has('c', 4), cache.has('c', 5), cache.generation > generation]).toEqual([false, true, true])
  cache.purge()
  expect([cache.gpuUsedBytes, cache.diskUsedBytes]).toEqual([0, 0])
  await vi.waitFor(() => expect(files.size).toBe(0))
})

it('stops growing on a disk that is full, until it is told otherwise', async () => {
  cache.setDiskCache(20 * FRAME_BYTES)
  isFull = true
  overfill(1)
  // Frame 1 is lost with its failed write, and a budget of 0 keeps further frames from being sent
  // to the disk. The purge below brings the limit back.
  await vi.waitFor(() => expect([cache.diskBudget, cache.has('c', 1)]).toEqual([0, false]))
  cache.purge()
  expect(cache.diskBudget).toBe(20 * FRAME_BYTES)
})

it('stores frames as files of the page, and clears away what dead editors left', async () => {
  const root = await (
    await navigator.storage.getDirectory()
  ).getDirectoryHandle('quorvel-frame-cache', { create: true })
  await root.getDirectoryHandle('left-behind', { create: true })
  const folders = async () => {
    const names: string[] = []
    for await (const name of root.keys()) names.push(name)
    return names
  }
  // Folders of other stores may be here already, so only new ones are counted.
  const earlier = new Set(await folders())
  const ownFolders = async () => (await folders()).filter((name) => !earlier.has(name))
  const [one, other] = [createDiskFrameStore()!, createDiskFrameStore()!]
  await one.write('f1', new Uint8Array([1, 2, 3]))
  await other.write('f1', new Uint8Array([4]))
  await vi.waitFor(async () => expect(await folders()).not.toContain('left-behind'))
  // A file of 3 bytes answers null when 4 are asked for, just as a missing file does.
  expect([await one.read('f1', 3), await one.read('f1', 4), await one.read('f2', 3)]).toEqual([
    new Uint8Array([1, 2, 3]),
    null,
    null,
  ])
  expect(await ownFolders()).toHaveLength(2)
  one.destroy()
  // Destroying twice must do no harm, and must leave the folder of the other store alone.
  one.destroy()
  await expect(one.write('f2', new Uint8Array(1))).rejects.toThrow('Disk cache unavailable.')
  await vi.waitFor(async () => expect(await ownFolders()).toHaveLength(1))
  expect(await other.read('f1', 1)).toEqual(new Uint8Array([4]))
  other.destroy()
})
