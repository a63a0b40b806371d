import styles from './title-bar.module.css'

export function TitleBar() {
  return (
    <header className={styles.titleBar}>
      <span className={styles.mark} role="img" aria-label="Quorvel" />
    </header>
  )
}
