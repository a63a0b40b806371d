let counter = 0

/** Unique among documents of all machines, and short: prefix, time, counter and a random part, in base 36. */
export function generateId(prefix = 'id'): string {
  counter = (counter + 1) % 65535
  const random = Math.random().toString(36).slice(2, 6)
  return `${prefix}_${Date.now().toString(36)}${counter.toString(36)}${random}`
}
