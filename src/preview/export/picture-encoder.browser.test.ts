import { expect, it } from 'vitest'
import { encodePngAside } from './picture-encoder.ts'

it.each(['srgb', 'display-p3'] as const)('writes a scaled picture in its colors: %s', async (colorSpace) => {
  const surface = new OffscreenCanvas(8, 4)
  const gl = surface.getContext('webgl2')!
  gl.drawingBufferColorSpace = 'display-p3'
  gl.clearColor(0.784, 0.196, 0.235, 1)
  gl.clear(gl.COLOR_BUFFER_BIT)
  const file = await encodePngAside(surface, { width: 4, height: 2, colorSpace })
  const picture = await createImageBitmap(file)
  const context = new OffscreenCanvas(4, 2).getContext('2d')!
  context.drawImage(picture, 0, 0)
  const color = [...context.getImageData(3, 1, 1, 1).data]
  expect([picture.width, picture.height, ...color]).toEqual([
    4,
    2,
    ...[218, 24, 53, 255].map((v) => expect.closeTo(v, -0.5)),
  ])
})
