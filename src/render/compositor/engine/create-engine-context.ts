import { createPassRunner } from '../gpu/pass-runner.ts'
import { ProgramCache } from '../gpu/program-cache.ts'
import { createEngineParts } from './create-engine-parts.ts'
import type { DrawScope, EngineContext } from './engine-context.ts'
import { ScratchTargets } from './scratch-targets.ts'

const NO_SCOPE: DrawScope = {
  width: 1,
  height: 1,
  resScale: 1,
  padOffset: null,
  groupMatrix: null,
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
    programs,
    pass: createPassRunner(gl, programs, () => context.scope),
    targets: new ScratchTargets(gl),
    frame: { mode: 'scrub', assets: new Map(), compositions: new Map(), isColorManaged: false, isFloat: false },
    scope: NO_SCOPE,
    frameIncomplete: false,
    getTextSelection: null,
    onSourceReady: null,
    publishesMeshes: false,
  }
  // The parts know the context, and the context its parts.
  const complete = context as EngineContext & { parts: EngineContext['parts'] }
  complete.parts = createEngineParts(complete)
  return complete
}

/** For a composition at the top, whose longer side may be smaller than the composition's own. */
export function topScope(size: { width: number; height: number }, resScale: number, compId: string): DrawScope {
  return { ...NO_SCOPE, ...size, resScale, openCompositions: [compId] }
}
