import type { Bounds } from '../../../document/geometry/bounds.ts'
import type { StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { ShapeKind, StrokeCap, StrokeJoin, StrokePosition } from '../../../document/records/layer-types.ts'
import type { Color, Paint, PathValue, Rect, Vec2 } from '../../../document/records/value-types.ts'

// What the engine asks of the caches that paint content and keep it on the GPU. A key stands for one layer wherever
// it appears; its entry is painted again when anything else that was given changed. Null means that there is nothing
// to draw.

/** A picture in premultiplied colour. */
export interface ContentRaster {
  readonly texture: WebGLTexture
  /** What the texture covers, in layer pixels. */
  readonly width: number
  readonly height: number
  /** The middle of that, in layer pixels; the layer's origin when absent. */
  readonly center?: Vec2
}

/** How the pixels of a painted picture lie on its layer. */
export interface PixelGrid {
  /** Pixels per layer pixel. */
  readonly scale: number
  /** Where the layer's origin lies in its pixel; absent when the grid may begin anywhere. */
  readonly offset?: Vec2
}

/** For content that is still being made: drawing the frame again later can add it. */
export type Loadable<Raster> = Raster | 'pending' | null

interface PaintedOutline {
  fill: Color
  stroke: Color
  strokeWidth: number
  fillPaint?: Paint | undefined
  strokePaint?: Paint | undefined
  cap?: StrokeCap | undefined
  join?: StrokeJoin | undefined
  /** Of mitred corners; 10 when absent. */
  miterLimit?: number | undefined
  /** Only when they change anything. */
  extras?: StrokeExtras | undefined
  /** Absent means centred. */
  strokePosition?: StrokePosition | undefined
  fillOverStroke?: boolean | undefined
}

export interface ShapeRasterInput extends PaintedOutline {
  path: PathValue
  /** What gradients are measured by, where that isn't the box of the path. It encloses the path. */
  gradientBounds?: Bounds
}

export interface GradientShapeSpec extends PaintedOutline {
  kind: Exclude<ShapeKind, 'path'>
  /** At least 1. */
  w: number
  h: number
  cornerRadius: number
  points: number
  innerRadius: number
  /** Degrees. */
  phase: number
}

export interface MaskRasterSpec {
  path: PathValue
  emptyIsTransparent: boolean
  /** 0 add, 1 subtract, 2 none. */
  mode: number
  /** Buffer pixels. */
  feather: number
  /** Percent. */
  opacity: number
  /** Layer pixels. */
  expansion: number
  isInverted: boolean
}

export interface RasterCache {
  /** Drops every texture; the cache stays usable. */
  clear(): void
}

export interface ShapeRasters extends RasterCache {
  /** `seen`: what the frame shows of the layer, from its origin. */
  get(key: string, input: ShapeRasterInput, grid: PixelGrid, seen: Bounds): ContentRaster | null
}

export interface GradientShapes extends RasterCache {
  get(key: string, spec: GradientShapeSpec, grid: PixelGrid, seen: Bounds): ContentRaster | null
}

/** All masks of a layer together. */
export interface MaskRaster {
  /** Its alpha says how much shows. It covers the whole buffer. */
  readonly texture: WebGLTexture
  /** The buffer's pixels outside of which nothing shows. */
  readonly region: Rect | null
}

export interface MaskRasters extends RasterCache {
  get(
    key: string,
    masks: readonly MaskRasterSpec[],
    layerToBuffer: Affine2D,
    width: number,
    height: number,
  ): MaskRaster | null
}

/** An image or a frame of a film on the GPU, in premultiplied colour. */
export interface MediaTexture {
  readonly texture: WebGLTexture
  readonly texels: { width: number; height: number }
  /** Known to be so in every pixel. */
  readonly isOpaque: boolean
}

export interface ImageRaster extends ContentRaster, MediaTexture {
  /** Linear light, as EXR images hold it. */
  readonly isLinear?: boolean
}

export interface ImageRequest {
  assetId: string
  /** Without it, the image is missing. */
  url: string | undefined
  /** A vector image that is drawn larger than its own size. */
  isHighResolution: boolean
  isExr: boolean
  /** Called once, when a load that this request started has ended. */
  onReady: () => void
}

export interface VectorPartRequest {
  /** Of the layer that shows it. */
  key: string
  url: string
  width: number
  height: number
  /** Pixels per layer pixel. */
  scale: number
  /** What the frame shows of the layer, from its origin. */
  seen: Bounds
  onReady: () => void
}

export interface ImageRasters extends RasterCache {
  get(request: ImageRequest): Loadable<ImageRaster>
  /** What is seen of a vector image, in the size in which it is seen. */
  readonly vectorParts: { get(request: VectorPartRequest): { raster: ContentRaster | null; isExact: boolean } }
  /** Settles when the loads begun since it was last called have ended; undefined when there are none. */
  newLoads(): Promise<unknown> | undefined
  /** Drops the images of all other assets. Should undo bring one back, it is decoded again. */
  keepOnly(assetIds: { has(assetId: string): boolean }): void
  evict(assetId: string): void
  residentBytes(): number
}
