import { useState, type KeyboardEvent } from 'react'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { useStore } from '../../kit/use-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { keyframeMarkers } from '../element-markers.ts'
import { convertPoints, nudgeHandle, retractHandle } from './editing/tangent-edits.ts'
import styles from './graph-editor.module.css'
import { formatGraphNumber } from './graph-numbers.ts'
import { type GraphSeries, type GraphSeriesChannel, shownKeyframeValue } from './graph-series.ts'
import { type DrawnHandle, handlesBetween, refOf, selectedIdsIn } from './view/graph-points.ts'
import { type GraphView, scaleOf } from './view/graph-view.ts'
import { originalChannel } from './view/normalized-series.ts'

interface Focus {
  series: string
  channel: string
  keyId: string
}

interface Curve {
  series: GraphSeries
  channel: GraphSeriesChannel
}

const ARROWS: Readonly<Record<string, { x: number; y: number }>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** The name of a curve, as far as it is needed to tell it from others. */
const nameOf = ({ series, channel }: Curve, count: number) => `${count > 1 ? `${series.label} ` : ''}${channel.label}`

/**
 * For the keyboard, one button stands for the keyframe that it has reached: the arrow keys lead along the curve and to
 * the other curves. The keyframe's handles follow.
 */
export function FocusedPoint({ view }: { view: GraphView }) {
  const state = useStore(view.store)
  const [focus, setFocus] = useState<Focus | null>(null)
  const curves: Curve[] = state.series.flatMap((series) =>
    series.kfs.length > 0 ? series.channels.map((channel) => ({ series, channel })) : [],
  )
  const found = curves.findIndex(({ series, channel }) => series.key === focus?.series && channel.key === focus.channel)
  const curve = curves[Math.max(0, found)]
  if (!curve || state.inputs.locked) return null
  const { series, channel } = curve
  const index = Math.max(
    0,
    series.kfs.findIndex(({ id }) => id === focus?.keyId),
  )
  const key = series.kfs[index]!
  const scale = scaleOf(state)
  const ref = refOf(series, key)
  const isSelected = selectedIdsIn(series, state.inputs.selection).has(key.id)
  const value = formatGraphNumber(originalChannel(channel).get(key.value))

  function go(to: Curve | undefined, toKey: Keyframe | undefined) {
    if (to && toKey) setFocus({ series: to.series.key, channel: to.channel.key, keyId: toKey.id })
  }

  function press(event: KeyboardEvent) {
    const arrow = ARROWS[event.key]
    if (isComposingKey(event.nativeEvent) || (!arrow && event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    event.stopPropagation()
    if (arrow?.x) return go(curve, series.kfs[index + arrow.x])
    if (arrow) {
      const next = curves[Math.max(0, found) + arrow.y]
      return go(next, next?.series.kfs.find(({ time }) => time >= key.time) ?? next?.series.kfs.at(-1))
    }
    if (event.altKey) convertPoints(view, { series, channel, key })
    else editorStore.getState().selectKeyframes([ref], event.shiftKey, !event.shiftKey)
  }

  const shown = channel.get(shownKeyframeValue(series, key))
  const place = { left: scale.xOf(key.time), top: scale.yOf(shown) }
  const handles =
    isSelected && state.showHandles
      ? [...handlesBetween({ series: [series], selection: [ref], scale }, place.left, place.left)].filter(
          (handle) => handle.channel === channel && handle.key === key,
        )
      : []
  return (
    <>
      <button
        {...keyframeMarkers(ref, key.time)}
        type="button"
        className={styles.focusPoint}
        style={place}
        data-graph-point={key.id}
        data-channel={channel.key}
        aria-pressed={isSelected}
        aria-label={`${nameOf(curve, state.series.length)} keyframe at ${key.time.toFixed(2)}s: ${value}`}
        onKeyDown={press}
      />
      {handles.map((handle) => (
        <FocusedHandle key={handle.side} view={view} handle={handle} />
      ))}
    </>
  )
}

function FocusedHandle({ view, handle }: { view: GraphView; handle: DrawnHandle }) {
  const { series, channel, key, side, x, y } = handle

  function press(event: KeyboardEvent) {
    const arrow = ARROWS[event.key]
    const retracts = event.key === 'Enter' && event.altKey
    if (isComposingKey(event.nativeEvent) || (!arrow && !retracts)) return
    event.preventDefault()
    event.stopPropagation()
    if (!arrow) return retractHandle(view, handle, side)
    const step = event.shiftKey ? 10 : 1
    nudgeHandle(view, handle, side, { x: arrow.x * step, y: arrow.y * step }, event.altKey)
  }

  return (
    <button
      type="button"
      className={styles.focusPoint}
      style={{ left: x, top: y }}
      data-handle={side}
      data-handle-owner={key.id}
      data-channel={channel.key}
      aria-label={`${side === 'in' ? 'In' : 'Out'} handle of ${series.label} ${channel.label} keyframe at ${key.time.toFixed(2)}s`}
      onKeyDown={press}
    />
  )
}
