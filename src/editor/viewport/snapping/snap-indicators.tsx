import { memo, useId } from 'react'
import { accentById } from '../../../document/color/accent-palette.ts'
import { readThemeSettings } from '../../../document/color/theme-settings.ts'
import type { Cubic } from '../../../document/paths/bezier.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { graphChannelColor } from '../../kit/theme/graph-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import type { SnapLine, SnapLineSource, SnapPoint, SnapResult } from './snap-types.ts'

type IndicatorType = SnapLineSource | 'paths'

const COLOR_SLOTS: Readonly<Record<IndicatorType, number>> = {
  compCenter: 0,
  compBounds: 1,
  guide: 2,
  layerBounds: 3,
  paths: 4,
}
/** When both axes have snapped, only what comes first here is shown. */
const SHOWN_FIRST: readonly SnapLineSource[] = ['guide', 'compCenter', 'compBounds', 'layerBounds']

function colorOf(type: IndicatorType): string {
  const accentHue = accentById(readThemeSettings().accent).h
  return graphChannelColor(COLOR_SLOTS[type], 0, { accentHue, channelCount: 1 })
}

type SnapIndicatorsProps = Pick<SnapResult, 'lines' | 'point' | 'position'> &
  Pick<OverlayProps, 'scale' | 'compWidth' | 'compHeight'>

/** What a drag has snapped to. Belongs into an overlay's drawing. */
export const SnapIndicators = memo(function SnapIndicators(props: SnapIndicatorsProps) {
  const { lines, point, position, scale, compWidth, compHeight } = props
  const clipId = useId()
  const source = SHOWN_FIRST.find((candidate) => lines.some((line) => line.source === candidate))
  const type = point ? 'paths' : source
  if (!type) return null
  const at = position ?? point?.pos
  return (
    <g
      clipPath={`url(#${clipId})`}
      pointerEvents="none"
      fill="none"
      stroke={colorOf(type)}
      strokeWidth={1 / scale}
      data-snap-type={type}
      data-snap-position={position && `${position.x},${position.y}`}
    >
      <clipPath id={clipId}>
        <rect width={compWidth} height={compHeight} />
      </clipPath>
      {point ? (
        <path d={point.path.segments.map(cubicPath).join('')} data-snap-path={point.path.id} />
      ) : (
        <SnapLines lines={lines.filter((line) => line.source === source)} {...{ compWidth, compHeight }} />
      )}
      {at && <Marker at={at} kind={point?.kind ?? 'line'} scale={scale} />}
    </g>
  )
})

function cubicPath([from, leaving, arriving, to]: Cubic): string {
  return `M${from.x} ${from.y}C${leaving.x} ${leaving.y} ${arriving.x} ${arriving.y} ${to.x} ${to.y}`
}

function SnapLines({ lines, compWidth, compHeight }: Pick<SnapIndicatorsProps, 'lines' | 'compWidth' | 'compHeight'>) {
  const boxes = new Map(lines.flatMap(({ bounds }) => (bounds ? [[bounds.layerId, bounds] as const] : [])))
  return (
    <>
      {[...boxes].map(([layerId, { min, max }]) => (
        <rect
          key={layerId}
          data-snap-bounds={layerId}
          x={min.x}
          y={min.y}
          width={max.x - min.x}
          height={max.y - min.y}
        />
      ))}
      {lines.map((line) => !line.bounds && <path key={line.axis} data-snap-axis={line.axis} d={linePath(line)} />)}
    </>
  )

  function linePath({ axis, pos }: SnapLine): string {
    return axis === 'x' ? `M${pos} 0V${compHeight}` : `M0 ${pos}H${compWidth}`
  }
}

function Marker({ at, kind, scale }: { at: Vec2; kind: SnapPoint['kind']; scale: number }) {
  const size = 5 / scale
  if (kind === 'line') return <circle cx={at.x} cy={at.y} r={size} strokeWidth={1.5 / scale} />
  const diamond = `M${at.x} ${at.y - size}l${size} ${size}l${-size} ${size}l${-size} ${-size}Z`
  return <path d={diamond} fill={colorOf('paths')} fillOpacity={0.3} strokeWidth={1.5 / scale} />
}
