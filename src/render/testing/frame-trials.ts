import { runStepsSync } from '../../base/cooperative-tasks.ts'
import { installSpatialEvaluation } from '../../document/layers/spatial-evaluation.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import { installFormulas } from '../../formulas/install-formulas.ts'
import { createEngineContext, setUpFrame } from '../compositor/engine/create-engine-context.ts'
import type { EnginePart } from '../compositor/engine/engine-parts.ts'
import { evaluatedIn } from '../compositor/engine/evaluation-steps.ts'
import { reachableDocument } from '../compositor/engine/reachable-document.ts'
import { isCalculatingParticles } from '../content/particles/particle-statuses.ts'
import { installEffectCatalogue } from '../effects/catalogue/builtin-effects.ts'
import { evictRetainedTextures } from '../gpu/texture-retention.ts'
import { passBench, type Picture, premultiplied } from './pass-bench.ts'

// The same frame drawn in different ways that must look alike.

export interface TrialFrame {
  comp: Composition
  time: number
  compositions?: readonly Composition[]
  assets?: readonly Asset[]
  /** Of the picture; that of the composition unless given. */
  width?: number
}

/**
 * As the program draws it; everything anew and all of it; or in a larger buffer, in which the frame's border is a place
 * like any other.
 */
type DrawingWay = 'usual' | 'withoutShortcuts' | 'withRoom'

/** Draws in premultiplied colour, with all that takes a while to load or to work out. */
export function createFrameTrials(): (frame: TrialFrame, way?: DrawingWay) => Promise<Picture> {
  installSpatialEvaluation()
  installFormulas()
  installEffectCatalogue()
  const engine = createEngineContext(passBench().gl)
  const parts = Object.values(engine.parts) as EnginePart[]
  const { padding } = engine.parts
  const overscan = padding.overscan.bind(padding)
  let room = 0
  padding.overscan = (frame) => {
    const own = overscan(frame)
    if (!own && room === 0) return null
    const { left = 0, top = 0, right = 0, bottom = 0 } = own ?? {}
    return { left: left + room, top: top + room, right: right + room, bottom: bottom + room }
  }

  async function drawOnce({ comp, time, width = comp.width, compositions = [comp], assets = [] }: TrialFrame) {
    const document = reachableDocument(comp, compositions, assets)
    const height = (width * comp.height) / comp.width
    setUpFrame(engine, { comp, document, width, height, mode: 'export', isColorManaged: false })
    for (const part of parts) part.beginFrame?.()
    try {
      await engine.parts.videos.seek(comp, time, { flowCacheOnly: false })
      const steps = evaluatedIn({ compositions, assets }, engine.parts.compositing.composite(comp, time))
      const target = runStepsSync(steps)
      const image = premultiplied(passBench().read(target))
      engine.targets.release(target)
      return image
    } finally {
      for (const part of parts) part.endFrame?.()
      engine.targets.endFrame()
      // Only frames that have ended leave pictures to later ones.
      evictRetainedTextures(engine.gl)
    }
  }

  return async (frame, way = 'usual') => {
    engine.takesShortcuts = way !== 'withoutShortcuts'
    // An even number: GPUs compare neighbours by pairs of pixels.
    room = way === 'withRoom' ? 2 * Math.ceil((frame.width ?? frame.comp.width) / 2) : 0
    for (;;) {
      const image = await drawOnce(frame)
      if (!engine.frameIncomplete && !isCalculatingParticles()) return image
      await new Promise((resolve) => setTimeout(resolve, 10))
    }
  }
}
