/*
 * Translates between what is selected or plotted and the properties behind it. Both exported
 * functions first reduce their input to one entry per property, keyed by layer and path, then look
 * each up in the active composition and drop what is missing or has no curves. One yields labelled
 * targets for the graph, the other references to the keyframes.
 */
import type { Project } from '../../../document/records/document-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { findLayer, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState, KeyframeRef, PropertyRowRef } from '../editor-store-types.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { propertyRowKey } from '../selection-records.ts'
import { hasGraph } from './graph-channels.ts'
import type { GraphTarget, VisibleChannel } from './graph-types.ts'
import { groupByProperty } from '../properties/keyframe-refs.ts'

type Selection = Pick<EditorStoreState, 'project' | 'selectedKeyframes' | 'selectedPropertyRows'>

/**
 * What the selection holds of one property: its row, some of its keyframes, or both.
 */
interface Candidate {
  target: PropertyRowRef
  isRow: boolean
  keyIds: Set<string>
}

/** Selections may hold a hundred thousand keyframes, those of a property in a row. */
function candidatesOf({ selectedKeyframes, selectedPropertyRows }: Selection): Iterable<Candidate> {
  const candidates = new Map<string, Candidate>()
  // Finds the entry of a property or creates it. Setting an existing key again keeps its place in
  // the map, so the order is that of first mention.
  const at = ({ layerId, path }: PropertyRowRef): Candidate => {
    const key = propertyRowKey(layerId, path)
    const candidate = candidates.get(key) ?? { target: { layerId, path }, isRow: false, keyIds: new Set<string>() }
    candidates.set(key, candidate)
    return candidate
  }
  // Keyframes come before rows, so properties with selected keyframes lead the result; a row then
  // only sets the flag on an entry that exists.
  for (const group of groupByProperty(selectedKeyframes)) at(group).keyIds = group.ids
  for (const row of selectedPropertyRows) at(row).isRow = true
  return candidates.values()
}

/** With `all`, every property that the selection touches; else those selected as a whole. */
export function graphTargetsFromSelection(state: Selection, all: boolean): GraphTarget[] {
  const comp = getActiveComp(state.project)
  return [...candidatesOf(state)].flatMap(({ target, isRow, keyIds }) => {
    const layer = findLayer(comp, target.layerId)
    const property = layer && getPropertyAtPath(layer, target.path)
    if (!property || !hasGraph(layer, target.path, property)) return []
    const { keyframes } = property
    // With keyframes a and b, selecting only a is not whole, a and b is. The length check is
    // needed because `every` is true for an empty list.
    const isWhole = isRow || (keyframes.length > 0 && keyframes.every(({ id }) => keyIds.has(id)))
    return all || isWhole ? { target, label: labelOfPath(target.path) } : []
  })
}

/** "Stroke Width" for "props.shape.strokeWidth". */
function labelOfPath(path: string): string {
  // Without a dot `lastIndexOf` gives -1, so the slice starts at 0 and takes the whole path.
  const words = path.slice(path.lastIndexOf('.') + 1).replace(/([a-z\d])([A-Z])/g, '$1 $2')
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** The keyframes of plotted properties that can be edited. */
export function graphKeyframeRefs(
  project: Project,
  channels: readonly Pick<VisibleChannel, 'target'>[],
): KeyframeRef[] {
  const comp = getActiveComp(project)
  // The x and y curves of one position share a key, so its keyframes are listed once.
  const targets = new Map(channels.map(({ target }) => [propertyRowKey(target.layerId, target.path), target]))
  return [...targets.values()].flatMap(({ layerId, path }) => {
    const layer = findLayer(comp, layerId)
    const property = layer && getPropertyAtPath(layer, path)
    // Keyframes of locked layers are left out here, though their curves may be plotted.
    if (!layer || !property || isLayerLockedInComp(layer, comp) || !hasGraph(layer, path, property)) return []
    return property.keyframes.map(({ id }) => ({ layerId, path, kfId: id }))
  })
}
