import styles from './buttons.module.css'

/** Looks for `<button>`; what a button does stays with its owner. */
export const BUTTON_CLASS = `${styles.button}`
/** A square with one icon. */
export const ICON_BUTTON_CLASS = `${styles.iconButton}`
