/** The signature and the header, which all other chunks follow. */
const HEAD_BYTES = 33

/** A part of a PNG file, named by four letters. */
export function pngChunk(name: string, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const chunk = new Uint8Array(12 + data.length)
  const view = new DataView(chunk.buffer)
  view.setUint32(0, data.length)
  chunk.set(new TextEncoder().encode(name), 4)
  chunk.set(data, 8)
  view.setInt32(chunk.length - 4, checksum(chunk.subarray(4, -4)))
  return chunk
}

/** The file with one more chunk, before its pixels. */
export function addPngChunk(file: Blob, chunk: Uint8Array<ArrayBuffer>): Blob {
  return new Blob([file.slice(0, HEAD_BYTES), chunk, file.slice(HEAD_BYTES)], { type: file.type })
}

function checksum(bytes: Uint8Array): number {
  let rest = -1
  for (const byte of bytes) {
    rest ^= byte
    for (let bit = 0; bit < 8; bit++) rest = (rest >>> 1) ^ (rest & 1 ? 0xedb88320 : 0)
  }
  return ~rest
}
