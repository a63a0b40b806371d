import { editorStore } from '../../state/editor-store.ts'
import { activeLayers } from './layer-facts.ts'

interface ModifierKeys {
  readonly shiftKey: boolean
  readonly ctrlKey: boolean
  readonly metaKey: boolean
}

/** Shift adds all layers up to this one, counted from the one that was selected last; Ctrl or Cmd adds or removes it. */
export function selectRow(layerId: string, { shiftKey, ctrlKey, metaKey }: ModifierKeys): void {
  const state = editorStore.getState()
  state.setActiveTool('select')
  if (!shiftKey) return state.selectLayers([layerId], ctrlKey || metaKey ? 'toggle' : 'replace')
  const ids = activeLayers(state).map(({ id }) => id)
  const anchor = ids.indexOf(state.selectedLayerIds.at(-1) ?? '')
  if (anchor < 0) return state.selectLayers([layerId])
  const index = ids.indexOf(layerId)
  state.selectLayers(ids.slice(Math.min(anchor, index), Math.max(anchor, index) + 1), 'add')
}
