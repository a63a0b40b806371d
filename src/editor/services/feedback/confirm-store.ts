import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

interface Confirmation {
  title: string
  message: string
  confirmLabel?: string
  destructive?: boolean
}

type OpenConfirmation = Confirmation & { answer: (isConfirmed: boolean) => void }

const store = createStore<{ confirmation: OpenConfirmation | null }>({ confirmation: null })

/** The question that `ConfirmDialog` asks. */
export const ConfirmStore: ReadableStore<{ confirmation: OpenConfirmation | null }> = store

/** Asks before something that can't be taken back. A newer question answers an earlier one with no. */
export function askToConfirm(confirmation: Confirmation): Promise<boolean> {
  store.get().confirmation?.answer(false)
  return new Promise((resolve) => {
    const answer = (isConfirmed: boolean) => {
      store.set({ confirmation: null })
      resolve(isConfirmed)
    }
    store.set({ confirmation: { ...confirmation, answer } })
  })
}
