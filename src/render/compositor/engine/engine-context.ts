import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Asset, Composition, MotionBlurSettings } from '../../../document/records/document-types.ts'
import type { Affine2D, Mat3 } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import type { ProgramCache } from '../../gpu/program-cache.ts'
import { OwnedTargets, ownTargets, type ScratchTargets } from '../../gpu/scratch-targets.ts'
import type { EngineParts } from './engine-parts.ts'

export type RenderMode = 'scrub' | 'export'

/** What holds for a whole frame. */
interface FrameInputs {
  mode: RenderMode
  assets: ReadonlyMap<string, Asset>
  compositions: ReadonlyMap<string, Composition>
  /** Of the compositions that several layers show. */
  sharedIds: ReadonlySet<string>
  /** How many pixels it has for each of its composition along a side; 1 when it is smaller. */
  enlargement: number
  /** Buffers hold floats in the working colour space. */
  isColorManaged: boolean
  /** Buffers hold floats. */
  isFloat: boolean
}

/** A layer that is drawn flat, to be warped into the output afterwards. */
interface FlatFrame {
  /** Where the warped picture will go. */
  output: DrawScope
  flatToOutput: Mat3
}

/**
 * Where and under what conditions is being drawn. Never changed in place: `within` puts another scope in force, and
 * the earlier one back on every way out.
 */
export interface DrawScope {
  /** The size of the buffers, in pixels. */
  readonly width: number
  readonly height: number
  /** Buffer pixels per composition pixel. */
  readonly resScale: number
  /** Moves everything, in buffer pixels, within buffers that reach beyond the frame. */
  readonly padOffset: Vec2 | null
  /** From the composition's pixels to those of the composition around it, while drawn straight into its buffer. */
  readonly groupMatrix: Affine2D | null
  /** Whether that composition is seen in several places, sizes or angles in the course of those around it. */
  readonly groupMoves: boolean
  readonly flatFrame: FlatFrame | null
  /** Replaces the composition's own settings. */
  readonly blurOverride: MotionBlurSettings | null
  /** The time of the composition that is being composited. */
  readonly compositeTime: number | null
  /** How many compositions are open round this one. */
  readonly depth: number
  /** Their precomp layers' ids, which tells apart what several copies of one composition keep in caches. */
  readonly path: string
  readonly openCompositions: readonly string[]
  /** Backdrops of adjustment layers within each other. */
  readonly backdropDepth: number
  /** Layers that are being drawn as maps for effects. */
  readonly mapLayerIds: readonly string[]
}

/** What every part of the engine works with. */
export interface EngineContext {
  readonly gl: WebGL2RenderingContext
  readonly maxTextureSide: number
  readonly programs: ProgramCache
  readonly pass: RunPass
  readonly targets: ScratchTargets
  readonly parts: EngineParts
  frame: FrameInputs
  scope: DrawScope
  /** Set when drawing again later can add something. */
  frameIncomplete: boolean
  /** Names of media that the frame should show, but that are missing or unreadable; each as often as it was asked for. */
  lackingMedia: string[]
  getTextSelection: ((layerId: string) => TextSelection | null) | null
  onSourceReady: (() => void) | null
  /** The editor shows the deformed meshes of puppets and warps, which the frame gives away. */
  publishesMeshes: boolean
  /**
   * Whether what can't be seen is left out, and what was drawn before is shown again. Without that, frames look the same
   * and take longer: for tests that compare both.
   */
  takesShortcuts: boolean
}

/** Runs steps under a changed scope. */
export function* within<Result>(
  engine: EngineContext,
  changes: Partial<DrawScope>,
  steps: () => Steps<Result>,
): Steps<Result> {
  const before = engine.scope
  engine.scope = { ...before, ...changes }
  try {
    return yield* steps()
  } finally {
    engine.scope = before
  }
}

/** Also tells whether these very steps left nothing out that drawing again can add, for those who keep their result. */
export function* withCompleteness<Result>(
  engine: EngineContext,
  steps: Steps<Result>,
): Steps<{ result: Result; isComplete: boolean }> {
  const wasIncomplete = engine.frameIncomplete
  // Kept, a picture without its media would hide from later frames that they lack them too.
  const lacking = engine.lackingMedia.length
  engine.frameIncomplete = false
  try {
    const result = yield* steps
    return { result, isComplete: !engine.frameIncomplete && engine.lackingMedia.length === lacking }
  } finally {
    engine.frameIncomplete ||= wasIncomplete
  }
}

/** The same as `ownTargets`, with targets of the size that the scope in force asks for. */
export function withTargets<Result extends RenderTarget | null>(
  engine: EngineContext,
  steps: (own: FrameTargets) => Steps<Result>,
): Steps<Result> {
  return ownTargets(new FrameTargets(engine), steps)
}

/** Targets of the size that the scope in force asks for. */
export class FrameTargets extends OwnedTargets {
  readonly #engine: EngineContext

  constructor(engine: EngineContext) {
    super(engine.targets)
    this.#engine = engine
  }

  next(): RenderTarget {
    return this.acquire(this.#engine.scope.width, this.#engine.scope.height)
  }
}
