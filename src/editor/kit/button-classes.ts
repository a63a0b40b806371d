import styles from './buttons.module.css'

/** Looks for `<button>`; what a button does stays with its owner. */
export const BUTTON_CLASS = `${styles.button}`
export const PRIMARY_BUTTON_CLASS = `${styles.button} ${styles.primary}`
export const DANGER_BUTTON_CLASS = `${styles.button} ${styles.danger}`
/** A square with one icon. */
export const ICON_BUTTON_CLASS = `${styles.iconButton}`
