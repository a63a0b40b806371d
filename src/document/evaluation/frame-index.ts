import { lastIndexAtOrBefore } from '../../base/ascending-values.ts'
import type { Asset } from '../records/document-types.ts'
import type { FrameCount } from '../records/tracking-types.ts'

export function isPositiveFinite(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}

/** How far before a frame's start a time still counts as that frame: 10 µs, or a quarter of very short frames. */
export function frameTimeEpsilon(frameDuration: number): number {
  return Math.min(1e-5, frameDuration / 4)
}

/** The frame shown at a time. Times a hair before a frame belong to it; unusable ones to frame 0. */
export function frameIndexAtTime(time: number, fps: number): number {
  if (!Number.isFinite(time) || !isPositiveFinite(fps)) return 0
  return Math.max(0, Math.floor((time + frameTimeEpsilon(1 / fps)) * fps))
}

/** The frame that a film shows at a time of its own. */
export function filmFrameAt({ fps, frameTimes }: FrameCount, time: number): number {
  if (!frameTimes?.length) return frameIndexAtTime(time, fps)
  return lastIndexAtOrBefore(frameTimes, time + frameTimeEpsilon(1 / fps))
}

/** When a frame of a film begins. Those beyond its ends follow at its rate. */
export function filmFrameStart({ fps, frameTimes }: FrameCount, frame: number): number {
  if (!frameTimes?.length) return frame / fps
  const known = Math.min(frameTimes.length - 1, Math.max(0, Math.floor(frame)))
  return frameTimes[known]! + (frame - known) / fps
}

export function filmFrameMiddle(film: FrameCount, frame: number): number {
  return (filmFrameStart(film, frame) + filmFrameStart(film, frame + 1)) / 2
}

/** At least one, however short a composition or a film is. */
export function frameCountOf({ duration, fps }: { duration: number; fps: number }): number {
  return Math.max(1, Math.round(duration * fps))
}

/**
 * The end of a composition's frame with which pictures end that reach up to a time. Half a frame counts as a whole one,
 * also where rounding took a hair of it: a film at twice the rate would lose a frame when it is moved.
 */
export function nearestFrameEnd(time: number, fps: number): number {
  return Math.round(time * fps + 1e-6) / fps
}

/** The start of a composition's last frame, beyond which the playhead never goes. */
export function lastFrameTime(duration: number, fps: number): number {
  return (frameCountOf({ duration, fps }) - 1) / fps
}

/** Of its image sequence or its video; undefined when unknown. */
export function assetFrameRate({ sequence, fps }: Pick<Asset, 'sequence' | 'fps'>): number | undefined {
  return [sequence?.fps, fps].find(isPositiveFinite)
}
