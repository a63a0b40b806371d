import { expect, it } from 'vitest'
import { createProject } from '../../document/layers/layer-factory.ts'
import { createExr } from '../../media/testing/test-exr.ts'
import { decodeImage } from '../../render/compositor/raster/image-decoding.ts'
import { installPageMedia } from './page-media.ts'

it('lets engines of the page read EXR pictures', async () => {
  installPageMedia(createProject)
  const url = URL.createObjectURL(new Blob([createExr({ width: 3, height: 2 })]))
  const image = await decodeImage(url, { isExr: true, isHighResolution: false, maxSide: 8192 })
  expect(image).toMatchObject({ width: 3, height: 2, isLinear: true })
  URL.revokeObjectURL(url)
})
