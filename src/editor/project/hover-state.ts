import { createStore, type ReadableStore } from '../../base/observable-store.ts'

const REST_MS = 500

interface Hovered {
  itemId: string
  /** Where the pointer came to the line, in the window. */
  x: number
  y: number
}

const store = createStore<{ hovered: Hovered | null }>({ hovered: null })
let timer: ReturnType<typeof setTimeout> | undefined

/** The item about which a card tells. */
export const HoverStore: ReadableStore<{ hovered: Hovered | null }> = store

/** The card comes when the pointer rests. */
export function startHover(itemId: string, { clientX: x, clientY: y }: { clientX: number; clientY: number }): void {
  clearTimeout(timer)
  timer = setTimeout(() => store.set({ hovered: { itemId, x, y } }), REST_MS)
}

export function endHover(): void {
  clearTimeout(timer)
  store.set({ hovered: null })
}
