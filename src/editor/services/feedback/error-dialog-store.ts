import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

interface ErrorDialogState {
  error: { title: string; message: string } | null
  /** How many there were. */
  count: number
}

const store = createStore<ErrorDialogState>({ error: null, count: 0 })

/** The failure that the user is being told. */
export const ErrorDialogStore: ReadableStore<ErrorDialogState> & { readonly dismiss: () => void } = {
  ...store,
  dismiss: () => store.set({ error: null }),
}

/** For failures that the user must know of. A newer one takes the place of the one shown. */
export function showErrorDialog(title: string, message: string): void {
  store.set(({ count }) => ({ error: { title, message }, count: count + 1 }))
}

/** The failure's own sentence for the user, or `fallback` when it has none. */
export function errorMessageOf(error: unknown, fallback: string): string {
  return error instanceof Error && error.message ? error.message : fallback
}
