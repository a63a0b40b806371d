import {
  arrivingHandle,
  DEFAULT_IN_HANDLE,
  DEFAULT_OUT_HANDLE,
  leavingHandle,
} from '../../../document/evaluation/ease-curve.ts'
import { channelOf, channelsOf } from '../../../document/evaluation/keyframe-interpolation.ts'
import type {
  AnimatedProperty,
  ChannelName,
  EaseHandle,
  HandleMode,
  Keyframe,
} from '../../../document/records/property-types.ts'
import { plainRecord } from '../working-copy.ts'
import { isNearlyStraight } from './easing-presets.ts'

// Handles are fractions of their segment, so they change their look when a keyframe moves. Before a move their ends are
// noted in seconds and units of the value; afterwards they are put back there.

/** "v" is the value itself, where it has no components. */
export type HandleChannel = ChannelName | 'v'
type HandleSide = 'inHandle' | 'outHandle'

interface AnchoredHandle {
  /** Seconds from the keyframe. */
  dt: number
  dv: number
  /** The handle's own fraction, where the value didn't change and there is no unit to measure in. */
  flatY: number | null
  mode: HandleMode
  /** Whether it goes on in the direction of a sloping line on the other side of its keyframe, however that turns. */
  followsLine: boolean
}

interface AnchoredChannel {
  key: HandleChannel
  out: AnchoredHandle | null
  inn: AnchoredHandle | null
}

/** The handles of the segment between two keyframes. */
export interface HandleAnchor {
  aId: string
  bId: string
  channels: AnchoredChannel[]
}

const SAME = 1e-9

function handleChannels({ keyframes, value }: AnimatedProperty): readonly HandleChannel[] {
  const names = channelsOf(keyframes[0]?.value ?? value)
  return names.length > 0 ? names : ['v']
}

function channelValue({ value }: Keyframe, channel: HandleChannel): number {
  if (channel !== 'v') return channelOf(value, channel)
  return typeof value === 'number' ? value : 0
}

function keyframeHandle(key: Keyframe, channel: HandleChannel, side: HandleSide): Readonly<EaseHandle> | null {
  const own = channel === 'v' ? undefined : key.channelHandles?.[channel]?.[side]
  if (own) return own
  if (key.easing !== 'bezier') return null
  return key[side] ?? (side === 'inHandle' ? DEFAULT_IN_HANDLE : DEFAULT_OUT_HANDLE)
}

/** Whether the two handles of a keyframe turn together. */
export function keyframeHandleMode(keyframes: readonly Keyframe[], index: number, channel: HandleChannel): HandleMode {
  const key = keyframes[index]!
  const stored = (channel !== 'v' && key.channelHandleModes?.[channel]) || key.handleMode
  if (stored) return stored
  const [previous, next] = [keyframes[index - 1], keyframes[index + 1]]
  const arriving = keyframeHandle(key, channel, 'inHandle')
  const leaving = keyframeHandle(key, channel, 'outHandle')
  if (!previous || !next || previous.easing === 'hold' || !arriving || !leaving) return 'broken'
  const value = channelValue(key, channel)
  const p = {
    x: (arriving.x - 1) * (key.time - previous.time),
    y: (arriving.y - 1) * (value - channelValue(previous, channel)),
  }
  const q = { x: leaving.x * (next.time - key.time), y: leaving.y * (channelValue(next, channel) - value) }
  const isStraight = Math.abs(p.x * q.y - p.y * q.x) <= 1e-5 * Math.hypot(p.x, p.y) * Math.hypot(q.x, q.y)
  return isStraight && p.x * q.x + p.y * q.y < 0 ? 'aligned' : 'broken'
}

/** Notes the handles of all segments that end at one of the keyframes. */
export function captureHandleAnchors(property: AnimatedProperty, ids: ReadonlySet<string>): HandleAnchor[] {
  const { keyframes } = property
  return keyframes.slice(1).flatMap((b, index) => {
    const a = keyframes[index]!
    if ((!ids.has(a.id) && !ids.has(b.id)) || a.easing === 'hold' || b.time <= a.time) return []
    if (isLine(property, index)) return []
    const channels = handleChannels(property).flatMap((key) => captureChannel(property, index, key))
    return channels.length > 0 ? { aId: a.id, bId: b.id, channels } : []
  })
}

/** Whether the segment after `index` is a line that stays one: it has a linear end, or is no part of a smooth curve. */
function isLine(property: AnimatedProperty, index: number): boolean {
  const { keyframes } = property
  const [a, b] = [keyframes[index], keyframes[index + 1]]
  if (!a || !b || a.easing === 'hold') return false
  const hasLinearEnd = a.easing === 'linear' || b.easing === 'linear'
  return handleChannels(property).every((channel) => {
    const name = channel === 'v' ? undefined : channel
    const isSmooth = (at: number) => keyframeHandleMode(keyframes, at, channel) === 'aligned'
    return (
      [leavingHandle(a, name), arrivingHandle(b, name)].every(isNearlyStraight) &&
      (hasLinearEnd || (!isSmooth(index) && !isSmooth(index + 1)))
    )
  })
}

function captureChannel(property: AnimatedProperty, index: number, key: HandleChannel): AnchoredChannel[] {
  const { keyframes } = property
  const [a, b] = [keyframes[index]!, keyframes[index + 1]!]
  const change = channelValue(b, key) - channelValue(a, key)
  const isFlat = Math.abs(change) < SAME
  function note(handle: Readonly<EaseHandle> | null, base: 0 | 1): AnchoredHandle | null {
    if (!handle) return null
    const mode = keyframeHandleMode(keyframes, index + base, key)
    const dv = isFlat ? 0 : (handle.y - base) * change
    return {
      dt: (handle.x - base) * (b.time - a.time),
      dv,
      flatY: isFlat ? handle.y : null,
      mode,
      followsLine: mode === 'aligned' && dv !== 0 && isLine(property, base === 0 ? index - 1 : index + 1),
    }
  }
  const out = note(keyframeHandle(a, key, 'outHandle'), 0)
  const inn = note(keyframeHandle(b, key, 'inHandle'), 1)
  return out || inn ? [{ key, out, inn }] : []
}

/** Puts the noted handles back on a property of a working copy. Answers whether anything changed. */
export function restoreHandleAnchors({ keyframes }: AnimatedProperty, anchors: readonly HandleAnchor[]): boolean {
  let hasChanged = false
  const indexes = new Map(plainRecord(keyframes).map(({ id }, index) => [id, index]))
  for (const { aId, bId, channels } of anchors) {
    const index = indexes.get(aId) ?? -1
    const [a, b] = [keyframes[index], keyframes[index + 1]]
    if (!a || b?.id !== bId || a.easing === 'hold' || b.time <= a.time) continue
    const leaving = channels.flatMap(({ key, out }) =>
      out ? placeHandle(keyframes, index, 'outHandle', key, out) : [],
    )
    const arriving = channels.flatMap(({ key, inn }) =>
      inn ? placeHandle(keyframes, index, 'inHandle', key, inn) : [],
    )
    hasChanged = writeHandles(a, 'outHandle', leaving) || hasChanged
    hasChanged = writeHandles(b, 'inHandle', arriving) || hasChanged
  }
  return hasChanged
}

interface PlacedHandle {
  channel: HandleChannel
  handle: EaseHandle
  mode: HandleMode
}

function slopeBetween(a: Keyframe, b: Keyframe, channel: HandleChannel): number {
  return a.time === b.time ? 0 : (channelValue(b, channel) - channelValue(a, channel)) / (b.time - a.time)
}

/** Where a noted handle of the segment after `index` now has its end. */
function placeHandle(
  keyframes: readonly Keyframe[],
  index: number,
  side: HandleSide,
  channel: HandleChannel,
  noted: AnchoredHandle,
): PlacedHandle {
  const [a, b] = [keyframes[index]!, keyframes[index + 1]!]
  const [key, neighbour, base] = side === 'outHandle' ? [a, keyframes[index - 1], 0] : [b, keyframes[index + 2], 1]
  const change = channelValue(b, channel) - channelValue(a, channel)
  const isFlat = Math.abs(change) < SAME
  const current = keyframeHandle(key, channel, side) ?? (base === 0 ? DEFAULT_OUT_HANDLE : DEFAULT_IN_HANDLE)
  const dx = noted.dt / (b.time - a.time)
  const dv = noted.followsLine && neighbour ? noted.dt * slopeBetween(key, neighbour, channel) : noted.dv
  const dy = noted.flatY !== null ? noted.flatY - base : isFlat ? current.y - base : dv / change
  if (noted.mode !== 'aligned') {
    return { channel, handle: { x: Math.min(1, Math.max(0, base + dx)), y: base + dy }, mode: noted.mode }
  }
  // Shortened along its own direction, so that it stays in line with the handle on the other side.
  const room = dx > 0 ? (1 - base) / dx : dx < 0 ? -base / dx : 1
  const fraction = Math.min(1, Math.max(0, room))
  const isAtRest =
    isFlat || (neighbour && Math.abs(channelValue(neighbour, channel) - channelValue(key, channel)) < SAME)
  const handle = { x: base + dx * fraction, y: base + (isAtRest ? 0 : dy * fraction) }
  return { channel, handle, mode: noted.mode }
}

function isSameHandle(a: Readonly<EaseHandle> | null | undefined, b: Readonly<EaseHandle>): boolean {
  return !!a && Math.abs(a.x - b.x) <= SAME && Math.abs(a.y - b.y) <= SAME
}

function writeHandles(key: Keyframe, side: HandleSide, placed: readonly PlacedHandle[]): boolean {
  const [first] = placed
  if (!first) return false
  const isShared = placed.every(({ handle }) => isSameHandle(handle, first.handle))
  const writesMain = isShared && (first.channel === 'v' || key.easing === 'bezier')
  const hasChanged = writesMain ? writeSharedHandle(key, side, placed) : writeChannelHandles(key, side, placed)
  if (!hasChanged) return false
  key.customEase = true
  for (const { channel, mode } of placed) {
    if (channel === 'v') key.handleMode = mode
    else key.channelHandleModes = { ...key.channelHandleModes, [channel]: mode }
  }
  return true
}

/** One handle for all channels. */
function writeSharedHandle(key: Keyframe, side: HandleSide, placed: readonly PlacedHandle[]): boolean {
  const { handle } = placed[0]!
  let hasChanged = false
  if (key.easing === 'bezier' && !isSameHandle(keyframeHandle(key, 'v', side), handle)) {
    key[side] = handle
    hasChanged = true
  }
  for (const { channel } of placed) {
    const own = channel === 'v' ? undefined : key.channelHandles?.[channel]
    if (channel === 'v' || !own?.[side]) continue
    delete own[side]
    if (!own.inHandle && !own.outHandle) delete key.channelHandles![channel]
    hasChanged = true
  }
  if (key.channelHandles && Object.keys(key.channelHandles).length === 0) delete key.channelHandles
  return hasChanged
}

function writeChannelHandles(key: Keyframe, side: HandleSide, placed: readonly PlacedHandle[]): boolean {
  const { x } = placed[0]!.handle
  const main = keyframeHandle(key, 'v', side)
  let hasChanged = false
  if (main && Math.abs(main.x - x) > SAME) {
    key[side] = { x, y: main.y }
    hasChanged = true
  }
  for (const { channel, handle } of placed) {
    if (channel === 'v' || isSameHandle(key.channelHandles?.[channel]?.[side], handle)) continue
    key.channelHandles = {
      ...key.channelHandles,
      [channel]: { ...key.channelHandles?.[channel], [side]: handle },
    }
    hasChanged = true
  }
  return hasChanged
}
