import type { EvaluatedEffect } from '../../../../document/records/evaluated-types.ts'
import type { PathValue } from '../../../../document/records/value-types.ts'
import type { TextLayoutInput } from '../text-types.ts'
import { AnimatorParams } from './animator-params.ts'
import { addBleed, moveUnderlines } from './character-changes.ts'
import { applyDecode } from './decode.ts'
import { applyTransition } from './transition.ts'
import { applyTypewriter } from './typewriter.ts'
import { applyVariation } from './variation.ts'

/** Another layer's outline in the text layer's pixels, grown by `pathOffset`. */
type TextPathResolver = (layerId: string, pathOffset: number) => PathValue | null | undefined

type Animator = (input: TextLayoutInput, params: AnimatorParams, time: number, resolvePath?: TextPathResolver) => void

const ANIMATORS: ReadonlyMap<string, Animator> = new Map<string, Animator>([
  ['text-typewriter', applyTypewriter],
  ['text-decode', applyDecode],
  ['text-transform-letter', (input, params) => applyTransition(input, params, 'letter')],
  ['text-transform-word', (input, params) => applyTransition(input, params, 'word')],
  ['text-random-letter', (input, params) => applyVariation(input, params, 'letter')],
  ['text-random-word', (input, params) => applyVariation(input, params, 'word')],
  ['text-tracking', applyTracking],
  ['text-path', applyTextPath],
])

/**
 * Changes a text's layout as the layer's text effects say, in their order; other effects are left out. The time is
 * that of the layer's composition, in seconds.
 */
export function applyTextAnimators(
  input: TextLayoutInput,
  effects: readonly EvaluatedEffect[],
  time: number,
  _fps: number,
  resolvePath?: TextPathResolver,
): void {
  for (const { effectId, params } of effects) {
    ANIMATORS.get(effectId)?.(input, new AnimatorParams(params), time, resolvePath)
  }
  moveUnderlines(input)
}

function applyTracking(input: TextLayoutInput, params: AnimatorParams): void {
  const amount = params.number('amount', 0)
  if (amount !== 0) input.trackingBoost = (input.trackingBoost ?? 0) + amount / 100
}

function applyTextPath(
  input: TextLayoutInput,
  params: AnimatorParams,
  _time: number,
  resolvePath?: TextPathResolver,
): void {
  const layerId = params.values['pathLayer']
  if (typeof layerId !== 'string' || !layerId) return
  const path = resolvePath?.(layerId, params.number('pathOffset', 0))
  if (!path || path.vertices.length < 2) return
  const offset = params.number('offset', 0) / 100
  input.textPath = { path, offset, flip: params.flag('flip', 0), orient: params.flag('orient', 1) }
  addBleed(input, { x: 1.5 * input.fontSize, y: 1.5 * input.fontSize })
}
