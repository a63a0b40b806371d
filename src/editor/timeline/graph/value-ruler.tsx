import { useStore } from '../../kit/use-store.ts'
import styles from './graph-editor.module.css'
import { type GraphView, scaleOf } from './view/graph-view.ts'
import { formatValueTick, valueTicks, valueTickStep } from './view/value-ticks.ts'

/** The width of a letter, as labels stand upright on their marks. */
const LETTER = 5.5

/** The values, at the left edge of the curves. */
export function ValueRuler({ view }: { view: GraphView }) {
  const state = useStore(view.store)
  const scale = scaleOf(state)
  const { range, height } = state
  const step = valueTickStep(range.max - range.min, scale.pxPerValue)
  const ticks = height > 0 ? valueTicks(range, step, scale.pxPerValue) : []
  return (
    <div className={styles.ruler} role="group" aria-label="Value ruler">
      {ticks.map((value) => {
        const { label, full } = formatValueTick(value, step)
        const y = scale.yOf(value)
        // At the edges there may be no room for more than the mark; a part of a number would be another number.
        const isWhole = Math.min(y, height - y) >= (label.length * LETTER) / 2
        return (
          <span key={value} style={{ transform: `translateY(${y}px)` }} title={full ?? undefined}>
            {isWhole && label}
          </span>
        )
      })}
    </div>
  )
}
