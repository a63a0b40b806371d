/*
 * Turns shortcut command ids into actions on the selection, the playhead and the clipboard.
 * KEY_COMMANDS at the end is an ordered table whose handlers read the editor store when a key is
 * pressed and pass the change on to the store's own actions. Delete, duplicate, copy and cut first
 * go through onSelection, which picks effects, keyframes or layers by the scope last worked in.
 * Time commands need an active composition and do nothing without one. An entry whose isMeant
 * answers false lets a later entry have the key, while a run that answers false leaves it to the
 * browser.
 */
import type { Composition } from '../../document/records/document-types.ts'
import { createHistoryGesture } from '../kit/history-gesture.ts'
import { editorStore, type EditorState } from '../state/editor-store.ts'
import { getEditorClipboard } from '../state/editor-clipboard.ts'
import { isPinnedGroupId } from '../state/properties/pinned-groups.ts'
import { getPropertyAtPath, listLayerKeyframeTimes } from '../state/properties/property-access.ts'
import { getSelectionScope } from '../state/selection-scope.ts'
import { frameEndTime } from '../state/time-functions.ts'
import { runInUndoBatch } from '../state/undo-history.ts'
import {
  activeComp,
  effectOwner,
  keyframeTargets,
  now,
  selectedLayers,
  selectedOrAllLayers,
  unlockedSelectedIds,
} from './command-targets.ts'
import { selectAll } from './select-all.ts'
import type { ShortcutCommandId } from './shortcut-commands.ts'

/**
 * Only a plain false from run gives the key back. A handler that answers nothing has used the key,
 * even if there was nothing for it to change.
 */
export interface KeyCommand {
  /** Tested in this order. */
  ids: readonly ShortcutCommandId[]
  /** While it answers false, the key may be another command. */
  isMeant?: (id: ShortcutCommandId) => boolean
  /** Answers false to leave the key to the browser. */
  run: (id: ShortcutCommandId, event: KeyboardEvent) => boolean | void
}

/**
 * Asks the store at each call, because the command table is built once when the module loads and a
 * state kept from then would be stale.
 */
const actions = () => editorStore.getState()
const hasLayers = () => actions().selectedLayerIds.length > 0

type SelectionKind = 'effects' | 'keyframes' | 'layers'

/** Runs the command on what was worked on last, if anything of it is selected. */
function onSelection(run: Readonly<Record<SelectionKind, (state: EditorState) => void>>): boolean {
  const state = actions()
  const scope = getSelectionScope()
  if (scope !== 'effects' && scope !== 'keyframes' && scope !== 'layers') return false
  // Only the list of the current scope counts. With the scope at 'effects' and no effect selected,
  // the answer is false even while layers are selected, so Delete can't fall through to the
  // layers.
  const selected = { effects: state.selectedEffectIds, keyframes: keyframeTargets(), layers: state.selectedLayerIds }
  if (!selected[scope].length) return false
  run[scope](state)
  return true
}

function removeSelectedEffects({ selectedEffectIds, removeEffect, selectEffects }: EditorState) {
  const owner = effectOwner()
  // Locked effects are left out here and stay on the layer. Without an owner the list is empty,
  // which is what makes the owner!.id in the loop below hold.
  const free = owner?.effects.filter(({ id, locked }) => selectedEffectIds.includes(id) && !locked) ?? []
  // One batch, so that a single undo brings back all the removed effects.
  runInUndoBatch(() => free.forEach(({ id }) => removeEffect(owner!.id, id)))
  // Clears the whole effect selection, including locked effects that were not removed.
  selectEffects([])
}

function withOwner(run: (ownerId: string) => void) {
  const owner = effectOwner()
  if (owner) run(owner.id)
}

function removeSelection() {
  return onSelection({
    effects: removeSelectedEffects,
    keyframes: ({ removeKeyframes }) => removeKeyframes(keyframeTargets()),
    layers: ({ removeLayers }) => {
      // If all selected layers are locked nothing is removed, but onSelection still answers true
      // and the key doesn't reach the browser.
      const free = unlockedSelectedIds()
      if (free.length) removeLayers(free)
    },
  })
}

function duplicateSelection() {
  return onSelection({
    effects: ({ duplicateEffects, selectedEffectIds }) => withOwner((id) => duplicateEffects(id, selectedEffectIds)),
    keyframes: ({ duplicateKeyframesAtPlayhead }) => duplicateKeyframesAtPlayhead(keyframeTargets()),
    layers: ({ duplicateLayers, selectedLayerIds }) => duplicateLayers(selectedLayerIds),
  })
}

function copySelection() {
  return onSelection({
    effects: ({ copyEffects, selectedEffectIds }) => withOwner((id) => copyEffects(id, selectedEffectIds)),
    keyframes: ({ copyKeyframes }) => copyKeyframes(keyframeTargets()),
    layers: ({ copyLayers, selectedLayerIds }) => copyLayers(selectedLayerIds),
  })
}

function cutSelection() {
  return onSelection({
    effects: (state) => {
      // Copying has to come first, as the next step takes the effects off their owner. Both steps
      // use the same state object, so they see the same selected ids.
      withOwner((id) => state.copyEffects(id, state.selectedEffectIds))
      removeSelectedEffects(state)
    },
    keyframes: ({ cutKeyframes }) => cutKeyframes(keyframeTargets()),
    layers: ({ cutLayers }) => {
      // Cutting takes only the unlocked layers, unlike copying, which hands over the whole layer
      // selection.
      const free = unlockedSelectedIds()
      if (free.length) cutLayers(free)
    },
  })
}

function paste() {
  const { pasteKeyframesAtPlayhead, pasteEffects, pasteLayers, selectedLayerIds } = actions()
  // The kind on the clipboard decides, not the selection scope. Effects need a selected layer to
  // land on; whatever is neither of the first two cases goes to pasteLayers.
  const kind = getEditorClipboard()?.kind
  if (kind === 'keyframes') pasteKeyframesAtPlayhead()
  else if (kind === 'effects' && selectedLayerIds.length) pasteEffects(selectedLayerIds)
  else pasteLayers()
}

/** Controls for which Enter means something of their own. */
const OWNERS_OF_ENTER = 'button, [role="combobox"], [role="menu"], [role="treeitem"], [role="tab"]'

export function usesEnter(target: EventTarget | null): boolean {
  // closest also looks at the element itself and its ancestors, so an icon inside a button counts
  // as the button. A null target, or one that isn't an element, answers false.
  return target instanceof Element && target.closest(OWNERS_OF_ENTER) !== null
}

function rename({ key, target }: KeyboardEvent): boolean {
  // Only Enter is given up to the control. Another key bound to renaming works there too.
  if (key === 'Enter' && usesEnter(target)) return false
  const { selectedEffectIds, selectedLayerIds, startRename } = actions()
  const scope = getSelectionScope()
  // Takes the first selected effect that isn't a pinned group. The value is false outside the
  // effects scope and undefined if only pinned groups are selected; both skip the first branch
  // below.
  const effectId = scope === 'effects' && selectedEffectIds.find((id) => !isPinnedGroupId(id))
  const [layerId] = selectedLayerIds
  if (effectId) startRename('effect', effectId)
  else if (scope === 'layers' && layerId !== undefined) startRename('layer', layerId)
  else return false
  return true
}

function addMarkers(isForComp: boolean) {
  const { addMarker } = actions()
  // An empty list has two causes: the command is for the composition, or no unlocked layer is
  // selected. Either way the marker goes to the composition.
  const owners = isForComp ? [] : unlockedSelectedIds()
  const comp = activeComp()
  // Several layers get their markers in one undo step.
  if (owners.length) runInUndoBatch(() => owners.forEach((layerId) => addMarker({ kind: 'layer', layerId }, now())))
  else if (comp) addMarker({ kind: 'comp', compId: comp.id }, now())
}

/** The nearest of the times before or after the playhead, more than half a frame away. */
function jumpToNeighbour(times: readonly number[], isForward: boolean) {
  const comp = activeComp()
  if (!comp) return
  // Keeps a jump from landing on the frame it started from when times differ by rounding. At 25
  // fps the margin is 0.02 s, so from 1 s a marker at 1.01 is passed over and one at 1.04 is
  // taken.
  const margin = 0.5 / comp.fps
  const present = now()
  let nearest = isForward ? Infinity : -Infinity
  for (const time of times) {
    if (isForward ? time > present + margin && time < nearest : time < present - margin && time > nearest)
      nearest = time
  }
  // Without a neighbour the value is still infinite and the playhead stays put. Times outside the
  // composition are pulled to its start or end.
  if (Number.isFinite(nearest)) actions().setTime(Math.min(Math.max(0, nearest), comp.duration))
}

/**
 * The list is neither sorted nor free of duplicates, which is fine for jumpToNeighbour as it looks
 * through all of it. A missing composition or an owner without markers adds nothing.
 */
const markerTimes = () =>
  [activeComp(), ...selectedOrAllLayers()].flatMap((owner) => owner?.markers?.map(({ time }) => time) ?? [])

/**
 * An id missing from this table matters as well: reveal and its isMeant take it for
 * 'layers.keyframes' or 'layers.collapse'. A property added here becomes a command of the table
 * below too.
 */
const REVEALED_PATHS: Partial<Record<ShortcutCommandId, string>> = {
  'layers.position': 'transform.position',
  'layers.scale': 'transform.scale',
  'layers.rotation': 'transform.rotation',
  'layers.anchor': 'transform.anchor',
  'layers.opacity': 'transform.opacity',
}

function reveal(id: ShortcutCommandId): boolean {
  const { revealProperties, revealAnimated, collapseLayers } = actions()
  const path = REVEALED_PATHS[id]
  if (!path) {
    const layerIds = selectedOrAllLayers().map((layer) => layer.id)
    if (id === 'layers.collapse') collapseLayers(layerIds)
    else revealAnimated(layerIds)
    return true
  }
  // Only layers where the property has keyframes or modifiers are opened. If there is none, the
  // answer is false and the browser gets the key.
  const animated = selectedLayers().filter((layer) => {
    const property = getPropertyAtPath(layer, path)
    return property && (property.keyframes.length > 0 || (property.modifiers?.length ?? 0) > 0)
  })
  if (animated.length)
    revealProperties(
      animated.map((layer) => layer.id),
      [path],
    )
  return animated.length > 0
}

function jumpToLayerEdge(isStart: boolean) {
  const layers = selectedLayers()
  const comp = activeComp()
  if (!comp || !layers.length) return
  const start = Math.min(...layers.map(({ inPoint }) => inPoint))
  const end = Math.max(...layers.map(({ outPoint }) => outPoint))
  // The out point is the moment after the last frame, so the jump goes one frame back: an end of 5
  // s at 25 fps gives 4.96 s.
  actions().setTime(isStart ? start : end - 1 / comp.fps)
}

/** Layers are trimmed and moved so that the frame at the playhead is their first or last one. */
function changeLayerBounds(id: ShortcutCommandId) {
  const { selectedLayerIds, trimLayersToTime, moveLayerBoundsToTime } = actions()
  const edge = id === 'timeline.inPoint' || id === 'timeline.moveIn' ? 'in' : 'out'
  // An out edge is put at the end of the playhead's frame, not its start, or that frame would be
  // cut off. The fallback of 1 only serves when there is no composition.
  const time = edge === 'in' ? now() : frameEndTime(now(), activeComp()?.fps ?? 1)
  const change = id === 'timeline.inPoint' || id === 'timeline.outPoint' ? trimLayersToTime : moveLayerBoundsToTime
  change(selectedLayerIds, edge, time)
}

/**
 * Gives back a handler instead of running it. Entries that need the id or the event build one
 * inside their own run and call it at once, hence the extra pair of brackets there.
 */
const onComp = (run: (comp: Composition, state: EditorState) => void) => () => {
  const comp = activeComp()
  if (comp) run(comp, actions())
}

const STACK_MOVES = {
  'layers.bringForward': 'forward',
  'layers.sendBackward': 'backward',
  'layers.bringToFront': 'front',
  'layers.sendToBack': 'back',
} as const

/**
 * Steps as x and y, with y growing downwards, so up is −1.
 */
const NUDGES = {
  'layers.nudgeLeft': [-1, 0],
  'layers.nudgeRight': [1, 0],
  'layers.nudgeUp': [0, -1],
  'layers.nudgeDown': [0, 1],
} as const

/** All steps of a held arrow key are one undo step. */
const nudging = createHistoryGesture({ onBlur: true, onKeyUp: true })

const EASINGS = {
  'keyframes.easyEase': 'easy-ease',
  'keyframes.easeIn': 'ease-in',
  'keyframes.easeOut': 'ease-out',
} as const

/**
 * Shared by the frame steps and the nudges: with Shift held, ten frames or ten units instead of
 * one.
 */
const stepOf = ({ shiftKey }: KeyboardEvent) => (shiftKey ? 10 : 1)

/** The keys of a table whose values belong to the commands. */
function idsOf<Id extends ShortcutCommandId>(table: Readonly<Record<Id, unknown>>): Id[] {
  // Object.keys is typed as plain strings. The cast holds as long as the table has no keys beyond
  // those in its type.
  return Object.keys(table) as Id[]
}

/** What keys do to the selection and the playhead. A key is the first of these that it matches and that is meant. */
export const KEY_COMMANDS: readonly KeyCommand[] = [
  {
    ids: ['layers.precompose'],
    run: () => {
      if (hasLayers()) actions().openPrecomposeDialog(actions().selectedLayerIds)
    },
  },
  { ids: ['edit.delete'], run: removeSelection },
  {
    ids: idsOf(EASINGS),
    // Without selected keyframes these keys are free for a later entry.
    isMeant: () => keyframeTargets().length > 0,
    run: (id) => actions().applyEasingPreset(keyframeTargets(), EASINGS[id as keyof typeof EASINGS]),
  },
  { ids: ['markers.add', 'markers.addComp'], run: (id) => addMarkers(id === 'markers.addComp') },
  { ids: ['markers.prev', 'markers.next'], run: (id) => jumpToNeighbour(markerTimes(), id === 'markers.next') },
  {
    ids: ['timeline.split'],
    run: () => {
      if (hasLayers()) actions().splitLayers(actions().selectedLayerIds, now())
    },
  },
  { ids: ['edit.duplicate'], run: duplicateSelection },
  { ids: ['edit.copy'], run: copySelection },
  { ids: ['edit.cut'], run: cutSelection },
  { ids: ['edit.paste'], run: paste },
  { ids: ['edit.selectAll', 'edit.selectInverse'], run: (id) => selectAll(id === 'edit.selectInverse') },
  { ids: ['edit.rename'], run: (_id, event) => rename(event) },
  {
    ids: [...idsOf(REVEALED_PATHS as Record<ShortcutCommandId, string>), 'layers.keyframes', 'layers.collapse'],
    // The ids with a property path need a selected layer; the other two are meant even without
    // one.
    isMeant: (id) => hasLayers() || !REVEALED_PATHS[id],
    run: reveal,
  },
  {
    ids: ['playback.frameForward', 'playback.frameBack'],
    run: (id, event) => {
      const frames = id === 'playback.frameForward' ? stepOf(event) : -stepOf(event)
      // Frames become seconds here: ten frames at 25 fps move the playhead by 0.4 s.
      onComp(({ fps }, { setTime }) => setTime(now() + frames / fps))()
    },
  },
  {
    ids: ['playback.start', 'playback.end'],
    run: (id) => onComp(({ duration }, { setTime }) => setTime(id === 'playback.start' ? 0 : duration))(),
  },
  {
    ids: ['playback.prevKeyframe', 'playback.nextKeyframe'],
    run: (id) => jumpToNeighbour(selectedOrAllLayers().flatMap(listLayerKeyframeTimes), id === 'playback.nextKeyframe'),
  },
  {
    ids: ['layers.jumpIn', 'layers.jumpOut'],
    isMeant: hasLayers,
    run: (id) => jumpToLayerEdge(id === 'layers.jumpIn'),
  },
  { ids: ['timeline.workStart'], run: onComp(({ id }, { setWorkAreaStart }) => setWorkAreaStart(id, now())) },
  {
    ids: ['timeline.workEnd'],
    run: onComp(({ id, fps }, { setWorkAreaEnd }) => setWorkAreaEnd(id, frameEndTime(now(), fps))),
  },
  { ids: ['timeline.workClear'], run: onComp(({ id }, { setWorkArea }) => setWorkArea(id, null)) },
  { ids: ['timeline.trimComp'], run: onComp(({ id }, { trimCompToWorkArea }) => trimCompToWorkArea(id)) },
  {
    ids: ['timeline.inPoint', 'timeline.outPoint', 'timeline.moveIn', 'timeline.moveOut'],
    isMeant: hasLayers,
    run: changeLayerBounds,
  },
  {
    ids: idsOf(STACK_MOVES),
    isMeant: hasLayers,
    run: (id) => actions().moveLayersInStack(actions().selectedLayerIds, STACK_MOVES[id as keyof typeof STACK_MOVES]),
  },
  {
    ids: idsOf(NUDGES),
    // Selected layers aren't enough. If effects or keyframes were worked on last, an arrow key may
    // mean another command.
    isMeant: () => hasLayers() && getSelectionScope() === 'layers',
    run: (id, event) => {
      const [x, y] = NUDGES[id as keyof typeof NUDGES]
      // Has to be open before the layers move, so that this step belongs to the gesture.
      nudging.open()
      // Shift with the left arrow gives −1 × 10 = −10 across and 0 × 10 = 0 down.
      actions().nudgeLayers(actions().selectedLayerIds, x * stepOf(event), y * stepOf(event), now())
    },
  },
]
