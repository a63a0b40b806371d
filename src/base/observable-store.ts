export interface ReadableStore<State> {
  readonly get: () => State
  /** The listener runs after every change, with the state it last saw as the second argument. */
  readonly subscribe: (listener: StoreListener<State>) => () => void
}

export interface Store<State extends object> extends ReadableStore<State> {
  /** Merges the given members into the state. Equal members change nothing and tell nobody. */
  readonly set: (change: Partial<State> | ((state: State) => Partial<State>)) => void
}

export type StoreListener<State> = (state: State, previous: State) => void

/** Listeners that keep changing the store they listen to are stopped after this many rounds. */
const MAX_ROUNDS = 100

let batchDepth = 0
const waitingForBatchEnd = new Set<() => void>()

/** Changes to any stores inside `change` reach their listeners once, when the outermost batch ends. */
export function batchChanges<Result>(change: () => Result): Result {
  batchDepth++
  try {
    return change()
  } finally {
    batchDepth--
    if (batchDepth === 0) tellWaiting()
  }
}

function tellWaiting() {
  const waiting = [...waitingForBatchEnd]
  waitingForBatchEnd.clear()
  for (const tellListeners of waiting) tellListeners()
}

export function createStore<State extends object>(initial: State): Store<State> {
  const listeners = new Set<StoreListener<State>>()
  let state = initial
  let lastTold = initial
  let isTelling = false

  function tellListeners() {
    // A change made by a listener waits until all others have heard of the present one.
    if (isTelling) return
    isTelling = true
    try {
      for (let round = 0; state !== lastTold; round++) {
        if (round === MAX_ROUNDS) throw new Error('Listeners of a store change it without end')
        const previous = lastTold
        lastTold = state
        tellOnce(listeners, lastTold, previous)
      }
    } finally {
      lastTold = state
      isTelling = false
    }
  }

  return {
    get: () => state,
    set(change) {
      const members = typeof change === 'function' ? change(state) : change
      if (!changesAnything(state, members)) return
      state = { ...state, ...members }
      if (batchDepth > 0) waitingForBatchEnd.add(tellListeners)
      else tellListeners()
    },
    subscribe(listener) {
      // Wrapped, so that one function subscribed twice is told twice and removed one by one.
      const entry: StoreListener<State> = (now, previous) => listener(now, previous)
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  }
}

function changesAnything<State extends object>(state: State, members: Partial<State>): boolean {
  if (members === state) return false
  return (Object.keys(members) as (keyof State)[]).some(
    (key) => !Object.is(members[key], state[key]) || !Object.hasOwn(state, key),
  )
}

function tellOnce<State>(listeners: Set<StoreListener<State>>, state: State, previous: State) {
  for (const listener of [...listeners]) {
    if (!listeners.has(listener)) continue
    try {
      listener(state, previous)
    } catch (error) {
      // Reported as uncaught: neither the other listeners nor whoever made the change suffer from it.
      queueMicrotask(() => {
        throw error
      })
    }
  }
}
