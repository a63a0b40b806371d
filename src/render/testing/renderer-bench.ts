import { runStepsSync, type Steps } from '../../base/cooperative-tasks.ts'
import type { RendererTools } from '../effects/renderers/renderer-types.ts'
import type { RenderTarget, TargetFormat } from '../gpu/gpu-types.ts'
import { ScratchTargets } from '../gpu/scratch-targets.ts'
import { passBench, type Picture } from './pass-bench.ts'

interface RendererBench {
  tools: RendererTools
  upload: (image: Picture) => RenderTarget
  /** Runs a renderer to its end. Null when it leaves the picture as it is; fails when it keeps a target. */
  draw: (steps: Steps<RenderTarget | null>) => Picture | null
}

/** For the multi-pass renderers, without an engine around them. */
export function rendererBench(format: TargetFormat = 'rgba8'): RendererBench {
  const { gl, pass, read, upload } = passBench()
  const targets = new ScratchTargets(gl)
  targets.format = format
  return {
    tools: { gl, pass, targets },
    upload: (image) => upload(image, format),
    draw: (steps) => {
      const result = runStepsSync(steps)
      const image = result && read(result)
      targets.release(result)
      if (targets.usedCount > 0) throw new Error(`${targets.usedCount} targets were not released`)
      return image
    },
  }
}
