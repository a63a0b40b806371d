import { useMemo } from 'react'
import { createStore } from '../../../base/observable-store.ts'
import { readJsonSetting, writeJsonSetting } from '../../../base/settings-storage.ts'
import { useStore } from '../use-store.ts'

type Limits<Name extends string> = Readonly<Record<Name, { min: number; max: number }>>
type Sizes<Name extends string> = Readonly<Record<Name, number>>

/** What is no number counts as missing; names that the defaults don't have are dropped. */
function normalizeSizes<Name extends string>(
  stored: unknown,
  defaults: Sizes<Name>,
  limits: Limits<Name>,
): Sizes<Name> {
  const given = new Map<string, unknown>(Object.entries(typeof stored === 'object' && stored ? stored : {}))
  const entries = (Object.keys(defaults) as Name[]).map((name) => {
    const value = given.get(name)
    const { min, max } = limits[name]
    const size = typeof value === 'number' && Number.isFinite(value) ? value : defaults[name]
    return [name, Math.min(max, Math.max(min, size))]
  })
  return Object.fromEntries(entries) as Sizes<Name>
}

/** The sizes of a window's panes, which the user finds again next time. Defaults and limits are constants. */
export function usePersistedPanelSizes<Name extends string>(key: string, defaults: Sizes<Name>, limits: Limits<Name>) {
  const store = useMemo(
    () => createStore({ sizes: readJsonSetting(key, (stored) => normalizeSizes(stored, defaults, limits)) }),
    [key, defaults, limits],
  )
  function keep(sizes: Sizes<Name>) {
    store.set({ sizes })
    writeJsonSetting(key, sizes)
  }
  return {
    sizes: useStore(store, (state) => state.sizes),
    setSize: (name: Name, value: number) =>
      keep(normalizeSizes({ ...store.get().sizes, [name]: value }, defaults, limits)),
    reset: () => keep(defaults),
    limits,
  }
}
