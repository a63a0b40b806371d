/*
 * Reads a request body as UTF-8 text within a size and a time limit. The announced length can be
 * checked before reading; while reading, the bytes that really arrive are counted.
 */
import type { IncomingMessage } from 'node:http'
import { RPC_ERROR } from './json-rpc.ts'
import { Refusal } from './refusal.ts'

const MAX_BODY_BYTES = 2 ** 20
export const BODY_TIMEOUT_MS = 10_000

/** What is left of the body can't be told from a next request, so the connection ends. */
function refuseBody(status: number, message: string): Refusal {
  return new Refusal(status, RPC_ERROR.invalidRequest, message, { Connection: 'close' })
}

const tooLarge = () => refuseBody(413, 'Request body too large')

export function checkAnnouncedLength({ headers }: IncomingMessage): void {
  // Without the header this compares `NaN`, which is never greater, so the request passes and
  // `readBody` does the counting.
  if (Number(headers['content-length']) > MAX_BODY_BYTES) throw tooLarge()
}

/** Fails with a `Refusal`. */
export function readBody(request: IncomingMessage): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let size = 0
    const timer = setTimeout(() => fail(refuseBody(408, 'Request body timed out')), BODY_TIMEOUT_MS)
    function stopReading() {
      clearTimeout(timer)
      request.off('data', take).off('end', decode)
    }
    function fail(refusal: Refusal) {
      stopReading()
      // With the data listener gone, the rest of the body flows on and is dropped.
      request.resume()
      reject(refusal)
    }
    function take(chunk: Buffer) {
      size += chunk.length
      if (size > MAX_BODY_BYTES) fail(tooLarge())
      else chunks.push(chunk)
    }
    function decode() {
      stopReading()
      try {
        resolve(new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks)))
      } catch {
        fail(refuseBody(400, 'Request body must be valid UTF-8'))
      }
    }
    request.on('data', take).on('end', decode)
    // This listener stays after reading has stopped, so a late error is still handled; rejecting a
    // settled promise does nothing.
    request.on('error', () => fail(refuseBody(400, 'Request body interrupted')))
  })
}
