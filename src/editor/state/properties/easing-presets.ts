import { DEFAULT_IN_HANDLE, DEFAULT_OUT_HANDLE } from '../../../document/evaluation/ease-curve.ts'
import type { ChannelHandles, ChannelName, EaseHandle, Keyframe } from '../../../document/records/property-types.ts'

export type EasingPreset = 'linear' | 'ease-in' | 'easy-ease' | 'ease-out' | 'hold'

export interface EaseHandles {
  inHandle: Readonly<EaseHandle>
  outHandle: Readonly<EaseHandle>
}

/** Which handles of a keyframe an edit may change. */
export interface EaseSides {
  in: boolean
  out: boolean
}

const STRAIGHT_IN: Readonly<EaseHandle> = { x: 2 / 3, y: 2 / 3 }
const STRAIGHT_OUT: Readonly<EaseHandle> = { x: 1 / 3, y: 1 / 3 }
const BOTH_SIDES: Readonly<EaseSides> = { in: true, out: true }

/** In menu order. */
export const EASING_PRESETS: readonly EasingPreset[] = ['linear', 'ease-in', 'easy-ease', 'ease-out', 'hold']

export const EASING_PRESET_LABELS: Readonly<Record<EasingPreset, string>> = {
  linear: 'Linear',
  'ease-in': 'Easy Ease In',
  'easy-ease': 'Easy Ease',
  'ease-out': 'Easy Ease Out',
  hold: 'Hold',
}

const PRESET_HANDLES: Readonly<Record<Exclude<EasingPreset, 'hold'>, EaseHandles>> = {
  linear: { inHandle: STRAIGHT_IN, outHandle: STRAIGHT_OUT },
  'ease-in': { inHandle: DEFAULT_IN_HANDLE, outHandle: STRAIGHT_OUT },
  'easy-ease': { inHandle: DEFAULT_IN_HANDLE, outHandle: DEFAULT_OUT_HANDLE },
  'ease-out': { inHandle: STRAIGHT_IN, outHandle: DEFAULT_OUT_HANDLE },
}

export function isNearlyStraight({ x, y }: Readonly<EaseHandle>): boolean {
  return Math.abs(y - x) <= 0.02
}

/** The segments on the given sides lose the timing of single channels. */
function dropChannelHandles(key: Keyframe, sides: EaseSides) {
  if (!key.channelHandles) return
  const kept = Object.entries(key.channelHandles).flatMap(([channel, { inHandle, outHandle }]) => {
    const handles: ChannelHandles = {
      ...(inHandle && !sides.in && { inHandle }),
      ...(outHandle && !sides.out && { outHandle }),
    }
    return Object.keys(handles).length > 0 ? [[channel as ChannelName, handles] as const] : []
  })
  if (kept.length > 0) key.channelHandles = Object.fromEntries(kept)
  else delete key.channelHandles
}

/** Shapes the segments beside a keyframe. Without `isCustom`, handles that are nearly straight make it linear. */
export function applyEasingToKeyframe(key: Keyframe, sides: EaseSides, handles: EaseHandles, isCustom = false): void {
  if (key.easing === 'hold' && !sides.out) return
  delete key.handleMode
  delete key.channelHandleModes
  dropChannelHandles(key, sides)
  const isBezier = key.easing === 'bezier'
  const present = {
    inHandle: isBezier ? (key.inHandle ?? DEFAULT_IN_HANDLE) : STRAIGHT_IN,
    outHandle: isBezier ? (key.outHandle ?? DEFAULT_OUT_HANDLE) : STRAIGHT_OUT,
  }
  const inHandle = { ...(sides.in ? handles : present).inHandle }
  const outHandle = { ...(sides.out ? handles : present).outHandle }
  if (isCustom) key.customEase = true
  else delete key.customEase
  if (!isCustom && isNearlyStraight(inHandle) && isNearlyStraight(outHandle)) {
    key.easing = 'linear'
    delete key.inHandle
    delete key.outHandle
  } else Object.assign(key, { easing: 'bezier', inHandle, outHandle })
}

export function applyEasingPresetToKeyframe(
  key: Keyframe,
  preset: EasingPreset,
  sides: Readonly<EaseSides> = BOTH_SIDES,
): void {
  if (preset !== 'hold') return applyEasingToKeyframe(key, sides, PRESET_HANDLES[preset])
  key.easing = 'hold'
  delete key.handleMode
  delete key.channelHandleModes
  delete key.channelHandles
  delete key.inHandle
  delete key.outHandle
  delete key.customEase
}

/** The preset that a keyframe shows as. */
export function detectEasingPreset(key: Keyframe): EasingPreset {
  if (key.easing === 'hold') return 'hold'
  if (key.customEase) return 'easy-ease'
  if (key.easing !== 'bezier') return 'linear'
  const isInEased = !isNearlyStraight(key.inHandle ?? DEFAULT_IN_HANDLE)
  const isOutEased = !isNearlyStraight(key.outHandle ?? DEFAULT_OUT_HANDLE)
  if (isInEased && isOutEased) return 'easy-ease'
  if (isInEased) return 'ease-in'
  return isOutEased ? 'ease-out' : 'linear'
}

/** The selected keyframes as stretches of neighbours, by their indexes. */
export function selectedKeyframeRuns(keyframes: readonly Keyframe[], ids: ReadonlySet<string>): number[][] {
  const runs: number[][] = []
  keyframes.forEach(({ id }, index) => {
    if (!ids.has(id)) return
    const run = runs.at(-1)
    if (run?.at(-1) === index - 1) run.push(index)
    else runs.push([index])
  })
  return runs
}

/** Easing several neighbours shapes what lies between them, not what leads to them or away. */
export function runEasingSides(position: number, length: number): EaseSides {
  return length === 1 ? { ...BOTH_SIDES } : { in: position > 0, out: position < length - 1 }
}
