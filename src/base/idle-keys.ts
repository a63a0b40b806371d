const IDLE_MS = 30_000

/** Remembers when things were last asked for, so that costly ones can be let go when others take their place. */
export class IdleKeys {
  readonly #uses = new Map<string, number>()

  noteUse(key: string): void {
    this.#uses.set(key, performance.now())
  }

  /** Forgets and answers what nobody has asked for lately. */
  take(isBusy: (key: string) => boolean): string[] {
    const since = performance.now() - IDLE_MS
    const idle = [...this.#uses].flatMap(([key, time]) => (time < since && !isBusy(key) ? key : []))
    for (const key of idle) this.#uses.delete(key)
    return idle
  }
}
