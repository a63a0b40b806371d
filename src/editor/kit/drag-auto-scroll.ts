/** Scrolls what the container shows without being its own scroll position, such as rows drawn on demand. */
interface VerticalScroller {
  /** In pixels of the window. */
  readonly bounds: () => { top: number; bottom: number }
  /** Answers whether anything scrolled. */
  readonly scrollBy: (pixels: number) => boolean
}

export interface AutoScrollOptions {
  /** Width of the bands along the edges in which scrolling begins. */
  margin?: number
  /** In pixels a frame. */
  maxSpeed?: number
  axes?: 'x' | 'y' | 'both'
  /** Fixed row headers at the left, which don't scroll. */
  insetLeft?: number
  vertical?: VerticalScroller
}

export interface DragAutoScroller {
  /** To be told every move, in coordinates of the window. */
  readonly update: (x: number, y: number) => void
  readonly stop: () => void
}

/**
 * While something is dragged near or beyond the container's edges, scrolls it once a frame. `onScrolled` is called
 * after each frame that scrolled; the caller then applies the drag again, as other things lie under the pointer. A
 * container whose upper edge lies under a fixed header says so by its style `scroll-padding-top`.
 */
export function startDragAutoScroll(
  container: HTMLElement,
  onScrolled: () => void,
  options: AutoScrollOptions = {},
): DragAutoScroller {
  const { margin = 32, maxSpeed = 14, axes = 'both', insetLeft = 0 } = options
  let pointer: { x: number; y: number } | null = null

  /** Negative near the start, positive near the end. */
  function speedAt(position: number, start: number, end: number): number {
    const before = start + margin - position
    const beyond = position - (end - margin)
    const speed = (depth: number) => Math.ceil(Math.min(Math.max(0, depth) / (2 * margin), 1) ** 2 * maxSpeed)
    return speed(beyond) - speed(before)
  }

  const headerHeight = parseFloat(getComputedStyle(container).scrollPaddingTop) || 0
  const vertical = options.vertical ?? {
    bounds() {
      const { top, bottom } = container.getBoundingClientRect()
      return { top: top + headerHeight, bottom }
    },
    scrollBy(pixels: number) {
      const before = container.scrollTop
      container.scrollTop += pixels
      return container.scrollTop !== before
    },
  }

  function scrollVertically(y: number): boolean {
    const { top, bottom } = vertical.bounds()
    const speed = speedAt(y, top, bottom)
    return speed !== 0 && vertical.scrollBy(speed)
  }

  function scrollHorizontally(x: number): boolean {
    const { left, right } = container.getBoundingClientRect()
    const before = container.scrollLeft
    container.scrollLeft += speedAt(x, left + insetLeft, right)
    return container.scrollLeft !== before
  }

  function scrollOnce() {
    frame = requestAnimationFrame(scrollOnce)
    if (!pointer) return
    const hasScrolledY = axes !== 'x' && scrollVertically(pointer.y)
    const hasScrolledX = axes !== 'y' && scrollHorizontally(pointer.x)
    if (hasScrolledY || hasScrolledX) onScrolled()
  }
  let frame = requestAnimationFrame(scrollOnce)

  return {
    update: (x, y) => {
      pointer = { x, y }
    },
    stop: () => cancelAnimationFrame(frame),
  }
}
