import type { EvaluatedParams } from '../../../../document/records/evaluated-types.ts'
import { variableAxisParamId, variableAxisTags } from '../../../../document/records/font-axis-params.ts'
import type { FontAxes } from '../../../../document/records/layer-types.ts'
import { fontFamiliesUsed, fontFamilyAt } from '../../../../document/text/style-runs.ts'
import { fontAxisInfo } from '../../fonts/font-registry.ts'
import type { TextLayoutInput } from '../text-types.ts'

/** The range of an axis that no font is known to have. */
const UNKNOWN_SPAN = 800
const MAX_SPREAD = 0.5

/** How far an effect moves the axes of each font family. */
export interface AxisAmounts {
  byFamily: ReadonlyMap<string, FontAxes>
  /** The largest amount, as a fraction of its axis. */
  largest: number
}

export function axisAnimationAmounts(input: TextLayoutInput, params: EvaluatedParams): AxisAmounts {
  const byFamily = new Map<string, FontAxes>()
  let largest = 0
  for (const family of fontFamiliesUsed(input.fontFamily, input.styleRuns ?? undefined)) {
    const amounts: FontAxes = {}
    for (const tag of variableAxisTags(params, family)) {
      const value = params[variableAxisParamId(family, tag)]
      if (typeof value !== 'number' || !Number.isFinite(value) || value === 0) continue
      const axis = fontAxisInfo(family, tag)
      const span = axis ? Math.max(1, axis.max - axis.min) : UNKNOWN_SPAN
      amounts[tag] = axis ? Math.min(span, Math.max(-span, value)) : value
      largest = Math.max(largest, Math.min(1, Math.abs(value) / span))
    }
    if (Object.keys(amounts).length) byFamily.set(family, amounts)
  }
  return { byFamily, largest }
}

/** The offsets of the character's own family, each times what `factorOf` gives for its axis. */
export function axisOffsetsAt(
  { byFamily }: AxisAmounts,
  input: TextLayoutInput,
  index: number,
  factorOf: (tag: string) => number,
): FontAxes | undefined {
  if (!byFamily.size) return undefined
  const amounts = byFamily.get(fontFamilyAt(input.fontFamily, input.styleRuns ?? undefined, index))
  const offsets = Object.entries(amounts ?? {}).map(([tag, amount]) => [tag, amount * factorOf(tag)] as const)
  const moved = offsets.filter(([, offset]) => offset !== 0)
  return moved.length ? Object.fromEntries(moved) : undefined
}

/** Bolder and wider glyphs make lines longer. */
export function addAxisSpread(input: TextLayoutInput, { largest }: AxisAmounts): void {
  if (largest > 0) input.charAxisSpread = Math.min(MAX_SPREAD, (input.charAxisSpread ?? 0) + largest / 2)
}
