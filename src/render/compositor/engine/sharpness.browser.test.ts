import { expect, it } from 'vitest'
import { defaultCameraZoom } from '../../../document/geometry/camera-projection.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { CharacterStyle, EffectInstance, Layer, ShapeProps } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { differentPixels, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import {
  box,
  centered,
  inSpace,
  lensCamera,
  nested,
  paintedImage,
  ramp,
  renderScene,
  scene,
  textLayer,
  transformed,
} from '../../testing/scene-bench.ts'

const size = { width: 160, height: 80 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }
const BLUE = { r: 0, g: 0, b: 1, a: 1 }

function outlined(kind: 'star' | 'ellipse' | 'rectangle', shapeSize: Vec2, changes: Partial<ShapeProps>): Layer {
  const layer = centered('shape', size, { shapeKind: kind, shapeSize, defaultFill: BLUE })
  if (layer.props.type !== 'shape') throw new TypeError(layer.type)
  const shape = { ...layer.props.shape, stroke: staticProperty(WHITE), strokeWidth: staticProperty(3), ...changes }
  return { ...layer, props: { type: 'shape', shape } }
}

const title = textLayer(size, 'Quiet', 40)
const star = outlined('star', { x: 60, y: 60 }, {})
const zoomed = (layer: Layer, from: number, to: number) =>
  transformed(layer, { scale: ramp({ x: from, y: from }, { x: to, y: to }, 1) })

/** A camera that begins to move towards the layer. */
function pushed(layer: Layer): Layer[] {
  const camera = lensCamera(size, { depthOfField: false })
  const [x, y, z] = [size.width / 2, size.height / 2, -defaultCameraZoom(size.width)]
  return [transformed(camera, { position: ramp({ x, y, z }, { x, y, z: 0.96 * z }, 1) }), inSpace(layer, {})]
}

async function frames(layers: Layer[], count = 6): Promise<Picture[]> {
  const pictures: Picture[] = []
  for (let frame = 0; frame < count; frame++) {
    pictures.push(await renderScene(scene(160, 80, layers), { time: frame / 25 }))
  }
  return pictures
}

/** Between neighbouring pixels. */
function contrastOf({ width, data }: Picture): number {
  let sum = 0
  for (let i = 3; i < data.length - 4 * width; i += 4) {
    sum += (data[i]! - data[i + 4]!) ** 2 + (data[i]! - data[i + 4 * width]!) ** 2
  }
  return sum
}

/** Of each frame to the one before. */
function changesOf(pictures: Picture[]): number[] {
  return pictures
    .slice(1)
    .map(({ data }, before) => data.reduce((sum, value, at) => sum + Math.abs(value - pictures[before]!.data[at]!), 0))
}

it.each([
  ['a title', 'zoom', 1.4, [zoomed(title, 100, 104)]],
  ['an outline', 'zoom', 1.4, [zoomed(star, 100, 104)]],
  // What a camera sees is drawn in another way than what stands flat before it.
  ['a title', 'push of the camera', 4, pushed(title)],
  ['an outline', 'push of the camera', 4, pushed(star)],
])('%s stays as sharp as it is when a slow %s begins', async (_name, _move, mostChange, layers) => {
  const pictures = await frames(layers)
  const [still, ...moving] = pictures.map(contrastOf)
  for (const contrast of moving) expect(contrast / still!).toBeCloseTo(1, 0.9)
  const [first, ...others] = changesOf(pictures)
  expect(first! / Math.max(...others)).toBeLessThan(mostChange)
})

it.each([
  ['a title', title],
  ['an outline', star],
])('%s is as sharp between pixels as on them, whether it rests there or glides past', async (_name, layer) => {
  const rests = transformed(layer, { position: staticProperty({ x: 80.5, y: 40.5 }) })
  const glides = transformed(layer, { position: ramp({ x: 80, y: 40 }, { x: 81, y: 41 }, 5 / 25) })
  const onPixels = contrastOf((await frames([layer], 1))[0]!)
  for (const picture of [...(await frames([rests], 1)), ...(await frames([glides]))]) {
    expect(contrastOf(picture) / onPixels).toBeGreaterThan(0.85)
  }
})

/** Its first word has arrived, and the second turns. */
function arriving(completion: number): Layer {
  const arrival = { completion, softness: 40, rotation: 180, position: { x: 0, y: 0 }, opacity: 100 }
  return { ...textLayer(size, 'In    Photography', 16), effects: [effect('text-transform-word', arrival)] }
}

/** Its left side stands, and its tip moves. */
function arrow(tip: number): Layer {
  const vertices = [
    cornerVertex(-40, -20),
    cornerVertex(tip / 4, tip / 9),
    cornerVertex(-40, 20),
    cornerVertex(-60, 20),
    cornerVertex(-60, -20),
  ]
  return outlined('rectangle', { x: 1, y: 1 }, { kind: 'path', path: staticProperty({ closed: true, vertices }) })
}

it.each([
  ['a title', arriving, [80, 84, 88, 92]],
  ['an outline', arrow, [100, 133, 181, 210]],
])('the part of %s that rests keeps still while the other moves', async (_name, layerAt, states) => {
  const rests: number[][] = []
  for (const state of states) {
    const layer = transformed(layerAt(state), { scale: staticProperty({ x: 105, y: 105 }) })
    const picture = await renderScene(scene(160, 80, [layer]))
    rests.push(
      Array.from({ length: 12 * 80 }, (_unused, at) => pixelAt(picture, 12 + (at % 12), Math.floor(at / 12))[3]!),
    )
  }
  const [first, ...others] = rests
  expect(Math.max(...first!)).toBe(1)
  for (const rest of others) {
    expect(Math.max(...rest.map((alpha, at) => Math.abs(alpha - first![at]!)))).toBeLessThan(0.02)
  }
})

it('a title that is about to turn looks the same in a composition of its own', async () => {
  const turning = (layer: Layer) => transformed(layer, { rotation: ramp(0, 90, 1, 1) })
  const child = scene(160, 80, [title])
  const held = nested(size, child, { continuousRaster: true })
  if (held.props.type === 'precomp') held.props.precomp.holdsSource = true
  const comp = scene(160, 80, [turning(held)])
  const drawn = await renderScene(comp, { compositions: [comp, child] })
  expect(differentPixels(drawn, await renderScene(scene(160, 80, [turning(title)])), 4)).toBe(0)
})

it.each([50, 80, 109, 130])('a title at %d percent is as sharp as one of that size', async (percent) => {
  const scaled = transformed(title, { scale: staticProperty({ x: percent, y: percent }) })
  const own = textLayer(size, 'Quiet', (40 * percent) / 100)
  const drawn = await renderScene(scene(160, 80, [scaled]))
  const wanted = await renderScene(scene(160, 80, [own]))
  expect(contrastOf(drawn) / contrastOf(wanted)).toBeGreaterThan(0.85)
})

const FADED_LETTERS = [
  effect('text-random-letter', { mode: 1, waveWidth: 5, opacity: 100 }),
  effect('text-tracking', { amount: 10 }),
]
const OUTLINE = { strokeWidth: 3, strokeColor: { ...BLUE, a: 0.5 }, strokePosition: 'outside' } as const

/** Lines that are all alike, the middle one in the middle of the frame when `moved` by nothing. */
function roll(
  line: string,
  count: number,
  moved: number,
  look: { effects?: EffectInstance[]; style?: CharacterStyle },
) {
  const content = Array<string>(count).fill(line).join('\n')
  const layer = { ...textLayer(size, content, 40), effects: look.effects ?? [] }
  if (look.style && layer.props.type === 'text') {
    layer.props.text.styleRuns = [{ start: 0, end: content.length, ...look.style }]
  }
  return transformed(layer, { position: staticProperty({ x: 80, y: 40 + moved }) })
}

it.each([
  ['names', 'Quiet', {}],
  ['outlined names', 'Quiet', { style: OUTLINE }],
  ['joined letters that fade one by one', 'مرحبا', { effects: FADED_LETTERS }],
])('%s in a long roll of credits look as they do in a short one', async (_name, line, look) => {
  const wanted = await renderScene(scene(160, 80, [roll(line, 7, 0, look)]))
  const long = roll(line, 1001, 0, look)
  for (const lines of [-496, -30, 0, 1, 90, 497]) {
    const position = staticProperty({ x: 80, y: 40 + lines * 48 })
    const drawn = await renderScene(scene(160, 80, [transformed(long, { position })]))
    expect(differentPixels(drawn, wanted, 2), `${lines} lines from the middle`).toBe(0)
  }
})

it.each([0, -5000, 5000])('a long drawn route is sharp %d pixels from its middle', async (moved) => {
  const route = (length: number, place: number) => {
    const vertices = [cornerVertex(-length / 2, 0), cornerVertex(length / 2, 0)]
    const path = { kind: 'path' as const, path: staticProperty({ closed: false, vertices }) }
    return transformed(outlined('rectangle', { x: 1, y: 1 }, path), { position: staticProperty({ x: place, y: 40 }) })
  }
  const drawn = await renderScene(scene(160, 80, [route(12_000, 80 - moved)]))
  expect(differentPixels(drawn, await renderScene(scene(160, 80, [route(400, 80)])), 2)).toBe(0)
})

it('the outline of a box grows evenly', async () => {
  const growing = outlined('rectangle', { x: 1, y: 1 }, { size: ramp({ x: 60, y: 40 }, { x: 64, y: 40 }, 16 / 25) })
  const changes = changesOf(await frames([growing], 17))
  expect(Math.max(...changes) / Math.min(...changes)).toBeLessThan(1.5)
})

it('a flat ellipse has the same ring with its stroke above the fill as below', async () => {
  const ring = { strokeWidth: staticProperty(16), fill: staticProperty({ ...BLUE, a: 0 }) }
  const draw = (changes: Partial<ShapeProps>) =>
    renderScene(scene(160, 80, [outlined('ellipse', { x: 130, y: 30 }, { ...ring, ...changes })]))
  expect(differentPixels(await draw({}), await draw({ fillOverStroke: true }), 8)).toBe(0)
})

it.each([
  [50, 100],
  [10, 100],
  [10, 50],
])('a photo with a width of %d percent keeps the detail that its height of %d percent has room for', async (x, y) => {
  const image = await paintedImage('rows', { width: 120, height: 72 }, (canvas) => {
    for (let row = 0; row < 72; row += 12) canvas.fillRect(0, row, 120, 6)
  })
  const photo = transformed(centered('image', size, { assetId: image.id }), { scale: staticProperty({ x, y }) })
  const comp = scene(160, 80, [photo])
  const drawn = await createFrameTrials()({ comp, compositions: [comp], assets: [image], time: 0 })
  const column = Array.from({ length: 80 }, (_unused, row) => pixelAt(drawn, 80, row)[3]!)
  const steps = column.slice(1).reduce((sum, alpha, above) => sum + (alpha - column[above]!) ** 2, 0)
  // Six rows, whose borders lie between two pixels.
  expect(steps / 12).toBeCloseTo(1, 1)
})

it.each([77, 50, 40, 32, 11])('a photo at %d percent glides evenly', async (percent) => {
  const image = await paintedImage('half', { width: 2000, height: 800 }, (canvas) => canvas.fillRect(0, 0, 1000, 800))
  const scale = staticProperty({ x: percent, y: percent })
  const position = ramp({ x: 80, y: 40 }, { x: 82, y: 40 }, 10 / 25)
  const photo = transformed(centered('image', size, { assetId: image.id }), { scale, position })
  const comp = scene(160, 1, [photo])
  const draw = createFrameTrials()
  const widths: number[] = []
  for (let frame = 0; frame <= 10; frame++) {
    const { data } = await draw({ comp, compositions: [comp], assets: [image], time: frame / 25 })
    widths.push(data.reduce((sum, value, at) => (at % 4 === 3 ? sum + value : sum), 0))
  }
  for (const [before, width] of widths.slice(1).entries()) expect(width - widths[before]!).toBeCloseTo(0.2, 1.5)
})

it('a photo that grows past the size from which it is read in more detail stays as sharp as it was', async () => {
  const image = await paintedImage('bars', { width: 600, height: 300 }, (canvas) => {
    for (let x = 1; x < 600; x += 8) canvas.fillRect(x, 0, 4, 300)
  })
  const draw = createFrameTrials()
  const contrasts: number[] = []
  for (const percent of [33.2, 33.4]) {
    const scale = staticProperty({ x: percent, y: percent })
    const comp = scene(160, 80, [transformed(centered('image', size, { assetId: image.id }), { scale })])
    contrasts.push(contrastOf(await draw({ comp, compositions: [comp], assets: [image], time: 0 })))
  }
  expect(contrasts[1]! / contrasts[0]!).toBeCloseTo(1, 1)
})

it('a picture that is rendered larger than its composition is painted in its own pixels, nested layers too', async () => {
  const draw = createFrameTrials()
  const grade = centered('shape', size, { adjustment: true })
  for (const [times, more] of [
    [2, []],
    [4, [grade]],
  ] as const) {
    const inner = scene(160, 80, [...more, title, star])
    const comp = scene(160, 80, [nested(size, inner)])
    const render = await draw({ comp, compositions: [comp, inner], time: 0, width: 160 * times })
    const scale = staticProperty({ x: 100 * times, y: 100 * times })
    const position = staticProperty({ x: 80 * times, y: 40 * times })
    const enlarged = [title, star].map((layer) => transformed(layer, { scale, position }))
    const large = scene(160 * times, 80 * times, enlarged)
    expect(differentPixels(render, await draw({ comp: large, time: 0 }), 8)).toBe(0)
  }
})

it('so are layers that particles show', async () => {
  const shown = box(size, { size: { x: 16, y: 16 }, color: WHITE, id: 'shown', visible: false })
  const still = { rate: 25, speed: 0, gravity: { x: 0, y: 0 }, lifeVariation: 0, fadeIn: 0, sizeVariation: 0 }
  const emitter = effect('particle-emitter', {
    ...still,
    shape: 6,
    instanceLayer: 'shown',
    size: 20,
    rotationVariation: 0,
  })
  const source = box(size, { at: { x: 80, y: 40 }, size: { x: 1e-5, y: 1e-5 }, color: WHITE, effects: [emitter] })
  const comp = scene(160, 80, [source, transformed(shown, { rotation: staticProperty(30) })])
  const draw = createFrameTrials()
  const edgeOf = async (width: number) => {
    const { data } = await draw({ comp, time: 0.04, width })
    return data.reduce((sum, value, index) => sum + (index % 4 === 3 ? value * (1 - value) : 0), 0)
  }
  // Four times as long, and still one pixel wide.
  expect((await edgeOf(640)) / (await edgeOf(160))).toBeCloseTo(4, 0)
})

it('a picture in another proportion keeps the lines that its shorter way has room for', async () => {
  const line = box(size, { at: { x: 0, y: 39 }, size: { x: 160, y: 1 }, color: WHITE })
  const column = box(size, { at: { x: 79, y: 0 }, size: { x: 1, y: 80 }, color: WHITE })
  for (const [layer, width, height] of [
    [line, 100, 80],
    [column, 160, 50],
  ] as const) {
    const picture = await renderScene(scene(160, 80, [layer]), { width, height, mode: 'export' })
    const [x, y] = layer === line ? [50, 39] : [79, 25]
    expect(pixelAt(picture, x, y)[3]).toBeGreaterThan(0.95)
  }
})
