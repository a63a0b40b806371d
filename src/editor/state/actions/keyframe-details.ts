import { changeLayer } from '../layer-change.ts'
import { getPropertyAtPath, sortKeyframes } from '../properties/property-access.ts'

export interface KeyframeDetailActions {
  /** Moves one keyframe, without rounding the time and whatever lies there. */
  moveKeyframe: (layerId: string, path: string, kfId: string, time: number) => void
  removeModifier: (layerId: string, path: string, modifierId: string) => void
}

export const keyframeDetailActions: KeyframeDetailActions = {
  moveKeyframe: (layerId, path, kfId, time) =>
    changeLayer(layerId, (layer) => {
      const property = getPropertyAtPath(layer, path)
      const key = property?.keyframes.find(({ id }) => id === kfId)
      if (!property || !key || !Number.isFinite(time) || key.time === time) return
      key.time = time
      sortKeyframes(property.keyframes)
    }),
  removeModifier: (layerId, path, modifierId) =>
    changeLayer(layerId, (layer) => {
      const property = getPropertyAtPath(layer, path)
      const rest = property?.modifiers?.filter(({ id }) => id !== modifierId)
      if (!property || !rest || rest.length === property.modifiers?.length) return
      if (rest.length > 0) property.modifiers = rest
      else delete property.modifiers
    }),
}
