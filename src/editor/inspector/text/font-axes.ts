import { probeFamilyAxes } from '../../../render/content/fonts/font-bytes.ts'
import type { LocalFont } from '../../../render/content/fonts/font-discovery.ts'
import { type FontAxis, type ParsedFont, parseFontFile } from '../../../render/content/fonts/font-file-parser.ts'
import {
  familyAxes,
  familyAxisLookup,
  fontFilePriority,
  registerFontLoader,
  registerParsedFont,
  setFamilyAxes,
  setFamilyContinuity,
} from '../../../render/content/fonts/font-registry.ts'
import { ensureDefaultFontInstance, loadVariableFontFamily } from '../../../render/content/fonts/instanced-faces.ts'
import { type FontCatalog, onNextUserGesture } from './font-catalog.ts'

const MAX_FILES = 8
const MAX_RETRIES = 5
const RETRY_STEP_MS = 300

interface AxisAnswer {
  axes: readonly FontAxis[]
  /** False when no file of the family could be read, which may work later. */
  conclusive: boolean
}

const familiesWithoutAxes = new Set<string>()
const pending = new Map<string, Promise<AxisAnswer>>()

/** What is known of the family's own axes, without looking any further. */
export function cachedFontAxes(family: string): readonly FontAxis[] | undefined {
  return familyAxisLookup(family)?.exact ? familyAxes(family) : undefined
}

/** Looks for the variable axes of a family in its files. All callers share one search. */
export function resolveFontAxes(catalog: FontCatalog | null, family: string): Promise<AxisAnswer> {
  const known = cachedFontAxes(family)
  if (known) return Promise.resolve({ axes: known, conclusive: true })
  if (familiesWithoutAxes.has(family)) return Promise.resolve({ axes: [], conclusive: true })
  let search = pending.get(family)
  if (!search) {
    search = searchAxes(catalog?.records.get(family) ?? [], family).finally(() => pending.delete(family))
    pending.set(family, search)
  }
  return search
}

async function searchAxes(records: readonly LocalFont[], family: string): Promise<AxisAnswer> {
  const found = await readRecords(records, family)
  // The system may have variable files that it lists under another name, or not at all.
  const others = found.axes.length > 0 ? [] : (await probeFamilyAxes(family)).axes
  const axes = mergeAxes(found.axes, others)
  setFamilyAxes(family, axes)
  ensureDefaultFontInstance(family)
  if (axes.length === 0 && found.hasRead) familiesWithoutAxes.add(family)
  return { axes, conclusive: axes.length > 0 || found.hasRead }
}

interface ReadFont {
  parsed: ParsedFont
  bytes: ArrayBuffer
}

async function readRecords(records: readonly LocalFont[], family: string) {
  const sizes = new Set<number>()
  let axes: FontAxis[] = []
  let best: ReadFont | null = null
  for (const record of records) {
    if (sizes.size === MAX_FILES) break
    const blob = await record.blob().catch(() => null)
    // The faces of one variable file are listed one by one.
    if (!blob || sizes.has(blob.size)) continue
    sizes.add(blob.size)
    const font = await parseBlob(blob)
    if (!font) continue
    register(font, family)
    axes = mergeAxes(axes, font.parsed.axes)
    if (!best || isBetter(font.parsed, best.parsed)) best = font
    if (font.parsed.continuous && !font.parsed.isItalic) break
  }
  if (best) {
    const { parsed, bytes } = best
    registerFontLoader(family, async () => bytes, { priority: fontFilePriority(parsed), continuous: parsed.continuous })
  }
  return { axes, hasRead: sizes.size > 0 }
}

/** Null for fonts without axes, and for damaged ones. */
async function parseBlob(blob: Blob): Promise<ReadFont | null> {
  try {
    const bytes = await blob.arrayBuffer()
    const parsed = parseFontFile(bytes)
    return parsed.axes.length > 0 ? { parsed, bytes } : null
  } catch {
    return null
  }
}

const isBetter = (font: ParsedFont, than: ParsedFont) =>
  (fontFilePriority(font) - fontFilePriority(than) || font.axes.length - than.axes.length) > 0

function register({ parsed, bytes }: ReadFont, family: string) {
  setFamilyContinuity(family, parsed.continuous)
  registerParsedFont(parsed, async () => bytes, family)
  for (const name of parsed.familyNames) void loadVariableFontFamily(name)
}

/** Axes that two files share span the range of both. */
function mergeAxes(axes: readonly FontAxis[], more: readonly FontAxis[]): FontAxis[] {
  const merged = new Map(axes.map((axis) => [axis.tag, axis]))
  for (const axis of more) {
    const known = merged.get(axis.tag)
    const both = known && { ...known, min: Math.min(known.min, axis.min), max: Math.max(known.max, axis.max) }
    merged.set(axis.tag, both ?? axis)
  }
  return [...merged.values()]
}

/**
 * Looks for the family's axes until there is an answer, now and then or when the user presses something. The font
 * registry tells its listeners of what is found. Answers how to stop.
 */
export function watchFontAxes(catalog: FontCatalog | null, family: string): () => void {
  let isCancelled = false
  let retries = 0
  let stopWaiting = () => {}
  async function look() {
    stopWaiting()
    const { conclusive } = await resolveFontAxes(catalog, family)
    if (isCancelled || conclusive || retries === MAX_RETRIES) return
    retries++
    const timer = setTimeout(() => void look(), retries * RETRY_STEP_MS)
    const stopListening = onNextUserGesture(() => void look())
    stopWaiting = () => {
      clearTimeout(timer)
      stopListening()
    }
  }
  void look()
  return () => {
    isCancelled = true
    stopWaiting()
  }
}
