import type { RefObject } from 'react'

/**
 * What every overlay is given. It fills the composition's frame in the viewport, whose upper left corner is the
 * composition's (0, 0). Plain values only, so that an overlay draws anew only when its view changes; what it needs of
 * the document it selects itself.
 */
export interface OverlayProps {
  /** Screen pixels per composition pixel: what is N pixels large on the screen is N / scale large in the drawing. */
  scale: number
  /** The view is being panned: the overlay shows what it has, and takes no input. */
  suspended: boolean
  compId: string
  compWidth: number
  compHeight: number
}

/** For overlays that lie over the whole visible area, like rulers. */
export interface ViewOverlayProps extends OverlayProps {
  /** The area that scrolls. It holds the composition's frame, marked with the class "checkerboard". */
  containerRef: RefObject<HTMLElement | null>
}
