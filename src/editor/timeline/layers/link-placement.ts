const OPTION_HEIGHT = 24
const PADDING = 4
const MAX_HEIGHT = 240
const LIST_MIN_WIDTH = 140
const SUBMENU_WIDTH = 180
/** Between a list and what it opens from. */
const GAP = 2
/** Between a list and the window's edges. */
const MARGIN = 8

interface Size {
  width: number
  height: number
}

export const viewSize = (): Size => ({ width: innerWidth, height: innerHeight })

export interface LinkListPlace {
  left: number
  top: number
  minWidth: number
}

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom' | 'width'>

function heightOf(optionCount: number): number {
  return Math.min(optionCount * OPTION_HEIGHT + PADDING, MAX_HEIGHT)
}

/** Below the button, or above it when there is no room. All in pixels of the window. */
export function placeLinkList(button: Box, optionCount: number, view: Size): LinkListPlace {
  const height = heightOf(optionCount)
  const minWidth = Math.max(button.width, LIST_MIN_WIDTH)
  const opensUpward = button.bottom + height > view.height - MARGIN
  return {
    left: Math.min(button.left, view.width - minWidth - MARGIN),
    top: opensUpward ? Math.max(MARGIN, button.top - height - GAP) : button.bottom + GAP,
    minWidth,
  }
}

/** Beside the line that it belongs to: at its right, or at its left when there is no room. */
export function placeLinkSubmenu(line: Box, optionCount: number, view: Size): LinkListPlace {
  const fits = line.right + SUBMENU_WIDTH <= view.width - MARGIN
  return {
    left: fits ? line.right + GAP : Math.max(MARGIN, line.left - SUBMENU_WIDTH - GAP),
    top: Math.min(line.top - PADDING, view.height - heightOf(optionCount) - MARGIN),
    minWidth: SUBMENU_WIDTH,
  }
}
