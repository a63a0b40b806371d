import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { useEditor } from '../../kit/use-editor.ts'

let pausedTime: number | null = null

function watchPausedTime() {
  pausedTime = editorStore.getState().currentTime
  editorStore.subscribe(({ isPlaying, currentTime }) => {
    if (!isPlaying) pausedTime = currentTime
  })
}

/** The time at which panels read and edit: the playhead, which they don't follow while it plays. */
export function panelTime(
  { isPlaying, currentTime }: Pick<EditorStoreState, 'isPlaying' | 'currentTime'> = editorStore.getState(),
): number {
  if (pausedTime === null) watchPausedTime()
  return isPlaying ? pausedTime! : currentTime
}

export function useIdleTime(): number {
  return useEditor(panelTime)
}
