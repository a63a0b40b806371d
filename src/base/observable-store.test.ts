/*
 * Pins down when listeners of a store run and what they are given: real changes only, states in
 * order, one call for a batch. The cases build their own stores, but the batch depth and the set
 * of waiting stores belong to the module and are shared. A batch that failed to close would
 * therefore silence the stores of later cases.
 */
import { expect, it, vi } from 'vitest'
import { batchChanges, createStore, type StoreListener } from './observable-store.ts'

it('tells listeners about real changes only, with the state before', () => {
  const store = createStore({ zoom: 1, name: 'a' })
  const listener = vi.fn<StoreListener<object>>()
  const unsubscribe = store.subscribe(listener)
  store.set({ zoom: 1 })
  // The same object comes back, which the store notices by identity before it compares members.
  store.set((state) => state)
  expect(listener).not.toHaveBeenCalled()
  store.set(({ zoom }) => ({ zoom: zoom + 1 }))
  expect(listener.mock.calls).toEqual([
    [
      { zoom: 2, name: 'a' },
      { zoom: 1, name: 'a' },
    ],
  ])
  unsubscribe()
  store.set({ zoom: 3 })
  expect(listener).toHaveBeenCalledTimes(1)
})

it('tells every listener all states in order when one of them changes the store', () => {
  const store = createStore({ count: 0 })
  const heard: number[] = []
  // Subscribed first on purpose: it sets 2 before the second listener has heard of 1. That inner
  // call only stores the state, and the telling already under way takes it up in a second round.
  store.subscribe(({ count }) => {
    if (count === 1) store.set({ count: 2 })
  })
  store.subscribe(({ count }) => heard.push(count))
  store.set({ count: 1 })
  expect(heard).toEqual([1, 2])
})

it('stops listeners that change the store without end, and works afterwards', () => {
  const store = createStore({ count: 0 })
  const unsubscribe = store.subscribe(({ count }) => store.set({ count: count + 1 }))
  // The error comes from the loop over rounds, not from a listener, so it reaches the caller
  // instead of being reported as uncaught.
  expect(() => store.set({ count: 1 })).toThrow('without end')
  unsubscribe()
  const listener = vi.fn<StoreListener<object>>()
  store.subscribe(listener)
  store.set({ count: -1 })
  expect(listener).toHaveBeenCalledTimes(1)
})

it('drops a listener at once when an earlier one removes it', () => {
  const store = createStore({ count: 0 })
  const late = vi.fn<StoreListener<object>>()
  // `removeLate` is assigned on the next line, which is early enough as this body first runs at
  // `set`.
  store.subscribe(() => removeLate())
  const removeLate = store.subscribe(late)
  store.set({ count: 1 })
  expect(late).not.toHaveBeenCalled()
})

it('tells about a batch once, after the outermost end, even when it fails', () => {
  const first = createStore({ value: 0 })
  const second = createStore({ value: 0 })
  const listener = vi.fn<StoreListener<object>>()
  first.subscribe(listener)
  second.subscribe(listener)
  batchChanges(() => {
    // Ending the inner batch brings the depth from 2 to 1, so nobody is told yet.
    batchChanges(() => first.set({ value: 1 }))
    first.set({ value: 2 })
    second.set({ value: 3 })
    expect(listener).not.toHaveBeenCalled()
  })
  expect(listener.mock.calls).toEqual([
    [{ value: 2 }, { value: 0 }],
    [{ value: 3 }, { value: 0 }],
  ])
  expect(() =>
    batchChanges(() => {
      first.set({ value: 9 })
      throw new Error('failed')
    }),
  ).toThrow('failed')
  expect(listener).toHaveBeenLastCalledWith({ value: 9 }, { value: 2 })
})
