import { useStore } from '../../kit/use-store.ts'
import { TaskList } from '../../../base/task-list.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { FileMenuButton } from './file-menu.tsx'
import { ToolButtons } from './tool-buttons.tsx'
import { ToolOptionsStrip } from './tool-options.tsx'
import styles from './title-bar.module.css'

/** Menu and tools. The window's frame and its buttons are the system's. */
export function TitleBar() {
  const isLocked = useToolsLocked()
  return (
    <header className={styles.titleBar}>
      <FileMenuButton />
      <div className={styles.lockable} inert={isLocked} aria-disabled={isLocked}>
        <ToolButtons />
        <span className={styles.divider} />
        <ToolOptionsStrip />
      </div>
    </header>
  )
}

/** Tools rest while something plays, a task needs the document, or the composition is being cropped. */
function useToolsLocked(): boolean {
  const isBusy = useEditor(({ isPlaying, compCrop }) => isPlaying || compCrop !== null)
  const isBlocked = useStore(TaskList, ({ tasks }) => tasks.some(({ blocking }) => blocking))
  return isBusy || isBlocked
}
