/*
 * Shows a note that names the working space while colour management is enabled, and nothing when
 * it is disabled or the project has no such settings.
 */
import { useEditor } from '../../kit/use-editor.ts'
import styles from './effect-card.module.css'

/** In colour-managed projects, where most looks would spoil the picture. */
export function LutHint() {
  const workingSpace = useEditor(({ project: { colorManagement } }) =>
    colorManagement?.enabled ? colorManagement.workingSpace : null,
  )
  if (workingSpace === null) return null
  return (
    <p className={styles.hint}>
      Applied to the working space, {workingSpace}. For a look made for the screen, use OCIO File Transform with its
      Working Space set to sRGB.
    </p>
  )
}
