import type { AlphaSnapshot } from '../preview-protocol.ts'

/** Where one layer alone covers a composition, by default the open one; null when it can't be told. */
type LayerAlphaReader = (layerId: string, time: number, compId?: string) => Promise<AlphaSnapshot | null>

let reader: LayerAlphaReader | null = null

/** The host that draws the viewport, while there is one. */
export const layerAlphaHook = {
  get: (): LayerAlphaReader | null => reader,
  set: (newReader: LayerAlphaReader | null): void => {
    reader = newReader
  },
}
