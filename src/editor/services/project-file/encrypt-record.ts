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
  const pieces: string[] = []
  await eachInSlices(jsonPieces(record, LAYER_DEPTH), (piece) => pieces.push(piece))
  const isLong = pieces.reduce((length, piece) => length + piece.length, 0) >= WORKER_FROM_LENGTH
  const file = isLong ? await encryptInWorker(pieces).catch(() => null) : null
  return file ?? encryptProjectText(pieces.join(''))
}

async function encryptInWorker(pieces: readonly string[]): Promise<Bytes | null> {
  const worker = new Worker(new URL('./container.worker.ts', import.meta.url), { type: 'module' })
  try {
    const answer = new Promise<Bytes | null>((resolve) => {
      worker.addEventListener('message', ({ data }: MessageEvent<Bytes | null>) => resolve(data))
      worker.addEventListener('error', () => resolve(null))
    })
    await eachInSlices([...pieces, null], (piece) => worker.postMessage(piece))
    return await answer
  } finally {
    worker.terminate()
  }
}

function eachInSlices<Item>(items: Iterable<Item>, take: (item: Item) => void): Promise<void> {
  function* steps(): Steps<void> {
    for (const item of items) {
      take(item)
      yield
    }
  }
  return runSteps(steps(), new AbortController().signal)
}
