import type { Composition } from '../../../document/records/document-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { requireFloatTargets } from '../../gpu/gpu-context.ts'
import { createPassRunner } from '../../gpu/pass-runner.ts'
import { ProgramCache } from '../../gpu/program-cache.ts'
import { ScratchTargets } from '../../gpu/scratch-targets.ts'
import { scaledSize } from './buffer-space.ts'
import { createEngineParts } from './create-engine-parts.ts'
import type { DrawScope, EngineContext, RenderMode } from './engine-context.ts'
import type { ReachableDocument } from './reachable-document.ts'

const NO_SCOPE: DrawScope = {
  width: 1,
  height: 1,
  resScale: 1,
  padOffset: null,
  groupMatrix: null,
  groupMoves: false,
  flatFrame: null,
  blurOverride: null,
  compositeTime: null,
  depth: 0,
  path: '',
  openCompositions: [],
  backdropDepth: 0,
  mapLayerIds: [],
}

/** Everything that the parts of an engine share, before its first frame. */
export function createEngineContext(gl: WebGL2RenderingContext): EngineContext {
  const programs = new ProgramCache(gl)
  const context: Omit<EngineContext, 'parts'> = {
    gl,
    maxTextureSide: gl.getParameter(gl.MAX_TEXTURE_SIZE) as number,
    programs,
    pass: createPassRunner(gl, programs, () => context.scope),
    targets: new ScratchTargets(gl),
    frame: {
      mode: 'scrub',
      enlargement: 1,
      assets: new Map(),
      compositions: new Map(),
      sharedIds: new Set(),
      isColorManaged: false,
      isFloat: false,
    },
    scope: NO_SCOPE,
    frameIncomplete: false,
    lackingMedia: [],
    getTextSelection: null,
    onSourceReady: null,
    publishesMeshes: false,
    takesShortcuts: true,
  }
  // The parts know the context, and the context its parts.
  const complete = context as EngineContext & { parts: EngineContext['parts'] }
  complete.parts = createEngineParts(complete)
  return complete
}

interface FrameSetup {
  comp: Composition
  document: ReachableDocument
  /** Of the surface that the frame is for. */
  width: number
  height: number
  /** What is drawn, if that isn't the composition's own frame. */
  region?: Rect | undefined
  mode: RenderMode
  isColorManaged: boolean
}

/** Buffer pixels per composition pixel. Previews are drawn no finer than the composition, for their speed. */
function frameScale({ width, height, region, mode }: FrameSetup, size: Pick<Composition, 'width' | 'height'>): number {
  const [across, down] = [width / size.width, height / size.height]
  if (mode !== 'export') return Math.min(1, Math.max(region ? 0 : 0.01, across))
  // Both sides may have been rounded to even ones.
  const isStretched = Math.abs(height - across * size.height) > 1 + size.height / size.width
  // Video whose pixels aren't square keeps its detail both ways. Reduced to less than half, it would flicker.
  if (isStretched) return Math.min(Math.max(across, down), 2 * Math.min(across, down))
  return Math.min(Math.max(1, down), across)
}

/** Prepares the context for a frame: what holds for all of it, and where drawing begins. */
export function setUpFrame(engine: EngineContext, setup: FrameSetup): void {
  const { comp, document, mode, isColorManaged, region } = setup
  const { assets, compositions, sharedIds } = document
  const isFloat = isColorManaged || document.hasExr
  if (isFloat) requireFloatTargets(engine.gl)
  engine.targets.format = isFloat ? 'rgba32f' : 'rgba8'
  engine.frameIncomplete = false
  engine.lackingMedia = []
  const size = region ? { width: region.w, height: region.h } : comp
  const resScale = frameScale(setup, size)
  engine.frame = { mode, enlargement: Math.max(1, resScale), isColorManaged, isFloat, assets, compositions, sharedIds }
  const padOffset = region ? { x: -region.x * resScale, y: -region.y * resScale } : null
  engine.scope = { ...NO_SCOPE, ...scaledSize(size, resScale), resScale, padOffset, openCompositions: [comp.id] }
}
