import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'

const SLICE_BYTES = 4 * 1024 * 1024

const sha256 = (data: Uint8Array | string) => createHash('sha256').update(data).digest('hex')

/**
 * The size and a hash of files, read as one after the other. The editor makes the same of what it has in memory; a film it
 * would read many times slower.
 */
export async function hashFiles(paths: readonly string[]): Promise<string> {
  const slice = Buffer.allocUnsafe(SLICE_BYTES)
  let [size, filled, digests] = [0, 0, '']
  const endSlice = () => {
    digests += sha256(slice.subarray(0, filled))
    filled = 0
  }
  for (const path of paths) {
    const file = await open(path)
    try {
      for (;;) {
        const { bytesRead } = await file.read(slice, filled, SLICE_BYTES - filled)
        if (bytesRead === 0) break
        size += bytesRead
        filled += bytesRead
        if (filled === SLICE_BYTES) endSlice()
      }
    } finally {
      await file.close()
    }
  }
  if (filled > 0) endSlice()
  return `${size}:${sha256(digests)}`
}
