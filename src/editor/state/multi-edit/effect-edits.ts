import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import type { EffectInstance, Layer, OpticalFlowProps } from '../../../document/records/layer-types.ts'
import { effectResetActions } from '../actions/effect-reset.ts'
import { effectStackActions } from '../actions/effect-stack.ts'
import { effectActions } from '../actions/effects.ts'
import { updateLayer } from '../actions/layer-update.ts'
import { propertyValueActions } from '../actions/property-values.ts'
import { getActiveComp } from '../document-lookups.ts'
import { matchingEffect, matchingEffectIds } from '../properties/matching-properties.ts'
import { pinnedGroupId } from '../properties/pinned-groups.ts'
import { getState } from '../store-state.ts'
import { runInUndoBatch } from '../undo-history.ts'
import { editTargets } from './multi-edit-targets.ts'

/** Calls `edit` with the effect, and with those on the other layers that answer it and aren't locked. */
function editMatches(
  layerId: string,
  effectId: string,
  edit: (targetId: string, match: EffectInstance) => void,
  isMeant: (match: EffectInstance, effect: EffectInstance) => boolean = (match) => !match.locked,
) {
  editTargets(layerId, (target, edited) => {
    const effect = edited.effects.find(({ id }) => id === effectId)
    const match = matchingEffect(edited, effectId, target)
    return effect && match && isMeant(match, effect) ? () => edit(target.id, match) : null
  })
}

export function removeEffectOnSelection(layerId: string, effectId: string): void {
  editMatches(layerId, effectId, (targetId, { id }) => effectStackActions.removeEffect(targetId, id))
}

export function duplicateEffectsOnSelection(layerId: string, effectIds: readonly string[]): void {
  const duplicate = (isEdited: boolean) =>
    editTargets(layerId, (target, edited) => {
      const ids = matchingEffectIds(edited, effectIds, target).filter((id) => !id.startsWith('pinned:'))
      if ((target === edited) !== isEdited || ids.length === 0) return null
      return () => effectActions.duplicateEffects(target.id, ids)
    })
  runInUndoBatch(() => {
    duplicate(false)
    // Last, so that the copies on the edited layer are the selected ones.
    duplicate(true)
  })
}

export function resetEffectsOnSelection(layerId: string, ids: readonly string[]): void {
  editTargets(layerId, (target, edited) => {
    const matches = matchingEffectIds(edited, ids, target)
    return matches.length > 0 ? () => effectResetActions.resetEffects(target.id, matches) : null
  })
}

export function setEffectLabelColorOnSelection(layerId: string, effectIds: readonly string[], color: string): void {
  editTargets(layerId, (target, edited) => () => {
    for (const effectId of effectIds) {
      const match = matchingEffect(edited, effectId, target)
      if (match) effectStackActions.setEffectLabelColor(target.id, match.id, color)
    }
  })
}

export function renameEffectOnSelection(layerId: string, effectId: string, name: string): void {
  editMatches(layerId, effectId, (targetId, { id }) => effectStackActions.renameEffect(targetId, id, name))
}

const OPTICAL_FLOW = pinnedGroupId('optical-flow')

function opticalFlowOf({ props }: Layer): OpticalFlowProps | undefined {
  return props.type === 'video' ? props.video.opticalFlow : undefined
}

function toggleOpticalFlow(layerId: string) {
  const { project, currentTime } = getState()
  const context = makeEvaluationContext(getActiveComp(project)!)
  const isOn = (flow: OpticalFlowProps) => evaluateProperty(flow.enabled, currentTime, context) >= 0.5
  editTargets(layerId, (target, edited) => {
    const [flow, own] = [opticalFlowOf(edited), opticalFlowOf(target)]
    if (!flow || !own || flow.locked || own.locked || isOn(own) !== isOn(flow)) return null
    const value = isOn(flow) ? 0 : 1
    return () => propertyValueActions.setPropertyValue(target.id, 'props.video.opticalFlow.enabled', value, currentTime)
  })
}

function toggleOpticalFlowLock(layerId: string) {
  editTargets(layerId, (target, edited) => {
    const [flow, own] = [opticalFlowOf(edited), opticalFlowOf(target)]
    if (!flow || !own || Boolean(own.locked) !== Boolean(flow.locked)) return null
    return () =>
      updateLayer(target.id, (layer) => {
        opticalFlowOf(layer)!.locked = !flow.locked
      })
  })
}

/** All end up switched on, or all off. Takes the id of the pinned group of optical flow as well. */
export function toggleEffectOnSelection(layerId: string, effectId: string): void {
  if (effectId === OPTICAL_FLOW) return toggleOpticalFlow(layerId)
  editMatches(
    layerId,
    effectId,
    (targetId, { id }) => effectStackActions.toggleEffect(targetId, id),
    (match, effect) => !match.locked && match.enabled === effect.enabled,
  )
}

export function toggleEffectLockOnSelection(layerId: string, effectId: string): void {
  if (effectId === OPTICAL_FLOW) return toggleOpticalFlowLock(layerId)
  editMatches(
    layerId,
    effectId,
    (targetId, { id }) => effectStackActions.toggleEffectLock(targetId, id),
    (match, effect) => Boolean(match.locked) === Boolean(effect.locked),
  )
}

/** `index` is the place among the effects that stay. On other layers, the effect that stands there decides. */
export function reorderEffectsOnSelection(layerId: string, movedIds: readonly string[], index: number): void {
  editTargets(layerId, (target, edited) => {
    const ids = matchingEffectIds(edited, movedIds, target)
    if (ids.length === 0) return null
    const anchor = edited.effects.filter(({ id }) => !movedIds.includes(id))[index]
    const rest = target.effects.filter(({ id }) => !ids.includes(id))
    const match = anchor && matchingEffect(edited, anchor.id, target)
    const place = match ? rest.indexOf(match) : anchor ? -1 : rest.length
    return () => effectActions.reorderEffects(target.id, ids, place < 0 ? Math.min(index, rest.length) : place)
  })
}
