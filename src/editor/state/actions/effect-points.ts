import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { isMeshWarpParamId, parseMeshRect } from '../../../document/paths/mesh-warp-grid.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { changeDocumentWithoutUndo } from '../document-commit.ts'
import { findActiveLayer } from '../document-lookups.ts'
import { changeEffect } from '../layer-change.ts'

/** Pins and mesh points are parameters that an effect gets one by one, as they are placed or moved. */
interface EffectPointActions {
  removePuppetPins: (layerId: string, effectId: string, pinIds: readonly string[]) => void
  /** Gives a mesh the area of its layer. That is no edit, so there is no undo step. */
  initMeshWarpRect: (layerId: string, effectId: string, rect: Rect) => void
  ensureMeshWarpParams: (layerId: string, effectId: string, points: readonly { id: string; value: Vec2 }[]) => void
  /** All points, unless some are named. */
  resetMeshWarpPoints: (layerId: string, effectId: string, pointIds?: readonly string[]) => void
}

function removeParams(effect: EffectInstance, isRemoved: (id: string) => boolean) {
  for (const id of Object.keys(effect.params)) if (isRemoved(id)) delete effect.params[id]
}

function removePuppetPins(layerId: string, effectId: string, pinIds: readonly string[]) {
  changeEffect(layerId, effectId, (effect) => {
    removeParams(effect, (id) => pinIds.includes(id))
    const mesh = effect.params['meshData']?.value as { pins?: unknown } | undefined
    const pins = mesh?.pins
    if (!mesh || !Array.isArray(pins)) return
    const kept = pins.filter(({ id }: { id: string }) => !pinIds.includes(id))
    if (kept.length < pins.length) mesh.pins = kept
  })
}

function initMeshWarpRect(layerId: string, effectId: string, rect: Rect) {
  if (!parseMeshRect({ ...rect })) return
  changeDocumentWithoutUndo(({ project }) => {
    const effect = findActiveLayer(project, layerId)?.effects.find(({ id }) => id === effectId)
    if (effect?.effectId !== 'mesh-warp' || parseMeshRect(effect.params['meshData']?.value)) return
    const { x, y, w, h } = rect
    effect.params['meshData'] = staticProperty({ x, y, w, h })
  })
}

export const effectPointActions: EffectPointActions = {
  removePuppetPins,
  initMeshWarpRect,
  ensureMeshWarpParams: (layerId, effectId, points) =>
    changeEffect(layerId, effectId, ({ effectId: kind, params }) => {
      if (kind !== 'mesh-warp') return
      for (const { id, value } of points) {
        if (isMeshWarpParamId(id) && !Object.hasOwn(params, id)) params[id] = staticProperty({ x: value.x, y: value.y })
      }
    }),
  resetMeshWarpPoints: (layerId, effectId, pointIds) =>
    changeEffect(layerId, effectId, (effect) => {
      if (effect.effectId !== 'mesh-warp') return
      removeParams(effect, (id) => isMeshWarpParamId(id) && (pointIds?.includes(id) ?? true))
    }),
}
