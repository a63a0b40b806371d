import type { Vec2 } from '../../document/records/value-types.ts'

const LEG = 12

function legEnd(corner: Vec2, neighbour: Vec2, scale: number): Vec2 {
  const distance = Math.hypot(neighbour.x - corner.x, neighbour.y - corner.y)
  const fraction = distance > 0 ? Math.min(LEG / scale, distance / 3) / distance : 0
  return { x: corner.x + (neighbour.x - corner.x) * fraction, y: corner.y + (neighbour.y - corner.y) * fraction }
}

interface CornerBracketsProps {
  /** In order along the outline, in units of the surrounding drawing. */
  corners: readonly Vec2[]
  color: string
  /** Screen pixels per unit. */
  scale: number
}

/** Marks the corners of an outline, with lines as thick as ever at any zoom. Belongs into an SVG. */
export function CornerBrackets({ corners, color, scale }: CornerBracketsProps) {
  const d = corners
    .map((corner, index) => {
      const from = legEnd(corner, corners.at(index - 1)!, scale)
      const to = legEnd(corner, corners[(index + 1) % corners.length]!, scale)
      return `M${from.x} ${from.y}L${corner.x} ${corner.y}L${to.x} ${to.y}`
    })
    .join('')
  return (
    <path
      d={d}
      fill="none"
      stroke={color}
      strokeWidth={1.5 / scale}
      strokeLinecap="round"
      pointerEvents="none"
      aria-hidden="true"
    />
  )
}
