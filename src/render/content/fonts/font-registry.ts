import { familyNamesMatch } from './family-names.ts'
import type { FontAxis, ParsedFont } from './font-file-parser.ts'

/** Files of fixed instances give way to variable ones. */
export const FONT_LOADER_PRIORITY = { instanced: 1, variableFile: 3 } as const

/** An italic file stands for its family only while no upright one of its kind is known. */
export function fontFilePriority({ continuous, isItalic }: ParsedFont): number {
  return (continuous ? FONT_LOADER_PRIORITY.variableFile : FONT_LOADER_PRIORITY.instanced) - (isItalic ? 0.5 : 0)
}

export type FontBytesLoader = () => Promise<ArrayBuffer | null | undefined>

interface FontLoader {
  load: FontBytesLoader
  priority: number
  continuous: boolean
}

/** The axes of a family, or of the one whose name comes closest. */
export interface AxisLookup {
  byTag: ReadonlyMap<string, FontAxis>
  /** The axes are the family's own. */
  exact: boolean
}

/** What is known of one family in this thread. Its bytes are managed by font-bytes.ts. */
interface FamilyRecord {
  loader?: FontLoader
  /** Null when nothing was found. */
  bytes?: ArrayBuffer | null
  pendingBytes?: Promise<ArrayBuffer | null>
  continuous?: boolean
  /** Grows with every change. */
  revision: number
  /** Grows when the family's files or axes change, but not when one more of its faces is ready. */
  sourceRevision: number
}

const DEFAULT_WEIGHT_AXES: readonly FontAxis[] = [{ tag: 'wght', name: 'Weight', min: 100, default: 400, max: 900 }]

const axesByFamily = new Map<string, FontAxis[]>([
  ['Inter', [...DEFAULT_WEIGHT_AXES]],
  ['Geist', [...DEFAULT_WEIGHT_AXES]],
])
const lookups = new Map<string, AxisLookup | undefined>()
const families = new Map<string, FamilyRecord>()
const continuousNames = new Set<string>()
const continuousNameFor = new Map<string, string>()
const listeners = new Set<() => void>()
const changes = { all: 0, sources: 0 }
let version = 0
let isFlushPending = false
let hiddenPageTimer: ReturnType<typeof setTimeout> | undefined

export function familyRecord(family: string): FamilyRecord {
  let record = families.get(family)
  if (!record) families.set(family, (record = { revision: 0, sourceRevision: 0 }))
  return record
}

/** Tells the listeners, once per display frame however much changes. */
export function bumpFamilyRevision(family: string, change: 'source' | 'face' = 'source'): void {
  const record = familyRecord(family)
  record.revision++
  changes.all++
  if (change === 'source') {
    record.sourceRevision++
    changes.sources++
  }
  if (isFlushPending) return
  isFlushPending = true
  scheduleFlush()
}

function flush() {
  if (!isFlushPending) return
  isFlushPending = false
  clearTimeout(hiddenPageTimer)
  version++
  for (const listener of [...listeners]) listener()
}

function scheduleFlush() {
  const { requestAnimationFrame } = globalThis as { requestAnimationFrame?: (task: () => void) => number }
  if (!requestAnimationFrame) return queueMicrotask(flush)
  requestAnimationFrame(flush)
  // Hidden pages have no display frames, yet go on rendering.
  hiddenPageTimer = setTimeout(flush, 100)
}

/**
 * Counts every change at once. What was drawn with exactly the faces that it wants stays right until files or axes
 * change.
 */
export function fontChanges(): Readonly<{ all: number; sources: number }> {
  return changes
}

/** Grows at most once per display frame while fonts change. */
export function fontRegistryVersion(): number {
  return version
}

export function subscribeFontRegistry(listener: () => void): () => void {
  const own = () => listener()
  listeners.add(own)
  return () => void listeners.delete(own)
}

/** Keeps the longer list when axes are known already. */
export function setFamilyAxes(family: string, axes: readonly FontAxis[]): void {
  if (!family || !axes.length || (axesByFamily.get(family)?.length ?? 0) >= axes.length) return
  axesByFamily.set(family, [...axes])
  lookups.clear()
  bumpFamilyRevision(family)
}

export function familyAxes(family: string): FontAxis[] | undefined {
  const own = axesByFamily.get(family)
  if (own) return own
  let closest: string | undefined
  const distance = (name: string) => Math.abs(name.length - family.length)
  for (const name of axesByFamily.keys()) {
    if (!familyNamesMatch(name, family)) continue
    if (closest === undefined || distance(name) < distance(closest)) closest = name
  }
  return closest === undefined ? undefined : axesByFamily.get(closest)
}

export function familyAxisLookup(family: string): AxisLookup | undefined {
  if (lookups.has(family)) return lookups.get(family)
  const axes = familyAxes(family)
  const lookup = axes && { byTag: new Map(axes.map((axis) => [axis.tag, axis])), exact: axesByFamily.has(family) }
  lookups.set(family, lookup)
  return lookup
}

export function fontAxisInfo(family: string, tag: string): FontAxis | undefined {
  return familyAxisLookup(family)?.byTag.get(tag)
}

/** Undefined while nobody has looked. */
export function isContinuousFamily(family: string): boolean | undefined {
  return families.get(family)?.continuous
}

/** A family that was found to be continuous stays so. */
export function setFamilyContinuity(family: string, continuous: boolean): void {
  const record = familyRecord(family)
  if (record.continuous === continuous || (!continuous && record.continuous !== undefined)) return
  record.continuous = continuous
  bumpFamilyRevision(family)
}

/** The loader with the highest priority gives the family's bytes; of equal ones the first, unless one replaces it. */
export function registerFontLoader(
  family: string,
  load: FontBytesLoader,
  { priority = FONT_LOADER_PRIORITY.instanced as number, continuous = false, isReplacement = false } = {},
): void {
  const record = familyRecord(family)
  if (!isReplacement && record.loader && record.loader.priority >= priority) return
  record.loader = { load, priority, continuous }
  delete record.pendingBytes
  delete record.bytes
  setFamilyContinuity(family, continuous)
  bumpFamilyRevision(family)
}

/**
 * Makes a file's axes and bytes known under all of its family names. `requestedFamily` is the name under which
 * somebody looked for it.
 */
export function registerParsedFont(parsed: ParsedFont, load: FontBytesLoader, requestedFamily?: string): void {
  if (!parsed.axes.length) return
  const { continuous } = parsed
  for (const name of new Set([...parsed.familyNames, requestedFamily ?? ''])) {
    if (!name) continue
    setFamilyAxes(name, parsed.axes)
    if (name === requestedFamily) continue
    registerFontLoader(name, load, { priority: fontFilePriority(parsed), continuous })
    if (!continuous) continue
    continuousNames.add(name)
    if (requestedFamily && !continuousNameFor.has(requestedFamily)) continuousNameFor.set(requestedFamily, name)
  }
}

export function continuousFamilies(): string[] {
  return [...continuousNames].sort()
}

/** The variable family that was found when somebody looked for this name. */
export function continuousFamilyFor(name: string): string | undefined {
  return continuousNameFor.get(name)
}
