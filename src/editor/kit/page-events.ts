/** Requests between parts of the page that don't know each other, with what they carry. */
interface PageEvents {
  /** A key is about to save or leave the project, which is to have what is being typed. */
  'quorvel:commit-typed': void
  'quorvel:open-about': void
  'quorvel:open-color-management': void
  /** The composition's id. */
  'quorvel:open-comp-settings': string
  'quorvel:open-import': { projectOnly: boolean }
  'quorvel:open-new-comp': void
  /** Without a page the window shows the one seen last. */
  'quorvel:open-preferences': { tab?: string } | undefined
  'quorvel:open-pseudo-effect': { layerId: string; fxId: string }
  /** The user is about to render. */
  'quorvel:render-prepared': void
  /** The layer's id. */
  'quorvel:save-effects-preset': string
}

type PageEvent = keyof PageEvents

/** How many listen to each. */
const listeners = new Map<PageEvent, number>()
/** Told to the first who listens. */
let waiting: { name: PageEvent; detail: unknown; until: number } | null = null

const PATIENCE_MS = 5000

export function firePageEvent<Name extends PageEvent>(name: Name, detail: PageEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** For a panel that is being opened and may still load. */
export function firePageEventWhenHeard<Name extends PageEvent>(name: Name, detail: PageEvents[Name]): void {
  if (listeners.get(name)) firePageEvent(name, detail)
  else waiting = { name, detail, until: performance.now() + PATIENCE_MS }
}

function countListener(name: PageEvent, by: 1 | -1) {
  listeners.set(name, (listeners.get(name) ?? 0) + by)
}

/** Answers what ends the listening. */
export function onPageEvent<Name extends PageEvent>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): () => void {
  const listen = (event: Event) => listener((event as CustomEvent<PageEvents[Name]>).detail)
  window.addEventListener(name, listen)
  countListener(name, 1)
  if (waiting?.name === name) {
    const { detail, until } = waiting
    waiting = null
    if (performance.now() < until) listener(detail as PageEvents[Name])
  }
  let isListening = true
  return () => {
    if (!isListening) return
    isListening = false
    window.removeEventListener(name, listen)
    countListener(name, -1)
  }
}
