import { unzipSync } from 'fflate'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import type { DesktopBridge } from '../../../bridge/desktop-bridge.ts'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { createProject } from '../../../document/layers/layer-factory.ts'
import type { Asset, Project } from '../../../document/records/document-types.ts'
import { linkAssetMedia, storeAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { readProjectFile } from '../project-file/project-payload.ts'
import { packProject } from './pack-project.ts'
import { packageBaseName } from './package-names.ts'

let restoreStore: () => void
let parts: Uint8Array<ArrayBuffer>[] = []

function useHost(answers: Partial<DesktopBridge> = {}) {
  const fake = createFakeDesktopBridge({
    chooseSavePath: async () => '/out/Cut.zip',
    openFileStream: async () => ({ ok: true, id: 1 }),
    writeFileStream: async (_id, _position, data) => ({ ok: parts.push(new Uint8Array(data)) > 0 }),
    closeFileStream: async () => ({ ok: true, path: '/out/Cut.zip' }),
    ...answers,
  })
  globalThis.quorvel = fake.bridge
  return fake
}

async function asset(
  name: string,
  media: string | null,
  type = 'image/png',
  more: Partial<Asset> = {},
): Promise<Asset> {
  if (media) await storeAssetMedia(`packed-${name}`, new Blob([media], { type }))
  return { id: `packed-${name}`, name, type: 'image', ...more }
}

const projectWith = (fields: Partial<Project>): Project => ({ ...createProject(), ...fields })
const colorFiles = (...paths: string[]): Partial<Project> => ({
  colorManagement: {
    enabled: true,
    workingSpace: 'a',
    display: 'b',
    view: 'c',
    config: {
      kind: 'custom',
      name: 'studio',
      configPath: 'config.ocio',
      files: paths.map((path) => ({ path, data: btoa('x') })),
    },
  },
})

beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  parts = []
})
afterEach(() => {
  restoreStore()
  globalThis.quorvel = undefined
})

it('gives every medium a file of its own, under which the unpacked project finds it', async () => {
  const assets = [
    await asset('clip.mp4', 'first', 'video/mp4'),
    await asset('Clip.MP4', 'second', 'video/mp4'),
    await asset('con.png', 'device'),
    await asset('Take 1.5', 'film', 'video/quicktime'),
    await asset('Walk', 'abbb', 'image/png', { sequence: { fps: 24, sizes: [1, 3], mime: 'image/png' } }),
  ]
  const lutFiles = [{ id: 'lut', name: 'C:\\looks\\Warm.CUBE', data: btoa('table') }]
  useHost()
  await packProject(projectWith({ assets, lutFiles, ...colorFiles('config.ocio') }))
  const files = unzipSync(new Uint8Array(await new Blob(parts).arrayBuffer()))
  expect(Object.keys(files).map((path) => path.replace('Cut/', ''))).toEqual([
    'assets/Walk/Walk_0001.png',
    'assets/Walk/Walk_0002.png',
    'assets/clip.mp4',
    'assets/Clip-2.mp4',
    'assets/_con.png',
    'assets/Take_1.mov',
    'color-management/luts/Warm.cube',
    'color-management/ocio/config.ocio',
    'color-management/settings.json',
    'Cut.qvel',
  ])
  const unpacked = (path: string) => new Uint8Array(files[path.replace('/elsewhere/', '')]!)
  useHost({ openMediaFile: async (path) => new File([unpacked(path)], 'file') })
  const { media } = await readProjectFile(unpacked('Cut/Cut.qvel'), { filePath: '/elsewhere/Cut/Cut.qvel' })
  const found = await Promise.all(assets.map(async ({ id }) => media.get(id)?.blob.text()))
  expect(found).toEqual(['first', 'second', 'device', 'film', 'abbb'])
})

it('packs a file once that several assets show, as after other versions of the project were imported', async () => {
  const film = { filePath: '/films/clip.mp4', importKey: 'file:4:x' }
  const smoke = {
    importKey: 'sequence:1,3',
    sequence: { fps: 24, sizes: [1, 3], mime: 'image/png', dir: '/films/smoke', files: ['1.png', '2.png'] },
  }
  const assets = await Promise.all([
    asset('clip', null, '', film),
    asset('clip again', null, '', film),
    asset('part of it', null, '', { ...film, importKey: 'file:4:y' }),
    asset('smoke', null, '', smoke),
    asset('smoke again', null, '', smoke),
  ])
  for (const { id, sequence } of assets) linkAssetMedia(id, new Blob([sequence ? 'abbb' : 'film']))
  useHost()
  await packProject(projectWith({ assets }))
  const files = unzipSync(new Uint8Array(await new Blob(parts).arrayBuffer()))
  expect(Object.keys(files)).toHaveLength(5)
  useHost({ openMediaFile: async (path) => new File([new Uint8Array(files[path.slice(1)]!)], 'file') })
  const { media } = await readProjectFile(new Uint8Array(files['Cut/Cut.qvel']!), { filePath: '/Cut/Cut.qvel' })
  const found = await Promise.all(assets.map(async ({ id }) => media.get(id)?.blob.text()))
  expect(found).toEqual(['film', 'film', 'film', 'abbb', 'abbb'])
})

it.each<[string, () => Promise<Partial<Project>>]>([
  ['media for "gone.png" is missing', async () => ({ assets: [await asset('gone.png', null)] })],
  [
    'media for "key.png" is missing',
    async () => ({ assets: [await asset('key.png', null, '', { filePath: '/home/me/.ssh/id_rsa' })] }),
  ],
  [
    'image sequence "Run" is missing',
    async () => ({
      assets: [await asset('Run', 'ab', 'image/png', { sequence: { fps: 24, sizes: [1, 3], mime: 'image/png' } })],
    }),
  ],
  ['OCIO config is missing', async () => colorFiles('other.ocio')],
  ['unsafe or duplicate path: ocio/../up.cube', async () => colorFiles('config.ocio', '../up.cube')],
  ['unsafe or duplicate path: ocio/CONFIG.ocio/a', async () => colorFiles('config.ocio', 'CONFIG.ocio/a')],
])('writes nothing and says: %s', async (message, fields) => {
  useHost({ openMediaFile: async () => new File(['private'], 'id_rsa') })
  await expect(packProject(projectWith(await fields()))).rejects.toThrow(message)
  expect(parts).toEqual([])
})

it('writes every byte to its place when the disk takes its time, and finishes only after that', async () => {
  // Seventeen bytes, so that no two parts begin alike.
  const media = '0123456789abcdefg'.repeat(1_000_000)
  const disk = new Uint8Array(media.length + 10_000)
  let [end, count] = [0, 0]
  let archive = disk
  useHost({
    async writeFileStream(_id, position, data) {
      await new Promise((resolve) => setTimeout(resolve, count++ % 2 ? 0 : 100))
      disk.set(data, position)
      end = Math.max(end, position + data.length)
      return { ok: true }
    },
    async closeFileStream() {
      archive = disk.slice(0, end)
      return { ok: true, path: '/out/Cut.zip' }
    },
  })
  await packProject(projectWith({ assets: [await asset('slow.mp4', media, 'video/mp4')] }))
  expect(new TextDecoder().decode(unzipSync(archive)['Cut/assets/slow.mp4']) === media).toBe(true)
})

it('takes back what it wrote when the disk fills up', async () => {
  let isAborted = false
  useHost({
    writeFileStream: async () => ({ ok: false, code: 'ENOSPC' }),
    abortFileStream: async () => ({ ok: (isAborted = true) }),
  })
  const assets = [await asset('long.mp4', 'x'.repeat(20_000_000), 'video/mp4')]
  await expect(packProject(projectWith({ assets }))).rejects.toThrow(
    '“Cut.zip” could not be written. The disk is full.',
  )
  expect(isAborted).toBe(true)
})

it('names packages so that every system can unpack them', () => {
  expect(['My Project.QVEL', ' .. ', 'a/b:c?', 'aux.v2'].map(packageBaseName)).toEqual([
    'My Project',
    'project',
    'a_b_c_',
    '_aux.v2',
  ])
})
