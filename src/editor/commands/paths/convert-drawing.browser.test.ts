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
  expect(groups).toMatchObject([
    { fill: { color: { r: 0, g: 0, b: 0, a: 1 } }, stroke: null },
    { fill: { color: { r: 0, g: 1, b: 0, a: 1 } }, stroke: null },
    { fill: null, stroke: { color: { r: 1, g: 0, b: 0, a: 1 }, width: 2, cap: 'butt', join: 'miter' } },
  ])
  const bounds = groups.map(({ contours }) => pathBounds(rebuildPath({ closed: true, vertices: [] }, contours))!)
  expect(bounds[0]).toEqual({ min: { x: 50, y: 0 }, max: { x: 100, y: 25 } })
  expect(bounds[1]!.max.x).toBeCloseTo(175, 3)
  expect(skipped).toEqual(['text', 'embedded images'])
})

it('puts shapes of one colour on one layer unless they cover each other otherwise then', async () => {
  const { groups } = (await readSvgDrawing(`<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100" fill="red">
    <rect width="60" height="60"/>
    <rect x="40" y="40" width="60" height="60"/>
    <rect x="80" width="10" height="10" fill="white"/>
    <path d="M0 90V100H10V90Z"/>
    <rect x="10" y="10" width="10" height="10" fill="white"/>
    <rect x="12" y="12" width="5" height="5"/>
    <g opacity=".5"><circle cx="10" cy="80" r="5"/><circle cx="12" cy="80" r="5"/></g>
  </svg>`))!
  const looks = groups.map(({ fill, contours }) => [fill!.color.g, fill!.color.a, contours.length])
  expect(looks).toEqual([
    [0, 1, 2],
    [1, 1, 2],
    // It runs the other way round, and would cut a hole where it met the first two.
    [0, 1, 1],
    [0, 1, 1],
    [0, 0.5, 1],
    [0, 0.5, 1],
  ])
})

it('keeps dashes and the order of paints, and names what groups cut away', async () => {
  const { groups, skipped } =
    (await readSvgDrawing(`<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100" viewBox="0 0 50 50">
    <clipPath id="half"><rect width="5" height="9"/></clipPath>
    <path d="M0 0H40" stroke="red" stroke-dasharray="4 3" stroke-dashoffset="1"/>
    <g clip-path="url(#half)"><rect width="10" height="10" stroke="red" stroke-dasharray="2" paint-order="stroke"/></g>
  </svg>`))!
  expect(groups).toMatchObject([
    { stroke: { dashes: { dash: 8, dashGap: 6, dashOffset: -2 } } },
    { stroke: { dashes: { dash: 4, dashGap: 4 } }, fillOverStroke: true },
  ])
  expect(skipped).toEqual(['clip paths'])
})

it('says nothing of a frame round the drawing that cuts nothing away', async () => {
  const skippedWith = async (clip: string) => {
    const shapes = `<g clip-path="url(#frame)"><circle cx="12" cy="12" r="10" stroke="red" stroke-width="4"/></g>`
    const drawing = `<clipPath id="frame">${clip}</clipPath>${shapes}`
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="96" viewBox="0 0 24 24">${drawing}</svg>`
    return (await readSvgDrawing(svg))!.skipped
  }
  expect(await skippedWith('<rect width="24" height="24" fill="white"/>')).toEqual([])
  for (const clip of ['<rect width="23" height="24"/>', '<circle cx="12" cy="12" r="12"/>', '']) {
    expect(await skippedWith(clip), `${clip}`).toEqual(['clip paths'])
  }
})

it('names the looks that paths have no match for', async () => {
  const { skipped } =
    (await readSvgDrawing(`<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100" stroke="red">
    <radialGradient id="oval"><stop/></radialGradient>
    <linearGradient id="waves" spreadMethod="reflect"><stop/></linearGradient>
    <radialGradient id="ball" fx="0.3"><stop/></radialGradient>
    <g style="mix-blend-mode: multiply"><path d="M0 0H40" stroke-dasharray="4 4 4"/></g>
    <path d="M0 0H40" stroke-dasharray="4 3 1"/>
    <rect width="40" height="40" fill="url(#oval)"/>
    <rect width="40" height="20" fill="url(#waves)"/>
    <rect width="40" height="20" fill="url(#oval)"/>
    <rect width="40" height="40" fill="url(#ball)"/>
    <g marker-end="url(#tip)"><rect width="9" height="9"/><path d="M0 0H40"/></g>
    <g opacity=".5"><g><rect width="9" height="9"/></g><rect x="20" width="9" height="9"/><rect y="5" width="9" height="9"/></g>
  </svg>`))!
  const paints = ['repeated gradients', 'oval gradients', 'off-center gradients']
  expect(skipped).toEqual(['blend modes', 'uneven dashes', ...paints, 'arrowheads', 'transparency of groups'])
})

it('keeps square ends, which reach beyond the lines', async () => {
  const { groups } =
    (await readSvgDrawing(`<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99" fill="none" stroke="red">
    <g stroke-width="6" stroke-linecap="square">
      <path d="M10 10H30V50"/>
      <path d="M10 80Q20 80 20 90" stroke-dasharray="4 10"/>
    </g>
  </svg>`))!
  const places = groups.map(({ contours }) => contours[0]!.vertices.map(({ p }) => [p.x, p.y]))
  expect(places).toEqual([
    [
      [7, 10],
      [30, 10],
      [30, 53],
    ],
    [
      [7, 80],
      [10, 80],
      [20, 90],
      [20, 93],
    ],
  ])
  expect(groups.map(({ stroke }) => [stroke!.cap, stroke!.dashes])).toEqual([
    ['butt', undefined],
    ['butt', { dash: 10, dashGap: 4, dashOffset: expect.closeTo(0) }],
  ])
})

it('keeps gradients where they lie, also those that refer to others', async () => {
  const { groups, skipped } = (await readSvgDrawing(`<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100">
    <linearGradient id="colors"><stop stop-color="red"/><stop offset="50%" stop-color="#00f" stop-opacity=".5"/></linearGradient>
    <linearGradient id="down" href="#colors" x2="0" y2="1"/>
    <linearGradient id="across" href="#colors" y2="1"/>
    <radialGradient id="round" href="#colors" gradientUnits="userSpaceOnUse" cx="10" cy="20" r="5" gradientTransform="scale(2)"/>
    <pattern id="dots"/>
    <rect x="20" y="20" width="40" height="20" fill="url(#down)"/>
    <rect x="20" y="20" width="40" height="20" fill="url(#across)"/>
    <rect width="100" height="100" fill="url('#round')"/>
    <rect width="9" height="9" fill="url(#dots)"/>
  </svg>`))!
  const stops = [
    { pos: 0, color: { r: 1, g: 0, b: 0, a: 1 } },
    { pos: 0.5, color: { r: 0, g: 0, b: 1, a: 0.5 } },
  ]
  expect(groups.slice(0, 3).map(({ fill }) => fill!.paint)).toEqual([
    { type: 'linear', start: { x: 0, y: 0 }, end: { x: 0, y: 1 }, stops },
    // Its middle runs from corner to corner, and not at right angles to the diagonal.
    { type: 'linear', start: { x: 0, y: 0 }, end: { x: 0.4, y: 1.6 }, stops },
    { type: 'radial', start: { x: 0.2, y: 0.4 }, end: { x: 0.3, y: 0.4 }, stops },
  ])
  expect(skipped).toEqual(['patterns'])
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
