import type { Rect } from '../../../document/records/value-types.ts'

/** The rectangle that selects points, in a drawing over the composition. */
export function PointMarquee({ marquee: { x, y, w, h }, scale }: { marquee: Rect; scale: number }) {
  return (
    <rect
      x={x}
      y={y}
      width={w}
      height={h}
      fill="var(--primary)"
      fillOpacity={0.08}
      stroke="var(--primary)"
      strokeWidth={1 / scale}
      strokeDasharray={`${4 / scale} ${3 / scale}`}
      pointerEvents="none"
    />
  )
}
