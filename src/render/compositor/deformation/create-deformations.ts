import type { EngineContext } from '../engine/engine-context.ts'
import type { Deformations } from '../engine/engine-parts.ts'
import { MeshDrawing } from './mesh-drawing.ts'
import { createMeshWarp } from './mesh-warp.ts'
import { PuppetRenderer } from './puppet-renderer.ts'

export function createDeformations(engine: EngineContext): Deformations {
  const drawing = new MeshDrawing(engine)
  const puppets = new PuppetRenderer(engine, drawing)
  return {
    puppet: (picture, effect, job, effectIndex) => puppets.render(picture, effect, job, effectIndex),
    meshWarp: createMeshWarp(engine, drawing),
    beginFrame: () => puppets.beginFrame(),
    endFrame: () => puppets.endFrame(),
    releaseDocument: () => puppets.releaseDocument(),
    destroy: () => drawing.destroy(),
  }
}
