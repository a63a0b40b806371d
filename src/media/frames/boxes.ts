// The boxes that QuickTime and MP4 files consist of.

export interface Box {
  type: string
  /** Of its payload, in the view that it was found in. */
  start: number
  end: number
}

/** A file of which only parts are read. */
export interface ByteRanges {
  size: number
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBuffer> }
}

const MAX_TOP_LEVEL_BOXES = 4096

function readType(view: DataView, at: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(at + index)))
}

/** Size and header length of the box at a place; null when it can't be one. */
function readBoxHeader(view: DataView, at: number, remaining: number): { size: number; header: number } | null {
  const size = view.getUint32(at)
  if (size === 0) return { size: remaining, header: 8 }
  if (size !== 1) return size >= 8 && size <= remaining ? { size, header: 8 } : null
  if (view.byteLength - at < 16) return null
  const large = Number(view.getBigUint64(at + 8))
  return large >= 16 && large <= remaining ? { size: large, header: 16 } : null
}

export function listBoxes(view: DataView, start: number, end: number): Box[] {
  const boxes: Box[] = []
  for (let at = start; at + 8 <= end;) {
    const box = readBoxHeader(view, at, end - at)
    if (!box) break
    boxes.push({ type: readType(view, at + 4), start: at + box.header, end: at + box.size })
    at += box.size
  }
  return boxes
}

export function findBox(view: DataView, within: Box, type: string): Box | undefined {
  return listBoxes(view, within.start, within.end).find((box) => box.type === type)
}

/** Finds the box that describes the film, reading only headers on the way. */
export async function readMovieBox(file: ByteRanges): Promise<DataView | null> {
  for (let at = 0, count = 0; count < MAX_TOP_LEVEL_BOXES && at + 8 <= file.size; count++) {
    const view = new DataView(await file.slice(at, at + 16).arrayBuffer())
    const box = readBoxHeader(view, 0, file.size - at)
    if (!box) return null
    if (readType(view, 4) === 'moov') return new DataView(await file.slice(at, at + box.size).arrayBuffer())
    at += box.size
  }
  return null
}
