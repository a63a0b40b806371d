import { editorActions, type EditorActions } from './editor-actions.ts'
import type { EditorStoreContract, EditorStoreState } from './editor-store-types.ts'
import { getState, setState, subscribe } from './store-state.ts'

export type EditorState = EditorStoreState & EditorActions

const statesWithActions = new WeakMap<EditorStoreState, EditorState>()

/** The same object for the same state. Actions are inherited: copied with every change, they would cost more than it. */
function withActions(state: EditorStoreState): EditorState {
  let found = statesWithActions.get(state)
  if (!found) {
    found = Object.assign(Object.create(editorActions) as EditorState, state)
    statesWithActions.set(state, found)
  }
  return found
}

const initialState = withActions(getState())

/** The editor's one store. Its actions are members of the state: `editorStore.getState().undo()`. */
export const editorStore: EditorStoreContract<EditorState> = {
  getState: () => withActions(getState()),
  setState: setState as EditorStoreContract<EditorState>['setState'],
  subscribe: (listener) => subscribe((state, previous) => listener(withActions(state), withActions(previous))),
  getInitialState: () => initialState,
}

// A text is only edited in place while its layer is selected, whatever ends the selection.
subscribe(({ textEditLayerId, selectedLayerIds }) => {
  if (textEditLayerId !== null && !selectedLayerIds.includes(textEditLayerId)) editorActions.exitTextEdit()
})
