interface LayoutReader {
  readonly keyboard?: { getLayoutMap: () => Promise<ReadonlyMap<string, string>> }
}

let layout: ReadonlyMap<string, string> = new Map()

/**
 * What stands on a key that is known by its place: "Ü" for "BracketLeft" on a German keyboard. Undefined for keys that
 * type nothing, and where the browser doesn't tell.
 */
export function printedOnKey(code: string): string | undefined {
  const typed = layout.get(code)
  // "ß" would become two letters.
  const capital = typed?.toUpperCase()
  return capital?.length === 1 ? capital : typed
}

/** The user may have chosen another layout elsewhere, so it's asked for with each return to the window. */
export function followKeyboardLayout(): () => void {
  const ended = new AbortController()
  async function read() {
    try {
      layout = (await (navigator as LayoutReader).keyboard?.getLayoutMap()) ?? layout
    } catch {
      // The names of the keys do as well.
    }
  }
  void read()
  window.addEventListener('focus', () => void read(), { signal: ended.signal })
  return () => ended.abort()
}
