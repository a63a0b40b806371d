import { expect, it, vi } from 'vitest'
import { createGpuContext } from '../../render/compositor/gpu/gpu-context.ts'
import { box, scene } from '../../render/testing/scene-bench.ts'
import { CanvasPainter } from './canvas-painter.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }

it('shows the newest picture asked for, the right way up', async () => {
  const canvas = Object.assign(document.createElement('canvas'), size)
  const painter = new CanvasPainter(createGpuContext(canvas, { preserveDrawingBuffer: true })!)
  const picture = (color: typeof red) => {
    const comp = scene(8, 8, [box(size, { size: { x: 8, y: 2 }, color })])
    return { comp, time: 0, assets: [], compositions: [comp] }
  }
  painter.show(picture(red))
  painter.show(picture(blue))
  const copy = new OffscreenCanvas(8, 8).getContext('2d')!
  const pixel = (y: number) => {
    copy.clearRect(0, 0, 8, 8)
    copy.drawImage(canvas, 0, 0)
    return [...copy.getImageData(4, y, 1, 1).data]
  }
  await vi.waitFor(() => expect(pixel(1)).toEqual([0, 0, 255, 255]))
  expect(pixel(6)).toEqual([0, 0, 0, 0])
  painter.close()
})
