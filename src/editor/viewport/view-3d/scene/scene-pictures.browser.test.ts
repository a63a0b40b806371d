/*
 * Browser tests that draw the 3D view and check its pixels. Some compare the camera view with the
 * composition's own frame, drawn at the same place on a black square, and others look for exact
 * colours round a point. A test opens its layers through open, which fills the shared view, and
 * the hook after each test takes it down again. Pictures of layers may arrive after the first
 * frame, so first checks poll, and each attempt draws anew.
 */
import { afterEach, expect, it } from 'vitest'
import { staticProperty } from '../../../../document/layers/layer-factory.ts'
import { setLayer3D } from '../../../../document/layers/three-d-values.ts'
import type { EffectInstance, Layer } from '../../../../document/records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../../../../document/records/property-types.ts'
import type { PropertyValue, Vec2 } from '../../../../document/records/value-types.ts'
import { withDrawnFrame } from '../../../../preview/export/frame-capture.ts'
import { redrawn } from '../../../kit/testing/browser-input.ts'
import { changeDocumentWithoutUndo } from '../../../state/document-commit.ts'
import { DockStore } from '../../../state/dock/dock-store.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../../state/testing/test-store.ts'
import { BLUE, CANVAS_SIDE, card, dockView, framed, GREEN, RED } from '../testing/view-fixture.tsx'
import { View3D } from '../view-3d.ts'
import { toggleCameraView } from '../view-operations.ts'

/**
 * Set by open and disposed after each test, so a test has to call open before it uses any of the
 * helpers that draw.
 */
let view: View3D
/**
 * One element serves all tests. Its fixed size makes canvas pixels match the CANVAS_SIDE that the
 * pixel arithmetic below relies on.
 */
const container = document.createElement('div')
container.style.cssText = `width: ${CANVAS_SIDE}px; height: ${CANVAS_SIDE}px; overflow: hidden`

async function open(...layers: Layer[]) {
  // The composition must be in the store before the view opens on it. Its opaque black matches the
  // ground that pixelsOf paints.
  openTestComp(layers, { bgColor: { r: 0, g: 0, b: 0, a: 1 } })
  dockView()
  document.body.append(container)
  view = View3D.open(container)!
  // Goes to the camera view. A test that wants to orbit freely toggles once more.
  toggleCameraView(view)
  await redrawn()
}

afterEach(() => {
  view.dispose()
  container.remove()
  DockStore.closePanel('view3d')
})

/** On black, as large as the canvas. */
function pixelsOf(source: CanvasImageSource, corner: Vec2 = { x: 0, y: 0 }): Uint8ClampedArray {
  const copy = new OffscreenCanvas(CANVAS_SIDE, CANVAS_SIDE).getContext('2d', { willReadFrequently: true })!
  copy.imageSmoothingQuality = 'high'
  // A new context fills with black, so transparent parts of the source compare as black.
  copy.fillRect(0, 0, CANVAS_SIDE, CANVAS_SIDE)
  // The same inset on opposite sides, so the corner must belong to a centred frame. A corner of 70
  // on a canvas of 1000 draws the source 860 wide.
  copy.drawImage(source, corner.x, corner.y, CANVAS_SIDE - 2 * corner.x, CANVAS_SIDE - 2 * corner.y)
  return copy.getImageData(0, 0, CANVAS_SIDE, CANVAS_SIDE).data
}

/** Of 255. */
const COLOR_TOLERANCE = 4

function drawn(): Uint8ClampedArray {
  // Draws and reads in one go, as a WebGL canvas may lose its content once the browser has
  // presented it.
  view.draw(performance.now())
  return pixelsOf(view.canvas)
}

/** The different colours within a square round a point of the composition's frame. */
function colorsAround(x: number, y: number, reach: number): string[] {
  const pixels = drawn()
  const center = framed(x, y)
  const colors = new Set<string>()
  for (let row = Math.round(center.y) - reach; row <= center.y + reach; row++) {
    for (let column = Math.round(center.x) - reach; column <= center.x + reach; column++) {
      // Four bytes per pixel, row by row. Alpha is left out of the colour.
      const start = 4 * (row * CANVAS_SIDE + column)
      // Channels become percentages in steps of 5, which swallows small rounding: 127 is 49.8% and
      // reads as 50, and 252 reads as 100.
      colors.add([...pixels.subarray(start, start + 3)].map((channel) => Math.round(channel / 2.55 / 5) * 5).join())
    }
  }
  return [...colors]
}

/**
 * How many pixels of the camera view differ from the composition: those whose colour is nowhere within a pixel of
 * their place in the other picture, nor between two colours there.
 */
function countMisses(expected: Uint8ClampedArray): number {
  const found = drawn()
  // Stays two pixels inside the frame, where its edge can't disturb the comparison. The same range
  // serves rows and columns, so the frame must be square and centred.
  const [start, end] = [Math.ceil(framed(0, 0).x) + 2, Math.floor(framed(1000, 0).x) - 2]
  // Takes the range of one channel over the 3 x 3 neighbours. If they run from 100 to 140,
  // anything from 96 to 144 passes, so edges shifted by a pixel or smoothed differently don't
  // count.
  const isNear = (pixel: number, channel: number) => {
    let [least, most] = [255, 0]
    for (const row of [-CANVAS_SIDE, 0, CANVAS_SIDE]) {
      for (const column of [-1, 0, 1]) {
        const value = expected[4 * (pixel + row + column) + channel]!
        least = Math.min(least, value)
        most = Math.max(most, value)
      }
    }
    const value = found[4 * pixel + channel]!
    return value >= least - COLOR_TOLERANCE && value <= most + COLOR_TOLERANCE
  }
  let misses = 0
  for (let row = start; row < end; row++) {
    for (let column = start; column < end; column++) {
      const pixel = row * CANVAS_SIDE + column
      // One channel out of range is enough for a miss, and a pixel counts once however many fail.
      if (![0, 1, 2].every((channel) => isNear(pixel, channel))) misses++
    }
  }
  return misses
}

/** Single pixels mix their colours otherwise, where three meet and along thin strokes. A fault shows in hundreds. */
const FEW_MISSES = 20
/**
 * Milliseconds between attempts, each of which draws the view and compares the whole frame again.
 */
const UNTIL_PAINTED = { interval: 300 }

const compositionAt = (time: number) =>
  withDrawnFrame(editorStore.getState().project, activeComp(), time, async (frame) => pixelsOf(frame, framed(0, 0)))

/**
 * Degrees about each axis.
 */
const tilted = (x: number, y: number, z: number) => ({ orientation: { x, y, z } })
/**
 * Transparency in the fill colour itself, as opposed to the opacity of the layer.
 */
const glass = (color: typeof RED, a: number) => ({ ...color, a })
const effect = (effectId: string, params: Record<string, number> = {}): EffectInstance => ({
  id: effectId,
  effectId,
  enabled: true,
  params: Object.fromEntries(Object.entries(params).map(([id, value]) => [id, staticProperty(value)])),
})

function text(id: string, content: string, percent: number, members: Partial<Layer> = {}): Layer {
  const layer = testLayer('text', id, members)
  // The check narrows the type of the layer's properties, and the fill and content are replaced in
  // place.
  if (layer.props.type === 'text')
    Object.assign(layer.props.text, { fill: staticProperty(GREEN), content: staticProperty(content) })
  layer.transform.scale = staticProperty({ x: percent, y: percent })
  return layer
}

/** Much longer than what its record says. */
function counter(layer: Layer): Layer {
  // The name has to match the one in angle brackets in the content, which the modifier replaces
  // with the number.
  const variable = {
    ...{ id: 'count', type: 'textvar', varName: 'count', mode: 'counter', counterValue: staticProperty(12_345_678) },
    ...{ decimals: 0, separator: true, timeFormat: '', timeOffset: staticProperty(0) },
    ...{ frameOffset: staticProperty(0), padding: 0 },
  } satisfies Modifier
  if (layer.props.type === 'text') {
    // The record holds seven characters and the text shows eight digits with separators, so a
    // picture sized by the record would cut it off.
    layer.props.text.content = { value: '<count>', keyframes: [], modifiers: [variable] }
  }
  return layer
}

/** Its lower lines find no room in its box. */
function overfull(layer: Layer): Layer {
  // Three lines at the sizes used here need more than 60 pixels, and what hangs out below must
  // still be drawn.
  if (layer.props.type === 'text') layer.props.text.boxSize = staticProperty({ x: 300, y: 60 })
  layer.transform.position = staticProperty({ x: 250, y: 100 })
  return layer
}

/** A bar whose width and colour a formula reads from the composition. */
function drivenBar(layer: Layer): Layer {
  // The plain value stays in the record beside the formula, so a reader that skips modifiers gets
  // a visibly different result.
  const driven = <Value extends PropertyValue>(value: Value, expression: string): AnimatedProperty<Value> => ({
    value,
    keyframes: [],
    modifiers: [{ id: 'formula', type: 'formula', expression }],
  })
  if (layer.props.type === 'shape') {
    // A composition 1000 wide gives a bar of 400, against the 50 in the record.
    layer.props.shape.size = driven({ x: 50, y: 80 }, '[thisComp.width * 0.4, 80]')
    // The colour tells what went wrong: green is right, magenta means that another width was read,
    // and red that the formula never ran.
    layer.props.shape.fill = driven(RED, 'thisComp.width == 1000 ? [0, 1, 0, 1] : [1, 0, 1, 1]')
  }
  return layer
}

it.each<[string, 'perspective' | 'orthographic', ...Layer[]]>([
  [
    'layers below and above those in space',
    'perspective',
    card('title', { x: 300, y: 850 }, { size: { x: 400, y: 100 }, color: GREEN }),
    card('near', { x: 400, y: 700, z: -100 }, { color: BLUE, size: { x: 300, y: 400 }, ...tilted(0, 30, 0) }),
    card('ground', { x: 500, y: 400 }, { size: { x: 900, y: 300 }, opacity: 50 }),
    card('far', { x: 600, y: 500, z: 300 }, { size: { x: 500, y: 700 }, ...tilted(20, 0, 10) }),
  ],
  [
    'glass, and cards that cut through each other',
    'perspective',
    card(
      'across',
      { x: 500, y: 300, z: 0 },
      { color: glass(GREEN, 0.4), size: { x: 500, y: 300 }, ...tilted(0, 60, 0) },
    ),
    card('along', { x: 500, y: 300, z: 0 }, { color: glass(RED, 0.7), size: { x: 500, y: 200 } }),
    card('solid', { x: 500, y: 750, z: 0 }, { size: { x: 500, y: 300 }, ...tilted(50, 0, 0) }),
    card(
      'veil',
      { x: 500, y: 750, z: 0 },
      { size: { x: 400, y: 300 }, opacity: 50, color: BLUE, ...tilted(-30, 0, 0) },
    ),
  ],
  [
    'formulas and mattes',
    'orthographic',
    counter(text('counter', '', 200)),
    drivenBar(card('flat bar', { x: 500, y: 150 })),
    drivenBar(card('bar in space', { x: 500, y: 350, z: 50 }, tilted(0, 40, 0))),
    card('matted', { x: 500, y: 500 }, { size: { x: 900, y: 400 }, color: BLUE }),
    text('matte', 'HIT', 400, { visible: false }),
  ],
  ['lines below their text box', 'orthographic', overfull(text('box', 'I\nI\nI', 200))],
  [
    'effects, which measure in pixels of the composition',
    'perspective',
    { ...text('glow', 'Hg', 300), effects: [effect('drop-shadow'), effect('glow')] },
    {
      ...card('blur', { x: 700, y: 250, z: 100 }, tilted(20, 30, 10)),
      effects: [effect('gaussian-blur', { amount: 40 })],
    },
    { ...card('grain', { x: 250, y: 250 }, { size: { x: 400, y: 400 } }), effects: [effect('grain', { size: 50 })] },
  ],
])('shows %s as the composition does, while a %s camera moves', async (_, projection, ...layers) => {
  const camera = testLayer('camera', 'camera')
  if (camera.props.type === 'camera') camera.props.camera.projection = projection
  const place = (time: number, x: number) => ({
    id: `${time}`,
    time,
    value: { x, y: 400, z: -1300 },
    easing: 'linear' as const,
  })
  // At time 1 the camera is halfway between its keyframes, at x = 750. The value beside the
  // keyframes is far from that, so a view that ignored them would miss widely.
  camera.transform.position = { value: { x: 0, y: 0, z: 0 }, keyframes: [place(0, 500), place(2, 1000)] }
  camera.transform.orientation = staticProperty({ x: -4, y: -10, z: 6 })
  const matted = layers.find(({ id }) => id === 'matted')
  // The table can't link its rows to each other, so the matte is attached here. The matte layer
  // itself is invisible and shows only through the layer it cuts.
  if (matted) matted.matteLayerId = 'matte'
  await open(camera, ...layers)
  actions.setTime(1)
  // Taken once, before polling: it is the fixed reference for every attempt.
  const expected = await compositionAt(1)
  await expect.poll(() => countMisses(expected), UNTIL_PAINTED).toBeLessThan(FEW_MISSES)
})

it('shows the layers of a composition that is drawn as part of the one around it', async () => {
  const camera = testLayer('camera', 'camera')
  camera.transform.position = staticProperty({ x: 700, y: 400, z: -1300 })
  camera.transform.orientation = staticProperty({ x: 0, y: -10, z: 0 })
  // Both layers show the same inner composition at half size, one in space and one flat at 60%
  // opacity.
  const scene = (id: string, x: number, is3D: boolean) => {
    const layer = testLayer('precomp', id, { continuousRaster: true }, { compId: 'inner' })
    if (is3D) setLayer3D(layer, true)
    layer.transform.position = staticProperty({ x, y: 500, ...(is3D && { z: 100 }) })
    layer.transform.scale = staticProperty({ x: 50, y: 50, ...(is3D && { z: 50 }) })
    layer.transform.opacity = staticProperty(is3D ? 100 : 60)
    return layer
  }
  await open(camera, scene('in space', 750, true), scene('flat', 250, false))
  changeDocumentWithoutUndo(({ project }) => {
    const layers = [
      card('title', { x: 500, y: 100 }, { size: { x: 600, y: 100 }, color: GREEN }),
      card('near', { x: 400, y: 500, z: -400 }, { color: BLUE, ...tilted(0, 40, 0) }),
      card('far', { x: 550, y: 550, z: 500 }, { size: { x: 500, y: 500 } }),
    ]
    // The inner composition is a copy of the open one, so it has the same size and background, but
    // gets its own id and layers. It is added after opening, so the view also has to pick up a
    // composition that was absent at first.
    project.compositions.push({ ...structuredClone(activeComp()), id: 'inner', layers })
  })
  const expected = await compositionAt(0)
  await expect.poll(() => countMisses(expected), UNTIL_PAINTED).toBeLessThan(FEW_MISSES)
  const { cam, flatCam } = view.state.get().hud
  const { project } = editorStore.getState()
  // Two cameras are handed over, as flat layers are hit through another view than those in space.
  const viewed = { project, comp: activeComp(), time: 0, cam: cam!, flatCam: flatCam! }
  // The point lies on the inner title, whose y is 500 + (100 - 500) * 0.5 = 300 out here. The
  // answer must be the layer of the open composition that carries it, not the title.
  expect(view.scene.pick(viewed, framed(250, 300))).toBe('flat')
})

it('stacks layers of one plane as the timeline does, from any side, and others by their depth', async () => {
  // The turn is about z alone, so all of these stay in the plane z = 0. Differing sizes, places
  // and angles give them different corners, which makes depths computed per pixel differ slightly,
  // and only the stack can settle the order.
  const inPlane = (id: string, x: number, color: typeof RED, opacity = 100) =>
    card(id, { x, y: 500, z: 0 }, { size: { x: 500 + x, y: 700 }, color, opacity, orientation: { x: 0, y: 0, z: x } })
  await open(
    card('just behind', { x: 500, y: 500, z: 10 }, { color: BLUE, opacity: 99 }),
    inPlane('veil', 510, GREEN, 50),
    inPlane('top', 470, RED),
    inPlane('hidden veil', 490, BLUE, 50),
    inPlane('bottom', 533, BLUE),
  )
  // Half of the green veil over the red layer. Any blue would mean that a layer from below shows
  // through.
  await expect.poll(() => colorsAround(500, 500, 12)).toEqual(['50,50,0'])
  toggleCameraView(view)
  for (let step = 0; step < 6; step++) {
    view.navigator.orbit(27, 11, null)
    // No polling here, as the pictures are already painted: the first frame after each turn has to
    // be right.
    expect(colorsAround(500, 500, 8)).toEqual(['50,50,0'])
  }
})

it('hides the grid behind opaque layers, and draws it over what lies under the floor', async () => {
  // Both cards reach through the floor. At 99% opacity the veil is drawn with the blended layers,
  // so the two cover both ways of drawing.
  const tall = { size: { x: 150, y: 1400 }, color: BLUE }
  await open(
    card('opaque', { x: 300, y: 800, z: 600 }, tall),
    card('veil', { x: 700, y: 800, z: 600 }, { ...tall, opacity: 99 }),
  )
  // Without the composition's own rectangle the ground is black, and any other colour comes from a
  // card or the grid.
  view.setDisplay({ showCompAnd2DLayers: false })
  // At their depth the floor is seen at y = 849, and behind them it rises to the horizon at 500.
  for (const x of [360, 640]) {
    // Above y = 849 the card stands before the floor and hides it. The x values are the cards'
    // centres at that depth: 500 - 200 * 0.698 = 360.
    await expect.poll(() => colorsAround(x, 780, 10)).toEqual(['0,0,100'])
    // Lower down the floor is nearer than the card, so grid lines add further colours.
    expect(colorsAround(x, 900, 10).length).toBeGreaterThan(1)
  }
  // Beside the cards the grid shows at the same height, which proves that it was the card that hid
  // it.
  expect(colorsAround(150, 780, 10).length).toBeGreaterThan(1)
  // Above the horizon no line of sight meets the floor.
  expect(colorsAround(150, 300, 10)).toEqual(['0,0,0'])
})
