import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { applyAffine2D, invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { isLayerActiveAt, isLayerDrawn } from '../../../document/geometry/draw-rules.ts'
import { drawnMatrix2D } from '../../../document/layers/layer-placement.ts'
import { layerOverlayMapper, type OverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import type { EditorStoreState, PropertyRowRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'

/** The path that the pen edits, at the playhead. */
export interface ResolvedPenTarget {
  layer: Layer
  /** Its property path. */
  path: string
  /** By its keyframes, without modifiers. */
  value: PathValue
  /** From the layer's pixels to the composition's. */
  matrix: Affine2D
  inv: Affine2D | null
  /** The same, as a camera sees the layer. */
  plane: OverlayMapper
  animated: boolean
}

export function pathPointToComp({ plane }: Pick<ResolvedPenTarget, 'plane'>, point: Vec2): Vec2 | null {
  return plane.toComp(point)
}

/** Null beside the plane of a layer that is seen in perspective. */
export function compPointToPath({ plane, inv }: Pick<ResolvedPenTarget, 'plane' | 'inv'>, point: Vec2): Vec2 | null {
  if (plane.projected) return plane.toLocal(point)
  return inv ? applyAffine2D(inv, point) : point
}

/** What decides which path the pen edits. */
type PenTargetState = Pick<
  EditorStoreState,
  'project' | 'currentTime' | 'penTarget' | 'penDrawing' | 'selectedLayerIds' | 'selectedEffectIds'
>

/** Null while there is no path to edit, or none in sight. Components pass what they have selected of the state. */
export function resolvePenTarget(state: PenTargetState = editorStore.getState()): ResolvedPenTarget | null {
  const { project, currentTime: time } = state
  const comp = getActiveComp(project)
  const ref = penTargetRef(state)
  const layer = ref && findLayer(comp, ref.layerId)
  if (!comp || !layer || !isLayerDrawn(layer, comp) || !isLayerActiveAt(layer, time)) return null
  const property = getPropertyAtPath(layer, ref.path)
  const value = property && (interpolateKeyframes(property, time) as Partial<PathValue>)
  if (!Array.isArray(value?.vertices)) return null
  const matrix = drawnMatrix2D(comp, layer, time)
  return {
    layer,
    path: ref.path,
    value: value as PathValue,
    matrix,
    inv: invertAffine2D(matrix),
    plane: layerOverlayMapper(comp, layer, time, matrix),
    animated: property!.keyframes.length > 0,
  }
}

/** The chosen path, else that of the one selected layer: its own, or its last selected mask. */
function penTargetRef(state: PenTargetState): PropertyRowRef | null {
  const { project, penTarget, penDrawing, selectedLayerIds, selectedEffectIds } = state
  if (penTarget) return penDrawing || selectedLayerIds.includes(penTarget.layerId) ? penTarget : null
  const [layerId] = selectedLayerIds
  const layer = selectedLayerIds.length === 1 ? findLayer(getActiveComp(project), layerId!) : null
  if (!layer) return null
  const { props, effects } = layer
  if (props.type === 'shape' && props.shape.kind === 'path' && props.shape.path) {
    return { layerId: layer.id, path: 'props.shape.path' }
  }
  const mask = effects.findLast(({ id, effectId }) => effectId === 'mask' && selectedEffectIds.includes(id))
  return mask ? { layerId: layer.id, path: `effects.${mask.id}.path` } : null
}
