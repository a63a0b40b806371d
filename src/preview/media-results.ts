import type { MediaResult } from './preview-protocol.ts'

/** Frees the pictures in a result that nobody will use. */
export function closeMediaResult(result: MediaResult): void {
  if (result.kind === 'video') result.frame?.close()
  else if (result.kind === 'svg') result.canvas.close()
}

/** What is handed over with the result, without being copied. */
export function mediaResultTransferList(result: MediaResult): Transferable[] {
  if (result.kind === 'svg') return [result.canvas]
  if (result.kind === 'analysis') return [result.data.pcm.buffer as ArrayBuffer]
  return [...(result.frame ? [result.frame] : []), ...(result.hdr ? [result.hdr.data.buffer as ArrayBuffer] : [])]
}
