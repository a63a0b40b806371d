import { afterEach, expect, it } from 'vitest'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { setSnapshotDir } from '../../../preview/performance-settings.ts'
import { box } from '../../../render/testing/scene-bench.ts'
import { editorStore } from '../../state/editor-store.ts'
import { openTestComp } from '../../state/testing/test-store.ts'
import { saveFrameAsPng } from './save-frame.ts'

const size = { width: 20, height: 10 }

afterEach(() => {
  setSnapshotDir('')
  delete (globalThis as { quorvel?: unknown }).quorvel
})

it('saves the frame at full size, under a name that is free, and asks for a folder that can be written to', async () => {
  openTestComp([box(size, { size: { x: 20, y: 10 }, color: { r: 1, g: 0, b: 0, a: 1 } })], {
    ...size,
    name: 'A/B: test.',
    fps: 25,
    duration: 4,
  })
  editorStore.setState({ currentTime: 0.48, previewResolution: 0.25 })
  setSnapshotDir('/gone')
  const fake = createFakeDesktopBridge({
    fileExists: async (folder, name) => folder === '/new' && name === 'AB test_12.png',
    saveBinaryFile: async (folder, name) => ({ ok: folder === '/new', path: `${folder}/${name}` }),
    chooseDirectory: async () => '/new',
  })
  globalThis.quorvel = fake.bridge
  await saveFrameAsPng()
  const saved = fake.callsOf('saveBinaryFile')
  expect(saved.map(([folder, name]) => `${folder as string}/${name as string}`)).toEqual([
    '/gone/AB test_12.png',
    '/new/AB test_12 (2).png',
  ])
  const picture = await createImageBitmap(new Blob([saved[1]![2] as BlobPart]))
  const copy = new OffscreenCanvas(20, 10).getContext('2d')!
  copy.drawImage(picture, 0, 0)
  expect([picture.width, picture.height, ...copy.getImageData(10, 5, 1, 1).data]).toEqual([20, 10, 255, 0, 0, 255])
})

it('writes two files when it is asked twice at once', async () => {
  openTestComp([], { ...size, name: 'A' })
  setSnapshotDir('/frames')
  const files = new Set<string>()
  const slowly = <Value>(value: Value) => new Promise<Value>((resolve) => setTimeout(resolve, 300, value))
  globalThis.quorvel = createFakeDesktopBridge({
    fileExists: (_, name) => slowly(files.has(name)),
    saveBinaryFile: async (_, name) => ({ ok: files.add(name).has(name), path: name }),
  }).bridge
  await Promise.all([saveFrameAsPng(), saveFrameAsPng()])
  expect([...files]).toEqual(['A_0.png', 'A_0 (2).png'])
})

it('writes nothing when no folder is chosen', async () => {
  openTestComp([], size)
  const fake = createFakeDesktopBridge({ chooseDirectory: async () => null })
  globalThis.quorvel = fake.bridge
  await saveFrameAsPng()
  expect(fake.callsOf('saveBinaryFile')).toEqual([])
})
