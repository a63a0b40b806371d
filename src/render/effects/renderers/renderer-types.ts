import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EffectPass, PassUniforms } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import type { ScratchTargets } from '../../gpu/scratch-targets.ts'

// Effects that need more than a chain of passes: pictures of other sizes, read-backs, tables. Each has a class in this
// folder, built from `RendererTools`, and its place in create-effect-renderers.ts.

export interface RendererTools {
  readonly gl: WebGL2RenderingContext
  readonly pass: RunPass
  /** For every picture between, and for the result. `ownTargets` releases them on every way out. */
  readonly targets: ScratchTargets
}

export interface PictureRenderer<Job> {
  /**
   * Draws into a new target of the input's size, which then belongs to the caller; null when the effect changes
   * nothing at these values. Yields before every piece of work that may take longer than a few passes.
   */
  render(job: Job): Steps<RenderTarget | null>
  /** Frees what is kept between frames. The renderer stays usable. */
  clear(): void
}

interface PictureJob {
  input: RenderTarget
  /** The only pixels of the result that will be looked at; all without it. */
  shown?: Rect | null
  params: EvaluatedParams
  /** Buffer pixels per composition pixel. */
  resScale: number
}

export interface GlowJob extends PictureJob {
  /** Whether layers are blended as light is. */
  blendsLight?: boolean
}

export interface DistanceToEdgeJob extends PictureJob {
  /** Where the composition lies in a buffer that may reach beyond it. */
  frame: Rect
}

export interface LensBlurJob {
  input: RenderTarget
  /** The only pixels of the result that will be looked at; all without it. */
  shown?: Rect | null
  /** As the pass of the Lens Blur effect packs them, with slots 0 to 5 and 11 filled. */
  uniforms: PassUniforms
  /** Another aperture than that of the effect, such as the one of a camera's depth of field. */
  aperture?: LensBlurAperture
  /** How far that aperture reaches at most, in buffer pixels. */
  reach?: Vec2
}

export interface LensBlurAperture {
  key: string
  /** The same without float targets. */
  denseKey: string
  glsl: string
}

export interface TemporalBlurJob {
  current: RenderTarget
  /** The same layer where the window of one frame begins and ends. Either may be `current` itself. */
  left: RenderTarget
  right: RenderTarget
  params: EvaluatedParams
  /** Where between the two the current picture lies, from 0 to 1. */
  fraction: number
  /** From left to right. */
  windowFrames: number
  /** The longer one of the frame, in pixels of the pictures, which may reach beyond it. */
  frameSide: number
}

export interface TuringPatternJob extends PictureJob {
  space: { inverse: Affine2D; origin: Vec2; size: Vec2 }
  passes: readonly EffectPass[]
  /**
   * Draws the layer in its own space; `inverse` leads from its pixels to the layer's. Null when nothing was drawn. Ask
   * once, and only when the effect changes something. The picture lasts until the renderer has ended.
   */
  drawSource: () => Steps<{ texture: WebGLTexture; inverse: Affine2D } | null>
}

export interface BlurMapJob extends PictureJob {
  map: RenderTarget
  /** As the effect's own pass packs them. */
  uniforms: PassUniforms
  /** Blurs the input by a radius in composition pixels, into a new target. */
  blur: (radius: number) => Steps<RenderTarget>
}

export interface EffectRenderers {
  readonly glow: PictureRenderer<GlowJob>
  readonly distanceToEdge: PictureRenderer<DistanceToEdgeJob>
  readonly lensBlur: PictureRenderer<LensBlurJob>
  readonly blurMap: PictureRenderer<BlurMapJob>
  readonly temporalBlur: PictureRenderer<TemporalBlurJob>
  readonly turingPattern: PictureRenderer<TuringPatternJob>
}
