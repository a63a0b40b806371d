import type { BlendMode } from '../../document/records/layer-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'

/** With styles, adjustments, masks and clipping; only pixel layers and groups; or as the one picture that was saved. */
export type PsdImportMode = 'full' | 'basic' | 'flattened'

/** A PNG with straight alpha, and its place in the document's pixels. */
export interface PsdBitmap {
  blob: Blob
  width: number
  height: number
  left: number
  top: number
}

/** An effect of the catalogue. A parameter "blend" holds the name of a blend mode. */
export interface ImportedEffect {
  effectId: string
  params: Record<string, PropertyValue>
}

export interface PsdLayerRecord {
  name: string
  visible: boolean
  locked: boolean
  label: string
  /** Percent. */
  opacity: number
  blendMode: BlendMode
  passThrough: boolean
  clipping: boolean
  effects: ImportedEffect[]
  adjustment?: ImportedEffect
  children?: PsdLayerRecord[]
  /** Of groups and adjustments. The masks of other layers are part of their pictures. */
  mask?: PsdBitmap
  image?: PsdBitmap
}

export interface PsdImportDocument {
  name: string
  width: number
  height: number
  /** The bottom layer first. */
  layers: PsdLayerRecord[]
  composite?: PsdBitmap
  warnings: string[]
}

export interface PsdImportRequest {
  bytes: ArrayBuffer
  name: string
  mode: PsdImportMode
}

export type PsdWorkerMessage = { progress: number } | { document: PsdImportDocument } | { error: string }
