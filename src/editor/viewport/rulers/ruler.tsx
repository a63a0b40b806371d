import { useLayoutEffect, useRef, type PointerEventHandler } from 'react'
import type { Guide } from '../../state/editor-store-types.ts'
import { RULER_BAND } from '../view-scale.ts'
import { rulerMarks, type RulerView } from './ruler-marks.ts'
import styles from './rulers.module.css'

const MINOR_TICK = 5
const LABEL_FONT = '9px ui-monospace, Menlo, Consolas, monospace'

interface RulerProps extends RulerView {
  /** The direction in which it runs. */
  axis: Guide['axis']
  /** Of the composition in this direction. */
  compSize: number
  onPointerDown: PointerEventHandler
}

/** Pixels of the composition along one edge of the view. Guides are pulled out of it. */
export function Ruler({ axis, compSize, onPointerDown, length, offset, scale, origin }: RulerProps) {
  const ref = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => {
    if (length > 0) drawRuler(ref.current!, axis, compSize, { length, offset, scale, origin })
  }, [axis, compSize, length, offset, scale, origin])
  const isTop = axis === 'x'
  return (
    <canvas
      ref={ref}
      className={isTop ? styles.top : styles.left}
      style={isTop ? { width: Math.max(0, length) } : { height: Math.max(0, length) }}
      role="img"
      aria-label={isTop ? 'Horizontal ruler' : 'Vertical ruler'}
      title={isTop ? 'Drag to create a horizontal guide' : 'Drag to create a vertical guide'}
      onPointerDown={onPointerDown}
    />
  )
}

/** In pixels of the screen itself, so that ticks are sharp at any page zoom. */
function drawRuler(canvas: HTMLCanvasElement, axis: Guide['axis'], compSize: number, view: RulerView) {
  const context = canvas.getContext('2d')
  if (!context) return
  const ratio = devicePixelRatio || 1
  const [length, band, thin] = [view.length, RULER_BAND, 1].map((size) => Math.max(1, Math.round(size * ratio))) as [
    number,
    number,
    number,
  ]
  const isTop = axis === 'x'
  canvas.width = isTop ? length : band
  canvas.height = isTop ? band : length
  const colors = getComputedStyle(canvas)
  const fill = (color: string, along: number, size: number, breadth: number) => {
    context.fillStyle = colors.getPropertyValue(color)
    const [start, depth] = [Math.round(along * ratio), Math.round(breadth * ratio)]
    if (isTop) context.fillRect(start, band - depth, size, depth)
    else context.fillRect(band - depth, start, depth, size)
  }
  fill('--panel', 0, length, RULER_BAND)
  for (const { at, label } of rulerMarks(view)) {
    fill('--muted-foreground', at, thin, label === null ? MINOR_TICK : RULER_BAND)
  }
  for (const edge of [view.origin, compSize]) {
    const at = edge * view.scale + view.offset
    if (at >= -1 && at <= view.length + 1) fill('--foreground', at - 0.5, 2 * thin, RULER_BAND)
  }
  fill('--border', 0, length, 1)
  context.scale(ratio, ratio)
  context.font = LABEL_FONT
  context.fillStyle = colors.getPropertyValue('--muted-foreground')
  for (const { at, label } of rulerMarks(view)) if (label !== null) drawLabel(context, isTop, at, label)
}

function drawLabel(context: CanvasRenderingContext2D, isTop: boolean, at: number, label: string) {
  if (isTop) return context.fillText(label, at + 3, 9)
  context.textAlign = 'center'
  context.textBaseline = 'top'
  for (const [index, character] of label.split('').entries()) context.fillText(character, 10, at + 3 + 8 * index)
}
