/*
 * Gathers what is known of one font family from three sources: the fonts that the platform
 * enumerates, the font files that a desktop host can read, and the state of the live registry.
 * Failures in the first two are caught and turned into text, so a broken source still leaves a
 * report. The findings go to fontVerdict, which alone decides what they mean. The table directory
 * is read here apart from the parser, so that a table which is present can be told from axes which
 * were parsed.
 */
import { cachedFontBytes, fontBytesProbed } from '../../../render/content/fonts/font-bytes.ts'
import { type LocalFont, rankFontFiles } from '../../../render/content/fonts/font-discovery.ts'
import { type FontAxis, parseFontFile, readFontAxes } from '../../../render/content/fonts/font-file-parser.ts'
import { familyAxes, isContinuousFamily } from '../../../render/content/fonts/font-registry.ts'
import { variableFontLoadStats } from '../../../render/content/fonts/instanced-faces.ts'
import {
  fontVerdict,
  type FontFileProbe,
  type FontDiagnosticReport,
  type FontRecordInspection,
} from './font-verdict.ts'

type ListedFont = LocalFont & { readonly fullName?: string; readonly postscriptName?: string }

/**
 * Each inspected record has its whole font data read, so their number is capped. The counts in the
 * report still cover all matches.
 */
const MAX_RECORDS = 40
const HEADER_BYTES = 12
const TABLE_RECORD_BYTES = 16

/** Looks at a family everywhere where fonts come from. Nothing is registered or cached by it. */
export async function diagnoseFont(query: string): Promise<FontDiagnosticReport> {
  const listed = await inspectListedFonts(query)
  const files = await probeFontFiles(query)
  // The report has no field for this error, so it is taken out here and put before the verdict.
  const { enumerationError, ...enumeration } = listed
  const findings = {
    query,
    permissionState: await fontPermission(),
    ...enumeration,
    ...files,
    runtime: {
      knownAxes: (familyAxes(query) ?? []).map(({ tag }) => tag),
      continuity: isContinuousFamily(query),
      bytesCached: cachedFontBytes(query) !== null,
      bytesProbed: fontBytesProbed(query),
      instances: variableFontLoadStats(),
    },
  }
  const verdict = fontVerdict(findings)
  return { ...findings, verdict: enumerationError ? `${enumerationError} | ${verdict}` : verdict }
}

/**
 * Tells "unknown", where there is no permissions API, from "unqueryable", where the query is
 * rejected, as browsers do for a permission name they don't support.
 */
async function fontPermission(): Promise<string> {
  const { permissions } = (globalThis.navigator ?? {}) as Partial<Navigator>
  if (!permissions) return 'unknown'
  try {
    return (await permissions.query({ name: 'local-fonts' as PermissionName })).state
  } catch {
    return 'unqueryable'
  }
}

async function inspectListedFonts(query: string) {
  const { queryLocalFonts } = globalThis as { queryLocalFonts?: () => Promise<ListedFont[]> }
  let fonts: ListedFont[] = []
  let enumerationError = ''
  try {
    // A missing function gives an empty list without an error, just as a platform without fonts
    // does. Only hasEnumeration tells the two apart.
    fonts = (await queryLocalFonts?.()) ?? []
  } catch (error) {
    enumerationError = `Enumeration threw ${describeError(error)}`
  }
  const matching = fonts.filter((font) => isRelated(font, query.toLowerCase()))
  const records: FontRecordInspection[] = []
  // One after the other, so that the data of many fonts aren't all loaded at once.
  for (const font of matching.slice(0, MAX_RECORDS)) records.push(await inspectRecord(font, query))
  return {
    hasEnumeration: queryLocalFonts !== undefined,
    enumerationError,
    totalFamilies: new Set(fonts.map(({ family }) => family)).size,
    matchingFamilies: [...new Set(matching.map(({ family }) => family))].sort(),
    exactFamilyRecordCount: matching.filter(({ family }) => family === query).length,
    records,
  }
}

/**
 * Matches in both directions: "acme" finds "Acme Sans", and "acme sans" finds "Acme". An empty
 * name has to be left out of the second check, as every string includes the empty one.
 */
function isRelated({ family, fullName = '', postscriptName = '' }: ListedFont, wanted: string): boolean {
  return [family, fullName, postscriptName].some((name) => {
    const own = name.toLowerCase()
    return own.includes(wanted) || (own !== '' && wanted.includes(own))
  })
}

async function inspectRecord(font: ListedFont, query: string): Promise<FontRecordInspection> {
  const { family, fullName = '', postscriptName = '', style } = font
  const names = { family, fullName, postscriptName, style, exactFamilyMatch: family === query }
  // Stands in for everything read from the data when any step of reading fails, so a record is
  // never half filled.
  const nothing = { blobSize: 0, signature: '', tableCount: 0, tables: [], hasFvarTable: false, parsedAxes: [] }
  if (typeof font.blob !== 'function') return { ...names, ...nothing, error: 'This record has no font data to read' }
  try {
    const bytes = await (await font.blob()).arrayBuffer()
    const tables = listTables(new DataView(bytes))
    return {
      ...names,
      blobSize: bytes.byteLength,
      signature: readSignature(new Uint8Array(bytes, 0, Math.min(4, bytes.byteLength))),
      tableCount: tables.length,
      tables,
      hasFvarTable: tables.includes('fvar'),
      parsedAxes: readFontAxes(bytes).map(describeAxis),
      error: null,
    }
  } catch (error) {
    return { ...names, ...nothing, error: describeError(error) }
  }
}

/**
 * The usual TrueType signature has unprintable characters and gets a readable name. Others, such
 * as "OTTO", are shown as they are.
 */
function readSignature(bytes: Uint8Array): string {
  const signature = String.fromCharCode(...bytes)
  return signature === '\0\x01\0\0' ? 'sfnt (TrueType 1.0)' : signature
}

/** Of a collection, those of its first face. */
function listTables(view: DataView): string[] {
  if (view.byteLength < HEADER_BYTES) return []
  const tagAt = (offset: number) => String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)))
  // A collection starts with its own header, which holds the offset of the first face at byte 12.
  // Table offsets are counted from there.
  const start = tagAt(0) === 'ttcf' && view.byteLength >= 16 ? view.getUint32(12) : 0
  if (start + HEADER_BYTES > view.byteLength) return []
  // The count in the file is limited to the records that fit, so that tagAt never reads past the
  // end. With 60 bytes and a start of 0, (60 - 0 - 12) / 16 gives 3, even if the file claims 20
  // tables.
  const fitting = Math.floor((view.byteLength - start - HEADER_BYTES) / TABLE_RECORD_BYTES)
  const count = Math.min(view.getUint16(start + 4), fitting)
  return Array.from({ length: count }, (_unused, index) => tagAt(start + HEADER_BYTES + TABLE_RECORD_BYTES * index))
}

async function probeFontFiles(
  query: string,
): Promise<Pick<FontDiagnosticReport, 'desktopFiles' | 'desktopFilesConsidered'>> {
  const bridge = globalThis.quorvel
  // Both functions are needed. Null in both fields says that there is no host, unlike an empty
  // list, which says that no file ranked.
  if (typeof bridge?.listFontFiles !== 'function' || typeof bridge.readFontFile !== 'function') {
    return { desktopFiles: null, desktopFilesConsidered: null }
  }
  const unread = { familyNames: [], continuous: false, parsedAxes: [] }
  try {
    const files = await bridge.listFontFiles()
    const probes: FontFileProbe[] = []
    for (const { path, size } of rankFontFiles(query, files)) {
      // Caught for each file, so that one which can't be read or parsed becomes a row with an
      // error and the others are still probed.
      try {
        const bytes = await bridge.readFontFile(path)
        if (!bytes) throw new UnreadableFile()
        const { axes, continuous, familyNames } = parseFontFile(bytes)
        probes.push({ path, size, familyNames, continuous, parsedAxes: axes.map(describeAxis), error: null })
      } catch (error) {
        probes.push({ path, size, ...unread, error: describeError(error) })
      }
    }
    return { desktopFiles: probes, desktopFilesConsidered: files.length }
  } catch (error) {
    // A failed listing is shown as a single row with its error. The null count keeps the verdict
    // from blaming the ranking.
    const failure = { path: '(listing failed)', size: 0, ...unread, error: describeError(error) }
    return { desktopFiles: [failure], desktopFilesConsidered: null }
  }
}

/**
 * A class of its own lets describeError show the message without the name of an error before it.
 */
class UnreadableFile extends Error {
  override readonly message = 'read returned null (outside the font directories, or unreadable)'
}

function describeAxis({ tag, min, max, default: initial }: FontAxis): string {
  return `${tag} ${min}..${max} (default ${initial})`
}

function describeError(error: unknown): string {
  if (error instanceof UnreadableFile) return error.message
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error)
}
