import type { Project } from '../../document/records/document-types.ts'
import type { FrameCache } from '../cache/frame-cache.ts'
import type { CacheState } from '../preview-protocol.ts'

const INTERVAL_MS = 150

/** Tells the page what the cache holds: only when that changed, and not too often. */
export class CacheStateReporter {
  /** Of the last command from the page. */
  revision = 0
  readonly #cache: FrameCache
  readonly #project: () => Project | null
  readonly #post: (cache: CacheState) => void
  #told: [version: number, revision: number, project: Project | null] | null = null
  #toldAt = -Infinity
  #isScheduled = false

  constructor(cache: FrameCache, project: () => Project | null, post: (cache: CacheState) => void) {
    this.#cache = cache
    this.#project = project
    this.#post = post
  }

  report(): void {
    const project = this.#project()
    const { stateVersion } = this.#cache
    const [version, revision, toldProject] = this.#told ?? []
    if (version === stateVersion && revision === this.revision && toldProject === project) return
    const wait = this.#toldAt + INTERVAL_MS - performance.now()
    if (wait > 0) {
      if (this.#isScheduled) return
      this.#isScheduled = true
      setTimeout(() => {
        this.#isScheduled = false
        this.report()
      }, wait)
      return
    }
    this.#told = [stateVersion, this.revision, project]
    this.#toldAt = performance.now()
    this.#post(this.#state(project))
  }

  #state(project: Project | null): CacheState {
    const cache = this.#cache
    const ids = project?.compositions.map(({ id }) => id) ?? []
    return {
      ranges: Object.fromEntries(ids.map((id) => [id, cache.ranges(id)])),
      bytes: cache.gpuUsedBytes,
      budget: cache.gpuBudget,
      diskRanges: Object.fromEntries(ids.map((id) => [id, cache.diskRanges(id)])),
      diskBytes: cache.diskUsedBytes,
      diskBudget: cache.diskBudget,
      revision: this.revision,
    }
  }
}
