/*
 * Checks how asset media are stored, addressed, cleaned up, recognised on import and found again
 * on disk. Each test gets a fresh key-value store in memory, and tests that need the desktop host
 * put a fake bridge on `globalThis.quorvel`. Addresses are real object URLs that are fetched,
 * which is why a browser is needed. The media module keeps its maps for the whole page, so the
 * teardown matters as much as the setup.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from '../../base/key-value-store.ts'
import type { DesktopBridge } from '../../bridge/desktop-bridge.ts'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import type { Asset } from '../../document/records/document-types.ts'
import {
  ASSET_MEDIA_KEY_PREFIX,
  attachAssetObjectUrls,
  getAssetObjectUrl,
  linkAssetMedia,
  removeStaleAssetMedia,
  revokeUnusedAssetUrls,
  storeAssetMedia,
} from './asset-media.ts'
import { folderOfPath, joinPath, resolveProjectPath } from './desktop-paths.ts'
import {
  hasFoundFrames,
  lackingFramesText,
  readSequenceFromDisk,
  sequenceFrameNames,
  sequenceSourceOf,
  splitSequenceBlob,
} from './disk-sequence.ts'
import { dedupeDroppedFiles, findAssetByImportKey, importKeyOfFile, importKeyOfSequence } from './import-key.ts'

let restoreStore: () => void
beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
})
afterEach(() => {
  restoreStore()
  // Keeping no ids drops all addresses and held copies. Links and the record of touched ids
  // survive into the next test, so ids are not fully independent between tests.
  revokeUnusedAssetUrls(new Set())
  globalThis.quorvel = undefined
  vi.restoreAllMocks()
})

/**
 * Fetching shows whether an address still works, since a revoked one rejects.
 */
const read = async (url: string) => (await fetch(url)).text()
const asset = (id: string, more: Partial<Asset> = {}): Asset => ({ id, name: id, type: 'image', ...more })

describe('stored media', () => {
  it('are read by an address that changes when they are replaced', async () => {
    await storeAssetMedia('a', new Blob(['old']))
    // Both calls start before an address exists and wait for the media. The second must then find
    // the address that the first has made, instead of making another that nobody would revoke.
    const [old, same] = await Promise.all([getAssetObjectUrl('a'), getAssetObjectUrl('a')])
    expect(same).toBe(old)
    await storeAssetMedia('a', new Blob(['new']))
    expect(await read((await getAssetObjectUrl('a'))!)).toBe('new')
    await expect(read(old!)).rejects.toThrow('Failed to fetch')
    // Nothing is stored for b and it has no path on disk, so its outdated address must be dropped
    // and not passed on.
    const [found, missing] = await attachAssetObjectUrls([asset('a'), asset('b', { objectUrl: 'blob:old' })])
    expect([found!.objectUrl, missing!.objectUrl]).toEqual([expect.stringMatching(/^blob:/), undefined])
  })

  it('stay in use when the disk is full', async () => {
    await storeAssetMedia('a', new Blob(['old']))
    const url = await getAssetObjectUrl('a')
    // The write fails before `storeAssetMedia` touches the held copy or the address, so the old
    // URL must go on working.
    vi.spyOn(keyValueStore, 'set').mockRejectedValue(new Error('full'))
    await expect(storeAssetMedia('a', new Blob(['new']))).rejects.toThrow('full')
    expect(await read(url!)).toBe('old')
  })

  it('are cleaned up when no asset has them and nobody used them', async () => {
    const keys = ['kept', 'stale', 'fresh'].map((id) => ASSET_MEDIA_KEY_PREFIX + id)
    await keyValueStore.setMany([...keys, 'project'].map((key) => [key, new Blob(['x'])]))
    // Asking for the address marks the asset as touched, which spares it although it isn't among
    // the kept ids. That leaves one key to delete: `project` lacks the prefix, and `kept` is
    // listed. No other test may touch the id `stale`, or it would be spared too.
    await getAssetObjectUrl('fresh')
    expect(await removeStaleAssetMedia(new Set(['kept']))).toBe(1)
    // `toEqual` compares the order too, so the store is expected to list its keys sorted.
    expect(await keyValueStore.keys()).toEqual([...keys.filter((key) => !key.endsWith('stale')), 'project'].toSorted())
  })
})

describe('import keys', () => {
  it('recognise contents, also of assets from before there were keys', async () => {
    // Same bytes under different names: the key is made of the size, here 3, and a hash of the
    // contents, so the name must not matter.
    const [first, second] = [new File(['abc'], 'a.png'), new File(['abc'], 'b.png')]
    const key = await importKeyOfFile(first)
    expect(key).toMatch(/^file:3:[0-9a-f]{64}$/)
    expect(await importKeyOfFile(second)).toBe(key)
    await storeAssetMedia('old', new Blob(['abc']))
    await storeAssetMedia('frames', new Blob(['abc']))
    // The first asset has the right size but another hash. The second holds the same three bytes
    // as a sequence and comes before the match, so a file key must not find it. The last has no
    // key and can only be recognised by its stored bytes.
    const assets = [
      asset('other', { importKey: 'file:3:0' }),
      asset('frames', { sequence: { fps: 25, sizes: [1, 2], mime: 'image/png' } }),
      asset('old'),
    ]
    expect((await findAssetByImportKey(assets, key, 3))?.id).toBe('old')
    // Frames of 1 and 2 bytes join to the same `abc` and agree with the sizes of the sequence
    // asset, so this time that one is found.
    const frames = await importKeyOfSequence([new Blob(['a']), new Blob(['bc'])])
    expect((await findAssetByImportKey(assets, frames, 3))?.id).toBe('frames')
  })

  it("don't find a picture that was retouched in its file, so that the original can be imported beside it", async () => {
    const original = new File(['original'], 'map.png')
    const key = await importKeyOfFile(original)
    const find = () => findAssetByImportKey([asset('map', { importKey: key })], key, original.size)
    linkAssetMedia('map', original)
    expect((await find())?.id).toBe('map')
    // The asset still carries the matching key, but its media now have 9 bytes instead of 8. The
    // key alone must not count as a match.
    linkAssetMedia('map', new File(['retouched'], 'map.png'))
    expect(await find()).toBeUndefined()
  })

  it('are made by the host of files on the disk, unless these have changed', async () => {
    const frames = [3, 2].map((size) => new File([new Uint8Array(size * 2 ** 20)], `${size}.exr`))
    // The host's own test has the same.
    const hash = '5242880:c39b9f66cddbbdce5a85eae00dd6f121db17c7b21c8b6d5acf6a9a473034be64'
    // Without a bridge the page hashes the frames itself. The sizes are 3 and 2 MiB, and 5242880
    // is their sum.
    expect(await importKeyOfSequence(frames)).toBe(`sequence:3145728,2097152:${hash}`)
    const hashFiles = vi.fn<DesktopBridge['hashFiles']>(async () => '5242880:host')
    globalThis.quorvel = createFakeDesktopBridge({ getPathForFile: ({ name }) => `/shots/${name}`, hashFiles }).bridge
    expect(await importKeyOfSequence(frames)).toBe('sequence:3145728,2097152:5242880:host')
    expect(hashFiles).toHaveBeenCalledWith(['/shots/3.exr', '/shots/2.exr'])
    // The fake still answers for 5242880 bytes, which can't be this file of 3145728, so the key
    // must hold a hexadecimal hash and not the host's answer.
    expect(await importKeyOfFile(frames[0]!)).toMatch(/^file:3145728:[0-9a-f]{64}$/)
  })

  it('keep equal frames of two folders that were dropped together', async () => {
    const files = ['x/0001.png', 'y/0001.png', 'x/0001.png'].map((path) => {
      const file = new File(['black'], '0001.png')
      // The constructor can't set `webkitRelativePath`, so an own property covers the inherited
      // one.
      Object.defineProperty(file, 'webkitRelativePath', { value: path })
      return file
    })
    // Only the third file goes, as it repeats both path and contents of the first. The second has
    // the same name and bytes but lies in another folder.
    expect(await dedupeDroppedFiles(files)).toEqual([files[0], files[1]])
  })
})

it('works with the paths of every system', () => {
  // A root keeps its separator, as `C:` alone would not name the root folder; a bare file name has
  // no folder at all.
  expect(['/clip.mov', 'C:\\clip.mov', 'clip.mov', '/a/b/c'].map(folderOfPath)).toEqual(['/', 'C:\\', '', '/a/b'])
  expect(['C:\\', '/', 'D:\\media'].map((folder) => joinPath(folder, 'x.png'))).toEqual([
    'C:\\x.png',
    '/x.png',
    'D:\\media\\x.png',
  ])
  const project = 'C:\\proj\\p.qvel'
  // A relative path takes on the separators of the project's path, an absolute one stays as it is,
  // and without a project there is nothing to resolve against.
  expect(resolveProjectPath('media/a.png', project)).toBe('C:\\proj\\media\\a.png')
  expect(resolveProjectPath('\\\\server\\share\\a.png', project)).toBe('\\\\server\\share\\a.png')
  expect(resolveProjectPath('media/a.png', null)).toBeNull()
})

it('finds the frames of a last session, though one was retouched since', async () => {
  const openMediaFile = async (path: string) => new File([path.endsWith('1.png') ? 'retouched' : 'b'], path)
  globalThis.quorvel = createFakeDesktopBridge({ openMediaFile }).bridge
  const sequence = { fps: 12, sizes: [1, 1], mime: 'image/png', dir: '/photos', files: ['1.png', '2.png'] }
  // Nothing is stored under this id, so the frames are read from `dir`. The first now has 9 bytes,
  // and the sizes must change from 1, 1 to 9, 1, or the joined blob would be cut at the wrong
  // places.
  const [found] = await attachAssetObjectUrls([asset('photos', { type: 'video', sequence })])
  expect(await read(found!.objectUrl!)).toBe('retouchedb')
  expect(found!.sequence).toEqual({ ...sequence, sizes: [9, 1] })
})

it('reads a sequence from disk without the frames that were thrown away', async () => {
  const source = { dir: '/r', files: ['1.png', '2.png', '3.png'] }
  const names = new Set(source.files.map((name) => `/r/${name}`))
  // Looks into `names` at each call, so deleting a name acts like deleting the file. The fourth
  // character of the path is the frame's digit, which makes each frame one byte long.
  const openMediaFile = async (path: string) => (names.has(path) ? new File([path.slice(3, 4)], path) : null)
  globalThis.quorvel = createFakeDesktopBridge({ openMediaFile }).bridge
  const { blob, sizes } = (await readSequenceFromDisk(source, 'image/png'))!
  expect([await blob.text(), sizes, await splitSequenceBlob(blob, sizes)[2]!.text()]).toEqual(['123', [1, 1, 1], '3'])
  names.delete('/r/2.png')
  const rest = (await readSequenceFromDisk(source, 'image/png'))!
  // A lost frame keeps its place with size 0, so the third frame is still the third.
  expect([await rest.blob.text(), rest.sizes]).toEqual(['13', [1, 0, 1]])
  const lacking = asset('smoke', { sequence: { fps: 25, sizes: rest.sizes, mime: 'image/png', ...source } })
  expect([lackingFramesText(lacking), await hasFoundFrames(lacking)]).toEqual(['“smoke” lacks 1 frame(s).', false])
  names.add('/r/2.png')
  expect(await hasFoundFrames(lacking)).toBe(true)
  names.clear()
  // With no frame left the answer is null, not an empty sequence.
  expect(await readSequenceFromDisk(source, 'image/png')).toBeNull()
  const sequence = { fps: 25, sizes: [1], mime: 'image/png', dir: '/r', files: ['../secret'] }
  // A file name that leads out of the folder makes the whole source unusable.
  expect(sequenceSourceOf({ sequence })).toBeNull()
  expect(sequenceFrameNames('smoke', 12_345, 'png').at(-1)).toBe('smoke_12345.png')
})
