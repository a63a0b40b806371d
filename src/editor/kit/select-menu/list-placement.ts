import type { SelectOption } from './select-options.ts'

export const OPTION_HEIGHT = 24
export const SEPARATOR_HEIGHT = 5
const LIST_PADDING = 8
const MAX_HEIGHT = 240
/** Between the list and its button. */
const GAP = 2
/** Between the list and the window's edges. */
const MARGIN = 8

interface ListPlacement {
  left: number
  width: number
  maxHeight: number
  /** Lists that open upward hang on this edge, so that they stay at the button when a search shortens them. */
  bottom?: number
  top?: number
}

/** All in pixels of the window. A list aligned to the right grows to the left when it is wider than its button. */
export function placeList(
  button: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom' | 'width'>,
  options: readonly SelectOption<string | number>[],
  { minWidth, alignRight }: { minWidth: number; alignRight: boolean },
  view: { width: number; height: number },
): ListPlacement {
  const separators = options.filter((option, index) => index > 0 && option.separatorBefore).length
  const wanted = Math.min(options.length * OPTION_HEIGHT + separators * SEPARATOR_HEIGHT + LIST_PADDING, MAX_HEIGHT)
  const roomBelow = view.height - MARGIN - button.bottom
  const roomAbove = button.top - MARGIN
  const opensUpward = wanted > roomBelow && roomAbove > roomBelow

  const width = Math.min(Math.max(button.width, minWidth), view.width - 2 * MARGIN)
  const left = alignRight || width > button.width ? button.right - width : button.left
  return {
    left: Math.min(Math.max(MARGIN, left), view.width - width - MARGIN),
    width,
    maxHeight: Math.min(MAX_HEIGHT, (opensUpward ? roomAbove : roomBelow) - GAP),
    ...(opensUpward ? { bottom: view.height - button.top + GAP } : { top: button.bottom + GAP }),
  }
}
