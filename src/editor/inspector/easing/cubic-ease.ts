import { DEFAULT_IN_HANDLE, DEFAULT_OUT_HANDLE } from '../../../document/evaluation/ease-curve.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'

/** The two handles of a curve from (0, 0) to (1, 1). */
export interface CubicBezierEase {
  x1: number
  y1: number
  x2: number
  y2: number
}

export type EaseCoordinate = keyof CubicBezierEase

export interface EasingCurvePreset {
  id: string
  name: string
  ease: CubicBezierEase
}

export const DEFAULT_CUBIC_EASE: Readonly<CubicBezierEase> = { x1: 0.33, y1: 0, x2: 0.67, y2: 1 }

export const BUILTIN_EASING_PRESETS: readonly Omit<EasingCurvePreset, 'id'>[] = [
  { name: 'Linear', ease: { x1: 0.25, y1: 0.25, x2: 0.75, y2: 0.75 } },
  { name: 'Ease In Sine', ease: { x1: 0.47, y1: 0, x2: 0.745, y2: 0.715 } },
  { name: 'Glide & Settle', ease: { x1: 0, y1: 0.8, x2: 1, y2: 0.2 } },
  { name: 'Ease In Out Expo', ease: { x1: 0.87, y1: 0, x2: 0.13, y2: 1 } },
  { name: 'SaaS Transition', ease: { x1: 0.08, y1: 0.87, x2: 0.11, y2: 0.92 } },
]

export const EASE_COORDINATES: readonly EaseCoordinate[] = ['x1', 'y1', 'x2', 'y2']

export function clampEaseCoordinate(value: number): number {
  return Math.min(1, Math.max(0, value))
}

function mapEase(change: (coordinate: EaseCoordinate) => number): CubicBezierEase {
  return { x1: change('x1'), y1: change('y1'), x2: change('x2'), y2: change('y2') }
}

/** In time, handles stay between the ends. In value they may leave them, as those of a curve that overshoots do. */
export function clampCubicEase({ x1, y1, x2, y2 }: Readonly<CubicBezierEase>): CubicBezierEase {
  return { x1: clampEaseCoordinate(x1), y1, x2: clampEaseCoordinate(x2), y2 }
}

export function sameCubicEase(a: Readonly<CubicBezierEase>, b: Readonly<CubicBezierEase>): boolean {
  return EASE_COORDINATES.every((key) => Math.abs(a[key] - b[key]) < 0.001)
}

export function lerpCubicEase(a: CubicBezierEase, b: CubicBezierEase, progress: number): CubicBezierEase {
  return mapEase((key) => a[key] + (b[key] - a[key]) * progress)
}

/** The same curve with start and end exchanged. */
export function flipCubicEase({ x1, y1, x2, y2 }: Readonly<CubicBezierEase>): CubicBezierEase {
  return { x1: 1 - x2, y1: 1 - y2, x2: 1 - x1, y2: 1 - y1 }
}

export function cubicEaseText(ease: Readonly<CubicBezierEase>): string {
  return `cubic-bezier(${EASE_COORDINATES.map((key) => ease[key].toFixed(2)).join(', ')})`
}

/** Shapes what lies between selected neighbours, and both sides of keyframes that are selected alone. */
export function applyCubicEaseToKeyframes(refs: readonly KeyframeRef[], ease: Readonly<CubicBezierEase>): void {
  const { x1, y1, x2, y2 } = clampCubicEase(ease)
  const handles = { inHandle: { x: x2, y: y2 }, outHandle: { x: x1, y: y1 } }
  const { setKeyframeEasing } = editorStore.getState()
  runInUndoBatch(() => {
    for (const { layerId, path, ids } of groupByProperty(refs)) {
      setKeyframeEasing(layerId, path, [...ids], 'bezier', handles, { limitToRange: true, custom: true })
    }
  })
}

/** The ease between two selected neighbours, or that of one selected keyframe; null for any other selection. */
export function easeOfKeyframes(refs: readonly KeyframeRef[]): CubicBezierEase | null {
  const [group, ...others] = groupByProperty(refs)
  const layer = group && findActiveLayer(editorStore.getState().project, group.layerId)
  const keyframes = (layer && getPropertyAtPath(layer, group.path)?.keyframes) ?? []
  const index = keyframes.findIndex(({ id }) => group?.ids.has(id))
  const [key, next] = [keyframes[index], keyframes[index + 1]]
  if (!key || others.length > 0) return null
  if (group!.ids.size === 1) {
    if (key.easing !== 'bezier' || (!key.inHandle && !key.outHandle)) return null
    const [out, into] = [key.outHandle ?? DEFAULT_OUT_HANDLE, key.inHandle ?? DEFAULT_IN_HANDLE]
    return clampCubicEase({ x1: out.x, y1: out.y, x2: into.x, y2: into.y })
  }
  if (group!.ids.size > 2 || !next || !group!.ids.has(next.id)) return null
  const out = key.easing === 'bezier' ? (key.outHandle ?? DEFAULT_OUT_HANDLE) : { x: 0.33, y: 0.33 }
  const into = next.easing === 'bezier' ? (next.inHandle ?? DEFAULT_IN_HANDLE) : { x: 0.67, y: 0.67 }
  return clampCubicEase({ x1: out.x, y1: out.y, x2: into.x, y2: into.y })
}
