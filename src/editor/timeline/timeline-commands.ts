import { isKeyForOthers } from '../kit/key-events.ts'
import { useEffect, useEffectEvent } from 'react'
import { matchesShortcut } from '../commands/shortcuts.ts'
import { editorStore } from '../state/editor-store.ts'
import { GraphEditorStore } from '../state/graph/graph-editor-store.ts'

/** The two commands whose state is the panel's own. */
export function useTimelineCommands(toggleLinkColumn: () => void) {
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.repeat || isKeyForOthers(event)) return
    if (matchesShortcut(event, 'view.graphEditor')) {
      event.preventDefault()
      GraphEditorStore.toggle()
    } else if (matchesShortcut(event, 'view.linkColumn') && editorStore.getState().textEditLayerId === null) {
      event.preventDefault()
      toggleLinkColumn()
    }
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => takeKey(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])
}
