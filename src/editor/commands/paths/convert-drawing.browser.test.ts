import { expect, it } from 'vitest'
import { pathBounds } from '../../state/layers/layer-paths.ts'
import { rebuildPath } from '../../../document/paths/path-model.ts'
import { readSvgDrawing } from './svg-shapes.ts'

const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100" viewBox="0 0 400 200">
  <style>.line { fill: none; stroke: red; stroke-width: 4 } body { opacity: 0.5 }</style>
  <defs><rect width="9" height="9"/></defs>
  <g transform="translate(100 0)"><rect width="100" height="50" rx="10"/></g>
  <circle cx="300" cy="100" r="50" fill="#0f0"/>
  <path class="line" d="M0 0L400 200"/>
  <rect width="5" height="5" visibility="hidden"/>
  <g style="display:none"><g><rect width="400" height="200"/><use href="#a"/></g></g>
  <text>Words</text>
  <image href="x:" onerror="parent.hasRun = true"/>
</svg>`

it('reads the shapes of a drawing as the browser lays them out, by their looks', async () => {
  const { size, groups, skipped } = (await readSvgDrawing(DRAWING))!
  expect(size).toEqual({ x: 200, y: 100 })
  expect(groups.map(({ hasFill, strokeWidth, contours }) => [hasFill, strokeWidth, contours.length])).toEqual([
    [true, 0, 2],
    [false, 2, 1],
  ])
  const bounds = groups[0]!.contours.map((contour) =>
    pathBounds(rebuildPath({ closed: true, vertices: [] }, [contour]))!,
  )
  expect(bounds[0]).toEqual({ min: { x: 50, y: 0 }, max: { x: 100, y: 25 } })
  expect(bounds[1]!.max.x).toBeCloseTo(175, 3)
  expect(skipped).toEqual(['text', 'embedded images'])
})

it('lets nothing of the file run or change the page', async () => {
  await readSvgDrawing(DRAWING)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect('hasRun' in window).toBe(false)
  expect(getComputedStyle(document.body).opacity).toBe('1')
  expect(document.querySelector('iframe')).toBeNull()
  expect(await readSvgDrawing('<svg')).toBeNull()
  expect(await readSvgDrawing('<svg xmlns="http://www.w3.org/2000/svg"/>')).toBeNull()
})
