import styles from './title-bar.module.css'

/** Tells that there is more when the button is held. */
export function HoldMark() {
  return <span className={styles.holdMark} aria-hidden />
}
