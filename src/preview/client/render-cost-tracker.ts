/** Above this, a cost says no more than that the frame was slow. */
const MAX_COST_MS = 1200

/** The smoothed time that frames of each composition take, in milliseconds. */
export class RenderCostTracker {
  readonly #costs = new Map<string, number>()

  note(compId: string, ms: number): void {
    const cost = Math.min(MAX_COST_MS, ms)
    const old = this.#costs.get(compId)
    const weight = old !== undefined && cost > old ? 0.6 : 0.5
    this.#costs.set(compId, old === undefined ? cost : old * (1 - weight) + cost * weight)
  }

  exceeds(compId: string, limitMs: number): boolean {
    return (this.#costs.get(compId) ?? 0) > limitMs
  }

  clear(): void {
    this.#costs.clear()
  }
}
