/*
 * Keeps drawn frames in GPU memory up to a budget and moves the oldest to disk when room is
 * needed. An engine gets a target from `alloc`, draws into it and hands it over with `put`; `get`
 * and `load` answer textures for showing, `readFrame` answers pixels. The order of the `#frames`
 * map is the order of use, and `#gpuBytes` must change together with that map. Work that waits
 * notes `generation` or the disk record first and compares it afterwards, so that nothing outdated
 * is stored or answered.
 */
import { gpuFootprintBytes, otherContextsGpuBytes } from '../../render/gpu/gpu-footprint.ts'
import { ALL_BYTES, onGpuMemoryPressure } from '../../render/gpu/gpu-work.ts'
import { createFrameTarget, createRenderTarget, type GpuRenderTarget } from '../../render/gpu/render-target.ts'
import { getFrameCacheBudget } from '../memory-budgets.ts'
import type { FrameRange } from '../preview-protocol.ts'
import type { DiskFrameStore } from './disk-frame-store.ts'
import { DiskFrames } from './disk-frames.ts'
import { bumpFrameCacheVersion, type FrameCacheReader } from './frame-cache-access.ts'
import { toFrameRanges } from './frame-ranges.ts'
import { type Pixels, readTargetPixels, readTargetPixelsNow, writeTargetPixels } from './target-pixels.ts'

interface GpuFrame {
  compId: string
  frame: number
  target: GpuRenderTarget
  /** Such a frame is shown, but a render draws it itself, to say what it lacks. */
  lacksMedia: boolean
}

/**
 * Holds for the whole budget, before the share of other textures is taken off.
 */
const LEAST_BUDGET = 64 * 2 ** 20
const NOTICE_MS = 150
/**
 * Limits `prefetch` alone; a direct `load` starts however many are running.
 */
const MAX_LOADS = 4

const keyOf = (compId: string, frame: number) => `${compId}:${frame}`
const bytesOf = ({ width, height }: { width: number; height: number }) => width * height * 4

interface FrameCacheOptions {
  /** Without it, the settings' budget holds. */
  budget?: number
  /** Whether what the cache holds still shows the open project. */
  isCurrent?: () => boolean
  createStore?: () => DiskFrameStore | null
}

/**
 * Rendered frames of compositions, least recently used first: in GPU memory, and on disk those that it has no room
 * for. Frames are numbered from the composition's start.
 */
export class FrameCache implements FrameCacheReader {
  /** Grows when frames become invalid: what was started before must not be stored any more. */
  generation = 0
  /** Grows with every change that others can see. */
  stateVersion = 0
  readonly #gl: WebGL2RenderingContext
  readonly #isCurrent: () => boolean
  readonly #frames = new Map<string, GpuFrame>()
  readonly #disk: DiskFrames
  /**
   * Loads that are running, so that two callers for one frame share a single read and a single
   * target.
   */
  readonly #loads = new Map<string, Promise<WebGLTexture | null>>()
  /**
   * First and last frame, both included. A composition without an entry has no limit.
   */
  readonly #allowed = new Map<string, FrameRange>()
  readonly #stopReclaiming: () => void
  #gpuBytes = 0
  #budget: number | undefined
  #notice: ReturnType<typeof setTimeout> | null = null

  constructor(gl: WebGL2RenderingContext, { budget, isCurrent = () => true, createStore }: FrameCacheOptions = {}) {
    this.#gl = gl
    this.#budget = budget
    this.#isCurrent = isCurrent
    this.#disk = new DiskFrames(() => this.#noteChange(), createStore)
    this.#stopReclaiming = onGpuMemoryPressure(this, (bytes) => this.enforceBudget(bytes))
  }

  get budget(): number {
    return this.#budget ?? getFrameCacheBudget()
  }

  /** What the context's other textures leave of the budget. */
  get gpuBudget(): number {
    const others = gpuFootprintBytes(this.#gl) + otherContextsGpuBytes(this.#gl)
    // With 30 MiB in other textures, a budget of 100 MiB leaves 70. A budget of 32 MiB counts as
    // 64 and leaves 34. The result never falls below 0.
    return Math.max(0, Math.max(LEAST_BUDGET, Math.floor(this.budget)) - others)
  }

  get gpuUsedBytes(): number {
    return this.#gpuBytes
  }

  get diskBudget(): number {
    return this.#disk.budget
  }

  get diskUsedBytes(): number {
    return this.#disk.usedBytes
  }

  setBudget(bytes: number): void {
    this.#budget = bytes
    this.enforceBudget()
  }

  /** Bytes; 0 keeps nothing on disk. */
  setDiskCache(bytes: number): void {
    this.#disk.setLimit(bytes)
  }

  has(compId: string, frame: number): boolean {
    const key = keyOf(compId, frame)
    return this.#frames.has(key) || this.#disk.has(key)
  }

  /**
   * False for a frame that is in both places, since nothing would have to be loaded for it.
   */
  hasOnDisk(compId: string, frame: number): boolean {
    const key = keyOf(compId, frame)
    return !this.#frames.has(key) && this.#disk.has(key)
  }

  /** From GPU memory. */
  get(compId: string, frame: number): WebGLTexture | null {
    return this.#touch(keyOf(compId, frame))?.target.texture ?? null
  }

  /** From GPU memory, or brought back there from disk. */
  load(compId: string, frame: number): Promise<WebGLTexture | null> {
    const key = keyOf(compId, frame)
    const held = this.get(compId, frame)
    if (held) return Promise.resolve(held)
    const running = this.#loads.get(key)
    if (running) return running
    if (!this.#disk.has(key)) return Promise.resolve(null)
    const load = this.#loadFromDisk(key).finally(() => {
      // A purge empties `#loads`, and a new load of the same key may have begun since; the old one
      // must not remove that entry.
      if (this.#loads.get(key) === load) this.#loads.delete(key)
    })
    this.#loads.set(key, load)
    return load
  }

  /** Starts to load the frames that come next. */
  prefetch(compId: string, frame: number, count: number): void {
    if (this.#disk.size === 0) return
    const allowed = this.#allowed.get(compId)
    for (let ahead = 1; ahead <= count && this.#loads.size < MAX_LOADS; ahead++) {
      let next = frame + ahead
      if (allowed && next > allowed[1]) {
        const [first, last] = allowed
        // Goes on at the start of the range. With 5 to 9 allowed, two frames after 8 is 10, which
        // becomes 5 + (10 - 9 - 1) % 5 = 5.
        next = first + ((next - last - 1) % (last - first + 1))
      }
      if (this.hasOnDisk(compId, next)) void this.load(compId, next)
    }
  }

  async readFrame(compId: string, frame: number, width: number, height: number): Promise<Pixels | null> {
    if (!this.#isCurrent() || this.#gl.isContextLost()) return null
    const key = keyOf(compId, frame)
    const { generation } = this
    const onDisk = this.#disk.get(key)
    const inMemory = this.#touch(key)
    // The copy in GPU memory decides when there are both.
    if ((inMemory ?? onDisk)?.lacksMedia) return null
    const held = inMemory?.target
    const found = held ?? onDisk
    if (!found || found.width !== width || found.height !== height) return null
    const pixels = held ? await readTargetPixels(this.#gl, held) : await this.#disk.read(key)
    // A frame from GPU memory may have been evicted during the wait, as its copy was ordered
    // before that. One from disk counts only while its record is still the same.
    if (!this.#isCurrent() || generation !== this.generation || (!held && this.#disk.get(key) !== onDisk)) return null
    // A copy: while its file is being written, the cache needs its own.
    return pixels?.byteLength === width * height * 4 ? (held ? pixels : pixels.slice()) : null
  }

  /** A target for a frame that an engine is about to draw; to be given back with `put` or `discard`. */
  alloc(width: number, height: number): GpuRenderTarget {
    return this.#takeEvicted(width, height) ?? createFrameTarget(this.#gl, width, height, 'rgba8', false)
  }

  /** Makes room for a frame, and answers a target of its size that became free. */
  #takeEvicted(width: number, height: number): GpuRenderTarget | null {
    // The target is no longer counted in `#gpuBytes`; it belongs to the caller until it is put or
    // discarded.
    return this.#evictFor(bytesOf({ width, height }), { width, height })
  }

  /** Takes the target over. */
  put(compId: string, frame: number, target: GpuRenderTarget, lacksMedia = false): void {
    const allowed = this.#allowed.get(compId)
    if (allowed && (frame < allowed[0] || frame > allowed[1])) return this.discard(target)
    const key = keyOf(compId, frame)
    // Both old copies go first. If the disk kept its own, a later eviction would find the key
    // there, skip the write, and the old picture would come back. An old target left in the map
    // would be counted twice and never deleted.
    this.#disk.drop(key)
    this.#delete(key)
    this.#insert(key, { compId, frame, target, lacksMedia })
  }

  discard(target: GpuRenderTarget): void {
    target.delete()
  }

  /** Only these frames of the composition are kept, both included. */
  setAllowedRange(compId: string, first: number, last: number): void {
    const known = this.#allowed.get(compId)
    if (known?.[0] === first && known[1] === last) return
    this.#allowed.set(compId, [first, last])
    // The generation stays, since these frames are not wrong, merely unwanted. A running load
    // still notices, because its disk record is gone.
    if (this.#dropWhere((each) => each.compId === compId && (each.frame < first || each.frame > last))) {
      this.#noteChange()
    }
  }

  /** Whether one more frame of this size would push out another for good. */
  wouldEvict(width: number, height: number): boolean {
    const bytes = bytesOf({ width, height })
    // With room on disk the oldest frame would only move there, so nothing is lost.
    return this.#gpuBytes + bytes > this.gpuBudget && !this.#disk.hasRoomFor(bytes)
  }

  /** Makes room for bytes that somebody is about to allocate. */
  enforceBudget(incoming = 0): void {
    this.#evictFor(incoming)
  }

  ranges(compId: string): FrameRange[] {
    return toFrameRanges(framesOf(compId, this.#frames.values()))
  }

  diskRanges(compId: string): FrameRange[] {
    // Frames that are also in GPU memory are left out, so the two lists of runs do not overlap.
    const onlyOnDisk = [...this.#disk.entries()].filter(([key]) => !this.#frames.has(key)).map(([, frame]) => frame)
    return toFrameRanges(framesOf(compId, onlyOnDisk))
  }

  purge(): void {
    this.generation++
    for (const { target } of this.#frames.values()) target.delete()
    this.#frames.clear()
    this.#gpuBytes = 0
    // The loads themselves run on, but the raised generation makes them answer null.
    this.#loads.clear()
    this.#disk.clear()
    this.#noteChange()
  }

  resetForNewDocument(): void {
    // The ranges belong to compositions of the old document and would turn away frames of the new
    // one.
    this.#allowed.clear()
    this.purge()
  }

  invalidateFrames(compId: string, from: number, to: number): void {
    // Raised even if no stored frame is hit, for the sake of frames that are still being drawn or
    // read.
    this.generation++
    this.#dropWhere((each) => each.compId === compId && each.frame >= from && each.frame <= to)
    this.#noteChange()
  }

  invalidateComp(compId: string): void {
    this.invalidateFrames(compId, -Infinity, Infinity)
  }

  destroy(): void {
    this.#stopReclaiming()
    this.purge()
    this.#disk.destroy()
    // Has to follow `purge`, which starts this timer by noting its change.
    if (this.#notice) clearTimeout(this.#notice)
    this.#notice = null
  }

  #touch(key: string): GpuFrame | undefined {
    const held = this.#frames.get(key)
    if (!held) return undefined
    // Setting a key that exists would leave it in its old place, so it is taken out first and
    // lands at the end, as the newest.
    this.#frames.delete(key)
    this.#frames.set(key, held)
    return held
  }

  #insert(key: string, frame: GpuFrame) {
    const bytes = bytesOf(frame.target)
    // Comes before the frame is added, so it cannot push itself out. A frame larger than the whole
    // budget empties the map and is stored all the same. The key must not be in the map already.
    this.#evictFor(bytes)
    this.#frames.set(key, frame)
    this.#gpuBytes += bytes
    this.#noteChange()
  }

  /** Takes the frame out and answers its target. */
  #take(key: string): GpuRenderTarget | undefined {
    // The target is not deleted here; the caller has to reuse or delete it.
    const held = this.#frames.get(key)
    if (!held) return undefined
    this.#frames.delete(key)
    this.#gpuBytes -= bytesOf(held.target)
    return held.target
  }

  #delete(key: string) {
    this.#take(key)?.delete()
  }

  #dropWhere(isGone: (frame: { compId: string; frame: number }) => boolean): boolean {
    // Both lists are complete before anything is dropped, so neither store changes while it is
    // being walked.
    const inMemory = [...this.#frames].filter(([, frame]) => isGone(frame))
    const onDisk = [...this.#disk.entries()].filter(([, frame]) => isGone(frame))
    for (const [key] of inMemory) this.#delete(key)
    for (const [key] of onDisk) this.#disk.drop(key)
    return inMemory.length + onDisk.length > 0
  }

  /** Answers a target of the wanted size that became free, if any. */
  #evictFor(incoming: number, wanted?: { width: number; height: number }): GpuRenderTarget | null {
    if (this.#frames.size === 0) return null
    const budget = this.gpuBudget
    let reused: GpuRenderTarget | null = null
    let hasEvicted = false
    for (const [key, frame] of this.#frames) {
      // Oldest first, and no more than needed: with 64 MiB used of 64 and 4 coming in, one frame
      // of 4 MiB goes and the loop ends. A map allows entries to be removed during the walk.
      if (this.#gpuBytes + incoming <= budget) break
      // Must come before the target is reused or deleted, since it orders the copy of the pixels.
      this.#demote(key, frame, incoming === ALL_BYTES)
      const target = this.#take(key)!
      hasEvicted = true
      // Only the first target that fits is handed on; the rest are deleted. Without a wanted size
      // none matches, so `enforceBudget` has no target to take care of.
      if (!reused && target.width === wanted?.width && target.height === wanted.height) reused = target
      else target.delete()
    }
    if (hasEvicted) this.#noteChange()
    return reused
  }

  #demote(key: string, { target, ...shown }: GpuFrame, isOutOfMemory: boolean) {
    const bytes = bytesOf(target)
    // A frame that is on disk needs no second write. One that the disk cannot take is lost and has
    // to be drawn again.
    if (this.#disk.has(key) || !this.#disk.canTake(bytes)) return
    const read = isOutOfMemory
      ? Promise.resolve(readTargetPixelsNow(this.#gl, target))
      : readTargetPixels(this.#gl, target)
    this.#disk.add(key, { ...shown, width: target.width, height: target.height, bytes }, read)
  }

  async #loadFromDisk(key: string): Promise<WebGLTexture | null> {
    const { generation } = this
    const record = this.#disk.get(key)!
    // Comparing the record, not just the key, also catches a frame that was dropped and stored
    // anew during the wait.
    const isGone = () => generation !== this.generation || this.#disk.get(key) !== record
    try {
      const pixels = await this.#disk.read(key)
      if (isGone()) return null
      if (!pixels) throw new Error('The cached frame could not be read.')
      // Inserting over a frame that has arrived by now would count its bytes twice and leak its
      // target.
      const meanwhile = this.get(record.compId, record.frame)
      if (meanwhile) return meanwhile
      const { compId, frame, width, height, lacksMedia } = record
      const target = this.#takeEvicted(width, height) ?? createRenderTarget(this.#gl, width, height, 'rgba8', false)
      writeTargetPixels(this.#gl, target, pixels)
      // The disk keeps its copy, so that evicting the frame again costs no write.
      this.#disk.touch(key)
      this.#insert(key, { compId, frame, target, lacksMedia })
      return target.texture
    } catch {
      // Dropping by key now could hit a newer record, so only a frame that is still current is
      // removed. It is then no longer offered, and the failed read is not repeated.
      if (isGone()) return null
      this.#disk.drop(key)
      this.#noteChange()
      return null
    }
  }

  #noteChange() {
    // Rises at once, whereas the notice gathers all changes of the next 150 ms into one.
    this.stateVersion++
    this.#notice ??= setTimeout(() => {
      this.#notice = null
      bumpFrameCacheVersion()
    }, NOTICE_MS)
  }
}

function* framesOf(compId: string, frames: Iterable<{ compId: string; frame: number }>): Generator<number> {
  for (const each of frames) if (each.compId === compId) yield each.frame
}
