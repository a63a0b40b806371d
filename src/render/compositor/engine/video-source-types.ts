import type { SequenceInfo } from '../../../document/records/document-types.ts'

/** What can be uploaded to a texture: the page has elements and canvases, a worker frames and bitmaps. */
export type DrawableSource = Exclude<TexImageSource, ImageData>

/** A decoded image in linear floats, RGBA. */
export interface FloatImage {
  width: number
  height: number
  data: Float32Array
}

export interface FlowMotionBlur {
  shutterAngle: number
  /** How many samples. */
  quality: number
  /** Of the composition, whose frames the shutter is open for. */
  fps: number
}

export interface FrameFlowOptions {
  enabled: boolean
  /** The scale at which frames are analysed, up to 1. */
  resolution?: number
  engine: 'rife' | 'fast' | 'blend'
  mode: 'scrub' | 'export'
  /** For the "fast" engine only; absent when it is switched off. */
  motionBlur?: FlowMotionBlur
  /** Only results that were computed before. */
  cacheOnly?: boolean
  /** Why this source can't be interpolated. */
  unsupported?: string
}

/** Decoded frames, one at a time for each key, which is the id of an asset. */
export interface VideoSources {
  /** The frame at a time of the medium, or null when it was dropped meanwhile. Seeks of one key run in order. */
  seekExact(
    key: string,
    objectUrl: string,
    mediaTime: number,
    sequence?: SequenceInfo,
    flow?: FrameFlowOptions,
  ): Promise<DrawableSource | null>
  get(key: string): DrawableSource | null
  /** Whether seeking again can give another frame for the same time, or one at all, as after media were dropped. */
  isFrameIncomplete(key: string): boolean
  /** Of the presented frame alone, also among those of other sources; null when unknown. */
  frameStampOf(key: string): number | null
  hdrFrameOf(key: string): FloatImage | null
  assetIds(): string[]
  evict(key: string): void
  destroy(): void
}
