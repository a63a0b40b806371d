/** Lower case, with single spaces in place of blanks, underscores and hyphens. */
export function normalizeFamilyName(name: string): string {
  return name
    .toLowerCase()
    .replace(/[\s_-]+/g, ' ')
    .trim()
}

/** Whether two names denote one family: equal ones, and a name with further words behind it, such as "Display". */
export function familyNamesMatch(a: string, b: string): boolean {
  const first = normalizeFamilyName(a)
  const second = normalizeFamilyName(b)
  if (first === second) return true
  const [longer, shorter] = first.length >= second.length ? [first, second] : [second, first]
  return shorter !== '' && longer.startsWith(`${shorter} `)
}
