import { current, isDraft } from 'immer'

/**
 * A record of a working copy as it stands now, to read through quickly or to copy. It is shared with the document:
 * never change it. Records that are no working copy are answered as they are.
 */
export function plainRecord<T>(record: T): Readonly<T> {
  return isDraft(record) ? (current(record as object) as T) : record
}

function copyPlain(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(copyPlain)
  const copy: Record<string, unknown> = {}
  for (const key of Object.keys(value)) copy[key] = copyPlain((value as Record<string, unknown>)[key])
  return copy
}

/** A copy that shares nothing with the record, which may be part of a working copy. */
export function copyRecord<T>(record: T): T {
  return copyPlain(plainRecord(record)) as T
}
