import styles from './panel-classes.module.css'

/** A framed card in a panel. */
export const CARD_CLASS = `${styles.card}`
/** The row of a panel's caption, 28 px high. */
export const PANEL_HEADER_CLASS = `${styles.header}`
/** A row of a list, 27 px high; add `rowHighlightClass`. */
export const LIST_ROW_CLASS = `${styles.listRow}`

export function rowHighlightClass(isSelected: boolean): string {
  return `${isSelected ? styles.selectedRow : styles.plainRow}`
}
