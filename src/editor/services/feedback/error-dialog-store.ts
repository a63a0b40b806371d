import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

interface Failure {
  title: string
  message: string
}

interface ErrorDialogState {
  error: Failure | null
  /** How many there were. */
  count: number
}

const store = createStore<ErrorDialogState>({ error: null, count: 0 })
const waiting: Failure[] = []

/** The failure that the user is being told. */
export const ErrorDialogStore: ReadableStore<ErrorDialogState> & { readonly dismiss: () => void } = {
  ...store,
  dismiss() {
    const next = waiting.shift()
    if (next) showErrorDialog(next.title, next.message)
    else store.set({ error: null })
  },
}

/** For failures that the user must know of. A newer one takes the place of the one shown. */
export function showErrorDialog(title: string, message: string): void {
  store.set(({ count }) => ({ error: { title, message }, count: count + 1 }))
}

/** For reports that come in a row and must each be read, as those of an import: one waits for the one shown. */
export function queueErrorDialog(title: string, message: string): void {
  if (store.get().error) waiting.push({ title, message })
  else showErrorDialog(title, message)
}

/** The failure's own sentence for the user, or `fallback` when it has none. */
export function errorMessageOf(error: unknown, fallback: string): string {
  return error instanceof Error && error.message ? error.message : fallback
}
