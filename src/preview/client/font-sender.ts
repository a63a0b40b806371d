import type { Project } from '../../document/records/document-types.ts'
import { fontFamiliesOf } from '../../document/text/font-families.ts'
import { loadFontFamilyBytes } from '../../render/content/fonts/font-bytes.ts'
import type { FontAxis } from '../../render/content/fonts/font-file-parser.ts'
import { familyAxes, isContinuousFamily, subscribeFontRegistry } from '../../render/content/fonts/font-registry.ts'
import type { PreviewWorkerCall } from '../preview-protocol.ts'

type FontCall = Extract<PreviewWorkerCall, { type: 'font' }>

interface SentFont {
  bytes: ArrayBuffer
  metadata: string
}

/** Gives the worker the fonts that the document's texts use, each once as long as it stays the same. */
export class FontSender {
  readonly #send: (call: FontCall) => void
  readonly #sent = new Map<string, SentFont>()
  /** Requests that run; true when the family is to be asked for again afterwards. */
  readonly #running = new Map<string, boolean>()
  readonly #unsubscribe: () => void
  #compositions: Project['compositions'] | null = null
  #families: ReadonlySet<string> = new Set()
  #isClosed = false

  constructor(send: (call: FontCall) => void) {
    this.#send = send
    this.#unsubscribe = subscribeFontRegistry(() => this.#requestAll())
  }

  follow({ compositions }: Project): void {
    if (compositions === this.#compositions) return
    this.#compositions = compositions
    const families = new Set(
      compositions.flatMap(({ layers }) => layers.flatMap((layer) => [...fontFamiliesOf(layer)])),
    )
    const known = this.#families
    this.#families = families
    for (const family of families) if (!known.has(family)) this.#request(family)
  }

  destroy(): void {
    this.#isClosed = true
    this.#unsubscribe()
  }

  #requestAll() {
    for (const family of this.#families) this.#request(family)
  }

  #request(family: string) {
    if (this.#running.has(family)) return void this.#running.set(family, true)
    this.#running.set(family, false)
    const settle = () => {
      const isWantedAgain = this.#running.get(family)
      this.#running.delete(family)
      if (isWantedAgain && !this.#isClosed && this.#families.has(family)) this.#request(family)
    }
    loadFontFamilyBytes(family)
      .then((bytes) => bytes && this.#sendFamily(family, bytes))
      .catch(() => {})
      .finally(settle)
  }

  #sendFamily(family: string, bytes: ArrayBuffer) {
    if (this.#isClosed || !this.#families.has(family)) return
    const axes: FontAxis[] = familyAxes(family) ?? []
    const continuous = isContinuousFamily(family) ?? false
    const metadata = JSON.stringify([axes, continuous])
    const sent = this.#sent.get(family)
    if (sent?.bytes === bytes && sent.metadata === metadata) return
    this.#send({ type: 'font', family, buffer: bytes.slice(0), axes, continuous })
    this.#sent.set(family, { bytes, metadata })
  }
}
