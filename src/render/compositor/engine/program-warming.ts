import { nextTask } from '../../../base/cooperative-tasks.ts'
import { effectPrograms } from '../../effects/effect-programs.ts'
import type { PassProgram } from '../../effects/shaders/pass-conventions.ts'
import type { ProgramCache } from '../../gpu/program-cache.ts'

/**
 * Compiles what effects draw with as soon as a document has them, and not when playback first comes to them: some
 * drivers take seconds for that.
 */
export class ProgramWarming {
  readonly #programs: ProgramCache
  readonly #known = new Set<string>()
  readonly #waiting: PassProgram[] = []
  #latest: { effectIds: ReadonlySet<string>; isFloat: boolean } | null = null

  constructor(programs: ProgramCache) {
    this.#programs = programs
  }

  /** Call it before each frame. All new programs start at once where the driver compiles them beside drawing. */
  begin(effectIds: ReadonlySet<string>, isFloat: boolean): void {
    if (effectIds === this.#latest?.effectIds && isFloat === this.#latest.isFloat) return
    this.#latest = { effectIds, isFloat }
    for (const id of effectIds) {
      const state = `${id} ${isFloat}`
      if (this.#known.has(state)) continue
      this.#known.add(state)
      const programs = effectPrograms(id, isFloat)
      if (!this.#programs.compilesInParallel) this.#waiting.push(...programs)
      else for (const { key, glsl, vertexGlsl } of programs) this.#programs.prepare(key, glsl, vertexGlsl)
    }
  }

  /** Call it after each frame. Elsewhere one program is compiled after another, until the next frame is asked for. */
  async continueWhile(isIdle: () => boolean): Promise<void> {
    while (this.#waiting.length > 0) {
      await nextTask()
      if (!isIdle()) return
      const { key, glsl, vertexGlsl } = this.#waiting.shift()!
      try {
        this.#programs.get(key, glsl, vertexGlsl)
      } catch {
        // Whoever draws with it will hear of it.
      }
    }
  }
}
