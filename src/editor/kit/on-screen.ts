import { createContext, useCallback, useContext, useState, useSyncExternalStore } from 'react'
import { editorStore, type EditorState } from '../state/editor-store.ts'

/** Whether the surrounding row of a long panel is in view. Rows that are not neither follow the store nor draw. */
export const OnScreenContext = createContext(true)

export function useOnScreen(): boolean {
  return useContext(OnScreenContext)
}

type IsSame<Selected> = (a: Selected, b: Selected) => boolean

function createLastValue<Selected>(isSame: IsSame<Selected>) {
  let last: { value: Selected } | null = null
  return {
    read(select: (state: EditorState) => Selected, isFollowing: boolean): Selected {
      if (last && !isFollowing) return last.value
      const value = select(editorStore.getState())
      if (!last || !isSame(last.value, value)) last = { value }
      return last.value
    },
  }
}

/**
 * As `useEditor`, but out of view it keeps the value that it had last. With `isLive` it follows the store wherever the
 * row is. With `isSame` the selector may build its answer: one that counts as the same redraws nothing.
 */
export function useStoreWhenOnScreen<Selected>(
  select: (state: EditorState) => Selected,
  isLive = false,
  isSame: IsSame<Selected> = Object.is,
): Selected {
  const isFollowing = useOnScreen() || isLive
  const [last] = useState(() => createLastValue(isSame))
  const subscribe = useCallback(
    (listener: () => void) => (isFollowing ? editorStore.subscribe(listener) : () => {}),
    [isFollowing],
  )
  return useSyncExternalStore(subscribe, () => last.read(select, isFollowing))
}
