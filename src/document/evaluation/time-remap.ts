import type { Composition } from '../records/document-types.ts'
import type { Layer, VideoProps } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { FrameCount } from '../records/tracking-types.ts'
import { evaluateProperty } from './evaluate-property.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { filmFrameAt, filmFrameStart, frameIndexAtTime, lastFrameTime } from './frame-index.ts'
import { frameTimeAround } from './open-shutter.ts'

export function timeRemapPropertyOf(layer: Layer): AnimatedProperty<number> | undefined {
  const { props } = layer
  if (props.type === 'video') return props.video.timeRemap
  if (props.type === 'audio') return props.audio.timeRemap
  return props.type === 'precomp' ? props.precomp.timeRemap : undefined
}

/** Null when the layer plays at its own pace. */
export function remappedSourceTime(layer: Layer, t: number, context: EvaluationContext): number | null {
  const remap = timeRemapPropertyOf(layer)
  return remap ? Math.max(0, evaluateProperty(remap, t, context)) : null
}

/** The time within the layer's medium; `offset` is where in it the layer begins. */
export function layerSourceTime(layer: Layer, offset: number, t: number, context: EvaluationContext): number {
  return remappedSourceTime(layer, t, context) ?? t - layer.inPoint + offset
}

/** The time of its composition that a precomp layer shows. Retimed past the end it holds the last frame, as films do. */
export function precompSourceTime(
  layer: Layer,
  child: Pick<Composition, 'duration' | 'fps'> | undefined,
  t: number,
  context: EvaluationContext,
): number {
  const time = layerSourceTime(layer, layer.props.type === 'precomp' ? layer.props.precomp.timeOffset : 0, t, context)
  if (!child || !timeRemapPropertyOf(layer)) return time
  const last = lastFrameTime(child.duration, child.fps)
  const isPastEnd = frameIndexAtTime(time, child.fps) > frameIndexAtTime(last, child.fps)
  return isPastEnd ? last : time
}

export function videoSourceTime(layer: Layer, t: number, context: EvaluationContext): number {
  return layer.props.type === 'video' ? layerSourceTime(layer, layer.props.video.startTime, t, context) : 0
}

export function hasOpticalFlowAt({ opticalFlow }: VideoProps, t: number, context: EvaluationContext): boolean {
  return !!opticalFlow?.enabled && evaluateProperty(opticalFlow.enabled, t, context) >= 0.5
}

/**
 * The frame of its film that a layer shows. Lies between two of them where Optical Flow draws what was between, and
 * where `withinFrame` asks for another moment than the frame's.
 */
export function shownFilmFrame(layer: Layer, film: FrameCount, t: number, context: EvaluationContext): number {
  const frameTime = frameTimeAround(t)
  const frame = frameOfPicture(layer, film, frameTime, context)
  if (frameTime === t) return frame
  const passed = videoSourceTime(layer, t, context) - videoSourceTime(layer, frameTime, context)
  const whole = Math.floor(frame)
  return Math.max(0, frame + passed / (filmFrameStart(film, whole + 1) - filmFrameStart(film, whole)))
}

function frameOfPicture(layer: Layer, film: FrameCount, t: number, context: EvaluationContext): number {
  const time = videoSourceTime(layer, t, context)
  const frame = filmFrameAt(film, time)
  const start = filmFrameStart(film, frame)
  const isBetween = time > start && layer.props.type === 'video' && hasOpticalFlowAt(layer.props.video, t, context)
  return isBetween ? frame + (time - start) / (filmFrameStart(film, frame + 1) - start) : frame
}

/**
 * The time at which a composition is drawn within another. With fewer frames than that one it keeps to them; otherwise it
 * is also seen between its frames, or slow motion would show each of them several times.
 */
export function nestedPictureTime(
  time: number,
  { duration, fps }: Pick<Composition, 'duration' | 'fps'>,
  outerFps: number,
): number {
  if (!(fps > 0)) return time
  const frame = time * fps
  const nearest = Math.round(frame)
  if (Math.abs(frame - nearest) < 1e-6) return nearest / fps
  if (fps < outerFps) return Math.floor(frame) / fps
  const last = lastFrameTime(duration, fps)
  // Nothing comes after the last frame that it could move on to. Beyond the end, it isn't shown any more.
  return time < last + 1 / fps ? Math.min(time, last) : time
}
