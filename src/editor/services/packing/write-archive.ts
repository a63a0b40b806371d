import type { PackageEntry } from './package-entries.ts'

/** Each write is a message to the host, so small parts are gathered. */
const WRITE_BYTES = 4 * 1024 * 1024
/** One is filled while the others are on their way to the disk. */
const BUFFER_COUNT = 3

/**
 * Streams the entries into a ZIP archive of any size; a few megabytes are in memory at a time. Writes overlap, and the
 * bytes of each are replaced once it has settled.
 */
export async function writeArchive(
  entries: readonly PackageEntry[],
  write: (position: number, data: Uint8Array<ArrayBuffer>) => Promise<unknown>,
  onProgress: (fraction: number) => void,
): Promise<void> {
  const { BlobReader, ZipWriter } = await import('@zip.js/zip.js')
  const total = entries.reduce((sum, { data }) => sum + data.size, 0)
  const running: Promise<Uint8Array<ArrayBuffer>>[] = []
  let gathered = new Uint8Array(WRITE_BYTES)
  let [position, filled] = [0, 0]
  async function flush() {
    const buffer = gathered
    const writing = write(position, buffer.subarray(0, filled)).then(() => buffer)
    // Its failure is passed on when its buffer is needed, or at the end.
    writing.catch(() => {})
    running.push(writing)
    position += filled
    filled = 0
    onProgress(Math.min(1, position / total))
    gathered = running.length < BUFFER_COUNT ? new Uint8Array(WRITE_BYTES) : await running.shift()!
  }
  async function gather(part: Uint8Array) {
    for (let taken = 0; taken < part.length;) {
      const piece = part.subarray(taken, taken + WRITE_BYTES - filled)
      gathered.set(piece, filled)
      filled += piece.length
      taken += piece.length
      if (filled === WRITE_BYTES) await flush()
    }
  }
  // The library's own workers come from addresses that the page's content policy refuses.
  const archive = new ZipWriter(new WritableStream({ write: gather, close: flush }), { useWebWorkers: false })
  for (const { path, data, isStored } of entries) {
    await archive.add(path, new BlobReader(data), isStored ? { level: 0 } : {})
  }
  await archive.close()
  await Promise.all(running)
}
