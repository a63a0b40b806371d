import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { isParamVisible } from '../../../document/effects/parameter-rules.ts'
import { linkedTrackPoint } from '../../../document/evaluation/linked-track-point.ts'
import { isPinnedToTrackers, cornerTrackerRef } from '../../../document/geometry/corner-pin-trackers.ts'
import { overlayMapperForLayer } from '../../../document/layers/overlay-mapper.ts'
import {
  layerPointToSpace,
  pointSpaceOfPath,
  type PointSpace,
  spacePointToLayer,
} from '../../../document/layers/point-spaces.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { lockPointToAxis } from '../../services/viewport-input-state.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import type { BoxDrag } from '../drawing/box-drag.ts'
import { DRAG_THRESHOLD } from '../drawing/point-drags.ts'
import { editableEffects, type LayerEffect } from '../drawing/selected-effects.ts'
import { evaluatedParam, hasModifiers } from './effect-values.ts'

/** A point of an effect that can be moved in the picture. */
export interface EffectPoint extends LayerEffect {
  path: string
  name: string
  /** In the composition. */
  at: Vec2
  /** A tracker or modifiers say where it is. */
  isDriven: boolean
}

/** The points of the selected effects that are seen at the time. */
export function effectPoints(
  comp: Composition,
  project: Project,
  selectedIds: readonly string[],
  time: number,
): EffectPoint[] {
  return editableEffects(comp, selectedIds, time).flatMap((owner) => {
    const { layer, effect } = owner
    const params = EffectRegistry.get(effect.effectId)?.params ?? []
    const mapper = overlayMapperForLayer(comp, layer, time)
    return params.flatMap((param): EffectPoint[] => {
      const path = `effects.${effect.id}.${param.id}`
      const space = spaceOnLayer(layer, path)
      if (!space || !Object.hasOwn(effect.params, param.id) || !isParamVisible(param, effect, params, time)) return []
      const isTracked = isPinnedToTrackers(effect)
      const value = isTracked
        ? trackedCorner(comp, project, owner, param.id, time)
        : evaluatedParam(comp, project, owner, param.id, time)
      const at = isVec2(value) && mapper.toComp(spacePointToLayer(space, value, comp, project, time))
      return at ? [{ ...owner, path, name: param.name, at, isDriven: isTracked || hasModifiers(owner, param.id) }] : []
    })
  })
}

function spaceOnLayer(layer: Layer, path: string): Exclude<PointSpace, { kind: 'comp' | 'parent' }> | null {
  const space = pointSpaceOfPath(layer, path)
  return space === null || space.kind === 'comp' || space.kind === 'parent' ? null : space
}

/** A corner without a tracker stays on the layer's own corner. */
function trackedCorner(
  comp: Composition,
  { compositions, assets }: Project,
  { layer, effect }: LayerEffect,
  cornerId: string,
  time: number,
): PropertyValue {
  const tracker = cornerTrackerRef(effect, cornerId)
  const path = `effects.${effect.id}.${cornerId}`
  const context = { comp, compositions, assets }
  const point = tracker && linkedTrackPoint(context, time, tracker.layerId, tracker.trackerId, layer, path)
  return point ?? { x: 0, y: 0 }
}

export function createEffectPointDrag({ layer: { id: layerId }, path }: EffectPoint, start: Vec2): BoxDrag {
  return {
    threshold: DRAG_THRESHOLD,
    update({ point, shiftKey }) {
      const { project, currentTime } = editorStore.getState()
      const comp = getActiveComp(project)
      const layer = findLayer(comp, layerId)
      const space = layer && spaceOnLayer(layer, path)
      if (!comp || !layer || !space) return {}
      const place = overlayMapperForLayer(comp, layer, currentTime).toLocal(
        shiftKey ? lockPointToAxis(start, point) : point,
      )
      if (!place) return {}
      const value = layerPointToSpace(space, place, comp, project, currentTime)
      writeProperties([{ id: layerId, path, value }], currentTime)
      return {}
    },
  }
}
