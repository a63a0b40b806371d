import { createMaskEffect, staticProperty } from '../../../document/layers/layer-factory.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { hasPicture } from '../../../document/records/three-d-switch.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp, findLayer, getActiveComp } from '../document-lookups.ts'
import { effectCategory, effectInsertIndex } from '../layers/effect-order.ts'
import { getState, setState } from '../store-state.ts'
import { runInUndoBatch } from '../undo-history.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { effectStackActions } from './effect-stack.ts'

export interface MaskKeyframe {
  id: string
  time: number
  value: PathValue
}

interface MaskActions {
  /** Adds a mask that steps from path to path; answers its id, or "" when the layer or the keyframes don't suit. */
  addAnimatedMaskEffect: (compId: string, layerId: string, keyframes: readonly MaskKeyframe[]) => string
  /** Adds an empty mask and starts drawing it with the pen. */
  addMaskAndDraw: (layerId: string) => void
}

function areMaskTimes(keyframes: readonly MaskKeyframe[], duration: number): boolean {
  const isNext = ({ time }: MaskKeyframe, index: number) =>
    time >= 0 && time < duration && (index === 0 || time > keyframes[index - 1]!.time)
  return keyframes.length > 0 && keyframes.every(isNext)
}

function addAnimatedMaskEffect(compId: string, layerId: string, keyframes: readonly MaskKeyframe[]): string {
  const comp = findComp(getState().project, compId)
  const layer = findLayer(comp, layerId)
  if (!comp || !layer || layer.isNull || isLayerLockedInComp(layer, comp)) return ''
  if ((layer.type !== 'video' && layer.type !== 'precomp') || !areMaskTimes(keyframes, comp.duration)) return ''
  const mask = createMaskEffect()
  mask.params['path'] = {
    value: copyRecord(keyframes[0]!.value),
    keyframes: keyframes.map(({ id, time, value }) => ({ id, time, value: copyRecord(value), easing: 'hold' })),
  }
  mask.params['emptyIsTransparent'] = staticProperty(1)
  changeDocument((draft) => {
    const effects = findLayer(findComp(draft.project, compId), layerId)?.effects
    effects?.splice(effectInsertIndex(plainRecord(effects), effectCategory(mask), effects.length), 0, mask)
    if (compId === draft.project.activeCompId) draft.selectedEffectIds = [mask.id]
  })
  return mask.id
}

function addMaskAndDraw(layerId: string) {
  const comp = getActiveComp(getState().project)
  const layer = findLayer(comp, layerId)
  if (!layer || isLayerLockedInComp(layer, comp) || !hasPicture(layer)) return
  runInUndoBatch(() => {
    const maskId = effectStackActions.addMaskEffect(layerId)
    if (!maskId) return
    const { maskEditPrevTool, activeTool } = getState()
    setState({
      selectedLayerIds: [layerId],
      maskEditPrevTool: maskEditPrevTool ?? activeTool,
      activeTool: 'pen',
      penTarget: { layerId, path: `effects.${maskId}.path` },
      penDrawing: true,
    })
  })
}

export const maskActions: MaskActions = { addAnimatedMaskEffect, addMaskAndDraw }
