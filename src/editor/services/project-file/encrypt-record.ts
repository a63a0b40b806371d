import { runSteps, type Steps } from '../../../base/cooperative-tasks.ts'
import { encryptProjectText } from './container.ts'
import { jsonPieces } from './json-pieces.ts'

type Bytes = Uint8Array<ArrayBuffer>

/** Project, its compositions, one of them, its layers. */
const LAYER_DEPTH = 4
/** Below this many characters a file is made sooner than a worker starts. */
const WORKER_FROM_LENGTH = 2 ** 18

/**
 * The bytes of a project's file, made so that the editor can be used meanwhile: the text layer by layer, and the rest in
 * a worker. Where that fails, this thread does it.
 */
export async function encryptRecord(record: object): Promise<Bytes> {
  const file = isLong(record) ? await encryptInWorker(record).catch(() => null) : null
  return file ?? encryptProjectText(JSON.stringify(record))
}

function isLong(record: object): boolean {
  let length = 0
  for (const piece of jsonPieces(record, LAYER_DEPTH)) if ((length += piece.length) >= WORKER_FROM_LENGTH) return true
  return false
}

async function encryptInWorker(record: object): Promise<Bytes | null> {
  const worker = new Worker(new URL('./container.worker.ts', import.meta.url), { type: 'module' })
  try {
    const answer = new Promise<Bytes | null>((resolve) => {
      worker.addEventListener('message', ({ data }: MessageEvent<Bytes | null>) => resolve(data))
      worker.addEventListener('error', () => resolve(null))
    })
    await runSteps(sendText(record, worker), new AbortController().signal)
    return await answer
  } finally {
    worker.terminate()
  }
}

/** Keeps no piece: collecting garbage among megabytes of young texts would hold the thread. */
function* sendText(record: object, worker: Worker): Steps<void> {
  for (const piece of jsonPieces(record, LAYER_DEPTH)) {
    worker.postMessage(piece)
    yield
  }
  worker.postMessage(null)
}
