/*
 * Finds variable fonts on the user's system, through the desktop bridge or through the fonts that
 * the browser lists. A search for one family opens a limited number of likely files, parses each
 * and returns the one with the highest score, which the caller then registers. The scan opens
 * fonts that look variable, registers those with axes itself and returns the names of the
 * continuous families. The file list and a scan that found something are kept, so later callers
 * share them. A font that can't be read is skipped, and a failed listing counts as an empty one.
 */
import type { DesktopBridge, FontFileEntry } from '../../../bridge/desktop-bridge.ts'
import { familyNamesMatch, normalizeFamilyName } from './family-names.ts'
import { ITALIC_NAME, parseFontFile, type ParsedFont } from './font-file-parser.ts'
import { registerParsedFont } from './font-registry.ts'

interface FontCandidate {
  buffer: ArrayBuffer
  info: ParsedFont
  score: number
  /** The font names itself as the family that was asked for. */
  exact: boolean
}

/** An installed font, as the platform lists them. */
export interface LocalFont {
  readonly family: string
  /** Such as "SemiBold Italic". */
  readonly style: string
  blob: () => Promise<Blob>
}

type FontBridge = Pick<DesktopBridge, 'listFontFiles' | 'readFontFile'>

const MAX_SEARCHED_FILES = 12
const MAX_SCANNED_FILES = 24

/**
 * A file named after a single weight probably holds just that weight, so it loses points in the
 * ranking.
 */
const WEIGHT_ENDING =
  /(thin|extralight|ultralight|light|regular|medium|semibold|demibold|bold|extrabold|ultrabold|black|heavy)$/i
/**
 * Fits stems such as "Acme[wght]", "Acme-VF" and "Acme Variable".
 */
const VARIABLE_NAME = /\[.*\]|variablefont|[-_\s]vf$|[-_\s]variable\b/i
const OPTICAL_SIZE_NAME = /\s\d+\s*pt\b/i

let fileList: Promise<FontFileEntry[]> | undefined
let systemScan: Promise<string[]> | undefined

function fontBridge(): FontBridge | null {
  const bridge = globalThis.quorvel
  return typeof bridge?.listFontFiles === 'function' && typeof bridge.readFontFile === 'function' ? bridge : null
}

function listFiles(bridge: FontBridge): Promise<FontFileEntry[]> {
  // The promise itself is stored, so calls that come while the listing runs wait for the same one.
  return (fileList ??= bridge.listFontFiles().catch(() => []))
}

async function readFile(bridge: FontBridge, path: string): Promise<ArrayBuffer | null> {
  try {
    const bytes = await bridge.readFontFile(path)
    if (!bytes) return null
    // The bytes may be a window onto a larger buffer. Passing on that buffer would add foreign
    // bytes and shift the start of the font, so a window is copied first.
    const isWhole = bytes.byteLength === bytes.buffer.byteLength
    return isWhole ? bytes.buffer : bytes.slice().buffer
  } catch {
    return null
  }
}

/**
 * Text without Latin letters or digits becomes empty, and both the prefixes and the file names
 * that end up so are dropped.
 */
function compact(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]/g, '')
}

function fileStem(path: string): string {
  return path.replace(/^.*[/\\]/, '').replace(/\.[^.]*$/, '')
}

/** The files that may hold the family, judged by their names; the best first, twelve at most. */
export function rankFontFiles(family: string, files: readonly FontFileEntry[]): FontFileEntry[] {
  const words = family.split(/[\s_-]+/).filter(Boolean)
  // Drops one word after another from the end: "Acme Sans" gives "acmesans" and then "acme". The
  // order matters, because a later position costs points.
  const prefixes = [...new Set(words.map((_, index) => compact(words.slice(0, words.length - index).join(''))))]
  const wanted = prefixes.filter(Boolean)
  return files
    .map((file) => ({ file, score: scoreFileName(fileStem(file.path), wanted) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score || b.file.size - a.file.size)
    .slice(0, MAX_SEARCHED_FILES)
    .map(({ file }) => file)
}

function scoreFileName(stem: string, prefixes: readonly string[]): number {
  const name = compact(stem)
  // A file name may also be shorter than the prefix, which earns the lowest base score.
  const position = prefixes.findIndex((prefix) => name.startsWith(prefix) || prefix.startsWith(name))
  const prefix = prefixes[position]
  // An empty name would count as the start of every prefix, so it is refused here.
  if (prefix === undefined || !name) return -1
  // For "Acme Sans", the stem "AcmeSans-Italic[wght]" gets 60 for its beginning, 50 for the
  // brackets and loses 5 as italic: 105. Deductions can also lead below 0, which rankFontFiles
  // drops like a miss.
  let score = name === prefix ? 100 : name.startsWith(prefix) ? 60 : 20
  score -= 10 * position
  if (/\[.*\]/.test(stem)) score += 50
  if (/variable|-vf$/i.test(stem)) score += 40
  if (ITALIC_NAME.test(stem)) score -= 5
  if (WEIGHT_ENDING.test(stem)) score -= 25
  return score
}

/** 2 when the font names itself so, 1 when a name comes close. */
function nameQuality(family: string, { familyNames }: ParsedFont): 0 | 1 | 2 {
  const wanted = normalizeFamilyName(family)
  if (familyNames.some((name) => normalizeFamilyName(name) === wanted)) return 2
  return familyNames.some((name) => familyNamesMatch(name, family)) ? 1 : 0
}

function asCandidate(family: string, buffer: ArrayBuffer): FontCandidate | null {
  const info = parseFontFile(buffer)
  if (!info.axes.length) return null
  const quality = nameQuality(family, info)
  // Kilobytes, capped below 1000 so that size never outweighs a further axis.
  const size = Math.min(buffer.byteLength / 1024, 999)
  const kind = (info.continuous ? 1_000_000 : 0) + (info.isItalic ? 0 : 100_000)
  // Continuous axes outweigh everything else together, and a step in name quality outweighs being
  // upright. A continuous upright font of 800 KB with the exact name and two axes gets 1,000,000 +
  // 100,000 + 300,000 + 2,000 + 800 = 1,402,800.
  const score = kind + 150_000 * quality + 1000 * info.axes.length + size
  return { buffer, info, score, exact: quality === 2 }
}

/** Looks among the font files that the host lists. */
export async function findBridgeVariableFont(family: string): Promise<FontCandidate | null> {
  const bridge = fontBridge()
  if (!bridge) return null
  let best: FontCandidate | null = null
  for (const { path } of rankFontFiles(family, await listFiles(bridge))) {
    const buffer = await readFile(bridge, path)
    const candidate = buffer && asCandidate(family, buffer)
    if (!candidate) continue
    // A font that names itself as another family is refused however well its file name fits. One
    // without any family names stays in the running, with quality 0.
    if (candidate.info.familyNames.length && nameQuality(family, candidate.info) === 0) continue
    if (!best || candidate.score > best.score) best = candidate
    // Later files could win only by more axes or size, so reading stops. An italic best doesn't
    // end the loop, as its upright sibling may follow.
    if (best.info.continuous && best.exact && !best.info.isItalic) break
  }
  return best
}

/** Null where the platform doesn't list its fonts, or the user hasn't allowed it. */
export async function listLocalFonts(): Promise<LocalFont[] | null> {
  const { queryLocalFonts } = globalThis as { queryLocalFonts?: () => Promise<LocalFont[]> }
  try {
    return queryLocalFonts ? await queryLocalFonts() : null
  } catch {
    return null
  }
}

async function readLocalFont(font: LocalFont): Promise<Blob | null> {
  try {
    return await font.blob()
  } catch {
    return null
  }
}

/** Looks among the fonts that the platform lists as installed. */
export async function findLocalVariableFont(family: string): Promise<FontCandidate | null> {
  const fonts = await listLocalFonts()
  if (!fonts) return null
  // Fonts listed under exactly this name are opened before similar ones, so the loop may stop at a
  // continuous upright font without checking for an exact name.
  const own = fonts.filter((font) => font.family === family)
  const similar = fonts.filter((font) => font.family !== family && familyNamesMatch(font.family, family))
  const openedSizes = new Set<number>()
  let best: FontCandidate | null = null
  for (const font of [...own, ...similar]) {
    const blob = await readLocalFont(font)
    // The faces of one variable file are listed one by one.
    if (!blob || openedSizes.has(blob.size)) continue
    openedSizes.add(blob.size)
    const candidate = asCandidate(family, await blob.arrayBuffer())
    if (candidate && (!best || candidate.score > best.score)) best = candidate
    if ((best?.info.continuous && !best.info.isItalic) || openedSizes.size === MAX_SEARCHED_FILES) break
  }
  return best
}

/** Finds the system's variable fonts and makes them known. The names of the families, sorted. */
export function scanSystemVariableFonts(): Promise<string[]> {
  if (systemScan) return systemScan
  const bridge = fontBridge()
  const scan: Promise<string[]> = (bridge ? scanBridgeFonts(bridge) : scanLocalVariableFonts())
    .catch(() => [])
    .then((names) => {
      // An empty result is forgotten so that a later call looks again, for instance once the user
      // has allowed access to the fonts. The comparison keeps a scan from clearing any but its own
      // promise.
      if (!names.length && systemScan === scan) systemScan = undefined
      return names
    })
  systemScan = scan
  return scan
}

async function scanBridgeFonts(bridge: FontBridge): Promise<string[]> {
  // The filter makes a new array, so the sorting below leaves the shared file list in its order.
  const files = (await listFiles(bridge)).filter(({ path }) => VARIABLE_NAME.test(fileStem(path)))
  // Upright files first: nothing is then drawn in italic while the scan runs, nor when it ends early.
  const italicRank = ({ path }: FontFileEntry) => Number(ITALIC_NAME.test(fileStem(path)))
  files.sort((a, b) => italicRank(a) - italicRank(b))
  const names = new Set<string>()
  for (const { path } of files.slice(0, MAX_SCANNED_FILES)) {
    const buffer = await readFile(bridge, path)
    const parsed = buffer && parseFontFile(buffer)
    if (!parsed?.axes.length) continue
    // Registers a way to read the file again instead of its bytes, so the scan needn't keep up to
    // 24 files in memory.
    registerParsedFont(parsed, () => readFile(bridge, path))
    // Fonts with fixed instances are registered too, but only continuous ones are reported.
    if (parsed.continuous) for (const name of parsed.familyNames) names.add(name)
  }
  return [...names].sort()
}

/**
 * Without the host, only families are opened that are listed once per optical size, as the system does with variable
 * fonts.
 */
async function scanLocalVariableFonts(): Promise<string[]> {
  const fonts = (await listLocalFonts()) ?? []
  const byFamily = new Map<string, LocalFont>()
  for (const font of fonts) {
    const known = byFamily.get(font.family)
    // The first style listed stands for the family, unless it is italic; then later ones replace
    // it until an upright one is found.
    if (OPTICAL_SIZE_NAME.test(font.family) && (!known || ITALIC_NAME.test(known.style)))
      byFamily.set(font.family, font)
  }
  const names = new Set<string>()
  for (const font of [...byFamily.values()].slice(0, MAX_SEARCHED_FILES)) {
    const buffer = await (await readLocalFont(font))?.arrayBuffer()
    const parsed = buffer && parseFontFile(buffer)
    if (!parsed?.axes.length) continue
    registerParsedFont(parsed, async () => buffer, font.family)
    // The listed name, such as "Acme 24pt", denotes one optical size, so only the other names of
    // the font are reported.
    if (parsed.continuous) for (const name of parsed.familyNames) if (name !== font.family) names.add(name)
  }
  return [...names].sort()
}
