/** Whether a value from the page has the form that a channel promises. */
export type Check<Value> = (value: unknown) => value is Value

/**
 * Null passes as well, since JSON has no undefined.
 */
export const nothing: Check<undefined> = (value): value is undefined => value === undefined || value === null
export const text: Check<string> = (value): value is string => typeof value === 'string'
export const flag: Check<boolean> = (value): value is boolean => typeof value === 'boolean'
/**
 * Converts nothing: NaN, Infinity and '5' all fail.
 */
export const finite: Check<number> = (value): value is number => Number.isFinite(value)
export const bytes: Check<Uint8Array> = (value): value is Uint8Array => value instanceof Uint8Array
/** For handlers that answer a wrong payload themselves. */
export function anything<Value>(_value: unknown): _value is Value {
  return true
}

export function orNull<Value>(check: Check<Value>): Check<Value | null> {
  return (value): value is Value | null => value === null || check(value)
}

export function oneOf<const Value>(...values: readonly Value[]): Check<Value> {
  // Compares without conversion, and objects by identity.
  return (value): value is Value => (values as readonly unknown[]).includes(value)
}

export function record<Value extends object>(fields: { [Name in keyof Value]: Check<Value[Name]> }): Check<Value> {
  const checks = Object.entries(fields) as [string, Check<unknown>][]
  // Fields that aren't named are ignored. A missing one is checked as undefined: with
  // `orNull(text)` for `defaultPath`, `{ defaultPath: null }` passes and `{}` doesn't.
  return (value): value is Value =>
    typeof value === 'object' &&
    value !== null &&
    checks.every(([name, check]) => check((value as Record<string, unknown>)[name]))
}

export function listOf<Value>(check: Check<Value>): Check<readonly Value[]> {
  // An empty list passes.
  return (value): value is readonly Value[] => Array.isArray(value) && value.every(check)
}
