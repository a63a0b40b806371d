const RECENT_BOOST = 50
const WORD_CHARACTER = /[a-z0-9]/

/** Which word each character belongs to, by the position where it starts; -1 between words. */
function wordStarts(name: string): number[] {
  let start = -1
  return name.split('').map((character, index) => {
    if (!WORD_CHARACTER.test(character)) start = -1
    else if (start < 0) start = index
    return start
  })
}

/** How many characters are skipped when each one typed starts a word or continues the last; the first fit counts. */
function subsequenceGaps(query: string, name: string): number | null {
  const starts = wordStarts(name)
  let previous = -1
  let gaps = 0
  for (const character of query) {
    const found = starts.findIndex(
      (start, index) =>
        index > previous && name[index] === character && (start === index || start === starts[previous]),
    )
    if (found < 0) return null
    if (previous >= 0) gaps += found - previous - 1
    previous = found
  }
  return gaps
}

function matchQuality(query: string, name: string): number | null {
  if (name === query) return 1000
  if (name.startsWith(query)) return 900
  const words = name.match(/[a-z0-9]+/g) ?? []
  if (words.some((word) => word.startsWith(query))) return 800
  if (name.includes(query)) return 700
  const initials = words.map((word) => word[0]).join('')
  if (query.length >= 2 && initials.includes(query)) return 650
  const gaps = subsequenceGaps(query, name)
  return gaps === null ? null : 500 - Math.min(gaps, 99) / 100
}

/** Higher for a better match, and among equals for a shorter name. Null when the name doesn't match. */
export function scoreQueryMatch(query: string, name: string): number | null {
  const wanted = query.trim().toLowerCase()
  if (wanted === '') return 0
  const quality = matchQuality(wanted, name.toLowerCase())
  return quality === null ? null : quality - Math.min(name.length, 99) / 100
}

/** The items that match by name or alias, the best first. `recents` holds keys, the newest first. */
export function rankQueryMatches<Item extends { readonly name: string; readonly aliases?: readonly string[] }>(
  items: readonly Item[],
  query: string,
  recents: readonly string[] = [],
  keyOf: (item: Item) => string = ({ name }) => name,
): Item[] {
  const scored = items.flatMap((item) => {
    const scores = [item.name, ...(item.aliases ?? [])].flatMap((name) => scoreQueryMatch(query, name) ?? [])
    if (scores.length === 0) return []
    const age = recents.indexOf(keyOf(item))
    return { item, score: Math.max(...scores) + (age < 0 ? 0 : RECENT_BOOST * (1 - age / recents.length)) }
  })
  return scored.sort((a, b) => b.score - a.score || a.item.name.localeCompare(b.item.name)).map(({ item }) => item)
}
