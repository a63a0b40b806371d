import { beforeAll, expect, it, vi } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer, TextProps } from '../../../document/records/layer-types.ts'
import { captureTextStyle } from '../../../document/text/style-snapshots.ts'
import { effect } from '../../testing/layer-effects.ts'
import { passBench } from '../../testing/pass-bench.ts'
import { ramp, renderScene, scene, sharedEngine, textLayer, transformed } from '../../testing/scene-bench.ts'

const size = { width: 160, height: 90 }

function text(content: string, props: Partial<TextProps> = {}, effects: Layer['effects'] = []): Layer {
  const layer = { ...textLayer(size, content, 33), effects }
  if (layer.props.type === 'text') Object.assign(layer.props.text, { fontWeight: 900, ...props })
  return layer
}

/** The rows that the text covers, as alphas of one column, and the middle of all its ink from that of the picture. */
async function drawn(layer: Layer, shownWidth = size.width, time = 0) {
  const scale = shownWidth / size.width
  const job = { width: shownWidth, height: size.height * scale, time }
  const { data } = await renderScene(scene(size.width, size.height, [layer]), job)
  const alphaAt = (x: number, y: number) => data[4 * (y * job.width + x) + 3]!
  const middle = { x: 0, y: 0 }
  let sum = 0
  const rows: number[] = []
  for (let y = 0; y < job.height; y++) {
    rows.push(0)
    for (let x = 0; x < job.width; x++) {
      const alpha = alphaAt(x, y)
      rows[y] = Math.max(rows[y]!, alpha)
      sum += alpha
      middle.x += alpha * (x + 0.5)
      middle.y += alpha * (y + 0.5)
    }
  }
  return { rows, x: (middle.x / sum - job.width / 2) / scale, y: (middle.y / sum - job.height / 2) / scale }
}

/** The longest way from one of the places to the next. */
const longestStep = (places: readonly number[]) =>
  Math.max(...places.slice(1).map((place, index) => Math.abs(place - places[index]!)))

beforeAll(async () => {
  const engine = sharedEngine(passBench().gl)
  await vi.waitUntil(async () => (await drawn(text('H')), !engine.frameIncomplete))
})

it.each([33, 41, 60])('keeps its place in a slow zoom and at every preview resolution, at %d px', async (fontSize) => {
  const places: { x: number; y: number }[] = []
  const scale = ramp({ x: 80, y: 80 }, { x: 160, y: 160 }, 2)
  const zoomed = transformed(text('H H', { fontSize: staticProperty(fontSize) }), { scale })
  for (let time = 0; time < 2; time += 0.1) {
    const { x, y } = await drawn(zoomed, size.width, time)
    places.push({ x: x / (0.8 + 0.4 * time), y: y / (0.8 + 0.4 * time) })
  }
  // Being read between its pixels moves the ink by about as much.
  expect(longestStep(places.map(({ x }) => x))).toBeLessThan(0.25)
  expect(longestStep(places.map(({ y }) => y))).toBeLessThan(0.25)
  const half = await drawn(zoomed, size.width / 2, 0.5)
  expect([half.x, half.y]).toEqual([expect.closeTo(places[0]!.x, 0), expect.closeTo(places[0]!.y, 0)])
})

it('grows evenly with its font size', async () => {
  const places: number[] = []
  for (let time = 0; time < 3; time += 0.15)
    places.push((await drawn(text('HH', { fontSize: ramp(40, 43, 3) }), size.width, time)).y)
  expect(longestStep(places)).toBeLessThan(0.35)
})

it('moves its letters by less than a pixel at a time', async () => {
  const heights: number[] = []
  for (let y = 0; y < 1.5; y += 0.1) {
    const moved = effect('text-transform-letter', { completion: 0, opacity: 100, position: { x: 0, y } })
    heights.push((await drawn(text('HH', {}, [moved]))).y)
  }
  expect(heights.at(-1)! - heights[0]!).toBeGreaterThan(1.2)
  expect(longestStep(heights)).toBeLessThan(0.35)
})

it('keeps the shape of its letters as they arrive', async () => {
  const arrival = effect('text-transform-letter', { opacity: 100, position: { x: 0, y: -9 } })
  const effects = [{ ...arrival, params: { ...arrival.params, completion: ramp(0, 100, 1) } }]
  const title = text('HH', { fontSize: staticProperty(48), fontWeight: 600 }, effects)
  const heights: number[] = []
  for (const time of [0, 1]) heights.push((await drawn(title, size.width, time)).rows.reduce((sum, row) => sum + row))
  expect(longestStep(heights)).toBeLessThan(0.3)
})

it('keeps letters that its font would join as they were apart, when they meet', async () => {
  const coming = (id: string, name: string, from: number, to: number, params = {}) => {
    const parted = effect(id, params)
    return [{ ...parted, params: { ...parted.params, [name]: ramp(from, to, 1) } }]
  }
  // The font makes a cross of an x between digits.
  const titles = [
    text('3x4', { letterSpacing: ramp(1, 0, 1) }),
    text('3x4', {}, coming('text-tracking', 'amount', 2, 0)),
    text('3x4', {}, coming('text-transform-letter', 'completion', 0, 100, { opacity: 100, position: { x: 0, y: -9 } })),
  ]
  for (const title of titles) {
    const [before, after] = [await drawn(title, 640, 0.999), await drawn(title, 640, 1)]
    expect([after.x, after.y]).toEqual([expect.closeTo(before.x, 1), expect.closeTo(before.y, 1)])
  }
})

it('leaves a sign between numbers at its height as they arrive or change their color', async () => {
  const arrival = effect('text-transform-word', { opacity: 100, position: { x: 0, y: -9 } })
  const arriving = text('3 = 8', {}, [{ ...arrival, params: { ...arrival.params, completion: ramp(0, 100, 1) } }])
  const colored = text('3 = 8', { content: ramp('3 = 8', '3 = 8', 1) })
  if (colored.props.type !== 'text') throw new Error('Not a text')
  const plain = captureTextStyle(colored.props.text)
  const red = { start: 0, end: 1, fill: { r: 1, g: 0, b: 0, a: 1 } }
  colored.props.text.styleStates = { from: plain, to: { ...plain, styleRuns: [red] } }
  for (const title of [arriving, colored]) {
    const [before, after] = [await drawn(title, 640, 0.999), await drawn(title, 640, 1)]
    expect(after.y).toBeCloseTo(before.y, 1)
  }
})

it('keeps what is typed as it is when the next letter follows', async () => {
  const typewriter = effect('text-typewriter', { cursor: 0 })
  const typing = { ...typewriter, params: { ...typewriter.params, completion: ramp(0, 100, 1) } }
  const title = text('3x4', { align: 'left', boxSize: staticProperty({ x: 150, y: 60 }) }, [typing])
  const at = (time: number) => renderScene(scene(size.width, size.height, [title]), { time })
  const [before, after] = [await at(0.7), await at(1)]
  const lost = before.data.filter((value, index) => index % 4 === 3 && value > after.data[index]! + 0.2)
  expect(lost).toHaveLength(0)
})

it('is as sharp in lines of any height', async () => {
  for (const lineHeight of [1.2, 1.24]) {
    const { rows } = await drawn(text('HH', { lineHeight }))
    expect(rows.filter((alpha) => alpha > 0.05 && alpha < 0.95)).toEqual([])
  }
})
