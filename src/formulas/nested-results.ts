import { isSameValue } from '../base/same-value.ts'
import { runningFormulas } from '../document/evaluation/evaluation-context.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { FormulaModifier } from '../document/records/property-types.ts'
import type { PropertyValue } from '../document/records/value-types.ts'

/** What tells two runs of a modifier apart. */
interface Request {
  readonly layer: Layer | null
  readonly t: number
  readonly value: PropertyValue
  readonly isRepeat: boolean
}

/** By modifier and time. The depth counts too, as deep formulas see less. */
const known = new Map<FormulaModifier, Map<number, (Request & { depth: number; replay: () => PropertyValue })[]>>()
let isInOutermost = false

/**
 * Keeps the results of formulas that another one sets off, until the outermost has ended. Without that, a layer that
 * reads its parent at another time would double the work of all its ancestors.
 */
export function withNestedResults(
  modifier: FormulaModifier,
  request: Request,
  run: () => PropertyValue,
): PropertyValue {
  if (!isInOutermost) return runOutermost(run)
  const { layer, t, value, isRepeat } = request
  const { depth } = runningFormulas
  if (!known.has(modifier)) known.set(modifier, new Map())
  const byTime = known.get(modifier)!
  const found = byTime
    .get(t)
    ?.find(
      (each) =>
        each.layer === layer && each.depth === depth && each.isRepeat === isRepeat && isSameValue(each.value, value),
    )
  if (found) return found.replay()
  const replay = outcomeOf(run)
  byTime.set(t, [...(byTime.get(t) ?? []), { ...request, depth, replay }])
  return replay()
}

/** Failures are kept too: below a parent that is scaled to zero, a whole chain fails. */
function outcomeOf(run: () => PropertyValue): () => PropertyValue {
  try {
    const result = run()
    return () => result
  } catch (error) {
    return () => {
      throw error
    }
  }
}

function runOutermost(run: () => PropertyValue): PropertyValue {
  isInOutermost = true
  try {
    return run()
  } finally {
    isInOutermost = false
    if (known.size > 0) known.clear()
  }
}
