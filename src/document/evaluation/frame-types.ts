import type { Affine2D, Mat4 } from '../geometry/geometry-types.ts'
import type { Composition } from '../records/document-types.ts'
import type { BlendMode, Layer, TextStyleSnapshot } from '../records/layer-types.ts'
import type { PropertyValue } from '../records/value-types.ts'

export type EvaluatedParams = Record<string, PropertyValue>

/** An effect with every parameter's value at one time. */
export interface EvaluatedEffect {
  effectId: string
  instanceId: string
  params: EvaluatedParams
}

/** The evaluated members of a layer's own record; which there are depends on the layer's type. */
export type LayerValues = { [member: string]: unknown }

/** One layer evaluated for drawing. */
export interface LayerRenderState {
  /** The document's own record. */
  layer: Layer
  /** From layer pixels to composition pixels. */
  matrix: Affine2D
  /** Only on 3D layers. */
  world?: Mat4
  /** Stabilisation applied to the video's sample coordinates instead of the layer. */
  stabilizeSample?: Affine2D
  /** 0 to 1. */
  opacity: number
  blendMode: BlendMode
  effects: EvaluatedEffect[]
  values: LayerValues
  textState?: TextStyleSnapshot | null
  /** Of a layer whose composition holds its source: the time in there. */
  sourceTime?: number
  /** Hidden, and evaluated only as another layer's matte. */
  isMatteSource: boolean
}

/** One composition at one time: the drawn layers from the bottom up, then the hidden mattes. */
export interface CompFrame {
  comp: Composition
  time: number
  layers: LayerRenderState[]
}
