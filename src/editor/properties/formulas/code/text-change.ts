/** The one change that leaves the common start and end alone, and with them the caret and the history. */
export function textChangeBetween(old: string, text: string): { from: number; to: number; insert: string } | undefined {
  if (old === text) return undefined
  const shortest = Math.min(old.length, text.length)
  let from = 0
  while (from < shortest && old[from] === text[from]) from++
  let kept = 0
  while (kept < shortest - from && old.at(-1 - kept) === text.at(-1 - kept)) kept++
  return { from, to: old.length - kept, insert: text.slice(from, text.length - kept) }
}
