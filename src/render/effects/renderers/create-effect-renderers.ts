import type { EffectRenderers, PictureRenderer, RendererTools } from './renderer-types.ts'

/** Every renderer of an engine, each of which makes what it keeps on the GPU when it is first needed. */
export function createEffectRenderers(_tools: RendererTools): EffectRenderers & { releaseDocument(): void } {
  const renderers: EffectRenderers = {
    glow: null,
    distanceToEdge: null,
    lensBlur: null,
    blurMap: null,
    temporalBlur: null,
    turingPattern: null,
  }
  const all = Object.values(renderers) as (PictureRenderer<never> | null)[]
  return { ...renderers, releaseDocument: () => all.forEach((renderer) => renderer?.clear()) }
}
