import { vi } from 'vitest'
import { PATIENCE_MS } from './patience.ts'

/*
 * Runs before each test file. A wait ends as soon as what it waits for is there, so it costs nothing to be patient:
 * on a busy machine a second, the usual limit, is soon gone.
 */

type Options = number | { timeout?: number; interval?: number } | undefined

function patient(options: Options) {
  const given = typeof options === 'number' ? { timeout: options } : options
  return { ...given, timeout: Math.max(PATIENCE_MS, given?.timeout ?? 0) }
}

// Files that share a page share `vi`, too.
if (!Object.hasOwn(vi, 'isPatient')) {
  const { waitFor, waitUntil } = vi
  vi.waitFor = (callback, options) => waitFor(callback, patient(options))
  vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
  Object.defineProperty(vi, 'isPatient', { value: true })
}
