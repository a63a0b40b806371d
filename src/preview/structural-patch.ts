import { shiftsBetween } from '../base/shifted-lists.ts'
import type { StructuralPatch } from './structural-patch-types.ts'

type PlainRecord = Record<string, unknown>

function isPlainRecord(value: unknown): value is PlainRecord {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/**
 * What changed between two states of a document whose records are replaced, never changed in place. Only branches
 * that are other objects are looked at, so the size follows the edit and not the document.
 */
export function diffPlainData(previous: unknown, next: unknown): StructuralPatch {
  return diff(previous, next) ?? { kind: 'object', entries: [], removed: [] }
}

function diff(previous: unknown, next: unknown): StructuralPatch | null {
  if (Object.is(previous, next)) return null
  if (Array.isArray(previous) && Array.isArray(next)) return diffLists(previous, next)
  if (isPlainRecord(previous) && isPlainRecord(next)) return diffRecords(previous, next)
  return { kind: 'replace', value: next }
}

/** From this length on, a patch for each element costs noticeably more than the elements. */
const LONG_LIST = 16

function isNewVersion(previous: unknown, next: unknown): boolean {
  return isPlainRecord(previous) && isPlainRecord(next) && next['id'] !== undefined && previous['id'] === next['id']
}

/** Whether a record has changed and keeps no branch of the one before it, so that sending it whole repeats little. */
function isRenewed(previous: unknown, next: unknown): boolean {
  if (previous === next || !isPlainRecord(previous) || !isPlainRecord(next)) return false
  for (const key in next)
    if (typeof next[key] === 'object' && next[key] !== null && next[key] === previous[key]) return false
  return true
}

/** Null unless the first and the last records have changed, and all of them in nothing but the same number. */
function changedColumn(previous: readonly unknown[], next: readonly unknown[]): StructuralPatch | null {
  const [before, first] = [previous[0], next[0]]
  if (!isPlainRecord(before) || !isPlainRecord(first) || previous.at(-1) === next.at(-1)) return null
  const key = Object.keys(first).find((name) => !Object.is(first[name], before[name]))
  if (key === undefined) return null
  const values = new Float64Array(next.length)
  for (let index = 0; index < next.length; index++) {
    const old = previous[index] as PlainRecord | undefined
    const record = next[index] as PlainRecord | undefined
    if (old?.constructor !== Object || record?.constructor !== Object || !differsOnlyIn(key, old, record)) return null
    values[index] = record[key] as number
  }
  return { kind: 'column', key, values }
}

function differsOnlyIn(key: string, previous: PlainRecord, next: PlainRecord): boolean {
  if (typeof next[key] !== 'number') return false
  let count = 0
  for (const name in next) {
    if (name !== key && (!Object.is(previous[name], next[name]) || (next[name] === undefined && !(name in previous))))
      return false
    count++
  }
  for (const _ in previous) count--
  return count === 0 && key in previous
}

function diffLists(previous: readonly unknown[], next: readonly unknown[]): StructuralPatch {
  const seconds = shiftsBetween(previous, next)
  if (seconds) return { kind: 'shift', seconds }
  const column = previous.length === next.length && next.length >= LONG_LIST ? changedColumn(previous, next) : null
  if (column) return column
  if (next.length >= LONG_LIST && next.every((element, index) => isRenewed(previous[index], element))) {
    const known = new Set(previous)
    if (!next.some((element) => known.has(element))) return { kind: 'replace', value: next }
  }
  const entries: [number, StructuralPatch][] = []
  let places: Map<unknown, number> | undefined
  next.forEach((element, index) => {
    if (index < previous.length && Object.is(previous[index], element)) return
    // One element added in front moves all others; they arrive as the objects that they were.
    if (typeof element === 'object' && element !== null && !isNewVersion(previous[index], element)) {
      places ??= new Map(previous.map((old, place) => [old, place]))
      const from = places.get(element)
      if (from !== undefined) return void entries.push([index, { kind: 'moved', from }])
    }
    const patch = index < previous.length ? diff(previous[index], element) : null
    entries.push([index, patch ?? { kind: 'replace', value: element }])
  })
  return { kind: 'array', length: next.length, entries }
}

function diffRecords(previous: PlainRecord, next: PlainRecord): StructuralPatch {
  const entries: [string, StructuralPatch][] = []
  for (const key of Object.keys(next)) {
    const patch: StructuralPatch | null = Object.hasOwn(previous, key)
      ? diff(previous[key], next[key])
      : { kind: 'replace', value: next[key] }
    if (patch) entries.push([key, patch])
  }
  return { kind: 'object', entries, removed: Object.keys(previous).filter((key) => !Object.hasOwn(next, key)) }
}

/** The value that the patch leads to. `base` stays as it is; what the patch doesn't name is the same object in both. */
export function applyStructuralPatch(base: unknown, patch: StructuralPatch): unknown {
  if (patch.kind === 'replace') return patch.value
  if (patch.kind === 'array') return patchedList(base as readonly unknown[], patch)
  if (patch.kind === 'object') return patchedRecord(base as PlainRecord, patch)
  if (patch.kind === 'shift') {
    return (base as readonly { time: number }[]).map((record) => ({
      ...record,
      time: patch.seconds.reduce((time, seconds) => time + seconds, record.time),
    }))
  }
  if (patch.kind === 'column') {
    const { key, values } = patch
    return (base as readonly PlainRecord[]).map((record, index) =>
      Object.is(record[key], values[index]) ? record : { ...record, [key]: values[index] },
    )
  }
  throw new Error('Only elements of lists can have moved')
}

function patchedList(base: readonly unknown[], { length, entries }: StructuralPatch & { kind: 'array' }): unknown[] {
  const list = base.slice(0, length)
  list.length = length
  for (const [index, patch] of entries) {
    list[index] = patch.kind === 'moved' ? base[patch.from] : applyStructuralPatch(base[index], patch)
  }
  return list
}

function patchedRecord(base: PlainRecord, { entries, removed }: StructuralPatch & { kind: 'object' }): PlainRecord {
  const record = { ...base }
  for (const key of removed) delete record[key]
  for (const [key, patch] of entries) {
    const value = applyStructuralPatch(base[key], patch)
    // A key such as "__proto__" is data like any other.
    if (key in record && !Object.hasOwn(record, key)) {
      Object.defineProperty(record, key, { value, enumerable: true, writable: true, configurable: true })
    } else record[key] = value
  }
  return record
}
