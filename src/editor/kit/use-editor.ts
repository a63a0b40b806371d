import type { ReadableStore } from '../../base/observable-store.ts'
import { editorStore, type EditorState } from '../state/editor-store.ts'
import { useStore } from './use-store.ts'

const readable: ReadableStore<EditorState> = { get: editorStore.getState, subscribe: editorStore.subscribe }

/**
 * Redraws the component when the selected part of the editor's store changes:
 * `useEditor((state) => state.currentTime)`. Actions are called on `editorStore.getState()`.
 */
export function useEditor<Selected>(select: (state: EditorState) => Selected): Selected {
  return useStore(readable, select)
}
