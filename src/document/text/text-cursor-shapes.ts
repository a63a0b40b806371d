/** The typewriter's cursors; effects store the place in this list. */
export const TEXT_CURSOR_SHAPES = [
  'Line',
  'Block',
  'Outline Block',
  'Underline',
  'I-Beam',
  'Circle',
  'Diamond',
] as const
export type TextCursorShape = (typeof TEXT_CURSOR_SHAPES)[number]
