import { createStore } from '../../base/observable-store.ts'
import type { FrameRange } from '../preview-protocol.ts'
import type { InvalidatedCache } from './cache-invalidation.ts'

/** Editing rests this long before frames are drawn ahead. */
export const IDLE_CACHE_DELAY_MS = 2000

/** What the interface and export read: the cache itself, or its likeness while a worker holds it. Frames are numbers. */
export interface FrameCacheReader extends InvalidatedCache {
  readonly gpuUsedBytes: number
  readonly gpuBudget: number
  readonly diskUsedBytes: number
  readonly diskBudget: number
  has(compId: string, frame: number): boolean
  /** Runs of frames in GPU memory, ascending. */
  ranges(compId: string): FrameRange[]
  /** Runs of frames that are only on disk. */
  diskRanges(compId: string): FrameRange[]
  /** RGBA of 8 bits, rows from the top; null unless the frame is cached, in this size, and still right. */
  readFrame(compId: string, frame: number, width: number, height: number): Promise<Uint8Array<ArrayBuffer> | null>
  /** Applies a changed budget. */
  enforceBudget(): void
}

/** Grows, at most every 150 ms, when frames come or go. */
export const FrameCacheVersionStore = createStore({ version: 0 })

export function bumpFrameCacheVersion(): void {
  FrameCacheVersionStore.set(({ version }) => ({ version: version + 1 }))
}

let current: FrameCacheReader | null = null

/** The cache of the host that runs, if one does. */
export const getFrameCache = (): FrameCacheReader | null => current

export function setFrameCache(cache: FrameCacheReader | null): void {
  current = cache
}
