/*
 * Answers questions about the frame cache from a local copy of its state, so that callers need not
 * wait for the worker. A command changes that copy first and is then sent with a raised revision;
 * a state that comes back replaces the copy unless it is older than the newest command. Only
 * pixels have to be fetched, and they are given up when a command went out during the wait.
 */
import type { CacheCommand, CacheState, FrameRange } from '../preview-protocol.ts'
import { bumpFrameCacheVersion, type FrameCacheReader } from './frame-cache-access.ts'
import { rangesHold, withoutFrames } from './frame-ranges.ts'
import type { Pixels } from './target-pixels.ts'

const NOTICE_MS = 150

export interface MirrorLink {
  send(command: CacheCommand, revision: number): void
  read(compId: string, frame: number, width: number, height: number, revision: number): Promise<Pixels | null>
  /** The bytes of GPU memory that the settings grant now. */
  budget(): number
}

/** What the page knows of the cache that its worker keeps, and the way to command it. */
export class FrameCacheMirror implements FrameCacheReader {
  readonly #link: MirrorLink
  #state: CacheState
  /** Of the newest command. States from before it are out of date. */
  #revision = 0
  #notice: ReturnType<typeof setTimeout> | null = null

  constructor(link: MirrorLink) {
    this.#link = link
    this.#state = { ...emptied, budget: link.budget(), diskBudget: 0, revision: 0 }
  }

  get gpuUsedBytes(): number {
    return this.#state.bytes
  }

  get gpuBudget(): number {
    return this.#state.budget
  }

  get diskUsedBytes(): number {
    return this.#state.diskBytes
  }

  get diskBudget(): number {
    return this.#state.diskBudget
  }

  ranges(compId: string): FrameRange[] {
    return this.#state.ranges[compId] ?? []
  }

  diskRanges(compId: string): FrameRange[] {
    return this.#state.diskRanges[compId] ?? []
  }

  has(compId: string, frame: number): boolean {
    return rangesHold(this.#state.ranges[compId], frame) || rangesHold(this.#state.diskRanges[compId], frame)
  }

  /**
   * One store must have room for all the bytes; free space is not added up. With 90 of 100 bytes
   * used in GPU memory and 10 of 50 on disk, 20 bytes fit, thanks to the disk.
   */
  canFill(bytes: number): boolean {
    const state = this.#state
    return state.bytes + bytes <= state.budget || state.diskBytes + bytes <= state.diskBudget
  }

  receive(state: CacheState): void {
    // When a purge has raised the revision from 4 to 5, a state marked 4 would bring the purged
    // frames back; one marked 5 already knows of the purge.
    if (state.revision < this.#revision) return
    this.#state = state
    // The first state starts the timer and later ones join it, so a steady stream of states cannot
    // put the notice off.
    this.#notice ??= setTimeout(() => this.#notify(), NOTICE_MS)
  }

  purge(): void {
    this.#state = { ...this.#state, ...emptied }
    this.#command({ kind: 'purge' })
    this.#notify()
  }

  invalidateFrames(compId: string, from: number, to: number): void {
    const cut = (ranges: CacheState['ranges']) =>
      ranges[compId] ? { ...ranges, [compId]: withoutFrames(ranges[compId], from, to) } : ranges
    const { ranges, diskRanges } = this.#state
    // The byte counts stay as they are until the worker's next state, since runs of frames do not
    // tell their size.
    this.#state = { ...this.#state, ranges: cut(ranges), diskRanges: cut(diskRanges) }
    this.#command({ kind: 'invalidate', compId, from, to })
    this.#notify()
  }

  invalidateComp(compId: string): void {
    this.invalidateFrames(compId, -Infinity, Infinity)
  }

  enforceBudget(): void {
    const bytes = this.#link.budget()
    this.#state = { ...this.#state, budget: bytes }
    this.#command({ kind: 'budget', bytes })
  }

  async readFrame(compId: string, frame: number, width: number, height: number): Promise<Pixels | null> {
    const revision = this.#revision
    const pixels = await this.#link.read(compId, frame, width, height, revision).catch(() => null)
    // Any command sent meanwhile voids the answer, even a new budget. The length must fit too: 2
    // by 2 pixels need 16 bytes.
    return revision === this.#revision && pixels?.byteLength === width * height * 4 ? pixels : null
  }

  destroy(): void {
    this.#state = { ...this.#state, ...emptied }
    this.#notify()
  }

  #command(command: CacheCommand) {
    this.#link.send(command, ++this.#revision)
  }

  #notify() {
    // A notice that is still waiting is covered by this one.
    if (this.#notice) clearTimeout(this.#notice)
    this.#notice = null
    bumpFrameCacheVersion()
  }
}

const emptied = { ranges: {}, diskRanges: {}, bytes: 0, diskBytes: 0 } as const
