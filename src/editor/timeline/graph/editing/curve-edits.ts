/*
 * Works out what a click on a curve would do, apart from doing it. curveEditAt only looks: it
 * turns a place in the plot into the removal of the keyframe that was hit, an addition at a frame
 * time, or null. applyCurveEdit takes that answer and changes the editor store, so the same answer
 * can also feed a preview that changes nothing.
 */
import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { KEY_TIME_TOLERANCE } from '../../../state/properties/property-access.ts'
import { roundToFrame } from '../../../state/time-functions.ts'
import type { GraphSeries } from '../graph-series.ts'
import { refOf } from '../view/graph-points.ts'
import type { GraphView } from '../view/graph-view.ts'
import { hitTestGraph } from '../view/hit-test.ts'
import { removeAndKeepSelection } from './point-drag.ts'
import { keyframesAt } from './tangent-edits.ts'

/** How far from a curve a click still adds a keyframe to it. */
const CURVE_RADIUS = 28

/** What a click with Ctrl does at a place. */
type CurveEdit = { x: number; y: number } & (
  | { removes: true; ref: KeyframeRef }
  | { removes: false; series: GraphSeries; time: number }
)

export function curveEditAt(view: GraphView, x: number, y: number): CurveEdit | null {
  const content = view.content()
  const hit = hitTestGraph(content, x, y, CURVE_RADIUS, false)
  if (!hit) return null
  const { series, channel, key } = hit
  if (key) return { ...hit.point, removes: true, ref: refOf(series, key) }
  const time = roundToFrame(hit.t, view.store.get().inputs.fps)
  // Rounding can land on a keyframe the pointer itself missed. At 30 fps a click at 1.01 s goes to
  // frame 30, and a keyframe at 1 s then makes this null.
  if (series.kfs.some((other) => Math.abs(other.time - time) <= KEY_TIME_TOLERANCE)) return null
  // Taken at the rounded time, not under the pointer, so the place returned lies on the curve
  // where the keyframe will be.
  const value = series.evaluate?.(time) ?? interpolateKeyframes(series.prop, time)
  const place = { x: content.scale.xOf(time), y: content.scale.yOf(channel.sample(value)) }
  return { ...place, removes: false, series, time }
}

/** Adds a keyframe, which leaves the curve as it is, or removes one. */
export function applyCurveEdit(edit: CurveEdit): void {
  const { selectedKeyframes, addOrUpdateKeyframe, selectKeyframes } = editorStore.getState()
  if (edit.removes) return removeAndKeepSelection(edit.ref, selectedKeyframes)
  const { series, time } = edit
  addOrUpdateKeyframe(series.target.layerId, series.target.path, time)
  // The new keyframe is found again by its time, within the tolerance, because its id is needed to
  // select it.
  const added = keyframesAt(series.target).find((key) => Math.abs(key.time - time) <= KEY_TIME_TOLERANCE)
  if (added) selectKeyframes([refOf(series, added)], false, true)
}
