import { useEffect, useRef, useState, type KeyboardEvent, type PointerEvent, type RefObject } from 'react'
import { clamp } from '../../../base/clamp.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { sampleCurve } from '../../../render/effects/catalogue/curve-values.ts'
import { useDragRunner } from '../../kit/drag-runner.ts'
import { useKeyHistoryGesture } from '../../kit/history-gesture.ts'
import styles from './curve-editor.module.css'
import { addPoint, movePoint, pointNear } from './curve-edits.ts'

const SIZE = 256
const INSET = 8
const PLOT = SIZE - 2 * INSET
const SEGMENTS = 64

const drawnX = (x: number) => INSET + PLOT * x
const drawnY = (y: number) => SIZE - INSET - PLOT * y

const GRID = [0.25, 0.5, 0.75].map((at) => `M${drawnX(at)} ${INSET}v${PLOT}M${INSET} ${drawnY(at)}h${PLOT}`).join('')

const ARROWS: ReadonlyMap<string, Vec2> = new Map([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: 1 }],
  ['ArrowDown', { x: 0, y: -1 }],
])

function placeAt(plot: Element, { clientX, clientY }: { clientX: number; clientY: number }): Vec2 {
  const { left, top, width, height } = plot.getBoundingClientRect()
  return {
    x: clamp(((SIZE * (clientX - left)) / width - INSET) / PLOT, 0, 1),
    y: clamp((SIZE - INSET - (SIZE * (clientY - top)) / height) / PLOT, 0, 1),
  }
}

/** Also at the points themselves, so that a steep curve still runs through them. */
function curveLine(points: readonly Vec2[]): string {
  const even = Array.from({ length: SEGMENTS + 1 }, (_, index) => index / SEGMENTS)
  return [...even, ...points.map(({ x }) => x)]
    .toSorted((a, b) => a - b)
    .map((x) => `${drawnX(x)},${drawnY(clamp(sampleCurve(points, x), 0, 1))}`)
    .join(' ')
}

interface CurveEditorProps {
  points: readonly Vec2[]
  label: string
  /** A CSS colour. */
  stroke: string
  disabled: boolean
  onChange: (points: readonly Vec2[], isDragged: boolean) => void
  onAdd: (points: readonly Vec2[], index: number) => void
  onRemove: (index: number) => void
}

function useCurveDrag({ points, onChange, onAdd }: CurveEditorProps, plotRef: RefObject<SVGSVGElement | null>) {
  const runner = useDragRunner()
  const [grabbed, setGrabbed] = useState<number | null>(null)
  /** How many points there were before the last two presses. */
  const counts = useRef<readonly number[]>([])

  function press(event: PointerEvent) {
    if (event.button !== 0) return
    const plot = plotRef.current!
    const at = placeAt(plot, event)
    const hit = pointNear(points, at)
    const added = hit < 0 ? addPoint(points, at) : null
    counts.current = [...counts.current.slice(-1), points.length]
    if (hit < 0 && !added) return
    const held = added ?? { points, index: hit }
    runner.begin(
      {
        hasBegun: () => true,
        apply: (pointer) => onChange(movePoint(held.points, held.index, placeAt(plot, pointer)), true),
        end(outcome) {
          if (added && outcome === 'taken back') focusPoint(plot, Math.max(0, added.index - 1))
          setGrabbed(null)
        },
      },
      event,
      plot,
    )
    runner.openUndoStep()
    if (added) onAdd(added.points, added.index)
    setGrabbed(held.index)
  }

  /** Answers whether the double click has begun by adding a point, which is gone again. */
  function takeBackClicks(): boolean {
    runner.takeBackClicks()
    return counts.current[0] !== points.length
  }
  return { grabbed, takeBackClicks, handlers: { ...runner.handlers, onPointerDown: press } }
}

/** A tone curve: a press adds a point or takes one, a double click removes it. */
export function CurveEditor(props: CurveEditorProps) {
  const { points, label, stroke, disabled, onChange, onRemove } = props
  const plotRef = useRef<SVGSVGElement>(null)
  const { grabbed, takeBackClicks, handlers } = useCurveDrag(props, plotRef)
  const keyGesture = useKeyHistoryGesture()
  // The point in hand keeps the focus, or Delete would remove the effect or the layer.
  useEffect(() => focusPoint(plotRef.current, grabbed), [grabbed])

  function remove(index: number) {
    if (index < 0 || points.length <= 2) return
    focusPoint(plotRef.current, Math.max(0, index - 1))
    onRemove(index)
  }

  function takeKey(event: KeyboardEvent, index: number) {
    const arrow = ARROWS.get(event.key)
    if (!arrow && event.key !== 'Delete' && event.key !== 'Backspace') return
    event.preventDefault()
    event.stopPropagation()
    if (grabbed !== null) return
    if (!arrow) return remove(index)
    const step = event.shiftKey ? 0.05 : 0.01
    const { x, y } = points[index]!
    keyGesture.open()
    onChange(movePoint(points, index, { x: x + step * arrow.x, y: y + step * arrow.y }), false)
  }

  return (
    <div className={styles.editor} inert={disabled}>
      <svg
        ref={plotRef}
        role="group"
        aria-label={`${label} editor`}
        viewBox={`0 0 ${SIZE} ${SIZE}`}
        style={{ color: stroke }}
        {...handlers}
        onMouseDown={(event) => event.preventDefault()}
        onDoubleClick={(event) => {
          if (!takeBackClicks()) remove(pointNear(points, placeAt(event.currentTarget, event)))
        }}
      >
        <rect className={styles.plot} x={INSET} y={INSET} width={PLOT} height={PLOT} />
        <path className={styles.grid} d={GRID} />
        <path className={styles.diagonal} d={`M${INSET} ${SIZE - INSET}l${PLOT} ${-PLOT}`} />
        <polyline className={styles.curve} points={curveLine(points)} />
        {points.map((point, index) => (
          <CurvePoint
            key={index}
            point={point}
            label={`${label} point ${index + 1}`}
            isGrabbed={index === grabbed}
            onKeyDown={(event) => takeKey(event, index)}
          />
        ))}
      </svg>
    </div>
  )
}

function focusPoint(plot: SVGSVGElement | null, index: number | null) {
  if (index !== null) plot?.querySelectorAll('circle')[index]?.focus({ preventScroll: true })
}

interface CurvePointProps {
  point: Vec2
  label: string
  isGrabbed: boolean
  onKeyDown: (event: KeyboardEvent) => void
}

function CurvePoint({ point: { x, y }, label, isGrabbed, onKeyDown }: CurvePointProps) {
  return (
    <circle
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * y)}
      aria-valuetext={`Input ${Math.round(100 * x)}%, output ${Math.round(100 * y)}%`}
      className={styles.point}
      data-grabbed={isGrabbed || undefined}
      cx={drawnX(x)}
      cy={drawnY(y)}
      r={isGrabbed ? 6 : 5}
      onKeyDown={onKeyDown}
    />
  )
}
