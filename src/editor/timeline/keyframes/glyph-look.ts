import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

/** What drawn keyframes depend on besides the document. */
export interface GlyphLook {
  color: string
  selectedColor: string
  /** What lies behind them. */
  background: string
  /** Device pixels in one of the page. */
  pixelRatio: number
}

function readLook(): GlyphLook {
  // The theme stands on the root element itself, so that no style has to be computed.
  const { style } = document.documentElement
  return {
    color: style.getPropertyValue('--muted-foreground').trim() || '#999',
    selectedColor: style.getPropertyValue('--keyframe').trim() || '#fc0',
    background: style.getPropertyValue('--panel').trim() || '#111',
    pixelRatio: devicePixelRatio || 1,
  }
}

const store = createStore<GlyphLook>({ color: '', selectedColor: '', background: '', pixelRatio: 0 })
const update = () => store.set(readLook())
let followers = 0
let themeObserver: MutationObserver | null = null

function follow() {
  if (followers++ > 0) return
  themeObserver = new MutationObserver(update)
  themeObserver.observe(document.documentElement, { attributeFilter: ['style'] })
  window.addEventListener('resize', update)
}

function unfollow() {
  if (--followers > 0) return
  themeObserver?.disconnect()
  window.removeEventListener('resize', update)
}

export const GlyphLookStore: ReadableStore<GlyphLook> = {
  get() {
    if (store.get().pixelRatio === 0) update()
    return store.get()
  },
  subscribe(listener) {
    const unsubscribe = store.subscribe(listener)
    follow()
    update()
    return () => {
      unsubscribe()
      unfollow()
    }
  },
}
