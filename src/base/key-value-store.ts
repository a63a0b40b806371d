import * as idb from 'idb-keyval'

/** Structured values that outlive the page: media, the autosaved project. Failures of the device reject. */
interface KeyValueStore {
  get(key: string): Promise<unknown>
  set(key: string, value: unknown): Promise<void>
  delete(key: string): Promise<void>
  /** Doesn't read the value. */
  has(key: string): Promise<boolean>
  keys(): Promise<string[]>
  getMany(keys: readonly string[]): Promise<unknown[]>
  /** All of them or none. */
  setMany(entries: readonly (readonly [key: string, value: unknown])[]): Promise<void>
  deleteMany(keys: readonly string[]): Promise<void>
}

// These names hold what earlier versions stored.
const DATABASE = 'keyval-store'
const STORE = 'keyval'

/** What is written is on the disk then. By itself the browser leaves it to the system, and a power cut takes it. */
function openDurably(): idb.UseStore {
  const open = idb.createStore(DATABASE, STORE)
  return (mode, use) =>
    open('readonly', ({ transaction: { db } }) => {
      return use(db.transaction(STORE, mode, { durability: 'strict' }).objectStore(STORE))
    })
}

function createDatabaseStore(): KeyValueStore {
  let opened: idb.UseStore | undefined
  // Opened late, as not every thread has a database.
  const database = () => (opened ??= openDurably())
  return {
    get: async (key) => idb.get<unknown>(key, database()),
    set: async (key, value) => idb.set(key, value, database()),
    delete: async (key) => idb.del(key, database()),
    has: async (key) => {
      const count = await database()('readonly', (store) => idb.promisifyRequest<number>(store.count(key)))
      return count > 0
    },
    keys: async () => (await idb.keys(database())).filter((key) => typeof key === 'string'),
    getMany: async (keys) => idb.getMany<unknown>([...keys], database()),
    setMany: async (entries) =>
      database()('readwrite', (store) => {
        try {
          for (const [key, value] of entries) store.put(value, key)
        } catch (error) {
          // A value that can't be stored leaves the transaction open: the ones before it would be kept.
          store.transaction.abort()
          throw error
        }
        return idb.promisifyRequest(store.transaction)
      }),
    deleteMany: async (keys) => idb.delMany([...keys], database()),
  }
}

/** Copies values in and out, as the database does. */
export function createMemoryKeyValueStore(): KeyValueStore {
  const values = new Map<string, unknown>()
  const read = (key: string) => structuredClone(values.get(key))
  return {
    get: async (key) => read(key),
    set: async (key, value) => void values.set(key, structuredClone(value)),
    delete: async (key) => void values.delete(key),
    has: async (key) => values.has(key),
    keys: async () => [...values.keys()].toSorted(),
    getMany: async (keys) => keys.map(read),
    setMany: async (entries) => {
      const copies = entries.map(([key, value]) => [key, structuredClone(value)] as const)
      for (const [key, value] of copies) values.set(key, value)
    },
    deleteMany: async (keys) => {
      for (const key of keys) values.delete(key)
    },
  }
}

let current = createDatabaseStore()

export const keyValueStore: KeyValueStore = {
  get: (key) => current.get(key),
  set: (key, value) => current.set(key, value),
  delete: (key) => current.delete(key),
  has: (key) => current.has(key),
  keys: () => current.keys(),
  getMany: (keys) => current.getMany(keys),
  setMany: (entries) => current.setMany(entries),
  deleteMany: (keys) => current.deleteMany(keys),
}

/** For tests. Returns the call that brings the earlier store back. */
export function replaceKeyValueStore(store: KeyValueStore): () => void {
  const earlier = current
  current = store
  return () => {
    current = earlier
  }
}
