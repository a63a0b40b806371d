/*
 * Shows two or three separately stored properties, such as a modifier's x and y, as one line with
 * a shared stopwatch. Each axis is read from the store at the panel's time, and the readings drive
 * both the fields and the stopwatch. Edits go back to one path at a time, whereas the stopwatch
 * changes several axes in a single undo step.
 */
import { isSameValue } from '../../../base/same-value.ts'
import { propertyRange } from '../../../document/effects/property-ranges.ts'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { setPropertyOnSelection, toggleStopwatchOnSelection } from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { KeyframeToggle, StopwatchPlace } from './keyframe-toggle.tsx'
import { panelTime } from './panel-time.ts'
import styles from './property-row.module.css'
import { initRowCompaction } from './row-compaction.ts'
import { LinkPlace } from './vector-fields.tsx'

interface AxisPairRowProps {
  layerId: string
  label: string
  xPath: string
  yPath: string
  /** The third axis. While its property is missing it shows the fallback, and the first edit creates it. */
  z?: { path: string; fallback: number; create: (value: number) => void }
  perPixel?: number
  /**
   * Left out, the line has an empty place instead of a stopwatch, which keeps its label aligned
   * with other rows.
   */
  animatable?: boolean
  title?: string
}

interface AxisReading {
  path: string
  value: unknown
  isKeyed: boolean
  exists: boolean
}

/**
 * A missing property yields the fallback and counts as unkeyed, so the field has a number to show
 * before anything is stored.
 */
function readAxis(state: EditorState, layerId: string, path: string, fallback: number): AxisReading {
  const layer = findActiveLayer(state.project, layerId)
  const property = layer && getPropertyAtPath(layer, path)
  const value = property ? interpolateKeyframesForPath(property, panelTime(state), path) : fallback
  return { path, value, isKeyed: (property?.keyframes.length ?? 0) > 0, exists: property !== null }
}

/** One line for axes that are properties of their own, as those of modifiers are. */
export function AxisPairRow({ layerId, label, xPath, yPath, z, perPixel, animatable, title }: AxisPairRowProps) {
  // The selector builds new objects on each run, so the comparison has to look at their contents.
  // By identity, each store update would seem to be a change.
  const axes = useStoreWhenOnScreen(
    (state) => [
      readAxis(state, layerId, xPath, 0),
      readAxis(state, layerId, yPath, 0),
      ...(z ? [readAxis(state, layerId, z.path, z.fallback)] : []),
    ],
    false,
    isSameValue,
  )
  // The x axis decides whether the row exists. One value that isn't a number hides the whole line,
  // since the fields below take numbers only.
  if (!axes[0]!.exists || axes.some(({ value }) => typeof value !== 'number')) return null

  const keyed = axes.filter(({ isKeyed }) => isKeyed)
  function toggleKeyframes() {
    const time = panelTime()
    runInUndoBatch(() => {
      // A mixed state is cleared first: with x keyed and y not, a click toggles x alone and
      // neither is keyed. Only when no axis is keyed does a click toggle all that exist, so a
      // missing third axis is left out.
      const toggled = keyed.length > 0 ? keyed : axes.filter(({ exists }) => exists)
      for (const { path } of toggled) toggleStopwatchOnSelection(layerId, path, time)
    })
  }

  // Only a missing third axis is created; other edits set the path across the selection at the
  // panel's time.
  function commit({ path, exists }: AxisReading, value: number) {
    if (z && path === z.path && !exists) z.create(value)
    else setPropertyOnSelection(layerId, path, value, panelTime())
  }

  const fields = axes.map((axis, index) => (
    <ScrubField
      key={axis.path}
      label={`${label} ${'XYZ'[index]}`}
      value={axis.value as number}
      perPixel={perPixel}
      maxDecimals={propertyRange(undefined, axis.path).decimals}
      animated={axis.isKeyed}
      onChange={(value) => commit(axis, value)}
    />
  ))
  return (
    <div ref={initRowCompaction} className={styles.line}>
      {animatable ? (
        <KeyframeToggle animated={keyed.length > 0} label={label} onToggle={toggleKeyframes} />
      ) : (
        <StopwatchPlace />
      )}
      <span className={styles.label} title={title} data-property-label="">
        {label}
      </span>
      <span className={styles.values} data-property-values={String(axes.length)} data-property-tooltip={title}>
        {fields[0]}
        <LinkPlace />
        {fields.slice(1)}
      </span>
    </div>
  )
}
