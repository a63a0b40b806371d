/** Requests between parts of the page that don't know each other, with what they carry. */
interface PageEvents {
  'quorvel:open-about': void
  'quorvel:open-color-management': void
  /** The composition's id. */
  'quorvel:open-comp-settings': string
  'quorvel:open-import': { projectOnly: boolean }
  'quorvel:open-new-comp': void
  'quorvel:open-preferences': void
  'quorvel:open-pseudo-effect': { layerId: string; fxId: string }
  /** The layer's id. */
  'quorvel:save-effects-preset': string
}

type PageEvent = keyof PageEvents

export function firePageEvent<Name extends PageEvent>(name: Name, detail: PageEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** Answers what ends the listening. */
export function onPageEvent<Name extends PageEvent>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): () => void {
  const listen = (event: Event) => listener((event as CustomEvent<PageEvents[Name]>).detail)
  window.addEventListener(name, listen)
  return () => window.removeEventListener(name, listen)
}
