import type { EaseHandle } from './property-types.ts'

/**
 * A one-dimensional bezier curve from `start` to `end` that has to stay within limits. Its two inner control values
 * are the y of the handles; handles may be shared between constraints.
 */
export interface HandleConstraint {
  start: number
  end: number
  out: EaseHandle
  into: EaseHandle
  min: number
  max: number
}

interface FittedHandle {
  requested: number
  /** Where no constraint can be broken. */
  safe: number
}

const HALVINGS = 52

/**
 * Pulls all handles back by one common share, just far enough for every curve to stay within its limits. Handles in
 * `pinned` are pulled towards the given y instead of their nearest allowed one. Also keeps every handle's x within
 * 0 to 1.
 */
export function fitHandlesToRange(
  constraints: readonly HandleConstraint[],
  pinned?: ReadonlyMap<EaseHandle, number>,
): void {
  let isFitting = true
  for (const each of constraints) {
    clampHandleTime(each.out)
    clampHandleTime(each.into)
    isFitting &&= staysWithin(each, each.out.y, each.into.y)
  }
  if (isFitting) return
  const handles = safePlaces(constraints, pinned)
  const placed = (handle: EaseHandle, share: number) => {
    const { requested, safe } = handles.get(handle)!
    return safe + (requested - safe) * share
  }
  let feasible = 0
  let tooMuch = 1
  for (let step = 0; step < HALVINGS; step++) {
    const share = (feasible + tooMuch) / 2
    const isFeasible = constraints.every((each) => staysWithin(each, placed(each.out, share), placed(each.into, share)))
    if (isFeasible) feasible = share
    else tooMuch = share
  }
  for (const handle of handles.keys()) handle.y = placed(handle, feasible)
}

function clampHandleTime(handle: EaseHandle) {
  if (handle.x < 0) handle.x = 0
  else if (handle.x > 1) handle.x = 1
}

function safePlaces(constraints: readonly HandleConstraint[], pinned: ReadonlyMap<EaseHandle, number> | undefined) {
  const limits = new Map<EaseHandle, { min: number; max: number }>()
  for (const { out, into, min, max } of constraints) {
    for (const handle of [out, into]) {
      const known = limits.get(handle)
      if (!known) limits.set(handle, { min, max })
      else {
        known.min = Math.max(known.min, min)
        known.max = Math.min(known.max, max)
      }
    }
  }
  const places = new Map<EaseHandle, FittedHandle>()
  for (const [handle, { min, max }] of limits) {
    const safe = pinned?.get(handle) ?? Math.max(min, Math.min(max, handle.y))
    places.set(handle, { requested: handle.y, safe })
  }
  return places
}

function staysWithin({ start, end, min, max }: HandleConstraint, out: number, into: number): boolean {
  // A curve never leaves the span of its control values, which spares the extremes and their rounding.
  if (Math.min(start, out, into, end) >= min && Math.max(start, out, into, end) <= max) return true
  const [lowest, highest] = cubicExtremes(start, out, into, end)
  return lowest >= min && highest <= max
}

/** The least and the greatest value of a one-dimensional bezier curve. */
function cubicExtremes(p0: number, p1: number, p2: number, p3: number): [lowest: number, highest: number] {
  let lowest = Math.min(p0, p3)
  let highest = Math.max(p0, p3)
  for (const t of derivativeRoots(p0, p1, p2, p3)) {
    if (!(t > 0 && t < 1)) continue
    const s = 1 - t
    const value = s * s * s * p0 + 3 * s * s * t * p1 + 3 * s * t * t * p2 + t * t * t * p3
    lowest = Math.min(lowest, value)
    highest = Math.max(highest, value)
  }
  return [lowest, highest]
}

function derivativeRoots(p0: number, p1: number, p2: number, p3: number): number[] {
  const a = -p0 + 3 * p1 - 3 * p2 + p3
  const b = 2 * (p0 - 2 * p1 + p2)
  const c = p1 - p0
  if (Math.abs(a) < Number.EPSILON * Math.max(1, Math.abs(b), Math.abs(c))) return b === 0 ? [] : [-c / b]
  const discriminant = b * b - 4 * a * c
  if (discriminant < 0) return []
  const q = -0.5 * (b + (b < 0 ? -1 : 1) * Math.sqrt(discriminant))
  return q === 0 ? [-b / (2 * a)] : [q / a, c / q]
}
