import type { CompOverlay } from '../../state/editor-store-types.ts'

export const COMP_OVERLAY_OPTIONS: readonly { value: CompOverlay; label: string }[] = [
  { value: 'none', label: 'None' },
  { value: 'grid', label: 'Grid' },
  { value: 'action-safe', label: 'Action Safe' },
  { value: 'title-safe', label: 'Title Safe' },
  { value: 'thirds', label: 'Rule of Thirds' },
  { value: 'golden-ratio', label: 'Golden Ratio' },
  { value: 'golden-spiral', label: 'Golden Spiral' },
  { value: 'diagonal', label: 'Diagonal Method' },
  { value: 'crosshair', label: 'Crosshair' },
]

const PHI = (1 + Math.sqrt(5)) / 2
const CELLS = 12
const ARCS = 9
const ARC_STEPS = 24

type Draw = (width: number, height: number, variant: number) => string

/** Lines from edge to edge, at the given fractions of both sides. */
function crossing(...fractions: number[]): Draw {
  return (width, height) =>
    fractions.map((share) => `M${share * width} 0V${height}M0 ${share * height}H${width}`).join('')
}

function grid(width: number, height: number): string {
  const cell = Math.min(width, height) / CELLS
  const steps = (length: number) =>
    Array.from({ length: Math.ceil((length - 1e-6) / cell) - 1 }, (_, i) => (i + 1) * cell)
  return [...steps(width).map((x) => `M${x} 0V${height}`), ...steps(height).map((y) => `M0 ${y}H${width}`)].join('')
}

/** A frame with a tick inwards from the middle of each side. */
function safeArea(inset: number): Draw {
  return (width, height) => {
    const [left, top] = [width * inset, height * inset]
    const [right, bottom] = [width - left, height - top]
    const [tickX, tickY] = [0.02 * width, 0.02 * height]
    return (
      `M${left} ${top}H${right}V${bottom}H${left}Z` +
      `M${width / 2} ${top}v${tickY}M${width / 2} ${bottom}v${-tickY}` +
      `M${left} ${height / 2}h${tickX}M${right} ${height / 2}h${-tickX}`
    )
  }
}

/** Quarter circles, each smaller by the golden ratio, in a unit square. */
function spiralPoints(): [x: number, y: number][] {
  const points: [number, number][] = []
  let radius = 1 / PHI
  let angle = Math.PI
  let [x, y] = [radius, radius]
  for (let arc = 0; arc < ARCS; arc++) {
    const at = (turn: number) => [x + radius * Math.cos(turn), y + radius * Math.sin(turn)] as const
    for (let step = 0; step <= ARC_STEPS; step++) {
      const [px, py] = at(angle + ((Math.PI / 2) * step) / ARC_STEPS)
      points.push([px, py * PHI])
    }
    angle += Math.PI / 2
    const [endX, endY] = at(angle)
    radius /= PHI
    ;[x, y] = [endX - radius * Math.cos(angle), endY - radius * Math.sin(angle)]
  }
  return points
}

/** The variant's bits mirror the spiral to the side and upside down, and lay it upright. */
function goldenSpiral(width: number, height: number, variant: number): string {
  const placed = spiralPoints().map(([x, y]) => {
    const [u, v] = variant & 4 ? [y, x] : [x, y]
    return `${((variant & 1 ? 1 - u : u) * width).toFixed(2)},${((variant & 2 ? 1 - v : v) * height).toFixed(2)}`
  })
  return `M${placed.join('L')}`
}

/** Lines at 45 degrees from all corners. */
function diagonals(width: number, height: number): string {
  const side = Math.min(width, height)
  return `M0 0l${side} ${side}M${width} 0l${-side} ${side}M0 ${height}l${side} ${-side}M${width} ${height}l${-side} ${-side}`
}

const DRAWINGS: Readonly<Record<CompOverlay, Draw>> = {
  none: () => '',
  grid,
  'action-safe': safeArea(0.05),
  'title-safe': safeArea(0.1),
  thirds: crossing(1 / 3, 2 / 3),
  'golden-ratio': crossing(1 - 1 / PHI, 1 / PHI),
  'golden-spiral': goldenSpiral,
  diagonal: diagonals,
  crosshair: crossing(0.5),
}

/** An SVG path in pixels of the composition; only the golden spiral has variants. */
export function overlayLines(overlay: CompOverlay, width: number, height: number, variant = 0): string {
  return DRAWINGS[overlay](width, height, variant)
}
