import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import { numberParam } from '../../../document/records/number-param.ts'
import { fillUncoveredVertices } from '../../content/puppet/coverage-fill.ts'
import { PUPPET_OVERLAY_MESHES, puppetOverlayVersion } from '../../content/puppet/overlay-meshes.ts'
import { currentPinPlaces, normalizePuppetPins, type PuppetPin } from '../../content/puppet/puppet-pins.ts'
import { PUPPET_DEFAULT_REFINEMENT, solvePuppetMesh } from '../../content/puppet/puppet-solve.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { bufferMatrix } from '../engine/buffer-space.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import { effectSpaceMatrix } from '../engine/layer-space.ts'
import type { MeshDrawing } from './mesh-drawing.ts'
import { mapPlaces } from './mesh-places.ts'
import { type BoundMesh, PuppetMeshes } from './puppet-meshes.ts'

/** Draws layers as their pins bend them. */
export class PuppetRenderer {
  readonly #engine: EngineContext
  readonly #drawing: MeshDrawing
  readonly #meshes: PuppetMeshes
  /** Layers whose meshes this frame has given away. */
  readonly #published = new Set<string>()

  constructor(engine: EngineContext, drawing: MeshDrawing) {
    this.#engine = engine
    this.#drawing = drawing
    this.#meshes = new PuppetMeshes(engine)
  }

  *render(
    picture: RenderTarget,
    effect: EvaluatedEffect,
    job: LayerJob,
    effectIndex: number,
  ): Steps<RenderTarget | null> {
    const { pins } = normalizePuppetPins(effect.params['meshData'])
    const usable = pins.filter(({ restX, restY }) => Number.isFinite(restX) && Number.isFinite(restY))
    if (usable.length === 0) {
      if (PUPPET_OVERLAY_MESHES.delete(job.state.layer.id)) puppetOverlayVersion.bump()
      return null
    }
    const bound = yield* this.#meshes.get(effect, usable, job, effectIndex)
    return bound && (yield* this.#draw(picture, effect, usable, job, bound))
  }

  *#draw(
    picture: RenderTarget,
    { params }: EvaluatedEffect,
    pins: readonly PuppetPin[],
    job: LayerJob,
    { mesh, hold, surface }: BoundMesh,
  ): Steps<RenderTarget | null> {
    const now = currentPinPlaces(pins, params)
    const refinement = numberParam(params, 'refinement', PUPPET_DEFAULT_REFINEMENT)
    const solved = yield* solvePuppetMesh(mesh, hold, now, refinement)
    const places = yield* fillUncoveredVertices(mesh, solved, hold, now)
    const { rest, tris } = surface
    const curved = surface.bend(places)
    const coreTris = mesh.tris.subarray(0, mesh.coreIndexCount)
    this.#publish(job, { verts: curved, rest, tris: coreTris, surfaceTris: tris })
    // Nothing is bent.
    if (places.every((value, index) => value === rest[index])) return null
    const toBuffer = bufferMatrix(this.#engine.scope, effectSpaceMatrix(job))
    const drawn = { rest: mapPlaces(toBuffer, rest), places: mapPlaces(toBuffer, curved), tris }
    return yield* this.#drawing.draw(picture, { ...drawn, coversAll: mesh.coverage !== null })
  }

  /** The editor shows the mesh over the frame: that of the layer itself, at the frame's own time. */
  #publish({ state, time }: LayerJob, mesh: Parameters<typeof PUPPET_OVERLAY_MESHES.set>[1]): void {
    const { publishesMeshes, scope } = this.#engine
    const { id } = state.layer
    const isFirst = !this.#published.has(id)
    if (!publishesMeshes || scope.depth > 0 || !(isFirst || time === scope.compositeTime)) return
    this.#published.add(id)
    const known = PUPPET_OVERLAY_MESHES.get(id)
    if (known?.verts === mesh.verts && known.rest === mesh.rest) return
    PUPPET_OVERLAY_MESHES.set(id, mesh)
    puppetOverlayVersion.bump()
  }

  beginFrame(): void {
    this.#published.clear()
  }

  endFrame(): void {
    if (!this.#engine.publishesMeshes) return
    const gone = [...PUPPET_OVERLAY_MESHES.keys()].filter((layerId) => !this.#published.has(layerId))
    for (const layerId of gone) PUPPET_OVERLAY_MESHES.delete(layerId)
    if (gone.length > 0) puppetOverlayVersion.bump()
  }

  releaseDocument(): void {
    this.#meshes.clear()
  }
}
