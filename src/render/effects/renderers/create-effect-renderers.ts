import { BlurMapRenderer } from './blur-map-renderer.ts'
import { DistanceToEdgeRenderer } from './distance-to-edge-renderer.ts'
import { GlowRenderer } from './glow-renderer.ts'
import { LensBlurRenderer } from './lens-blur-renderer.ts'
import type { EffectRenderers, PictureRenderer, RendererTools } from './renderer-types.ts'
import { TemporalBlurRenderer } from './temporal-blur-renderer.ts'
import { TuringPatternRenderer } from './turing-pattern-renderer.ts'

/** Every renderer of an engine, each of which makes what it keeps on the GPU when it is first needed. */
export function createEffectRenderers(tools: RendererTools): EffectRenderers & { releaseDocument(): void } {
  const renderers: EffectRenderers = {
    glow: new GlowRenderer(tools),
    distanceToEdge: new DistanceToEdgeRenderer(tools),
    lensBlur: new LensBlurRenderer(tools),
    blurMap: new BlurMapRenderer(tools),
    temporalBlur: new TemporalBlurRenderer(tools),
    turingPattern: new TuringPatternRenderer(tools),
  }
  const all = Object.values(renderers) as PictureRenderer<never>[]
  return { ...renderers, releaseDocument: () => all.forEach((renderer) => renderer.clear()) }
}
