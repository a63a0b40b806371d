import { APP_NAME, APP_VERSION } from '../../../bridge/app-config.ts'
import styles from './status-bar.module.css'

export function StatusBar() {
  return (
    <footer className={styles.statusBar} aria-label="Status bar">
      <span>
        {APP_NAME} {APP_VERSION}
      </span>
    </footer>
  )
}
