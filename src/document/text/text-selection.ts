/** In UTF-16 code units of the text as it is stored. An empty one is a caret. */
export interface TextSelection {
  start: number
  end: number
}
