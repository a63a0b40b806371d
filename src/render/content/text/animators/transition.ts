import type { CharTransform } from '../../../../document/text/char-transform.ts'
import { applyTextEasing, textEasingOvershoot } from '../../../effects/catalogue/text-easings.ts'
import { textHash } from '../../../effects/catalogue/text-scrambling.ts'
import type { TextLayoutInput } from '../text-types.ts'
import type { AnimatorParams } from './animator-params.ts'
import { addAxisSpread, axisAnimationAmounts, axisOffsetsAt, type AxisAmounts } from './axis-amounts.ts'
import { addBleed, asUnit, fadeUnit, isNeutral, moveUnit } from './character-changes.ts'
import { graphemeUnits, wordUnits, type TextUnit } from './text-units.ts'

/** Brings letters or words in one after the other, from a common state to their own. */
export function applyTransition(input: TextLayoutInput, params: AnimatorParams, kind: 'letter' | 'word'): void {
  const units = kind === 'word' ? wordUnits(input.content) : graphemeUnits(input.content)
  if (!units.length) return
  const axes = axisAnimationAmounts(input, params.values)
  const settings = readSettings(params)
  keepRoom(input, settings, axes)
  units.forEach((unit, index) => {
    const order = settings.isRandom ? randomOrder(settings, kind, unit, index) : index / Math.max(1, units.length - 1)
    const progress = unitProgress(settings, order)
    if (progress === 1) return
    const eased = applyTextEasing(settings.easing, progress, settings.easingAmount)
    const { opacity } = settings
    if (opacity < 1) fadeUnit(input, unit, Math.min(1, Math.max(0, opacity + (1 - opacity) * eased)))
    const transform = startingTransform(input, settings, axes, unit, 1 - eased)
    if (isNeutral(transform)) return
    moveUnit(input, unit, asUnit(transform, kind, unit, index))
  })
}

/** A sharp edge, with room for rounding. */
const LEAST_SOFTNESS = 0.0001

type TransitionSettings = ReturnType<typeof readSettings>

function readSettings(params: AnimatorParams) {
  const scale = params.vector('scale', 100)
  return {
    completion: params.number('completion', 100) / 100,
    softness: Math.max(params.number('softness', 30) / 100, LEAST_SOFTNESS),
    isRandom: params.whole('order', 0) === 1,
    seed: params.whole('seed', 0),
    easing: params.whole('easing', 0),
    easingAmount: params.share('easingAmount', 100),
    position: params.vector('position', 0),
    scale: params.flag('uniformScale', 1) ? { x: scale.x, y: scale.x } : scale,
    rotation: params.number('rotation', 0),
    opacity: params.number('opacity', 0) / 100,
    blur: Math.max(0, params.number('blur', 0)),
    fill: params.flag('colorize', 0) ? params.color('color') : null,
  }
}

function randomOrder({ seed }: TransitionSettings, kind: 'letter' | 'word', unit: TextUnit, index: number): number {
  return textHash(31.7 * (kind === 'word' ? index : unit.start) + 977.1 * seed)
}

/** Units of a later order begin later; the softness tells how many move at once. At the end, all have arrived. */
function unitProgress({ completion, softness }: TransitionSettings, order: number): number {
  if (completion >= 1) return 1
  const begun = completion * (1 + softness) - order
  // A word that is due just now would be caught halfway, and stay so while the completion is held.
  if (softness === LEAST_SOFTNESS) return begun > 0 ? 1 : 0
  return Math.min(1, Math.max(0, begun / softness))
}

/** `rest`: how much of the starting state is left; below 0 after an overshoot. */
function startingTransform(
  input: TextLayoutInput,
  { position, scale, rotation, blur, fill }: TransitionSettings,
  axes: AxisAmounts,
  { start }: TextUnit,
  rest: number,
): CharTransform {
  const transform: CharTransform = {
    tx: position.x * rest,
    ty: position.y * rest,
    sx: 1 + (scale.x / 100 - 1) * rest,
    sy: 1 + (scale.y / 100 - 1) * rest,
    rot: rotation * rest,
    blur: Math.max(0, blur * rest),
  }
  const axisDelta = axisOffsetsAt(axes, input, start, () => rest)
  if (axisDelta) transform.axisDelta = axisDelta
  if (fill && rest > 0) Object.assign(transform, { fill, fillMix: rest })
  return transform
}

function keepRoom(input: TextLayoutInput, settings: TransitionSettings, axes: AxisAmounts): void {
  const { position, scale, rotation, blur, easing, easingAmount } = settings
  const { fontSize } = input
  const scaled = Math.max(0, Math.max(scale.x, scale.y) / 100 - 1) * fontSize * 1.2
  const turned = rotation === 0 ? 0 : 0.8 * fontSize
  const reach = 1 + textEasingOvershoot(easing, easingAmount)
  const room = 3 * blur + axes.largest * fontSize * 0.25
  addBleed(input, {
    x: (Math.abs(position.x) + scaled + turned) * reach + room,
    y: (Math.abs(position.y) + scaled + turned) * reach + room,
  })
  addAxisSpread(input, axes)
}
