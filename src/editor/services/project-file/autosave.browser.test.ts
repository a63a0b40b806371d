import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { readAssetMedia, revokeUnusedAssetUrls, storeAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { beginUndoBatch, endUndoBatch } from '../../state/undo-history.ts'
import { StatusMessageStore } from '../feedback/status-message.ts'
import { flushSessionAutosave, startSessionAutosave } from '../session/session-autosave.ts'
import { cleanStaleSessionMedia, SessionStore } from './autosave.ts'
import { decodeProjectFile, encodeProjectFile } from './project-payload.ts'

let restoreStore: () => void
beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  openTestComp([testLayer('solid', 'A'), testLayer('solid', 'B')])
})
afterEach(() => {
  restoreStore()
  revokeUnusedAssetUrls(new Set())
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const open = () => editorStore.getState().project
const atNextStart = () => new SessionStore().load()
const firstName = async () => (await atNextStart())?.compositions[0]!.layers[0]!.name
const countParts = async () => (await keyValueStore.keys()).filter((key) => key.includes('-part-')).length

it('stores the last change also when the editor ends right after it', async () => {
  const end = startSessionAutosave()
  actions.renameLayer('A', 'Last')
  end()
  await expect.poll(firstName).toBe('Last')
})

it('tells once that nothing can be stored, and again after five minutes or after it could', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const save = vi.spyOn(SessionStore.prototype, 'save')
  const full = new DOMException('', 'QuotaExceededError')
  save.mockRejectedValue(full)
  const clock = vi.spyOn(performance, 'now')
  const ids: unknown[] = []
  for (const [turn, name] of ['first', 'second', 'third', 'stored', 'fourth'].entries()) {
    clock.mockReturnValue(turn * 150_000)
    if (name === 'stored') save.mockResolvedValueOnce()
    const end = startSessionAutosave()
    actions.renameLayer('A', name)
    end()
    await flushSessionAutosave()
    ids.push(StatusMessageStore.get().message?.id)
  }
  expect(StatusMessageStore.get().message?.text).toContain('Autosave failed')
  expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 0, 2, 2, 4])
})

it('waits for the end of a drag', async () => {
  const save = vi.spyOn(SessionStore.prototype, 'save').mockResolvedValue()
  vi.useFakeTimers()
  const end = startSessionAutosave()
  beginUndoBatch()
  actions.renameLayer('A', 'Dragged')
  vi.advanceTimersByTime(10_000)
  expect(save).not.toHaveBeenCalled()
  endUndoBatch()
  vi.advanceTimersByTime(1000)
  expect(save.mock.calls).toEqual([[open()]])
  end()
})

it('still has the last session after this one was written, also one that was stored whole', async () => {
  const [yesterday, today, tomorrow] = [new SessionStore(), new SessionStore(), new SessionStore()]
  await keyValueStore.set('quorvel-project', { ...open(), name: 'whole' })
  await yesterday.save({ ...open(), name: 'yesterday' })
  await Promise.all(['morning', 'noon', 'evening'].map((name) => today.save({ ...open(), name })))
  const names = async (...stores: SessionStore[]) =>
    Promise.all(stores.map(async (store) => (await store.load())?.name))
  expect(await names(today, tomorrow)).toEqual(['yesterday', 'evening'])

  await tomorrow.save(open())
  await tomorrow.removeStale()
  expect([await names(tomorrow), await countParts()]).toEqual([['evening'], 4])
  await keyValueStore.set('quorvel-project', { ...open(), name: 'whole' })
  expect((await atNextStart())?.compositions).toEqual(open().compositions)
})

it('keeps the media of the last session when a file with earlier ones is opened first', async () => {
  const logo = { id: 'logo', name: 'Logo', type: 'image', importKey: 'first' } as const
  const layer = testLayer('image', 'A', {}, { assetId: 'logo' })
  const project = { ...open(), compositions: [{ ...open().compositions[0]!, layers: [layer] }] }
  await storeAssetMedia('logo', new Blob(['first']))
  const file = await encodeProjectFile({ ...project, assets: [logo] })
  await storeAssetMedia('logo', new Blob(['second']))
  await new SessionStore().save({ ...project, assets: [{ ...logo, importKey: 'second' }] })
  // Where it lies once this page has written its own.
  await keyValueStore.set('quorvel-project-earlier', await keyValueStore.get('quorvel-project'))
  const shown = async ({ compositions }: Project) => {
    const { props } = compositions[0]!.layers[0]!
    return props.type === 'image' && (await readAssetMedia(props.image.assetId))?.text()
  }
  expect(await shown(await decodeProjectFile(file))).toBe('first')
  expect(await shown((await atNextStart())!)).toBe('second')
})

it('opens a file beside media that undo can bring back, and those that it shares under the same ids', async () => {
  const logo = { id: 'logo', name: 'Logo', type: 'image', filePath: '/logo.svg', vector: true } as const
  await storeAssetMedia('logo', new Blob(['first']))
  const file = await encodeProjectFile({ ...open(), assets: [{ ...logo, importKey: 'first' }] })
  const openedId = async () => (await decodeProjectFile(file)).assets[0]!.id
  actions.addAsset({ ...logo, importKey: 'first' })
  expect(await openedId()).toBe('logo')
  actions.replaceAsset('logo', { importKey: 'second' })
  await storeAssetMedia('logo', new Blob(['second']))
  actions.removeAsset('logo')
  expect(await openedId()).not.toBe('logo')
  expect(await (await readAssetMedia('logo'))?.text()).toBe('second')
})

it('completes a session of an earlier version, and refuses a damaged one', async () => {
  const store = new SessionStore()
  const { compositions, ...project } = open()
  const save = (change: (layer: Record<string, unknown>) => void) => {
    const [comp] = structuredClone(compositions)
    change(comp!.layers[0] as unknown as Record<string, unknown>)
    return store.save({ ...project, compositions: [comp!] })
  }
  await save((layer) => {
    delete layer['transform']
    layer['inPoint'] = Number.NaN
  })
  expect((await atNextStart())!.compositions).toEqual(compositions)
  await save((layer) => (layer['effects'] = 'none'))
  await expect(atNextStart()).rejects.toThrow('effects')
})

it('writes only what changed, and holds a whole session whatever fails', async () => {
  const config = { kind: 'custom', name: 'c', configPath: 'c.ocio', files: [{ path: 'c.ocio', data: 'AA' }] }
  const colorManagement = { enabled: true, config, workingSpace: 'w', display: 'd', view: 'v' }
  const colors = { lutFiles: [{ id: 'lut', name: 'a.cube', data: 'BB' }], colorManagement } as Partial<Project>
  const store = new SessionStore()
  const save = () => store.save({ ...open(), ...colors })
  await save()
  const set = vi.spyOn(keyValueStore, 'set')
  actions.renameLayer('A', 'Second')
  await save()
  expect(JSON.stringify(set.mock.calls)).not.toMatch(/"(AA|BB|B)"/)
  expect([await atNextStart(), await countParts()]).toEqual([{ ...open(), ...colors }, 4])

  actions.renameLayer('A', 'Third')
  set.mockRejectedValueOnce(new Error('full'))
  await expect(save()).rejects.toThrow('full')
  expect(await firstName()).toBe('Second')
  await storeAssetMedia('logo', new Blob(['picture']))
  await keyValueStore.deleteMany(await keyValueStore.keys())
  await save()
  revokeUnusedAssetUrls(new Set())
  expect(await (await readAssetMedia('logo'))?.text()).toBe('picture')
  expect(await atNextStart()).toEqual({ ...open(), ...colors })
})

it('tells when another editor is open, and deletes nothing then', async () => {
  await keyValueStore.set('ostrel-asset-other', new Blob(['picture']))
  let close = () => {}
  let other: Promise<unknown> = Promise.resolve()
  await new Promise<void>((isOpen) => {
    const stayOpen = () => new Promise<void>((resolve) => (isOpen(), (close = resolve)))
    other = navigator.locks.request('quorvel-editor-run', { mode: 'shared' }, stayOpen)
  })
  expect([await cleanStaleSessionMedia(), await keyValueStore.keys()]).toEqual([true, ['ostrel-asset-other']])
  close()
  await other
})
