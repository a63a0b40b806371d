import { createPortal } from 'react-dom'
import styles from './windows.module.css'

/** Dims the editor beneath a modal window, which is to be rendered after it. */
export function ModalBackdrop({ onCancel }: { onCancel: () => void }) {
  return createPortal(<div className={styles.backdrop} aria-hidden onClick={onCancel} />, document.body)
}
