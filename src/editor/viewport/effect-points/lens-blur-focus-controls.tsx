import { memo } from 'react'
import { ellipsePoints, polylinesToSvgPath } from '../../../document/layers/overlay-paths.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { effectLabelColor } from '../../state/label-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { useActiveComp } from '../use-active-comp.ts'
import { EffectOverlay, HIT_RADIUS, useEffectDrags } from './effect-overlay.tsx'
import { createFocusDrag, type FocusPart, type LensBlurFocus, lensBlurFocus } from './lens-blur-focus.ts'

/** Where the selected lens blur leaves its layer sharp. */
export const LensBlurFocusControls = memo(function LensBlurFocusControls(props: OverlayProps) {
  const hasSelection = useEditor(({ selectedEffectIds }) => selectedEffectIds.length > 0)
  return hasSelection ? <FocusRegion {...props} /> : null
})

function FocusRegion({ scale, suspended, compWidth, compHeight }: OverlayProps) {
  const comp = useActiveComp((active) => active)
  const time = useEditor(({ currentTime }) => currentTime)
  const selectedIds = useEditor(({ selectedEffectIds }) => selectedEffectIds)
  const drags = useEffectDrags(scale)
  const focus = lensBlurFocus(comp, selectedIds, time)
  if (!focus || (suspended && !drags.isDragging)) return null
  const { lines, handles } =
    focus.shape === 'radial' ? radialRegion(focus) : linearRegion(focus, 0.25 * Math.min(compWidth, compHeight))
  const color = effectLabelColor(focus.effect.id, focus.effect)
  const pressOf = (part: FocusPart, handle?: Vec2) => ({
    pointerEvents: 'all',
    style: { cursor: 'move' },
    onPointerDown: (event: Parameters<typeof drags.grab>[0]) =>
      drags.grab(event, (start) => createFocusDrag(focus, part, start), handle),
  })
  return (
    <EffectOverlay label="Lens blur focus controls" {...{ drags, compWidth, compHeight }}>
      {lines.map(({ part, d, isDashed }) => (
        <g key={part} fill="none" strokeDasharray={isDashed ? `${5 / scale} ${4 / scale}` : undefined}>
          <path d={d} stroke="#000" strokeOpacity={0.5} strokeWidth={3 / scale} />
          <path d={d} stroke={color} strokeWidth={1.5 / scale} />
          <path
            d={d}
            data-focus-line={part}
            stroke="transparent"
            strokeWidth={14 / scale}
            strokeDasharray="none"
            {...pressOf(part)}
            pointerEvents="stroke"
          />
        </g>
      ))}
      {handles.map(({ part, at, isSquare }) => {
        const radius = 6 / scale
        return (
          at && (
            <g key={part} data-focus-handle={part}>
              <rect
                x={at.x - radius}
                y={at.y - radius}
                width={2 * radius}
                height={2 * radius}
                rx={isSquare ? 0 : radius}
                fill={color}
                stroke="#000"
                strokeOpacity={0.7}
                strokeWidth={1.5 / scale}
              />
              <circle cx={at.x} cy={at.y} r={HIT_RADIUS / scale} fill="none" {...pressOf(part, at)} />
            </g>
          )
        )
      })}
    </EffectOverlay>
  )
}

interface RegionDrawing {
  lines: { part: FocusPart; d: string; isDashed?: boolean }[]
  handles: { part: FocusPart; at: Vec2 | null; isSquare?: boolean }[]
}

/** Fine enough to look round however large it is. */
const ELLIPSE_SEGMENTS = 128

function radialRegion({ values: { center, size, innerScale }, mapper }: LensBlurFocus): RegionDrawing {
  const [rx, ry] = [Math.max(size.x, 1), Math.max(size.y, 1)]
  const ellipse = (share: number) =>
    polylinesToSvgPath(mapper.polyline(ellipsePoints(center, rx * share, ry * share, ELLIPSE_SEGMENTS)))
  return {
    lines: [
      { part: 'outerEdge', d: ellipse(1) },
      { part: 'innerEdge', d: ellipse(innerScale) },
    ],
    handles: [
      { part: 'center', at: mapper.toComp(center), isSquare: true },
      { part: 'outerX', at: mapper.toComp({ x: center.x + rx, y: center.y }) },
      { part: 'outerY', at: mapper.toComp({ x: center.x, y: center.y + ry }) },
      { part: 'inner', at: mapper.toComp({ x: center.x + rx * innerScale, y: center.y }) },
    ],
  }
}

/** The lines across are built as they are seen: in the composition, or on the plane of a layer in perspective. */
function linearRegion({ values, mapper }: LensBlurFocus, halfLength: number): RegionDrawing {
  const [start, end] = [mapper.toComp(values.linearStart), mapper.toComp(values.linearEnd)]
  const isFlat = !mapper.projected && start !== null && end !== null
  const [from, to] = isFlat ? [start, end] : [values.linearStart, values.linearEnd]
  const line = (...points: Vec2[]) => polylinesToSvgPath(isFlat ? [points] : mapper.polyline(points))
  const length = Math.hypot(to.x - from.x, to.y - from.y)
  const across =
    length > 0
      ? { x: (-(to.y - from.y) / length) * halfLength, y: ((to.x - from.x) / length) * halfLength }
      : { x: halfLength, y: 0 }
  const lineAcross = ({ x, y }: Vec2) =>
    line({ x: x - across.x, y: y - across.y }, { x: x + across.x, y: y + across.y })
  return {
    lines: [
      { part: 'axis', d: line(from, to), isDashed: true },
      { part: 'start', d: lineAcross(from) },
      { part: 'end', d: lineAcross(to) },
    ],
    handles: [
      { part: 'start', at: start, isSquare: true },
      { part: 'end', at: end },
    ],
  }
}
