import { TaskList } from '../../base/task-list.ts'
import { editorStore } from '../state/editor-store.ts'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'

const hasBlockingTask = ({ tasks }: ReturnType<typeof TaskList.get>) => tasks.some(({ blocking }) => blocking)

/** Whether a task needs the document to stay as it is: neither panels nor keys change it. */
export const isDocumentInWork = (): boolean => hasBlockingTask(TaskList.get())

/** Whether panels take no input, as something plays or a task needs the document to stay as it is. */
export function isInteractionLocked(): boolean {
  return editorStore.getState().isPlaying || isDocumentInWork()
}

export function useInteractionLocked(): boolean {
  const isPlaying = useEditor((state) => state.isPlaying)
  const isBlocked = useStore(TaskList, hasBlockingTask)
  return isPlaying || isBlocked
}
