// Moving many baked layers renews hundreds of thousands of keyframes with every move of the pointer. Lists that are
// made here remember how, so that nobody has to find it out by comparing their records.

interface Lineage {
  /** Stands for the list without keeping it alive. */
  mark: symbol
  /** That led to it, the latest last. */
  shifts: readonly { from: symbol; seconds: number }[]
}

/** So many shifts back a list is still recognised. */
const REMEMBERED_SHIFTS = 32

const lineages = new WeakMap<readonly unknown[], Lineage>()

/** Copies of the records, later by some seconds. Neither list nor their records may be changed afterwards. */
export function shiftedList<Timed extends { time: number }>(list: readonly Timed[], seconds: number): readonly Timed[] {
  const shifted = list.map((record) => ({ ...record, time: record.time + seconds }))
  let before = lineages.get(list)
  if (!before) lineages.set(list, (before = { mark: Symbol(), shifts: [] }))
  const shifts = [...before.shifts.slice(1 - REMEMBERED_SHIFTS), { from: before.mark, seconds }]
  lineages.set(shifted, { mark: Symbol(), shifts })
  return Object.freeze(shifted)
}

/** The seconds by which `shiftedList` made one list of the other, step by step; null when that isn't known. */
export function shiftsBetween(previous: readonly unknown[], next: readonly unknown[]): number[] | null {
  const mark = lineages.get(previous)?.mark
  const shifts = lineages.get(next)?.shifts ?? []
  const first = shifts.findIndex(({ from }) => from === mark)
  return first < 0 ? null : shifts.slice(first).map(({ seconds }) => seconds)
}
