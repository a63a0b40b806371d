/** Small texts that outlive the page: preferences and panel sizes. Reading and writing never throw. */
interface SettingsStorage {
  get(key: string): string | null
  /** Answers whether the text will outlive the page. */
  set(key: string, text: string): boolean
  remove(key: string): void
}

type TextStorage = {
  getItem(key: string): string | null
  setItem(key: string, text: string): void
  removeItem(key: string): void
}

export function createMemorySettings(initial: Record<string, string> = {}): SettingsStorage {
  const texts = new Map(Object.entries(initial))
  return {
    get: (key) => texts.get(key) ?? null,
    set: (key, text) => texts.set(key, text).has(key),
    remove: (key) => void texts.delete(key),
  }
}

/** What the page's storage refuses (it is full or blocked) holds until the page closes. */
export function createPageSettings(storage: () => TextStorage | undefined): SettingsStorage {
  const refused = new Map<string, string | null>()
  function write(key: string, text: string | null) {
    try {
      const target = storage()
      if (!target) throw new Error('no storage')
      if (text === null) target.removeItem(key)
      else target.setItem(key, text)
      refused.delete(key)
    } catch {
      refused.set(key, text)
    }
    return !refused.has(key)
  }
  return {
    get(key) {
      const kept = refused.get(key)
      if (kept !== undefined) return kept
      try {
        return storage()?.getItem(key) ?? null
      } catch {
        return null
      }
    },
    set: write,
    remove: (key) => void write(key, null),
  }
}

let current = createPageSettings(() => (globalThis as { localStorage?: TextStorage }).localStorage)

export const settingsStorage: SettingsStorage = {
  get: (key) => current.get(key),
  set: (key, text) => current.set(key, text),
  remove: (key) => current.remove(key),
}

/** For tests. Returns the call that brings the earlier storage back. */
export function replaceSettingsStorage(storage: SettingsStorage): () => void {
  const earlier = current
  current = storage
  return () => {
    current = earlier
  }
}

/** `sanitize` gets whatever JSON was stored, or undefined when there is none or it is damaged. */
export function readJsonSetting<Value>(key: string, sanitize: (stored: unknown) => Value): Value {
  return sanitize(parseJson(settingsStorage.get(key)))
}

export function writeJsonSetting(key: string, value: unknown) {
  settingsStorage.set(key, JSON.stringify(value))
}

function parseJson(text: string | null): unknown {
  if (text === null) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
