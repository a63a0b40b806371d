import createOcio, { type Ocio } from '../../../../vendor/opencolorio/ocio.mjs'
import { errorMessage } from '../../../base/error-message.ts'

let loading: Promise<Ocio> | undefined

/** The colour library of this thread. After a failure the next call tries again. */
export function loadOcioModule(): Promise<Ocio> {
  loading ??= createOcio().catch((cause: unknown) => {
    loading = undefined
    const message = errorMessage(cause)
    throw new Error(`OpenColorIO failed to load: ${message}`, { cause })
  })
  return loading
}

/** In the library's words, without the folders of its own memory, which say nothing to the user. */
export class OcioFailure extends Error {
  constructor(cause: unknown) {
    super(
      errorMessage(cause)
        .replace(/^Error: /, '')
        .replaceAll(/\/(luts|configs)\/[^/]+\//g, ''),
      { cause },
    )
  }
}

/** Its first sentence and the line of the file; the library goes on to list what each of its readers found. */
export function briefOcioFailure(text: string): string {
  const [firstSentence] = text.split(/(?<=\.)\s/)
  const line = /At line \((\d+)\)/.exec(text)?.[1]
  return line ? `${firstSentence} See line ${line}.` : firstSentence!
}

/** The text of whatever was thrown, of which only the library's own failures are shortened. */
export function briefErrorMessage(error: unknown): string {
  const message = errorMessage(error)
  return error instanceof OcioFailure ? briefOcioFailure(message) : message
}
