import 'fake-indexeddb/auto'
import { describe, expect, it } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from './key-value-store.ts'
import {
  createMemorySettings,
  createPageSettings,
  readJsonSetting,
  replaceSettingsStorage,
  writeJsonSetting,
} from './settings-storage.ts'

describe('settings storage', () => {
  it('keeps what the page refuses for this run, and never throws', () => {
    const texts = new Map([['a', 'old']])
    let isFull = true
    const settings = createPageSettings(() => ({
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => {
        if (isFull) throw new Error('full')
        texts.set(key, text)
      },
      removeItem: (key) => void texts.delete(key),
    }))
    settings.set('a', 'new')
    expect([settings.get('a'), texts.get('a')]).toEqual(['new', 'old'])
    isFull = false
    settings.set('a', 'newer')
    expect([settings.get('a'), texts.get('a')]).toEqual(['newer', 'newer'])
    settings.remove('a')
    expect(settings.get('a')).toBeNull()

    const blocked = createPageSettings(() => {
      throw new Error('blocked')
    })
    blocked.set('a', '1')
    expect([blocked.get('a'), blocked.get('b')]).toEqual(['1', null])
  })

  it('hands damaged and missing JSON to the sanitiser as undefined', () => {
    const restore = replaceSettingsStorage(createMemorySettings({ bad: '{"size"' }))
    const sanitize = (stored: unknown) => (typeof stored === 'number' ? stored : 7)
    writeJsonSetting('good', 3)
    expect(['bad', 'missing', 'good'].map((key) => readJsonSetting(key, sanitize))).toEqual([7, 7, 3])
    restore()
  })
})

describe.each([
  ['database', () => () => {}],
  ['memory', () => replaceKeyValueStore(createMemoryKeyValueStore())],
])('key-value store in %s', (_, prepare) => {
  it('keeps structured values apart from the originals', async () => {
    const restore = prepare()
    const value = { list: [1], bytes: new Uint8Array([1, 2]) }
    await keyValueStore.set('b', value)
    value.list.push(2)
    await keyValueStore.setMany([
      ['a', 1],
      ['c', undefined],
    ])
    expect(await keyValueStore.keys()).toEqual(['a', 'b', 'c'])
    expect(await keyValueStore.getMany(['b', 'none'])).toEqual([
      { list: [1], bytes: new Uint8Array([1, 2]) },
      undefined,
    ])
    expect([await keyValueStore.has('c'), await keyValueStore.has('none')]).toEqual([true, false])
    await expect(
      keyValueStore.setMany([
        ['d', 1],
        ['e', () => {}],
      ]),
    ).rejects.toThrow('could not be cloned')
    expect(await keyValueStore.has('d')).toBe(false)
    await keyValueStore.deleteMany(['a', 'b'])
    await keyValueStore.delete('c')
    expect(await keyValueStore.keys()).toEqual([])
    restore()
  })
})
