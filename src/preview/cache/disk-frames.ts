import { createDiskFrameStore, type DiskFrameStore } from './disk-frame-store.ts'
import type { Pixels } from './target-pixels.ts'

interface DiskFrame {
  readonly compId: string
  readonly frame: number
  readonly width: number
  readonly height: number
  readonly bytes: number
  readonly lacksMedia: boolean
}

interface StoredFrame extends DiskFrame {
  name: string
  /** While the file isn't written yet. */
  pixels: Promise<Pixels | null> | null
}

/** Frames that wait in memory for their files may take this much. */
const MAX_PENDING_BYTES = 512 * 2 ** 20

/** The frames that the GPU's memory had no room for, oldest first. */
export class DiskFrames {
  usedBytes = 0
  readonly #frames = new Map<string, StoredFrame>()
  readonly #onChange: () => void
  readonly #createStore: () => DiskFrameStore | null
  #store: DiskFrameStore | null = null
  #limit = 0
  /** What the disk held when it refused a file. */
  #ceiling = Infinity
  #pendingBytes = 0
  #serial = 0

  constructor(onChange: () => void, createStore = createDiskFrameStore) {
    this.#onChange = onChange
    this.#createStore = createStore
  }

  get limit(): number {
    return this.#limit
  }

  get budget(): number {
    return this.#store ? Math.min(this.#limit, this.#ceiling) : 0
  }

  /** 0 switches the tier off. */
  setLimit(bytes: number): void {
    const limit = Number.isFinite(bytes) ? Math.max(0, Math.floor(bytes)) : 0
    if (limit === this.#limit) return
    this.#limit = limit
    this.#ceiling = Infinity
    if (limit === 0) this.destroy()
    else {
      this.#store ??= this.#createStore()
      this.#makeRoom(0)
    }
    this.#onChange()
  }

  has(key: string): boolean {
    return this.#frames.has(key)
  }

  get(key: string): DiskFrame | undefined {
    return this.#frames.get(key)
  }

  get size(): number {
    return this.#frames.size
  }

  entries(): IterableIterator<[string, DiskFrame]> {
    return this.#frames.entries()
  }

  canTake(bytes: number): boolean {
    return this.budget > 0 && bytes <= this.budget && this.#pendingBytes + bytes <= MAX_PENDING_BYTES
  }

  /** Whether a frame can come without another one going. */
  hasRoomFor(bytes: number): boolean {
    return this.canTake(bytes) && this.usedBytes + bytes <= this.budget
  }

  add(key: string, frame: DiskFrame, pixels: Promise<Pixels | null>): void {
    this.#makeRoom(frame.bytes)
    const stored: StoredFrame = { ...frame, name: `f${++this.#serial}`, pixels }
    this.#frames.set(key, stored)
    this.usedBytes += frame.bytes
    this.#pendingBytes += frame.bytes
    void this.#write(key, stored, pixels)
  }

  /** Null when the frame can't be read; it stays known then. */
  async read(key: string): Promise<Pixels | null> {
    const stored = this.#frames.get(key)
    const pixels = await (stored?.pixels ?? (stored && this.#store?.read(stored.name, stored.bytes)))
    return pixels ?? null
  }

  /** It is the newest again. */
  touch(key: string): void {
    const stored = this.#frames.get(key)
    if (!stored) return
    this.#frames.delete(key)
    this.#frames.set(key, stored)
  }

  drop(key: string): void {
    const stored = this.#frames.get(key)
    if (!stored) return
    this.#frames.delete(key)
    this.usedBytes -= stored.bytes
    if (!stored.pixels) this.#store?.remove(stored.name)
  }

  clear(): void {
    for (const key of this.#frames.keys()) this.drop(key)
    this.#ceiling = Infinity
  }

  destroy(): void {
    this.clear()
    this.#store?.destroy()
    this.#store = null
  }

  #makeRoom(bytes: number) {
    for (const key of this.#frames.keys()) {
      if (this.usedBytes + bytes <= this.budget) return
      this.drop(key)
    }
  }

  async #write(key: string, stored: StoredFrame, pending: Promise<Pixels | null>) {
    const isCurrent = () => this.#frames.get(key) === stored
    const store = this.#store
    const pixels = await pending
    try {
      // Frames that were dropped meanwhile never reach the disk.
      if (pixels && store && isCurrent()) await store.write(stored.name, pixels)
      stored.pixels = null
      if (!isCurrent()) store?.remove(stored.name)
      else if (!pixels) this.#giveUp(key)
    } catch {
      stored.pixels = null
      if (isCurrent()) {
        this.#giveUp(key)
        this.#ceiling = this.usedBytes
      }
    } finally {
      this.#pendingBytes -= stored.bytes
    }
  }

  #giveUp(key: string) {
    this.drop(key)
    this.#onChange()
  }
}
