import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { createExr } from '../../media/testing/test-exr.ts'
import { film as filmLayer, filmAsset } from '../../render/testing/film-bench.ts'
import { box, scene } from '../../render/testing/scene-bench.ts'
import type { PreviewWorkerCall, PreviewWorkerReport, RenderRequest } from '../preview-protocol.ts'
import { diffPlainData } from '../structural-patch.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }

let worker: Worker
let canvas: HTMLCanvasElement
let reports: PreviewWorkerReport[]

const projectOf = (comp: Composition): Project => ({
  ...createProject(),
  id: 'project',
  compositions: [comp],
  activeCompId: comp.id,
})
const film = projectOf({ ...scene(8, 8, [box(size, { size: { x: 8, y: 8 }, color: red })]), id: 'comp' })

const defaults = {
  time: 0,
  resolution: 1,
  cacheResolution: 1,
  budget: 2 ** 28,
  diskBudget: 0,
  selection: null,
} satisfies Partial<RenderRequest>

const send = (call: PreviewWorkerCall, transfer: Transferable[] = []) => worker.postMessage(call, transfer)
const render = (id: number, more: Partial<RenderRequest> = {}) => send({ type: 'render', id, ...defaults, ...more })

async function report<Type extends PreviewWorkerReport['type']>(type: Type, id?: number) {
  const isIt = (each: PreviewWorkerReport) =>
    each.type === type && (id === undefined || ('id' in each && each.id === id))
  return vi.waitFor(() => {
    const found = reports.find(isIt)
    if (!found) throw new Error(`No ${type} ${id} among ${JSON.stringify(reports)}`)
    return found as Extract<PreviewWorkerReport, { type: Type }>
  })
}

/** The surface in the page, in the middle. */
async function shown(): Promise<number[]> {
  const copy = new OffscreenCanvas(8, 8).getContext('2d')!
  copy.drawImage(await createImageBitmap(canvas), 0, 0)
  return [...copy.getImageData(4, 4, 1, 1).data]
}

beforeEach(async () => {
  reports = []
  worker = new Worker(new URL('./preview.worker.ts', import.meta.url), { type: 'module', name: 'composition-preview' })
  worker.onmessage = ({ data }: MessageEvent<PreviewWorkerReport>) => reports.push(data)
  canvas = document.createElement('canvas')
  const surface = canvas.transferControlToOffscreen()
  send({ type: 'init', canvas: surface }, [surface])
  await report('ready')
})
afterEach(() => worker.terminate())

it('shows frames, follows patches, and answers from its cache', async () => {
  render(1, { project: film })
  expect(await report('frame', 1)).toMatchObject({ incomplete: false, cached: false, gpuPending: true })
  expect((await report('render-cost', 1)).renderMs).toBeGreaterThanOrEqual(1)
  await vi.waitFor(async () => expect(await shown()).toEqual([255, 0, 0, 255]))
  const comp = film.compositions[0]!
  const repainted = projectOf({ ...comp, layers: [box(size, { size: { x: 8, y: 8 }, color: blue })] })
  // The page drops what an edit spoils before it asks for the new frame.
  send({ type: 'cache', revision: 1, command: { kind: 'invalidate', compId: 'comp', from: -Infinity, to: Infinity } })
  render(2, { projectPatch: diffPlainData(film, repainted) })
  await report('frame', 2)
  await vi.waitFor(async () => expect(await shown()).toEqual([0, 0, 255, 255]))
  render(3, { time: 1 / 25, present: false })
  await report('frame', 3)
  render(4, { time: 1 / 25 })
  expect(await report('frame', 4)).toMatchObject({ cached: true, gpuPending: false })
  await vi.waitFor(() => {
    const states = reports.filter((each) => each.type === 'cache-state')
    expect(states.at(-1)!.cache).toMatchObject({ ranges: { comp: [[0, 1]] }, bytes: 512, revision: 1 })
  })
  send({ type: 'cached-frame', id: 1, compId: 'comp', frame: 1, ...size, revision: 1 })
  send({ type: 'cached-frame', id: 2, compId: 'comp', frame: 1, ...size, revision: 0 })
  expect((await report('cached-frame-result', 1)).pixels?.slice(0, 4)).toEqual(new Uint8Array([0, 0, 255, 255]))
  expect((await report('cached-frame-result', 2)).pixels).toBeNull()
})

it('shows EXR pictures once they are decoded', async () => {
  const objectUrl = URL.createObjectURL(new Blob([createExr(size, 1)]))
  const hdr = { format: 'exr', bitDepth: 32, primaries: 'rec709' } as const
  const picture = { id: 'picture', name: 'picture.exr', type: 'image', ...size, objectUrl, hdr } as const
  const comp = { ...scene(8, 8, []), id: 'comp' }
  const layer = { ...createLayer('image', comp, { assetId: 'picture' }), inPoint: 0, outPoint: 10 }
  render(1, { project: { ...projectOf({ ...comp, layers: [layer] }), assets: [picture] } })
  let id = 1
  await vi.waitFor(async () => {
    render(++id)
    expect(await report('frame', id)).toMatchObject({ incomplete: false })
  })
  await vi.waitFor(async () => expect(await shown()).toEqual([255, 0, 0, 255]))
  URL.revokeObjectURL(objectUrl)
})

it('gives way to newer frames, yet loses no patch of those it drops', async () => {
  // Nobody reads this clip for the worker: as long as it is there, no frame can end by itself.
  const [comp] = film.compositions
  const clip = filmLayer(size, 'clip')
  const withLayers = (...layers: Layer[]) => ({
    ...film,
    assets: [filmAsset('clip')],
    compositions: [{ ...comp!, layers }],
  })
  const steps = [withLayers(clip), withLayers(...comp!.layers, clip), withLayers(...comp!.layers)]
  render(1, { project: steps[0] })
  await report('media')
  for (const id of [2, 3]) render(id, { projectPatch: diffPlainData(steps[id - 2], steps[id - 1]) })
  expect(await report('frame', 3)).toMatchObject({ incomplete: false })
  expect(reports.map(({ type }) => type)).not.toContain('frame-failed')
  await Promise.all([report('frame-cancelled', 1), report('frame-cancelled', 2)])
  await vi.waitFor(async () => expect(await shown()).toEqual([255, 0, 0, 255]))
  send({ type: 'visibility', active: false, throughId: 3 })
  render(4)
  await report('frame-cancelled', 4)
  send({ type: 'visibility', active: true, throughId: 4 })
  render(5)
  await report('frame', 5)
})

it('goes on after failures, and reads colours and shapes', async () => {
  render(1, { projectPatch: diffPlainData({}, {}) })
  expect((await report('frame-failed', 1)).message).toBe('Worker project patch has no base snapshot.')
  const [layer] = film.compositions[0]!.layers
  const half = projectOf({
    ...film.compositions[0]!,
    layers: [box(size, { size: { x: 4, y: 8 }, color: blue }), layer!],
  })
  send({ type: 'sample', id: 1, project: half, time: 0, resolution: 1, x: 0.2, y: 0.5 })
  send({ type: 'sample', id: 2, project: half, time: 0, resolution: 1, x: 0.9, y: 0.5 })
  expect((await report('sample-result', 1)).color).toEqual({ r: 0, g: 0, b: 1 })
  expect((await report('sample-result', 2)).color).toEqual({ r: 1, g: 0, b: 0 })
  send({ type: 'alpha', id: 3, project: half, time: 0, layerId: half.compositions[0]!.layers[0]!.id })
  const { snapshot } = await report('alpha-result', 3)
  expect(snapshot).toMatchObject({ width: 16, height: 16, scale: 2 })
  expect([snapshot!.alpha[3], snapshot!.alpha[12]]).toEqual([1, 0])
  send({ type: 'ping', id: 9 })
  await report('pong', 9)
})
