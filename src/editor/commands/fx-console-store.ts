import { createStore, type ReadableStore } from '../../base/observable-store.ts'

interface FxConsoleState {
  open: boolean
  /** Where it opens, in pixels of the window. */
  x: number
  y: number
}

const store = createStore<FxConsoleState>({ open: false, x: 0, y: 0 })
const show = (x: number, y: number) => store.set({ open: true, x, y })
const hide = () => store.set({ open: false })

/** Whoever shows the console offers the command "view.fxConsole" (command-handlers.ts), at `lastPointerPosition`. */
export const FxConsoleStore: ReadableStore<FxConsoleState> & {
  readonly show: (x: number, y: number) => void
  readonly hide: () => void
  readonly toggle: (x: number, y: number) => void
} = { ...store, show, hide, toggle: (x, y) => (store.get().open ? hide() : show(x, y)) }
