import type { CharTransform } from '../../../../document/text/char-transform.ts'
import type { TextLayoutInput } from '../text-types.ts'
import type { AnimatorParams } from './animator-params.ts'
import { addAxisSpread, axisAnimationAmounts, axisOffsetsAt, type AxisAmounts } from './axis-amounts.ts'
import { addBleed, asUnit, fadeUnit, isNeutral, moveUnit } from './character-changes.ts'
import { graphemeUnits, wordUnits, type TextUnit } from './text-units.ts'
import { axisChannel, CHANNELS, variationSignal, type VariationSignal } from './variation-signals.ts'

const DEFAULT_WAVELENGTHS = { letter: 6, word: 3 } as const

/** Makes letters or words differ from each other, by chance or in a pattern. */
export function applyVariation(input: TextLayoutInput, params: AnimatorParams, kind: 'letter' | 'word'): void {
  const units = kind === 'word' ? wordUnits(input.content) : graphemeUnits(input.content)
  const signal = variationSignal(params, units.length, DEFAULT_WAVELENGTHS[kind])
  const axes = axisAnimationAmounts(input, params.values)
  const settings = readSettings(params, signal)
  keepRoom(input, settings, axes)
  units.forEach((unit, index) => {
    if (settings.opacity > 0) fadeUnit(input, unit, opacityFactor(settings, index))
    const transform = unitTransform(input, settings, axes, unit, index)
    if (isNeutral(transform)) return
    moveUnit(input, unit, asUnit(transform, kind, unit, index))
  })
}

type VariationSettings = ReturnType<typeof readSettings>

function readSettings(params: AnimatorParams, { at, isSigned }: VariationSignal) {
  const isBidirectional = isSigned && params.flag('bidirectional', 0)
  const scale = params.vector('scale', 0)
  const isUniform = params.flag('uniformScale', 1)
  /** From 0 to 1. */
  const amountAt = (unit: number, channel: number) => (isSigned ? (at(unit, channel) + 1) / 2 : at(unit, channel))
  return {
    amountAt,
    /** From -1 to 1 where both directions are asked for. */
    valueAt: isBidirectional ? at : amountAt,
    isBidirectional,
    position: params.vector('position', 0),
    scale: isUniform ? { x: scale.x, y: scale.x } : scale,
    scaleYChannel: isUniform ? CHANNELS.scaleX : CHANNELS.scaleY,
    rotation: params.number('rotation', 0),
    opacity: params.share('opacity', 0),
    blur: Math.max(0, params.number('blur', 0)),
    fill: params.flag('colorize', 0) ? params.color('color') : null,
  }
}

function opacityFactor({ isBidirectional, valueAt, opacity }: VariationSettings, index: number): number {
  const change = valueAt(index, CHANNELS.opacity) * opacity
  return Math.min(1, Math.max(0, isBidirectional ? 1 + change : 1 - change))
}

function unitTransform(
  input: TextLayoutInput,
  settings: VariationSettings,
  axes: AxisAmounts,
  { start }: TextUnit,
  index: number,
): CharTransform {
  const { amountAt, valueAt, position, scale, scaleYChannel, rotation, blur, fill } = settings
  const transform: CharTransform = {
    tx: valueAt(index, CHANNELS.x) * position.x,
    ty: valueAt(index, CHANNELS.y) * position.y,
    sx: Math.max(0, 1 + (valueAt(index, CHANNELS.scaleX) * scale.x) / 100),
    sy: Math.max(0, 1 + (valueAt(index, scaleYChannel) * scale.y) / 100),
    rot: valueAt(index, CHANNELS.rotation) * rotation,
    blur: amountAt(index, CHANNELS.blur) * blur,
  }
  const axisDelta = axisOffsetsAt(axes, input, start, (tag) => valueAt(index, axisChannel(tag)))
  if (axisDelta) transform.axisDelta = axisDelta
  const fillMix = fill ? amountAt(index, CHANNELS.color) : 0
  if (fill && fillMix > 0) Object.assign(transform, { fill, fillMix })
  return transform
}

function keepRoom(input: TextLayoutInput, settings: VariationSettings, axes: AxisAmounts): void {
  const { position, scale, rotation, blur } = settings
  const { fontSize } = input
  const scaled = (Math.max(0, scale.x, scale.y) / 100) * fontSize * 1.2
  const turned = rotation === 0 ? 0 : 0.8 * fontSize
  const room = scaled + turned + 3 * blur + axes.largest * fontSize * 0.25
  addBleed(input, { x: Math.abs(position.x) + room, y: Math.abs(position.y) + room })
  addAxisSpread(input, axes)
}
