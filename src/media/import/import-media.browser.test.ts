import { writePsd } from 'ag-psd'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../base/key-value-store.ts'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import { getAssetObjectUrl, readAssetMedia, revokeUnusedAssetUrls } from '../asset-store/asset-media.ts'
import { restoreReplacedMedia } from '../asset-store/replaced-media.ts'
import { createTestFilm } from '../testing/test-film.ts'
import { groupImageSequences, keepFramePlaces, pickReimportFrames } from './image-sequence.ts'
import { importImageSequence, importMediaFile, replaceAssetMedia, replaceAssetWithSequence } from './import-media.ts'
import { importNotices } from './import-notices.ts'

let restoreStore: () => void
beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
})
afterEach(() => {
  vi.unstubAllGlobals()
  restoreStore()
  revokeUnusedAssetUrls(new Set())
})

async function png(name: string, width = 3, height = 2): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.fillRect(0, 0, 1, 1)
  return new File([await canvas.convertToBlob()], name, { type: 'image/png' })
}

const named = (path: string) => {
  const file = new File(['x'], path.slice(path.lastIndexOf('/') + 1), { type: 'image/png' })
  Object.defineProperty(file, 'webkitRelativePath', { value: path })
  return file
}

/** Two frames of one pixel; the first lasts 0.1 s, the second by default says nothing. */
const animatedGif = (lastDelay = 0, firstDelay = 10) => {
  const frame = (delay: number) => [0x21, 0xf9, 4, 0, delay, 0, 0, 0, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0]
  const head = [...new TextEncoder().encode('GIF89a'), 1, 0, 1, 0, 0x80, 0, 0, 0, 0, 0, 255, 255, 255]
  return new File([Uint8Array.from([...head, ...frame(firstDelay), ...frame(lastDelay), 0x3b])], 'wave.gif', {
    type: 'image/gif',
  })
}

/** sRGB's colours of light, with the curve of a gamma of 2.2. */
function profileWithSwappedRedAndGreen(): Uint8Array {
  const lights = { r: [0.3851, 0.7169, 0.0971], g: [0.4361, 0.2225, 0.0139], b: [0.1431, 0.0606, 0.7141] }
  const bytes = new Uint8Array(284)
  const view = new DataView(bytes.buffer)
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at)
  const writeLight = (at: number, xyz: readonly number[]) =>
    xyz.forEach((value, axis) => view.setInt32(at + 4 * axis, Math.round(value * 65536)))
  view.setUint32(0, bytes.length)
  view.setUint32(8, 0x2000000)
  write(12, 'mntrRGB XYZ ')
  write(36, 'acsp')
  writeLight(68, [0.9642, 1, 0.8249])
  view.setUint32(128, 6)
  const addTag = (index: number, name: string, at: number, size: number) => {
    write(132 + 12 * index, name)
    view.setUint32(136 + 12 * index, at)
    view.setUint32(140 + 12 * index, size)
  }
  Object.entries(lights).forEach(([channel, xyz], index) => {
    const at = 204 + 20 * index
    addTag(2 * index, `${channel}XYZ`, at, 20)
    write(at, 'XYZ ')
    writeLight(at + 8, xyz)
    addTag(2 * index + 1, `${channel}TRC`, 264, 14)
  })
  write(264, 'curv')
  view.setUint32(272, 1)
  view.setUint16(276, 563)
  return bytes
}

describe('importing a file', () => {
  it('reads what its asset has to know', async () => {
    const film = new File([await createTestFilm({ frames: 10 })], 'clip.final.webm')
    expect(await importMediaFile(film)).toMatchObject({
      name: 'clip.final',
      type: 'video',
      width: 64,
      height: 32,
      fps: expect.closeTo(25, 0),
      hasAudio: false,
      importKey: expect.stringMatching(/^file:/),
      objectUrl: expect.stringMatching(/^blob:/),
    })
    expect(await importMediaFile(new File([], 'notes.txt'))).toBeNull()
    await expect(importMediaFile(new File(['no'], 'a.png'))).rejects.toThrow('Failed to decode image')
  })

  it.each([
    ['viewBox="0 0 800 600"', 800, 600],
    ['viewBox="0 0 80 60" width="50%" height="50%"', 80, 60],
    ['width="2in" height="1in"', 192, 96],
  ])('gives a drawing its size: %s', async (attributes, width, height) => {
    const text = `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}><rect width="9" height="9"/></svg>`
    expect(await importMediaFile(new File([text], 'logo.svg'))).toMatchObject({ type: 'image', width, height })
  })

  it('shows a Photoshop document as it was saved', async () => {
    const pixel = new ImageData(Uint8ClampedArray.of(255, 0, 0, 255, 0, 0, 255, 255), 2, 1)
    const document = new Uint8Array(writePsd({ width: 2, height: 1, imageData: pixel }))
    const asset = await importMediaFile(new File([document], 'cover.psd'))
    expect(asset).toMatchObject({ name: 'cover', type: 'image', width: 2, height: 1 })
    const context = new OffscreenCanvas(2, 1).getContext('2d')!
    context.drawImage(await createImageBitmap((await readAssetMedia(asset!.id))!), 0, 0)
    expect([...context.getImageData(0, 0, 2, 1).data]).toEqual([...pixel.data])
    await expect(importMediaFile(new File(['no'], 'a.psd'))).rejects.toThrow(/./)
  })

  it('converts the colors of a Photoshop document that has a profile', async () => {
    const red = new ImageData(Uint8ClampedArray.of(255, 0, 0, 255), 1, 1)
    const imageResources = { iccProfile: profileWithSwappedRedAndGreen() }
    const document = new Uint8Array(writePsd({ width: 1, height: 1, imageData: red, imageResources }))
    const asset = await importMediaFile(new File([document], 'cover.psd'))
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(await createImageBitmap((await readAssetMedia(asset!.id))!), 0, 0)
    expect([...context.getImageData(0, 0, 1, 1).data]).toEqual([0, 255, 0, 255])
  })

  it('finds out how long a recording is that doesn’t say so', async () => {
    const film = await createTestFilm({ frames: 10, isRecording: true })
    const asset = await importMediaFile(new File([film], 'screen.webm', { type: 'video/webm' }))
    expect(asset!.duration).toBeCloseTo(0.4)
  })

  it('makes a film of an animated picture', async () => {
    const asset = await importMediaFile(animatedGif())
    expect(asset).toMatchObject({ type: 'video', duration: 0.2, sequence: { fps: 10, mime: 'image/png' } })
    expect((await readAssetMedia(asset!.id))!.size).toBe(asset!.sequence!.sizes[0]! + asset!.sequence!.sizes[1]!)
    // A frame that is held doesn't slow the others down.
    expect(await importMediaFile(animatedGif(90))).toMatchObject({ duration: 1, sequence: { fps: 10 } })
    // Nor does a slide show race.
    expect(await importMediaFile(animatedGif(250, 250))).toMatchObject({ duration: 6, sequence: { fps: 1 } })
  })
})

describe('numbered frames', () => {
  it('are grouped by folder and name, in their order', async () => {
    const apart = ['img1.png', 'one_01.png', 'moving_01.gif', 'moving_02.gif', 'scan_01.tif', 'scan_02.tif']
    const unfilled = ['shot_10.png', 'shot_9.png', 'shot_8.png']
    const files = ['a/r_0010.png', 'a/r_0009.png', 'b/r_01.bmp', 'b/r_02.bmp', ...unfilled, ...apart].map(named)
    const { sequences, rest } = await groupImageSequences(files)
    expect(sequences.map(({ name, files: frames }) => [name, ...frames.map((file) => file.name)])).toEqual([
      ['r (a)', 'r_0009.png', 'r_0010.png'],
      ['r (b)', 'r_01.bmp', 'r_02.bmp'],
      ['shot', ...unfilled.toReversed()],
    ])
    expect(rest.map(({ name }) => name).toSorted()).toEqual(apart.toSorted())
    expect((await pickReimportFrames(['f10.png', 'f9.png'].map(named))).map(({ name }) => name)).toEqual([
      'f9.png',
      'f10.png',
    ])
  })

  it('become one film', async () => {
    const frames = await Promise.all(['0001.png', '0002.png'].map((name) => png(name)))
    const asset = await importImageSequence(frames, 'smoke', 20)
    expect(asset).toMatchObject({ name: 'smoke', width: 3, duration: 0.1, sequence: { fps: 20 } })
    expect(await importImageSequence(frames.slice(1), 'smoke')).toBeNull()
    const mixed = [frames[0]!, new File(['x'], '0003.exr')]
    await expect(importImageSequence(mixed, 'mixed')).rejects.toThrow('only EXR frames')
  })

  it('of another version keep their places where some are missing', async () => {
    const folderOf = new Map<File, string>()
    const render = (folder: string, numbers: readonly number[]) =>
      Promise.all(
        numbers.map(async (number) => {
          const file = await png(`${folder}_${String(number).padStart(3, '0')}.png`)
          folderOf.set(file, folder)
          return file
        }),
      )
    const getPathForFile = (file: File) => `/${folderOf.get(file)}/${file.name}`
    vi.stubGlobal('quorvel', createFakeDesktopBridge({ getPathForFile }).bridge)
    const before = (await importImageSequence(await render('v1', [8, 9, 10, 11, 12]), 'car'))!
    const shown = async (folder: string, numbers: readonly number[], asset = before) => {
      const { sequence } = (await replaceAssetWithSequence(asset, await render(folder, numbers), 5))!
      const names = sequence!.files!.map((name, index) => name.slice(0, sequence!.sizes[index] === 0 ? 0 : -4))
      return { sequence, names }
    }
    const { names, sequence } = await shown('v2', [9, 12, 13])
    expect(names).toEqual(['', 'v2_009', '', '', 'v2_012', 'v2_013'])
    expect(importNotices.get().notice!.text).toBe('“car” lacks 3 frame(s).')
    const later = await shown('v2', [9, 10, 13], { ...before, sequence })
    expect(later.names).toEqual(['', 'v2_009', 'v2_010', '', '', 'v2_013'])
    expect((await shown('v2', [9, 12, 13], { ...before, sequence })).names).toEqual(names)
    expect((await shown('v3', [108, 110])).names).toEqual(['v3_108', 'v3_110'])
    expect((await shown('v3', [9, 10, 11, 12, 13])).names[0]).toBe('v3_009')
    // Chosen among its own frames.
    expect((await shown('v1', [8, 12])).names).toEqual(['v1_008', 'v1_012'])
  })
})

it.each([[['cat1.png', 'dog1.png', 'cow4.png']], [['cat1.png', 'dog3.png']]])(
  'takes photos that aren’t counted through as they are in place of a sequence: %s',
  (names) => {
    const before = { dir: '/old', files: ['1.png', '2.png', '3.png', '4.png'], sizes: [1, 1, 1, 1] }
    expect(keepFramePlaces(names.map(named), '/new', before).map(({ name }) => name)).toEqual(names)
  },
)

it('brings replaced media back with undo, and the new ones with redo', async () => {
  const before = (await importMediaFile(await png('a.png', 3)))!
  const change = (await replaceAssetMedia(before, await png('b.png', 7)))!
  expect([change.width, change.sequence, change.objectUrl === before.objectUrl]).toEqual([7, undefined, false])
  const after = { ...before, ...change }
  const widthNow = async () => (await createImageBitmap((await readAssetMedia(before.id))!)).width
  expect([await widthNow(), (await restoreReplacedMedia([before]))[0]?.change.objectUrl]).toEqual([
    7,
    await getAssetObjectUrl(before.id),
  ])
  expect(await widthNow()).toBe(3)
  await restoreReplacedMedia([after])
  expect(await widthNow()).toBe(7)
})

it('says why a whole file can’t be shown', async () => {
  const header = new Uint8Array(new Uint8Array(await (await png('a.png')).arrayBuffer()))
  new DataView(header.buffer).setUint32(16, 60_000)
  new DataView(header.buffer).setUint32(20, 60_000)
  const theora = new File(['OggS', new Uint8Array(24), '\u0080theora'], 'old.ogv', { type: 'video/ogg' })
  for (const [file, reason] of [
    [new File([header], 'wall.png', { type: 'image/png' }), '“wall.png” is too large, with 60000 × 60000 pixels'],
    [new File([], 'caf\uFFFD.png', { type: 'image/png' }), 'Rename the file'],
    [theora, 'coded in Theora'],
  ] as const) {
    await expect(importMediaFile(file)).rejects.toThrow(reason)
  }
})
