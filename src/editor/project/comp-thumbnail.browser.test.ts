import { expect, it } from 'vitest'
import type { Color } from '../../document/records/value-types.ts'
import { projectOf } from '../../preview/testing/fake-editor.ts'
import { box, nested, scene } from '../../render/testing/scene-bench.ts'
import { compThumbnail } from './comp-thumbnail.ts'

const size = { width: 32, height: 18 }
const filled = (color: Color) => ({ ...scene(32, 18, [box(size, { size: { x: 32, y: 18 }, color })]), id: 'inner' })

async function middleOf(url: string | null): Promise<number[]> {
  const picture = await createImageBitmap(await (await fetch(url!)).blob())
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.drawImage(picture, picture.width / 2, picture.height / 2, 1, 1, 0, 0, 1, 1)
  return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)].map((channel) => Math.round(channel / 255))
}

it('shows what has changed in the compositions within', async () => {
  const red = filled({ r: 1, g: 0, b: 0, a: 1 })
  const middle = { ...scene(32, 18, [nested(size, red)]), id: 'middle' }
  const outer = scene(32, 18, [nested(size, middle)])
  const first = await compThumbnail(outer, projectOf(outer, middle, red))
  expect(await middleOf(first)).toEqual([1, 0, 0])
  const blue = filled({ r: 0, g: 0, b: 1, a: 1 })
  expect(await middleOf(await compThumbnail(outer, projectOf(outer, middle, blue)))).toEqual([0, 0, 1])
})
