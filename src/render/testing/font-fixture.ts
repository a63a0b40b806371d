interface FixtureAxis {
  tag: string
  min: number
  initial: number
  max: number
  nameId?: number
}

interface FixtureName {
  id: number
  text: string
  /** 3 is Windows, 1 the Macintosh. */
  platform?: number
  language?: number
}

interface FixtureFont {
  axes?: readonly FixtureAxis[]
  names?: readonly FixtureName[]
  /** Tables without content, such as "gvar". */
  emptyTables?: readonly string[]
  axisCount?: number
}

/** The directory and the descriptive tables of a font, without any glyph. */
export function fontFile(font: FixtureFont): Uint8Array<ArrayBuffer> {
  const tables = new Map<string, number[]>((font.emptyTables ?? []).map((tag) => [tag, [0, 0, 0, 0]]))
  if (font.axes) tables.set('fvar', axisTable(font.axes, font.axisCount ?? font.axes.length))
  if (font.names) tables.set('name', nameTable(font.names))
  const header = [...u32(0x00010000), ...u16(tables.size), ...u16(0), ...u16(0), ...u16(0)]
  let offset = header.length + 16 * tables.size
  const body: number[] = []
  for (const [tag, bytes] of tables) {
    header.push(...text(tag), ...u32(0), ...u32(offset), ...u32(bytes.length))
    body.push(...bytes)
    offset += bytes.length
  }
  return Uint8Array.from([...header, ...body])
}

/** Several fonts in one file. */
export function fontCollection(fonts: readonly Uint8Array[], announced = fonts.length): Uint8Array<ArrayBuffer> {
  const header = 12 + 4 * fonts.length
  const offsets: number[] = []
  const body: number[] = []
  for (const font of fonts) {
    const start = header + body.length
    offsets.push(start)
    const moved = new DataView(font.slice().buffer)
    for (let table = 0; table < moved.getUint16(4); table++) {
      const field = 12 + 16 * table + 8
      moved.setUint32(field, moved.getUint32(field) + start)
    }
    body.push(...new Uint8Array(moved.buffer))
  }
  return Uint8Array.from([...text('ttcf'), ...u32(0x00010000), ...u32(announced), ...offsets.flatMap(u32), ...body])
}

function axisTable(axes: readonly FixtureAxis[], count: number): number[] {
  const records = axes.flatMap(({ tag, min, initial, max, nameId = 0 }) => [
    ...text(tag),
    ...[min, initial, max].flatMap((value) => u32(value * 65536)),
    ...u16(0),
    ...u16(nameId),
  ])
  return [...u32(0x00010000), ...u16(16), ...u16(2), ...u16(count), ...u16(20), ...u16(0), ...u16(0), ...records]
}

function nameTable(names: readonly FixtureName[]): number[] {
  const storage: number[] = []
  const records = names.flatMap(({ id, text: name, platform = 3, language = 1033 }) => {
    const bytes = platform === 1 ? text(name) : Array.from(name, (character) => u16(character.charCodeAt(0))).flat()
    const record = [platform, 1, language, id, bytes.length, storage.length].flatMap(u16)
    storage.push(...bytes)
    return record
  })
  return [...u16(0), ...u16(names.length), ...u16(6 + records.length), ...records, ...storage]
}

function text(value: string): number[] {
  return Array.from(value, (character) => character.charCodeAt(0))
}

function u16(value: number): number[] {
  return [(value >> 8) & 255, value & 255]
}

function u32(value: number): number[] {
  return [...u16(value >>> 16), ...u16(value & 0xffff)]
}
