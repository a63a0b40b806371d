import type { OverlayProps } from './overlay-types.ts'

/** How far beyond the frame, in screen pixels: the viewport's margins are smaller. */
const SURROUNDINGS = 20_000

/**
 * Makes an overlay's drawing take presses and follow the pointer everywhere in the view, also beside the composition.
 * The drawing has the handlers, and says which presses it has consumed.
 */
export function PressArea({ scale, compWidth, compHeight }: Pick<OverlayProps, 'scale' | 'compWidth' | 'compHeight'>) {
  const margin = SURROUNDINGS / scale
  return (
    <rect
      x={-margin}
      y={-margin}
      width={compWidth + 2 * margin}
      height={compHeight + 2 * margin}
      fill="none"
      pointerEvents="all"
    />
  )
}
