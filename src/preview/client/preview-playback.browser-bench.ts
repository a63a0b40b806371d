import { bench, describe } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Asset, Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { createTestFilm } from '../../media/testing/test-film.ts'
import { box, nested, scene } from '../../render/testing/scene-bench.ts'
import type { PreviewWorkerCall, PreviewWorkerReport } from '../preview-protocol.ts'
import { createFakeEditor, projectOf } from '../testing/fake-editor.ts'
import { installPageMedia } from './page-media.ts'
import { PreviewInstance } from './preview-instance.ts'
import { parkPreviewWorker, spawnPreviewWorker } from './worker-slot.ts'

// The road from an edit to the screen, in a project as busy as real ones: 300 layers, 10 films, 5 nested
// compositions, 2,000 keyframes.

const size = { width: 1920, height: 1080 }
const FPS = 60
const template = createComposition({ ...size, fps: FPS, duration: 10 })

function shapes(count: number): Layer[] {
  return Array.from({ length: count }, (_unused, index) => {
    const at = { x: (index * 397) % 1700, y: (index * 211) % 900 }
    const layer = box(size, { at, size: { x: 120, y: 90 }, color: { r: (index % 7) / 7, g: 0.5, b: 0.2, a: 1 } })
    const keyframes = Array.from({ length: 7 }, (__, key) => ({
      id: `k${key}`,
      time: key,
      value: key * index,
      easing: 'linear' as const,
    }))
    return { ...layer, transform: { ...layer.transform, rotation: { value: 0, keyframes } } }
  })
}

async function films(): Promise<[Asset[], Layer[]]> {
  const film = await createTestFilm({ frames: 60, width: 320, height: 180, fps: FPS })
  const assets = Array.from({ length: 10 }, (_unused, index): Asset => {
    const objectUrl = URL.createObjectURL(film)
    return {
      id: `film${index}`,
      name: 'Film',
      type: 'video',
      width: 320,
      height: 180,
      duration: 1,
      fps: FPS,
      objectUrl,
    }
  })
  const layers = assets.map(({ id }, index) => {
    const layer = createLayer('video', template, { assetId: id, assetDuration: 10 })
    const position = staticProperty({ x: 160 + index * 170, y: 900 })
    return { ...layer, outPoint: 10, transform: { ...layer.transform, position } }
  })
  return [assets, layers]
}

async function busyProject(): Promise<Project> {
  const inner = Array.from({ length: 5 }, (_unused, index) => ({
    ...scene(480, 270, shapes(4)),
    id: `inner${index}`,
    fps: FPS,
  }))
  const [assets, filmLayers] = await films()
  const layers = [...filmLayers, ...inner.map((comp) => nested(size, comp)), ...shapes(285)]
  const main: Composition = { ...template, id: 'main', layers }
  return { ...projectOf(main, ...inner), assets }
}

const editor = createFakeEditor(await busyProject(), { previewResolution: 0.5 })
installPageMedia(() => editor.getState().project)
const worker = spawnPreviewWorker()
const shown: number[] = []
let onFrame = () => {}
worker.addEventListener('message', ({ data }: MessageEvent<PreviewWorkerReport>) => {
  if (data.type !== 'frame' || data.held) return
  shown.push(performance.now())
  onFrame()
})
let sentCharacters = 0
const post = worker.postMessage.bind(worker)
worker.postMessage = (call: PreviewWorkerCall, transfer: unknown) => {
  if (call.type === 'render' && call.projectPatch) sentCharacters = JSON.stringify(call.projectPatch).length
  post(call, transfer as Transferable[])
}
parkPreviewWorker(worker)
const surface = document.createElement('canvas')
document.body.append(surface)
await new Promise<void>((resolve, reject) => {
  const options = { editor, thread: 'worker' as const, surface, onUp: resolve, onFail: reject }
  new PreviewInstance(options)
})

/** One step of a drag: the first shape stands a little further. */
let step = 0
function drag() {
  const { project } = editor.getState()
  const [main, ...others] = project.compositions as [Composition, ...Composition[]]
  const layers = main.layers.with(20, moved(main.layers[20]!, ++step % 800))
  editor.set({ project: { ...project, compositions: [{ ...main, layers }, ...others] } })
}
const moved = (layer: Layer, x: number): Layer => ({
  ...layer,
  transform: { ...layer.transform, position: staticProperty({ x, y: 300 }) },
})

const nextFrame = () => new Promise<void>((resolve) => (onFrame = resolve))
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Frames that reach the screen in a second. */
async function framesPerSecond(seconds: number, act: () => Promise<void>): Promise<string> {
  const start = performance.now()
  shown.length = 0
  while (performance.now() - start < seconds * 1000) await act()
  const times = shown.filter((time) => time - start < seconds * 1000)
  return (times.length / seconds).toFixed(1)
}

const results: Record<string, string> = {}
results['frames a second while dragging, 60 moves a second'] = await framesPerSecond(4, async () => {
  drag()
  await wait(16)
})
results['characters in the patch of one step'] = String(sentCharacters)
results['frames a second, played without a cache'] = await framesPerSecond(4, async () => {
  editor.set({ isPlaying: true })
  await wait(50)
})
editor.set({ isPlaying: false, currentTime: 0, workAreas: { main: { start: 0, end: 0.25 } }, idleCaching: true })
// The work area is drawn ahead.
await wait(12_000)
results['frames a second, played from the cache'] = await framesPerSecond(4, async () => {
  editor.set({ isPlaying: true })
  await wait(50)
})
editor.set({ isPlaying: false, idleCaching: false })
console.log(results)

describe('one step of a drag', () => {
  bench('until its frame is shown', async () => {
    const frame = nextFrame()
    drag()
    await frame
  })
})
