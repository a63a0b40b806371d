/*
 * Watches the IndexedDB transactions that the store opens while it writes, reads and deletes, and
 * checks the durability asked for in those that write.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { keyValueStore } from './key-value-store.ts'

afterEach(() => vi.restoreAllMocks())

it('has on the disk what it says is written, so that no power cut takes it', async () => {
  const begin = vi.spyOn(IDBDatabase.prototype, 'transaction')
  await keyValueStore.set('a', 1)
  await keyValueStore.setMany([['b', 2]])
  expect(await keyValueStore.getMany(['a', 'b'])).toEqual([1, 2])
  await keyValueStore.deleteMany(['a', 'b'])
  const writes = begin.mock.results
    .map(({ value }) => value as IDBTransaction)
    .filter(({ mode }) => mode !== 'readonly')
  // One transaction each for `set`, `setMany` and `deleteMany`; the read is filtered out.
  expect(writes.map(({ durability }) => durability)).toEqual(['strict', 'strict', 'strict'])
})
