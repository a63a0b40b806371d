import { useRef, useState, type RefObject } from 'react'
import { OPTION_HEIGHT, SEPARATOR_HEIGHT } from './list-placement.ts'
import type { SelectOption } from './select-options.ts'

/** Rows this far above and below the visible part exist as well, so that scrolling shows no gaps. */
const OVERSCAN = 240
const VIEW_HEIGHT = 240

/** Where each row begins, and the height of all. */
export function layOutRows(options: readonly SelectOption<string | number>[]) {
  let height = 0
  const tops = options.map((option, index) => {
    if (index > 0 && option.separatorBefore) height += SEPARATOR_HEIGHT
    const top = height
    height += OPTION_HEIGHT
    return top
  })
  return { tops, height }
}

/**
 * Only the rows in view exist, so that lists of a thousand fonts open and move at once. `rowsRef` belongs to the
 * element that holds them.
 */
export function useRowWindow(
  listRef: RefObject<HTMLElement | null>,
  options: readonly SelectOption<string | number>[],
  startIndex: number,
) {
  const rowsRef = useRef<HTMLDivElement>(null)
  const { tops, height } = layOutRows(options)
  const [scrollTop, setScrollTop] = useState(() => Math.max(0, (tops[startIndex] ?? 0) - VIEW_HEIGHT))

  const first = tops.findIndex((top) => top >= scrollTop - OVERSCAN)
  const end = tops.findIndex((top) => top > scrollTop + VIEW_HEIGHT + OVERSCAN)

  /** Scrolls no farther than needed. */
  function scrollToRow(index: number) {
    const list = listRef.current!
    const padding = OPTION_HEIGHT / 6
    // What stands above the rows, such as a search field, covers the top of the list.
    const above = rowsRef.current!.offsetTop
    const top = tops[index] ?? 0
    const lowest = above + top + OPTION_HEIGHT + padding - list.clientHeight
    list.scrollTop = Math.min(top, Math.max(lowest, list.scrollTop))
  }

  return {
    rowsRef,
    tops,
    height,
    first: Math.max(0, first),
    end: end === -1 ? options.length : end,
    scrollToRow,
    followScroll: () => setScrollTop(listRef.current!.scrollTop),
  }
}
