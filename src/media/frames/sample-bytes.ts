import type { ByteRanges } from './boxes.ts'

/** Where samples are read: an address that answers ranges, or the file itself. */
export type SampleSource = string | Blob

/** The size of what an address holds, without reading it; 0 when unknown. */
export async function sizeOfUrl(url: string): Promise<number> {
  const response = await fetch(url, { headers: { Range: 'bytes=0-0' } })
  await response.body?.cancel()
  const total = response.headers.get('Content-Range')?.split('/')[1] ?? response.headers.get('Content-Length')
  return Number(total) || 0
}

/** Parts of what an address holds, as of a file. */
export async function rangesOfUrl(url: string): Promise<ByteRanges> {
  const size = await sizeOfUrl(url)
  const signal = new AbortController().signal
  const slice = (start: number, end: number) => ({
    arrayBuffer: async () => {
      const part = { offset: start, size: Math.min(end, size) - start }
      return (await readSampleBytes(url, part, signal)).arrayBuffer()
    },
  })
  return { size, slice }
}

const INCOMPLETE = 'Incomplete sequence frame'

/** Reads one sample, and nothing else of the file. */
export async function readSampleBytes(
  source: SampleSource,
  { offset, size }: { offset: number; size: number },
  signal: AbortSignal,
  mime = '',
): Promise<Blob> {
  signal.throwIfAborted()
  if (!Number.isSafeInteger(offset) || offset < 0 || !Number.isSafeInteger(size) || size <= 0) {
    throw new Error('Invalid sequence frame range')
  }
  const end = offset + size
  if (typeof source !== 'string') {
    if (end > source.size) throw new Error(INCOMPLETE)
    return source.slice(offset, end, mime)
  }
  const range = `bytes ${offset}-${end - 1}/`
  const response = await fetch(source, { headers: { Range: `bytes=${offset}-${end - 1}` }, signal })
  if (response.status !== 206 || !response.headers.get('Content-Range')?.startsWith(range)) {
    await response.body?.cancel()
    throw new Error('Sequence source does not support frame range reads')
  }
  const body = await response.blob()
  if (body.size !== size) throw new Error(INCOMPLETE)
  return body.slice(0, size, mime)
}
