/*
 * Draws what lies over the curves as SVG and HTML elements: passing marks such as a marquee, a tip
 * or a readout, and the box around the selected keyframes. Both exported components get their data
 * from the view they are given: the marks from one store, the plot's size, series and scale from
 * another. Positions are pixels of the plot, so a change of zoom, scroll or size moves everything
 * along at the next render. Nothing here handles the pointer; the box and its controls only carry
 * data attributes by which they can be recognised.
 */
import type { Rect } from '../../../document/records/value-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStore } from '../../kit/use-store.ts'
import type { KeyframeSet } from '../../state/properties/keyframe-set.ts'
import { type BoxControl, BOX_CONTROLS } from './editing/box-drag.ts'
import styles from './graph-editor.module.css'
import type { GraphReadout } from './view/graph-marks.ts'
import { pointsBetween, refOf } from './view/graph-points.ts'
import { type GraphView, type GraphViewState, scaleOf } from './view/graph-view.ts'
import { selectionBounds } from './view/selection-bounds.ts'

const BOX_PADDING = 12
/**
 * The readout is placed without being measured. These sizes are estimates that only decide to
 * which side of the pointer it goes, so they have to fit the styles.
 */
const READOUT_WIDTH = 180
const READOUT_LINE_HEIGHT = 16
const READOUT_PADDING = 8
/** What a tip needs to each side of its place, and above. */
const TIP_ROOM = { x: 110, y: 26 }

const contentOf = (state: GraphViewState) => ({
  series: state.series,
  selection: state.inputs.selection,
  scale: scaleOf(state),
})

/** What stands over the curves: marks of a drag, the readout, and what a click with Ctrl would do. */
export function GraphOverlay({ view }: { view: GraphView }) {
  // A tip takes precedence: while there is one, neither crosshair nor readout is shown. The status
  // element stays mounted even when empty, so that screen readers notice when text appears in it.
  const { marquee, tip, preview, readout, replaced } = useStore(view.marks)
  // Keeps a tip inside the plot: at a width of 600, a tip at 580 is moved to 490. In a plot
  // narrower than 220 the left limit wins.
  const width = useStore(view.store, (state) => state.width)
  return (
    <>
      <svg className={styles.overlay} aria-hidden>
        {replaced && replaced.size > 0 && <ReplacedMarks view={view} replaced={replaced} />}
        {readout && !tip && <path className={styles.crosshair} d={`M${readout.x} 0V9999M0 ${readout.y}H99999`} />}
        {marquee && (
          <rect className={styles.marquee} x={marquee.x} y={marquee.y} width={marquee.w} height={marquee.h} />
        )}
        {preview && (
          <g className={preview.removes ? styles.removal : styles.insertion}>
            <circle cx={preview.x} cy={preview.y} r={8} />
            <path d={`M${preview.x - 4} ${preview.y}h8${preview.removes ? '' : 'm-4 -4v8'}`} />
          </g>
        )}
      </svg>
      {tip && (
        <div
          className={classNames(styles.tip, tip.isWarning && styles.warning)}
          style={{
            left: Math.max(TIP_ROOM.x, Math.min(width - TIP_ROOM.x, tip.x)),
            top: Math.max(TIP_ROOM.y, tip.y - 10),
          }}
        >
          {tip.text}
        </div>
      )}
      <div role="status" aria-live="polite">
        {readout && !tip && <Readout readout={readout} view={view} />}
      </div>
    </>
  )
}

function ReplacedMarks({ view, replaced }: { view: GraphView; replaced: KeyframeSet }) {
  const state = useStore(view.store)
  // A replaced keyframe is marked once per channel, as each of its channels has a point of its
  // own. That is why the element's key below includes the channel.
  const points = [...pointsBetween(contentOf(state), 0, state.width)].filter(({ series, key }) =>
    replaced.has(refOf(series, key)),
  )
  return points.map(({ series, channel, key, x, y }) => (
    <g key={`${series.key} ${channel.key} ${key.id}`} className={styles.replaced} transform={`translate(${x} ${y})`}>
      <rect x={-4} y={-4} width={8} height={8} />
      <path d="M-2.5-2.5l5 5M2.5-2.5l-5 5" />
      <circle r={8} />
    </g>
  ))
}

function Readout({ readout, view }: { readout: GraphReadout; view: GraphView }) {
  const width = useStore(view.store, (state) => state.width)
  const height = useStore(view.store, (state) => state.height)
  // With a width of 500 and the pointer at 400, 580 is too far right, so the readout's right edge
  // goes 12 pixels left of the pointer.
  const isFlipped = readout.x + READOUT_WIDTH > width
  const place = isFlipped ? { right: width - readout.x + 12 } : { left: readout.x + 12 }
  // One line more than there are values, for the time: three values need 16 * 4 + 8 = 72 pixels.
  const room = READOUT_LINE_HEIGHT * (readout.lines.length + 1) + READOUT_PADDING
  const isAbove = readout.y + 12 + room > height
  // The second limit keeps the top edge in the plot. At height 90, y 20 and 72 pixels of room, 82
  // from the bottom would reach out above, so 18 is taken.
  const level = isAbove ? { bottom: Math.min(height - readout.y + 12, height - room) } : { top: readout.y + 12 }
  return (
    <div className={styles.readout} style={{ ...place, ...level }}>
      <p>
        {readout.time.toFixed(2)}s <span>f{readout.frame}</span>
      </p>
      {readout.lines.map(({ label, color, value }) => (
        <p key={label}>
          <i style={{ background: color }} />
          {label} <b>{value}</b>
        </p>
      ))}
    </div>
  )
}

/** Strips along the edges and squares at the corners; the inside takes what they leave. */
function areaOf(control: BoxControl, { x, y, w, h }: Rect): Rect | null {
  if (control === 'move') return { x, y, w, h }
  // The padding alone makes a box 24 pixels wide, so that width means all selected points share
  // one time and there is nothing to stretch. The tiny addition absorbs rounding errors.
  const isFlat = { x: w <= 2 * BOX_PADDING + 1e-9, y: h <= 2 * BOX_PADDING + 1e-9 }
  // Only the single-letter edges below use these; a corner such as 'ne' would match both patterns.
  const [isLow, isHigh] = [/[nw]/.test(control), /[se]/.test(control)]
  // Two letters name a corner, which scales both ways and so needs an extent in both.
  if (control.length === 2) {
    const corner = { x: control.endsWith('w') ? x : x + w, y: control.startsWith('n') ? y : y + h }
    return isFlat.x || isFlat.y ? null : { x: corner.x - 8, y: corner.y - 8, w: 16, h: 16 }
  }
  if (control === 'w' || control === 'e') return isFlat.x ? null : { x: (isHigh ? x + w : x) - 4, y, w: 8, h }
  return isFlat.y ? null : { x, y: (isLow ? y : y + h) - 4, w, h: 8 }
}

/** Around the selected keyframes, with controls that move and stretch them. */
export function GraphSelectionBox({ view }: { view: GraphView }) {
  const state = useStore(view.store)
  const bounds = state.showBox ? selectionBounds(contentOf(state)) : null
  if (!bounds) return null
  const box = {
    x: bounds.x - BOX_PADDING,
    y: bounds.y - BOX_PADDING,
    w: bounds.w + 2 * BOX_PADDING,
    h: bounds.h + 2 * BOX_PADDING,
  }
  const placeOf = ({ x: left, y: top, w: width, h: height }: Rect) => ({ left, top, width, height })
  // While locked, the box still shows what is selected but has no controls.
  const controls = BOX_CONTROLS.flatMap((control) => {
    const area = state.inputs.locked ? null : areaOf(control, box)
    return area ? [{ control, area }] : []
  })
  return (
    <>
      <div className={styles.box} style={placeOf(box)} data-graph-selection-fill="" />
      {controls.map(({ control, area }) => (
        <div
          key={control}
          className={styles.boxControl}
          style={placeOf(area)}
          data-graph-selection-control={control}
          title={
            control === 'move'
              ? 'Drag to move selected keyframes; Alt-drag to duplicate; right-click for keyframe options'
              : 'Drag to scale selected keyframes'
          }
        />
      ))}
    </>
  )
}
