import { useEditor } from '../../kit/use-editor.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import type { DockPanelId } from '../../state/dock/dock-panels.ts'
import { PanelRegistry } from './panel-registry.ts'

/** The Layer panel is named after the one selected layer. */
function panelLabel(panel: DockPanelId, { selectedLayerIds, project }: EditorState): string {
  const { label } = PanelRegistry[panel]
  const [layerId, ...others] = selectedLayerIds
  if (panel !== 'layer' || layerId === undefined || others.length) return label
  const comp = getActiveComp(project)
  return (comp && findLayer(comp, layerId)?.name) || label
}

export function usePanelLabel(panel: DockPanelId): string {
  return useEditor((state) => panelLabel(panel, state))
}
