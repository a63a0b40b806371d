import { interpolateKeyframes } from '../../document/evaluation/keyframe-interpolation.ts'
import { paintOfSlot } from '../state/actions/paint.ts'
import { findActiveLayer } from '../state/document-lookups.ts'
import type { EditorStoreState } from '../state/editor-store-types.ts'

/** Whether the open paint editor has a gradient, whose handles then have the composition for themselves. */
export function isGradientEdited({ colorEditor, project, currentTime }: EditorStoreState): boolean {
  if (!colorEditor || !('layerId' in colorEditor)) return false
  const layer = findActiveLayer(project, colorEditor.layerId)
  if (!layer) return false
  if ('prop' in colorEditor) {
    const type = paintOfSlot(layer, colorEditor.prop)?.type
    return type === 'linear' || type === 'radial'
  }
  const effect = layer.effects.find(({ id }) => id === colorEditor.paintFx)
  const fillType = effect?.effectId === 'fill' && effect.params['fillType']
  return fillType ? [1, 2].includes(Math.round(Number(interpolateKeyframes(fillType, currentTime)))) : false
}
