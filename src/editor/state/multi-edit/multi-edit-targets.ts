import type { Layer } from '../../../document/records/layer-types.ts'
import { findActiveLayer, getActiveComp } from '../document-lookups.ts'
import { mapPropertyPath } from '../properties/matching-properties.ts'
import { uneditableLayerIds } from '../selection-cleanup.ts'
import { getState } from '../store-state.ts'
import { runInUndoBatch } from '../undo-history.ts'

// An edit of one of several selected layers reaches all of them that can take it, as one undo step.

/** The layers that an edit of the given one reaches, in the order of the selection. */
export function multiEditTargets(layerId: string): string[] {
  const { project, selectedLayerIds } = getState()
  if (selectedLayerIds.length < 2 || !selectedLayerIds.includes(layerId)) return [layerId]
  const locked = uneditableLayerIds(getActiveComp(project))
  return selectedLayerIds.filter((id) => id === layerId || (findActiveLayer(project, id) !== null && !locked.has(id)))
}

export function multiEditTextTargets(layerId: string): string[] {
  const { project } = getState()
  return multiEditTargets(layerId).filter((id) => findActiveLayer(project, id)?.props.type === 'text')
}

/**
 * Asks `prepare` what the edit means for each layer, as the document stands before it, and then does it all. What
 * `prepare` answers null for is left out.
 */
export function editTargets(
  layerId: string,
  prepare: (target: Layer, edited: Layer) => (() => void) | null | undefined,
): void {
  const { project } = getState()
  const edited = findActiveLayer(project, layerId)
  if (!edited) return
  const edits = multiEditTargets(layerId).flatMap((id) => {
    const target = findActiveLayer(project, id)
    return (target && prepare(target, edited)) ?? []
  })
  runInUndoBatch(() => {
    for (const edit of edits) edit()
  })
}

export function forEachMappedTarget(
  layerId: string,
  path: string,
  edit: (targetId: string, mappedPath: string, target: Layer) => void,
): void {
  editTargets(layerId, (target, edited) => {
    const mapped = mapPropertyPath(edited, path, target)
    return mapped === null ? null : () => edit(target.id, mapped, target)
  })
}
