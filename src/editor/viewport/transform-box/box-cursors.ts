const RESIZE_FALLBACKS = ['ew-resize', 'nwse-resize', 'ns-resize', 'nesw-resize'] as const

const kept = new Map<string, string>()

function keep(key: string, make: () => string): string {
  const present = kept.get(key)
  if (present) return present
  const made = make()
  kept.set(key, made)
  return made
}

/** A path, drawn dark with a light rim, as a cursor turned about its middle. */
function pathCursor(path: string, size: number, shownSize: number, degrees: number, fallback: string): string {
  const middle = size / 2
  const stroke = (color: string, width: number) =>
    `<path d='${path}' stroke='${color}' stroke-width='${width}' fill='none' stroke-linecap='round' stroke-linejoin='round'/>`
  const svg =
    `<svg xmlns='http://www.w3.org/2000/svg' width='${shownSize}' height='${shownSize}' viewBox='0 0 ${size} ${size}'>` +
    `<g transform='rotate(${degrees} ${middle} ${middle})'>${stroke('white', 4.5)}${stroke('black', 2)}</g></svg>`
  const hotspot = shownSize / 2
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}") ${hotspot} ${hotspot}, ${fallback}`
}

/** For a handle that pulls at this angle, in degrees. */
export function resizeCursor(degrees: number): string {
  const angle = ((Math.round(degrees) % 180) + 180) % 180
  return keep(`resize ${angle}`, () => {
    const fallback = RESIZE_FALLBACKS[Math.round(angle / 45) % 4]!
    return pathCursor('M5 14H23M9 10L5 14L9 18M19 10L23 14L19 18', 28, 28, angle, fallback)
  })
}

/** For turning from a corner that lies at this angle, in degrees. */
export function rotateCursor(degrees: number): string {
  const angle = (((Math.round(degrees) + 135) % 360) + 360) % 360
  return keep(`rotate ${angle}`, () =>
    pathCursor('M5 17A12 12 0 0 1 17 5M13.5 2.5L17 5L14 8.5M2.5 13.5L5 17L8.5 14', 24, 22, angle, 'crosshair'),
  )
}
