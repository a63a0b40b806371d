/*
 * Works out which properties have their curves plotted, from the project and two lists in the
 * graph editor's store. One hook reads both lists and filters them at render; the other refills
 * the list of selected graphs whenever the editor's selection changes. The lists may hold targets
 * that can't be plotted at the moment, as these are dropped only on reading.
 */
import { useEffect, useMemo } from 'react'
import type { Project } from '../../../document/records/document-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { isSamePropertyRow } from '../../state/selection-records.ts'
import { isGraphKeyframeScope } from '../../state/selection-scope.ts'
import { hasGraph } from '../../state/graph/graph-channels.ts'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'
import { graphTargetsFromSelection } from '../../state/graph/graph-targets.ts'
import type { GraphTarget } from '../../state/graph/graph-types.ts'

/** The properties switched on, then those that are selected; without locked layers and without what has no curves. */
function plottedGraphs(
  project: Project,
  graphs: readonly GraphTarget[],
  selectedGraphs: readonly GraphTarget[],
): GraphTarget[] {
  const comp = getActiveComp(project)
  // A property that is both switched on and selected appears once, at its place among those
  // switched on.
  const added = selectedGraphs.filter((graph) => !graphs.some(({ target }) => isSamePropertyRow(target, graph.target)))
  return [...graphs, ...added].filter(({ target }) => {
    const layer = findLayer(comp, target.layerId)
    return (
      !!layer &&
      !isLayerLockedInComp(layer, comp) &&
      hasGraph(layer, target.path, getPropertyAtPath(layer, target.path))
    )
  })
}

export function usePlottedGraphs(): readonly GraphTarget[] {
  const project = useEditor((state) => state.project)
  const graphs = useStore(GraphEditorStore, (state) => state.graphs)
  const selectedGraphs = useStore(GraphEditorStore, (state) => state.selectedGraphs)
  // The array stays the same object until one of the three changes, so it can serve as a
  // dependency elsewhere.
  return useMemo(() => plottedGraphs(project, graphs, selectedGraphs), [project, graphs, selectedGraphs])
}

const followSelection = () => {
  // Read at the time of the call, since the graph editor may have been opened or closed since the
  // effect ran.
  const all = !GraphEditorStore.get().open
  GraphEditorStore.setSelectedGraphs(graphTargetsFromSelection(editorStore.getState(), all))
}

/** Keeps what the graph editor would plot in step with the selection, but never while the user selects inside it. */
export function useGraphsOfSelection() {
  useEffect(() => {
    if (!GraphEditorStore.get().open && !isGraphKeyframeScope()) followSelection()
    // The subscription's return value becomes the effect's cleanup.
    return editorStore.subscribe((state, previous) => {
      // Another composition has other layers, so its selection is followed at once, whatever the
      // checks below would say.
      if (state.project.activeCompId !== previous.project.activeCompId) return followSelection()
      // While the graph editor is open, a selection that changes together with the project counts
      // as a result of the edit, and the plotted curves stay. While it is closed, such a change is
      // followed.
      const isEdit = state.project !== previous.project && GraphEditorStore.get().open
      const isSelected =
        state.selectedKeyframes !== previous.selectedKeyframes ||
        state.selectedPropertyRows !== previous.selectedPropertyRows
      if (isSelected && !isEdit && !isGraphKeyframeScope()) followSelection()
    })
  }, [])
}
