import { editorActions, type EditorActions } from './editor-actions.ts'
import type { EditorStoreContract, EditorStoreState } from './editor-store-types.ts'
import { getState, setState, subscribe } from './store-state.ts'

export type EditorState = EditorStoreState & EditorActions

setState(editorActions as Partial<EditorState>)
const initialState = getState() as EditorState

/** The editor's one store. Its actions are members of the state: `editorStore.getState().undo()`. */
export const editorStore: EditorStoreContract<EditorState> = {
  getState: getState as EditorStoreContract<EditorState>['getState'],
  setState: setState as EditorStoreContract<EditorState>['setState'],
  subscribe: subscribe as EditorStoreContract<EditorState>['subscribe'],
  getInitialState: () => initialState,
}

// A text is only edited in place while its layer is selected, whatever ends the selection.
subscribe(({ textEditLayerId, selectedLayerIds }) => {
  if (textEditLayerId !== null && !selectedLayerIds.includes(textEditLayerId)) editorActions.exitTextEdit()
})
