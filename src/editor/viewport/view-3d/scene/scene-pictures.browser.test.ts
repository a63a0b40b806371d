import { afterEach, expect, it } from 'vitest'
import { staticProperty } from '../../../../document/records/layer-factory.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { withDrawnFrame } from '../../../../preview/export/frame-capture.ts'
import { redrawn } from '../../../kit/testing/browser-input.ts'
import { DockStore } from '../../../state/dock/dock-store.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { activeComp, openTestComp, testLayer } from '../../../state/testing/test-store.ts'
import { BLUE, CANVAS_SIDE, card, dockView, framed, GREEN, RED } from '../testing/view-fixture.tsx'
import { View3D } from '../view-3d.ts'
import { toggleCameraView } from '../view-operations.ts'

let view: View3D
const container = document.createElement('div')
container.style.cssText = `width: ${CANVAS_SIDE}px; height: ${CANVAS_SIDE}px; overflow: hidden`

async function open(...layers: Layer[]) {
  openTestComp(layers, { bgColor: { r: 0, g: 0, b: 0, a: 1 } })
  dockView()
  document.body.append(container)
  view = View3D.open(container)!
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
  copy.fillRect(0, 0, CANVAS_SIDE, CANVAS_SIDE)
  copy.drawImage(source, corner.x, corner.y, CANVAS_SIDE - 2 * corner.x, CANVAS_SIDE - 2 * corner.y)
  return copy.getImageData(0, 0, CANVAS_SIDE, CANVAS_SIDE).data
}

function drawn(): Uint8ClampedArray {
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
      const start = 4 * (row * CANVAS_SIDE + column)
      colors.add([...pixels.subarray(start, start + 3)].map((channel) => Math.round(channel / 2.55 / 5) * 5).join())
    }
  }
  return [...colors]
}

/** Left, top, right and bottom of where a channel is bright and alone. */
function extentOf(pixels: Uint8ClampedArray, channel: number): number[] {
  const found: number[] = []
  for (let start = 0; start < pixels.length; start += 4) {
    if (pixels[start + channel]! > 128 && pixels[start + ((channel + 1) % 3)]! < 30) found.push(start / 4)
  }
  const [xs, ys] = [found.map((index) => index % CANVAS_SIDE), found.map((index) => Math.floor(index / CANVAS_SIDE))]
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
}

it.each(['perspective', 'orthographic'] as const)(
  'shows layers through a %s camera where the composition does',
  async (projection) => {
    const camera = testLayer('camera', 'camera')
    if (camera.props.type === 'camera') camera.props.camera.projection = projection
    camera.transform.position = staticProperty({ x: 750, y: 400, z: -1300 })
    camera.transform.orientation = staticProperty({ x: -4, y: -10, z: 6 })
    const text = testLayer('text', 'text')
    if (text.props.type === 'text')
      Object.assign(text.props.text, { fill: staticProperty(GREEN), content: staticProperty('HIT') })
    text.transform = card('text', { x: 500, y: 750, z: -100 }, { orientation: { x: 20, y: 0, z: 10 } }).transform
    text.transform.scale = staticProperty({ x: 200, y: 200, z: 100 })
    await open(
      camera,
      { ...text, threeD: true },
      card('turned', { x: 300, y: 300, z: 250 }, { size: { x: 300.5, y: 120.2 }, orientation: { x: 0, y: 40, z: 20 } }),
      card('rig', { x: 700, y: 300, z: 0 }, { color: BLUE, orientation: { x: 50, y: 0, z: 0 } }),
    )
    view.setDisplay({ overlays: false })
    const { project } = editorStore.getState()
    const expected = await withDrawnFrame(project, activeComp(), 0, async (frame) => pixelsOf(frame, framed(0, 0)))
    const extents = (pixels: Uint8ClampedArray) => [0, 1, 2].flatMap((channel) => extentOf(pixels, channel))
    const wanted = extents(expected)
    const misses = () => extents(drawn()).map((edge, index) => edge - wanted[index]!)
    await expect.poll(() => misses().filter((miss) => !(Math.abs(miss) <= 1)), { interval: 300 }).toEqual([])
  },
)

it('stacks layers of one plane as the timeline does, from any side, and others by their depth', async () => {
  const inPlane = (id: string, x: number, color: typeof RED, opacity = 100) =>
    card(id, { x, y: 500, z: 0 }, { size: { x: 500 + x, y: 700 }, color, opacity, orientation: { x: 0, y: 0, z: x } })
  await open(
    card('just behind', { x: 500, y: 500, z: 10 }, { color: BLUE, opacity: 99 }),
    inPlane('veil', 510, GREEN, 50),
    inPlane('top', 470, RED),
    inPlane('hidden veil', 490, BLUE, 50),
    inPlane('bottom', 533, BLUE),
  )
  await expect.poll(() => colorsAround(500, 500, 12)).toEqual(['50,50,0'])
  toggleCameraView(view)
  for (let step = 0; step < 6; step++) {
    view.navigator.orbit(27, 11, null)
    expect(colorsAround(500, 500, 8)).toEqual(['50,50,0'])
  }
})

it('hides the grid behind opaque layers, and draws it over what lies under the floor', async () => {
  const tall = { size: { x: 150, y: 1400 }, color: BLUE }
  await open(
    card('opaque', { x: 300, y: 800, z: 600 }, tall),
    card('veil', { x: 700, y: 800, z: 600 }, { ...tall, opacity: 99 }),
  )
  view.setDisplay({ showCompAnd2DLayers: false })
  // At their depth the floor is seen at y = 849, and behind them it rises to the horizon at 500.
  for (const x of [360, 640]) {
    await expect.poll(() => colorsAround(x, 780, 10)).toEqual(['0,0,100'])
    expect(colorsAround(x, 900, 10).length).toBeGreaterThan(1)
  }
  expect(colorsAround(150, 780, 10).length).toBeGreaterThan(1)
  expect(colorsAround(150, 300, 10)).toEqual(['0,0,0'])
})
