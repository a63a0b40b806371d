/*
 * Keeps the state of the graph editor in an observable store and exposes it together with the
 * actions that change it. Opening reads the selection from the editor's store and moves the
 * selection scope to the graph; closing moves it back. The list setters compare by content first,
 * so an equal list in a new array does not replace the one that subscribers already hold.
 */
import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { findActiveLayer } from '../document-lookups.ts'
import type { PropertyRowRef } from '../editor-store-types.ts'
import { editorStore } from '../editor-store.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { isSamePropertyRow } from '../selection-records.ts'
import { isGraphKeyframeScope, setSelectionScope } from '../selection-scope.ts'
import { hasGraph } from './graph-channels.ts'
import { graphTargetsFromSelection } from './graph-targets.ts'
import type { GraphTarget, VisibleChannel } from './graph-types.ts'

export interface GraphEditorState {
  /** The graph editor stands in place of the layers' strips. */
  open: boolean
  /** The composition that the visible channels belong to. */
  displayCompId: string | null
  visibleChannels: readonly VisibleChannel[]
  /** Switched on by the user. */
  graphs: readonly GraphTarget[]
  /** Follow the selection. */
  selectedGraphs: readonly GraphTarget[]
  /** Drags snap in time. */
  snapping: boolean
}

interface GraphEditorActions {
  /** For the graph editor's view: which curves it shows. */
  setDisplay: (compId: string | null, channels: readonly VisibleChannel[]) => void
  /** For the timeline panel, which keeps them in step with the selection. */
  setSelectedGraphs: (selectedGraphs: readonly GraphTarget[]) => void
  toggleSnapping: () => void
  clearFocus: () => void
  toggle: () => void
  close: () => void
  /** Adds a property that has curves, or removes it. */
  toggleProperty: (target: PropertyRowRef, label: string) => void
}

/**
 * Order and labels count: the same rows in another order make a different list.
 */
function sameGraphList(a: readonly GraphTarget[], b: readonly GraphTarget[]): boolean {
  return (
    a.length === b.length &&
    a.every(({ target, label }, index) => isSamePropertyRow(target, b[index]!.target) && label === b[index]!.label)
  )
}

function sameChannels(a: readonly VisibleChannel[], b: readonly VisibleChannel[]): boolean {
  const isSame = (one: VisibleChannel, other: VisibleChannel) =>
    isSamePropertyRow(one.target, other.target) && one.channel === other.channel && one.color === other.color
  // The lengths are compared first, so `b[index]` exists for every index of `a`.
  return a.length === b.length && a.every((channel, index) => isSame(channel, b[index]!))
}

const store = createStore<GraphEditorState>({
  open: false,
  displayCompId: null,
  visibleChannels: [],
  graphs: [],
  selectedGraphs: [],
  snapping: false,
})

function setDisplay(displayCompId: string | null, visibleChannels: readonly VisibleChannel[]) {
  const shown = store.get()
  if (shown.displayCompId === displayCompId && sameChannels(shown.visibleChannels, visibleChannels)) return
  store.set({ displayCompId, visibleChannels })
}

function close() {
  // Only a scope that is on the graph's keyframes goes back to the timeline; another scope stays
  // as it is.
  if (isGraphKeyframeScope()) setSelectionScope('keyframes', 'timeline')
  // `graphs` and `snapping` are kept, so the properties switched on by the user are there again at
  // the next opening.
  store.set({ open: false, displayCompId: null, visibleChannels: [] })
}

function toggle() {
  if (store.get().open) return close()
  // `true` takes in every property that the selection touches, so one selected keyframe is enough
  // to show its curve.
  const selectedGraphs = graphTargetsFromSelection(editorStore.getState(), true)
  setSelectionScope('keyframes', 'graph')
  // Both fields go in with one call, so no subscriber sees the editor open with the list from
  // before.
  store.set({ open: true, selectedGraphs })
}

function toggleProperty(target: PropertyRowRef, label: string) {
  const { graphs } = store.get()
  const others = graphs.filter((graph) => !isSamePropertyRow(graph.target, target))
  // A shorter list means that the property was in it. Removal ends here, before any lookup, so a
  // property whose layer no longer exists can still be taken off.
  if (others.length < graphs.length) return store.set({ graphs: others })
  const layer = findActiveLayer(editorStore.getState().project, target.layerId)
  const property = layer && getPropertyAtPath(layer, target.path)
  // Adding needs a layer that is found and a property with curves; otherwise the list stays as it
  // is. The new entry goes last.
  if (hasGraph(layer, target.path, property)) store.set({ graphs: [...graphs, { target, label }] })
}

/** Whether the graph editor is open, and what it plots. Nothing of it is saved. */
export const GraphEditorStore: ReadableStore<GraphEditorState> & GraphEditorActions = {
  get: store.get,
  subscribe: store.subscribe,
  setDisplay,
  setSelectedGraphs(selectedGraphs) {
    if (!sameGraphList(selectedGraphs, store.get().selectedGraphs)) store.set({ selectedGraphs })
  },
  toggleSnapping: () => store.set(({ snapping }) => ({ snapping: !snapping })),
  clearFocus() {
    // An empty list is left alone, since a new empty array would be a change to subscribers
    // without being one.
    if (store.get().graphs.length > 0) store.set({ graphs: [] })
  },
  toggle,
  close,
  toggleProperty,
}
