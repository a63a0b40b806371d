/**
 * Reads from the bytes of a font which axes it has, whether all their values can be drawn, its
 * family names and whether it is italic. The signature decides the way: a collection is searched
 * face by face, and any other uncompressed file is parsed as a single font. For each face the
 * table directory comes first, then the names, then the axes, which take their labels from the
 * names. Counts and offsets come from the file and may be wrong, so loops stop at the end of the
 * data, and a read beyond it throws an error that is turned into an empty result.
 */
export interface FontAxis {
  /** Four characters, such as "wght". */
  tag: string
  name: string
  min: number
  default: number
  max: number
}

/** What a font file tells about itself. */
export interface ParsedFont {
  axes: FontAxis[]
  /** Every value of the axes can be drawn, not only a set of fixed instances. */
  continuous: boolean
  /**
   * The typographic family comes first if there is one; no name appears twice.
   */
  familyNames: string[]
  /** The family's italic file, which has the same names as its upright one. */
  isItalic: boolean
}

/** For fonts that give their axes no names. */
const BUILTIN_AXIS_NAMES: ReadonlyMap<string, string> = new Map([
  ['wght', 'Weight'],
  ['wdth', 'Width'],
  ['slnt', 'Slant'],
  ['ital', 'Italic'],
  ['opsz', 'Optical size'],
  ['GRAD', 'Grade'],
])

/** In the names of styles and files. */
export const ITALIC_NAME = /italic|oblique/i

/** Of the table "head". */
const STYLE_FIELD = 44
const MAX_FACES = 64
const MAX_AXES = 64
/**
 * Both a font's table directory and a collection's list of faces begin after this many bytes.
 */
const HEADER_BYTES = 12
const TYPOGRAPHIC_FAMILY = 16
const FAMILY = 1
const SUBFAMILY = 2
const WWS_FAMILY = 21
const WINDOWS = 3
const ENGLISH_US = 1033

interface FontTable {
  offset: number
  /** As the directory declares it; the file may end before. */
  length: number
  /**
   * How many of the declared bytes the file really holds.
   */
  usable: number
}

function nothing(): ParsedFont {
  return { axes: [], continuous: false, familyNames: [], isItalic: false }
}

/** Reads a TrueType or OpenType font or a collection of them. Damaged and compressed files give an empty result. */
export function parseFontFile(bytes: ArrayBuffer | Uint8Array): ParsedFont {
  try {
    // An array may be a window onto a larger buffer; the view starts where the window does, so
    // that offset 0 is the start of the font.
    const view =
      bytes instanceof Uint8Array ? new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength) : new DataView(bytes)
    if (view.byteLength < HEADER_BYTES) return nothing()
    const signature = readTag(view, 0)
    if (signature === 'wOFF' || signature === 'wOF2') return nothing()
    return signature === 'ttcf' ? parseCollection(view) : parseSfntFont(view, 0)
  } catch {
    return nothing()
  }
}

export function readFontAxes(bytes: ArrayBuffer | Uint8Array): FontAxis[] {
  return parseFontFile(bytes).axes
}

/** The first upright face with continuous axes, else the one that comes closest. */
function parseCollection(view: DataView): ParsedFont {
  // A damaged count could be in the billions, so the number of faces tried is capped.
  const count = Math.min(MAX_FACES, view.getUint32(8))
  let first: ParsedFont | undefined
  for (let face = 0; face < count; face++) {
    const field = HEADER_BYTES + 4 * face
    if (field + 4 > view.byteLength) break
    // Each face is tried on its own, so a damaged one doesn't hide those after it.
    const parsed = tryParse(view, view.getUint32(field))
    if (!parsed.axes.length) continue
    if (parsed.continuous && !parsed.isItalic) return parsed
    // A continuous italic face replaces one with fixed instances, even an upright one. Among
    // equals the earlier face stays.
    if (!first || (parsed.continuous && !first.continuous)) first = parsed
  }
  return first ?? nothing()
}

function tryParse(view: DataView, offset: number): ParsedFont {
  try {
    return parseSfntFont(view, offset)
  } catch {
    return nothing()
  }
}

function parseSfntFont(view: DataView, offset: number): ParsedFont {
  const tables = readTables(view, offset)
  const names = readNames(view, tables.get('name'))
  const familyNames = [TYPOGRAPHIC_FAMILY, FAMILY, WWS_FAMILY].flatMap((id) => names.get(id) ?? [])
  const axes = readAxes(view, tables.get('fvar'), names)
  // The axes alone only describe a range. The outlines vary through "gvar" or "CFF2", so without
  // either table the font offers just fixed instances.
  const continuous = axes.length > 0 && (tables.has('gvar') || tables.has('CFF2'))
  // Either sign is enough, the flag in "head" or the name of the style.
  const isItalic = hasItalicFlag(view, tables.get('head')) || ITALIC_NAME.test(names.get(SUBFAMILY) ?? '')
  return { axes, continuous, familyNames: [...new Set(familyNames)], isItalic }
}

function hasItalicFlag(view: DataView, head: FontTable | undefined): boolean {
  // Bit 1 of this field marks italic. The field is two bytes long, so at least 46 bytes of the
  // table must be there.
  return head !== undefined && head.usable >= STYLE_FIELD + 2 && (view.getUint16(head.offset + STYLE_FIELD) & 2) !== 0
}

function readTables(view: DataView, offset: number): Map<string, FontTable> {
  const tables = new Map<string, FontTable>()
  if (offset + HEADER_BYTES > view.byteLength) return tables
  const count = view.getUint16(offset + 4)
  for (let index = 0; index < count; index++) {
    const record = offset + HEADER_BYTES + 16 * index
    if (record + 16 > view.byteLength) break
    const start = view.getUint32(record + 8)
    const length = view.getUint32(record + 12)
    // Table offsets count from the start of the file, in a collection too, so the offset of the
    // face isn't added. A table that starts beyond the end is left out, and the others remain.
    if (start >= view.byteLength) continue
    tables.set(readTag(view, record), { offset: start, length, usable: Math.min(length, view.byteLength - start) })
  }
  return tables
}

/** The font's texts by name id; English ones of Windows come before all others. */
function readNames(view: DataView, table: FontTable | undefined): Map<number, string> {
  const names = new Map<number, string>()
  if (!table || table.usable < 6) return names
  const count = view.getUint16(table.offset + 2)
  // The records hold only lengths and offsets; the texts lie in a storage area whose start the
  // table's header gives.
  const storage = table.offset + view.getUint16(table.offset + 4)
  for (let index = 0; index < count; index++) {
    const inTable = 6 + 12 * index
    if (inTable + 12 > table.usable) break
    const record = table.offset + inTable
    const platform = view.getUint16(record)
    const language = view.getUint16(record + 4)
    const id = view.getUint16(record + 6)
    const text = readText(view, storage + view.getUint16(record + 10), view.getUint16(record + 8), platform)
    const isPreferred = platform === WINDOWS && (language === ENGLISH_US || language === 0)
    // A preferred text replaces whatever was stored for its id, while others only fill a gap. With
    // a Macintosh "Acme Mac" followed by an English Windows "Acme", the second wins; a German one
    // after that changes nothing.
    if (text && (isPreferred || !names.has(id))) names.set(id, text)
  }
  return names
}

function readText(view: DataView, start: number, length: number, platform: number): string {
  // A text that is cut off counts as missing, so another record can still supply the name.
  if (start + length > view.byteLength) return ''
  const isWide = platform === 0 || platform === WINDOWS
  let text = ''
  // Two bytes make one UTF-16 unit here, and an odd last byte is ignored. Other platforms are read
  // byte by byte.
  if (isWide) for (let i = 0; i + 1 < length; i += 2) text += String.fromCharCode(view.getUint16(start + i))
  else for (let i = 0; i < length; i++) text += String.fromCharCode(view.getUint8(start + i))
  return text.replaceAll('\0', '').trim()
}

function readAxes(view: DataView, table: FontTable | undefined, names: ReadonlyMap<number, string>): FontAxis[] {
  // Goes by the declared length, so a table that is cut off still yields the axes that are
  // complete.
  if (!table || table.length < 16 || table.offset + 16 > view.byteLength) return []
  const first = table.offset + view.getUint16(table.offset + 4)
  const count = view.getUint16(table.offset + 8)
  const size = view.getUint16(table.offset + 10)
  // An axis record has 20 bytes that are read below. Longer records are fine, since the loop
  // advances by the declared size.
  if (size < 20 || count > MAX_AXES) return []
  const axes: FontAxis[] = []
  for (let index = 0; index < count; index++) {
    const record = first + index * size
    if (record + 20 > view.byteLength) break
    const tag = readTag(view, record)
    const min = readFixed(view, record + 4)
    const max = readFixed(view, record + 12)
    // Skips an axis whose tag has unprintable characters or whose range is upside down, and keeps
    // the rest.
    if (!/^[\x20-\x7e]{4}$/.test(tag) || min > max) continue
    const name = names.get(view.getUint16(record + 18)) ?? BUILTIN_AXIS_NAMES.get(tag) ?? tag
    axes.push({ tag, name, min, default: readFixed(view, record + 8), max })
  }
  return axes
}

/**
 * Fixed-point numbers with 16 bits after the point: 4,096,000 / 65,536 = 62.5.
 */
function readFixed(view: DataView, offset: number): number {
  return view.getInt32(offset) / 65536
}

function readTag(view: DataView, offset: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((i) => view.getUint8(offset + i)))
}
