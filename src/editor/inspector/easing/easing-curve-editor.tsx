import { useRef } from 'react'
import { clampEaseCoordinate, cubicEaseText, type CubicBezierEase } from './cubic-ease.ts'
import styles from './easing.module.css'
import { useDragRunner, type DragPointer } from '../../kit/drag-runner.ts'

const VIEW = { width: 360, height: 232 }
/** The unit square within the drawing. */
const SQUARE = { left: 80, top: 16, size: 200 }
const GRID_MARKS = [0, 0.25, 0.5, 0.75, 1]

const xOf = (x: number) => SQUARE.left + SQUARE.size * x

/** The values from the bottom of the square to its top: 0 to 1, or more when a handle lies beyond. */
function shownValues(...handles: number[]) {
  const [bottom, top] = [Math.min(0, ...handles), Math.max(1, ...handles)]
  return { top, unit: SQUARE.size / (top - bottom) }
}

/** Where the pointer is between the ends of the curve, beside the other handle; with Shift on the nearest quarter. */
function easePointAt(svg: SVGSVGElement, other: number, { clientX, clientY, shiftKey }: DragPointer) {
  const values = shownValues(other)
  const { left, top, width, height } = svg.getBoundingClientRect()
  const scale = Math.min(width / VIEW.width, height / VIEW.height) || 1
  const x = (clientX - left - (width - VIEW.width * scale) / 2) / scale
  const y = (clientY - top - (height - VIEW.height * scale) / 2) / scale
  const snap = (value: number) => (shiftKey ? Math.round(4 * value) / 4 : value)
  return {
    x: snap(clampEaseCoordinate((x - SQUARE.left) / SQUARE.size)),
    y: snap(clampEaseCoordinate(values.top - (y - SQUARE.top) / values.unit)),
  }
}

interface EasingCurveEditorProps {
  ease: CubicBezierEase
  /** On the screen, while it moves to `ease`. */
  shown: CubicBezierEase
  onChange: (ease: CubicBezierEase) => void
}

/** The curve with its two handles, which can be dragged between its ends. Each drag is one undo step. */
export function EasingCurveEditor({ ease, shown, onChange }: EasingCurveEditorProps) {
  const svgRef = useRef<SVGSVGElement>(null)
  const { x1, y1, x2, y2 } = shown
  const { top, unit } = shownValues(y1, y2)
  const yOf = (y: number) => SQUARE.top + unit * (top - y)
  const start = `${xOf(0)} ${yOf(0)}`
  const end = `${xOf(1)} ${yOf(1)}`
  const out = `${xOf(x1)} ${yOf(y1)}`
  const into = `${xOf(x2)} ${yOf(y2)}`
  function drag(side: 'out' | 'in', pointer: DragPointer) {
    const { x, y } = easePointAt(svgRef.current!, side === 'out' ? ease.y2 : ease.y1, pointer)
    onChange(side === 'out' ? { ...ease, x1: x, y1: y } : { ...ease, x2: x, y2: y })
  }
  return (
    <svg
      ref={svgRef}
      viewBox={`0 0 ${VIEW.width} ${VIEW.height}`}
      className={styles.curveEditor}
      role="group"
      aria-label={`Easing curve editor: ${cubicEaseText(ease)}`}
    >
      {GRID_MARKS.map((mark) => (
        <path
          key={mark}
          className={mark % 1 === 0 ? styles.border : styles.grid}
          d={`M${xOf(mark)} ${yOf(0)}V${yOf(1)}M${xOf(0)} ${yOf(mark)}H${xOf(1)}`}
        />
      ))}
      <path className={styles.handleLine} d={`M${start}L${out}M${end}L${into}`} />
      <path className={styles.curve} d={`M${start}C${out} ${into} ${end}`} />
      <circle className={styles.end} cx={xOf(0)} cy={yOf(0)} r={4} />
      <circle className={styles.end} cx={xOf(1)} cy={yOf(1)} r={4} />
      <Handle
        label="Outgoing ease handle"
        cx={xOf(x1)}
        cy={yOf(y1)}
        value={ease.x1}
        onDrag={(pointer) => drag('out', pointer)}
      />
      <Handle
        label="Incoming ease handle"
        cx={xOf(x2)}
        cy={yOf(y2)}
        value={ease.x2}
        onDrag={(pointer) => drag('in', pointer)}
      />
    </svg>
  )
}

interface HandleProps {
  label: string
  cx: number
  cy: number
  value: number
  onDrag: (pointer: DragPointer) => void
}

function Handle({ label, cx, cy, value, onDrag }: HandleProps) {
  const runner = useDragRunner()
  return (
    <circle
      className={styles.handle}
      cx={cx}
      cy={cy}
      r={7.5}
      role="slider"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={1}
      aria-valuenow={value}
      {...runner.handlers}
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.preventDefault()
        event.stopPropagation()
        runner.begin({ hasBegun: () => true, apply: onDrag }, event, event.currentTarget)
      }}
    />
  )
}
