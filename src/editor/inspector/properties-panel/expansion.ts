import { createContext, useContext } from 'react'
import { editorStore } from '../../state/editor-store.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'

/** Shows everything open, whatever was stored. */
export const ForceExpandedContext = createContext(false)

function isExpanded(key: string, isOpenAtFirst = true): boolean {
  const expansion = editorStore.getState().project.uiState?.panelExpansion
  return expansion && Object.hasOwn(expansion, key) ? expansion[key]! : isOpenAtFirst
}

/** What a section or group needs to open and close; the project remembers it under the key. */
export function useExpansion(key: string, isOpenAtFirst = true): { open: boolean; onToggle: () => void } {
  const isForced = useContext(ForceExpandedContext)
  const open = useEditor(() => isExpanded(key, isOpenAtFirst))
  return {
    open: isForced || open,
    onToggle: () => {
      if (!isForced) editorStore.getState().setPanelExpansion(key, !isExpanded(key, isOpenAtFirst))
    },
  }
}

/** The key of a section of the panel, or with "fx:" and its id of an effect's card. */
export function sectionKey(layerId: string, section: string): string {
  return `comp:${getActiveComp(editorStore.getState().project)?.id}:layer:${layerId}:${section}`
}

/** The key of something within an effect's card. */
export function effectPartKey(layerId: string, effectId: string, part: string): string {
  return `layer:${layerId}:fx:${effectId}:${part}`
}
