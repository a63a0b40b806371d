import { APP_NAME } from '../../../bridge/app-config.ts'
import { useInteractionLocked } from '../../services/interaction-lock.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { FileMenuButton } from './file-menu.tsx'
import { ToolButtons } from './tool-buttons.tsx'
import { ToolOptionsStrip } from './tool-options.tsx'
import styles from './title-bar.module.css'

/** Menu and tools. The window's frame and its buttons are the system's. */
export function TitleBar() {
  const isCropping = useEditor(({ compCrop }) => compCrop !== null)
  const isLocked = useInteractionLocked() || isCropping
  return (
    <header className={styles.titleBar}>
      <h1 className="visually-hidden">{APP_NAME}</h1>
      <FileMenuButton />
      <div className={styles.lockable} inert={isLocked} aria-disabled={isLocked}>
        <ToolButtons />
        <span className={styles.divider} />
        <ToolOptionsStrip />
      </div>
    </header>
  )
}
