import { keyValueStore } from '../../base/key-value-store.ts'

interface KeptPreference<Fields extends object> {
  /** Of the key-value store. */
  key: string
  /** The present values; compared one by one by identity. */
  read: () => Fields
  subscribe: (listener: () => void) => () => void
  /** Makes valid values of whatever was stored; undefined stands for nothing. */
  restore: (stored: unknown) => Fields
  apply: (fields: Partial<Fields>) => void
  /** What is stored; the fields themselves when unset. */
  encode?: (fields: Fields) => unknown
}

/** Loads a preference and stores every change. What the user changes before it has loaded wins. */
export function keepPreference<Fields extends object>(preference: KeptPreference<Fields>): () => void {
  const { key, read, apply, encode = (fields) => fields } = preference
  const changed = new Set<keyof Fields>()
  let phase: 'loading' | 'applying' | 'ready' | 'ended' = 'loading'
  let present = read()
  let writes = Promise.resolve()

  function write() {
    const value = encode(read())
    writes = writes.then(() => keyValueStore.set(key, value)).catch(() => {})
  }
  function follow() {
    const previous = present
    present = read()
    const fields = (Object.keys(present) as (keyof Fields)[]).filter((field) => present[field] !== previous[field])
    if (phase === 'applying' || !fields.length) return
    for (const field of fields) changed.add(field)
    if (phase === 'ready') write()
  }
  function finishLoading(restored: Fields | null) {
    if (phase === 'ended') return
    phase = 'applying'
    const untouched = Object.entries(restored ?? {}).filter(([field]) => !changed.has(field as keyof Fields))
    if (untouched.length) apply(Object.fromEntries(untouched) as Partial<Fields>)
    phase = 'ready'
    if (changed.size) write()
  }

  const unsubscribe = preference.subscribe(follow)
  keyValueStore.get(key).then(
    (stored) => finishLoading(stored === undefined ? null : preference.restore(stored)),
    () => finishLoading(null),
  )
  return () => {
    phase = 'ended'
    unsubscribe()
  }
}
