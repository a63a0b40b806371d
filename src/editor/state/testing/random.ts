/** Mulberry32: the same in every run. */
export function createRandom(seed: number) {
  let state = seed
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let t = Math.imul(state ^ (state >>> 15), 1 | state)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    // The unsigned shift gives 0 to 2^32 - 1, so the quotient stays below 1. upTo relies on that:
    // its result never reaches the count.
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }
  const upTo = (count: number) => Math.floor(next() * count)
  return {
    upTo,
    between: (min: number, max: number) => min + next() * (max - min),
    chance: (share: number) => next() < share,
    // An empty list gives undefined, whatever the type says, so callers with a filtered list have
    // to check.
    pick: <Item>(items: readonly Item[]) => items[upTo(items.length)]!,
    some: <Item>(items: readonly Item[]) => items.filter(() => next() < 0.3),
    /** On a frame of the first 10 s, at 25 a second. */
    time: () => upTo(250) / 25,
    number: () => Math.round((next() * 400 - 100) * 100) / 100,
  }
}

export type Random = ReturnType<typeof createRandom>
