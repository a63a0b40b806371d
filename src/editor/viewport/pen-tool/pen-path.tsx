import { pathToPolylineSvg } from '../../../document/layers/overlay-paths.ts'
import { contourCubics } from '../../../document/paths/bezier.ts'
import { listContours, pathVertices } from '../../../document/paths/path-model.ts'
import { hasHandle, lastContourEnds } from '../../../document/paths/vertex-edits.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { useStore } from '../../kit/use-store.ts'
import {
  effectLabelColor,
  LabelColorOverrides,
  layerLabelColor,
  type LabelColorChoices,
} from '../../state/label-colors.ts'
import { pathPointToComp, type ResolvedPenTarget } from '../drawing/pen-target.ts'
import { maskOf } from './path-writing.ts'
import { verticesWithHandles } from './pen-hits.ts'

// Lines, squares and dots of thousands of vertices are a single element each.

function colorOf(target: ResolvedPenTarget, colors: LabelColorChoices): string {
  const mask = maskOf(target)
  return mask ? effectLabelColor(mask.id, mask) : layerLabelColor(target.layer, colors)
}

function outlineOf(target: ResolvedPenTarget): string {
  const { plane, value } = target
  if (plane.projected) return pathToPolylineSvg(plane, value)
  const text = (point: Vec2) => {
    const { x, y } = pathPointToComp(target, point)!
    return `${x} ${y}`
  }
  return listContours(value)
    .filter(({ vertices }) => vertices.length > 1)
    .map((contour) => {
      const curves = contourCubics(contour).map(([, a, b, end]) => `C${text(a)} ${text(b)} ${text(end)}`)
      return `M${text(contour.vertices[0]!.p)}${curves.join('')}${contour.closed ? 'Z' : ''}`
    })
    .join('')
}

function squares(points: readonly Vec2[], side: number): string {
  return points.map(({ x, y }) => `M${x - side / 2} ${y - side / 2}h${side}v${side}h${-side}z`).join('')
}

function dots(points: readonly Vec2[], radius: number): string {
  const arc = (way: number) => `a${radius} ${radius} 0 0 1 ${way} 0`
  return points.map(({ x, y }) => `M${x - radius} ${y}${arc(2 * radius)}${arc(-2 * radius)}z`).join('')
}

function handleLines(target: ResolvedPenTarget, indexes: readonly number[]): { from: Vec2; to: Vec2 }[] {
  const vertices = pathVertices(target.value)
  return indexes.flatMap((index) => {
    const vertex = vertices[index]!
    return [vertex.in, vertex.out].filter(hasHandle).flatMap((handle) => {
      const from = pathPointToComp(target, vertex.p)
      const to = pathPointToComp(target, { x: vertex.p.x + handle.x, y: vertex.p.y + handle.y })
      return from && to ? { from, to } : []
    })
  })
}

interface PenPathProps {
  target: ResolvedPenTarget
  selected: readonly number[]
  isDrawing: boolean
  scale: number
}

/** The path that the pen edits, with its vertices and the handles that can be grabbed. */
export function PenPath({ target, selected, isDrawing, scale }: PenPathProps) {
  const { colors } = useStore(LabelColorOverrides)
  const color = colorOf(target, colors)
  const ends = isDrawing ? lastContourEnds(target.value) : null
  const closing = ends && !ends.closed && ends.count >= 2 ? ends.first : null
  const chosen = new Set(selected)
  const points = pathVertices(target.value).map(({ p }) => pathPointToComp(target, p))
  const pointsWhere = (isWanted: (index: number) => boolean) =>
    points.filter((point, index): point is Vec2 => point !== null && index !== closing && isWanted(index))
  const handles = handleLines(target, verticesWithHandles(target, selected, isDrawing))
  const closingPoint = closing === null ? null : points[closing]
  const closingDot = closingPoint ? dots([closingPoint], 4 / scale) : ''
  const isClosingChosen = closing !== null && chosen.has(closing)
  return (
    <g fill="none" stroke={color} strokeWidth={1.25 / scale} pointerEvents="none">
      <path d={outlineOf(target)} data-pen-path="" />
      <path
        d={handles.map(({ from, to }) => `M${from.x} ${from.y}L${to.x} ${to.y}`).join('')}
        strokeWidth={1 / scale}
        strokeOpacity={0.8}
      />
      <path
        d={dots(
          handles.map(({ to }) => to),
          3.2 / scale,
        )}
        fill={color}
        stroke="var(--background)"
        strokeWidth={1 / scale}
      />
      <path
        d={
          squares(
            pointsWhere((index) => !chosen.has(index)),
            8 / scale,
          ) + (isClosingChosen ? '' : closingDot)
        }
        fill="var(--background)"
      />
      <path
        d={
          squares(
            pointsWhere((index) => chosen.has(index)),
            8 / scale,
          ) + (isClosingChosen ? closingDot : '')
        }
        fill={color}
      />
    </g>
  )
}
