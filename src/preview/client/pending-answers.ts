const TIMEOUT_MS = 15_000

/** Questions to the worker by id. Each is answered once: with null when it takes too long. */
export class PendingAnswers {
  readonly #settlers = new Map<number, (answer: unknown) => void>()

  wait<Answer>(id: number): Promise<Answer | null> {
    return new Promise((resolve) => {
      const settle = (answer: unknown) => {
        clearTimeout(timer)
        this.#settlers.delete(id)
        resolve(answer as Answer | null)
      }
      const timer = setTimeout(() => settle(null), TIMEOUT_MS)
      this.#settlers.set(id, settle)
    })
  }

  settle(id: number, answer: unknown): void {
    this.#settlers.get(id)?.(answer)
  }

  clear(): void {
    for (const settle of [...this.#settlers.values()]) settle(null)
  }
}
