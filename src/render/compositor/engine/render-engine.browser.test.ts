import { expect, it } from 'vitest'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { bytesAt } from '../../testing/pass-bench.ts'
import { box, nested, renderScene, scene } from '../../testing/scene-bench.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
const green = { r: 0, g: 1, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const size = { width: 8, height: 8 }
const CLEAR = [0, 0, 0, 0]

it('draws shapes over each other with opacity and blend modes', async () => {
  const comp = scene(8, 8, [
    box(size, { at: { x: 4, y: 0 }, size: { x: 4, y: 4 }, color: green, blendMode: 'add' }),
    box(size, { at: { x: 2, y: 2 }, size: { x: 4, y: 4 }, color: blue, opacity: 40 }),
    box(size, { size: { x: 6, y: 3 }, color: red }),
  ])
  const image = await renderScene(comp)
  expect(bytesAt(image, 0, 0)).toEqual([255, 0, 0, 255])
  expect(bytesAt(image, 2, 2)).toEqual([153, 0, 102, 255])
  expect(bytesAt(image, 3, 5)).toEqual([0, 0, 102, 102])
  expect(bytesAt(image, 5, 0)).toEqual([255, 255, 0, 255])
  expect(bytesAt(image, 7, 3)).toEqual([0, 255, 0, 255])
  expect(bytesAt(image, 7, 7)).toEqual(CLEAR)
})

it('shows a nested composition like an image, and one that is rasterised continuously as its layers', async () => {
  const child = scene(4, 4, [box({ width: 4, height: 4 }, { size: { x: 2, y: 4 }, color: red })])
  for (const continuousRaster of [false, true]) {
    const comp = scene(8, 8, [
      nested(size, child, { continuousRaster }),
      box(size, { size: { x: 8, y: 4 }, color: blue }),
    ])
    const image = await renderScene(comp, { compositions: [comp, child] })
    expect(bytesAt(image, 1, 3)).toEqual([0, 0, 255, 255])
    expect(bytesAt(image, 2, 3)).toEqual([255, 0, 0, 255])
    expect(bytesAt(image, 3, 5)).toEqual([255, 0, 0, 255])
    expect(bytesAt(image, 4, 5)).toEqual(CLEAR)
  }
})

it('draws a smaller picture of a composition over its background', async () => {
  const comp = scene(8, 8, [box(size, { size: { x: 4, y: 4 }, color: red })], { bgColor: green })
  const image = await renderScene(comp, { width: 4, height: 4 })
  expect([bytesAt(image, 1, 1), bytesAt(image, 2, 1)]).toEqual([
    [255, 0, 0, 255],
    [0, 255, 0, 255],
  ])
})

it('shows text, sharp at the size at which it is seen', async () => {
  const comp = scene(60, 40, [])
  const text = createLayer('text', comp, { defaultTextStyle: { fontSize: 30 } })
  if (text.props.type === 'text') text.props.text.content = staticProperty('III')
  comp.layers = [{ ...text, inPoint: 0, outPoint: 10 }]
  const image = await renderScene(comp)
  const row = Array.from({ length: 60 }, (_unused, x) => bytesAt(image, x, 20)[3]!)
  const strokes = row.filter((alpha, x) => alpha > 128 && (row[x - 1] ?? 0) <= 128)
  expect(strokes).toHaveLength(3)
})

it('draws frames one after the other, and goes on after one that was stopped', async () => {
  const comps = [red, blue, green].map((color) => scene(8, 8, [box(size, { size: { x: 8, y: 8 }, color })]))
  const stop = new AbortController()
  const frames = comps.map((comp, index) => renderScene(comp, index === 1 ? { signal: stop.signal } : {}))
  stop.abort(new Error('newer frame'))
  const [first, second, third] = await Promise.allSettled(frames)
  expect(second).toEqual({ status: 'rejected', reason: new Error('newer frame') })
  const pixels = [first, third].map((frame) => frame?.status === 'fulfilled' && bytesAt(frame.value, 4, 4))
  expect(pixels).toEqual([
    [255, 0, 0, 255],
    [0, 255, 0, 255],
  ])
})

it('draws the same in a worker', async () => {
  const worker = new Worker(new URL('../../testing/scene.worker.ts', import.meta.url), { type: 'module' })
  const answer = new Promise<ImageBitmap>((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data as ImageBitmap)
    worker.onerror = ({ message }) => reject(new Error(message))
  })
  worker.postMessage(scene(4, 4, [box(size, { size: { x: 4, y: 2 }, color: red })]))
  const context = new OffscreenCanvas(4, 4).getContext('2d')!
  context.drawImage(await answer, 0, 0)
  expect([...context.getImageData(0, 1, 1, 2).data]).toEqual([255, 0, 0, 255, ...CLEAR])
  worker.terminate()
})
