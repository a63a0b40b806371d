/** The upper one of the two middle values where their count is even; NaN of none. */
export function median(values: ArrayLike<number>): number {
  return Float64Array.from(values).sort()[values.length >> 1] ?? NaN
}

/** The first of the items with the highest score. */
export function bestOf<T>(items: Iterable<T | null>, scoreOf: (item: T) => number): T | null {
  let best: { item: T; score: number } | null = null
  for (const item of items) {
    if (item === null) continue
    const score = scoreOf(item)
    if (!best || score > best.score) best = { item, score }
  }
  return best && best.item
}
