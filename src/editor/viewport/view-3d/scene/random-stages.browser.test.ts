/*
 * Builds stages from seeds and checks four things against a plain geometric answer: the rendered
 * picture, clicks in it, the 3D view's drawing and picks there. openStage puts a random camera and
 * the layers of randomStage into the store, and reckoning finds the nearest layer by casting each
 * point onto every plane. plainPoints keeps the points well inside one colour, and countWrong
 * compares their pixels. All random numbers come from one generator, so an added or moved draw
 * changes every later value of a seed.
 */
import { afterEach, expect, it } from 'vitest'
import { toCssRgba } from '../../../../document/color/color-conversions.ts'
import { layerPlaneUnprojector, projectLayerPoint } from '../../../../document/geometry/camera-projection.ts'
import { hitTestLayers } from '../../../../document/layers/hit-test.ts'
import { staticProperty } from '../../../../document/layers/layer-factory.ts'
import { compCameraView, layerWorldMatrix } from '../../../../document/layers/layer-matrices.ts'
import { setLayer3D } from '../../../../document/layers/three-d-values.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Color, Vec2, Vec3 } from '../../../../document/records/value-types.ts'
import { bytesAt } from '../../../../render/testing/pass-bench.ts'
import { renderScene } from '../../../../render/testing/scene-bench.ts'
import { redrawn } from '../../../kit/testing/browser-input.ts'
import { changeDocumentWithoutUndo } from '../../../state/document-commit.ts'
import { DockStore } from '../../../state/dock/dock-store.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { documentSeeds } from '../../../state/testing/random-document.ts'
import { createRandom, type Random } from '../../../state/testing/random.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../../state/testing/test-store.ts'
import { CANVAS_SIDE, card, dockView } from '../testing/view-fixture.tsx'
import { View3D } from '../view-3d.ts'
import { toggleCameraView } from '../view-operations.ts'

// Stages with a floor, walls, cards and nested titles, compared with what lies nearest in each pixel.

const TIME = 1
/**
 * Size of the nested composition, and so of the plane that reckoning assumes for both titles.
 */
const TITLE = { x: 400, y: 200 }
/**
 * The height of the floor. Y grows downwards, so what stands on it has smaller values.
 */
const FLOOR = 900

let view: View3D | null = null
const container = document.createElement('div')
container.style.cssText = `width: ${CANVAS_SIDE}px; height: ${CANVAS_SIDE}px; overflow: hidden`

afterEach(() => {
  view?.dispose()
  view = null
  container.remove()
  DockStore.closePanel('view3d')
})

/** Of so many that are told apart by their hue alone. */
function hue(index: number): Color {
  // Full saturation gives each hue a channel of 1, which countWrong relies on. Index 0 gives 1, 0,
  // 0, a pure red.
  const channel = (shift: number) => Math.min(1, Math.max(0, Math.abs(((index / 11 + shift) % 1) * 6 - 3) - 1))
  return { r: channel(0), g: channel(2 / 3), b: channel(1 / 3), a: 1 }
}

/**
 * The shapes of a stage take the indexes 0 to 8, so these two stay distinct from them.
 */
const TITLE_LABELS = { plain: hue(9), sharp: hue(10) }
const TITLE_COLORS = [
  { r: 1, g: 1, b: 1, a: 1 },
  { r: 1, g: 0.6, b: 0.6, a: 1 },
] as const

function randomStage(random: Random): Layer[] {
  const layers: Layer[] = []
  const add = (name: string, place: Vec3, size: Vec2, orientation: Vec3) => {
    const color = hue(layers.length)
    layers.push({
      ...card(`${name} ${layers.length}`, place, { size, color, orientation }),
      labelColor: toCssRgba(color),
    })
  }
  // The centre of something of this height that stands on the floor: a height of 600 gives a y of
  // 600.
  const on = (height: number): Vec3 => ({
    x: random.between(0, 1000),
    y: FLOOR - height / 2,
    z: random.between(-400, 1200),
  })
  // Turned by a quarter either way, so that the camera sees its front in some stages and its back
  // in others.
  add('floor', { x: 500, y: FLOOR, z: 500 }, { x: 3000, y: 3000 }, { x: random.pick([90, -90]), y: 0, z: 0 })
  add('back', { x: 500, y: 300, z: 1300 }, { x: 2000, y: 1200 }, { x: 0, y: 0, z: 0 })
  // In the same plane, and higher in the stack.
  add('poster', { x: random.between(0, 1000), y: 400, z: 1300 }, { x: 500, y: 400 }, { x: 0, y: 0, z: 10 })
  add('side', { x: random.pick([-100, 1100]), y: 500, z: 400 }, { x: 1400, y: 800 }, { x: 0, y: 90, z: 0 })
  for (let count = 0; count < 4; count++) {
    const height = random.between(150, 600)
    // Turned about the upright axis alone, which keeps the lower edge on the floor.
    add('card', on(height), { x: random.between(100, 500), y: height }, { x: 0, y: random.between(-80, 80), z: 0 })
  }
  // The centre is 250 above the floor, and half the diagonal of 400 by 300 is 250 too, so no turn
  // takes a corner through the floor.
  add('leaning', on(500), { x: 400, y: 300 }, { x: random.between(-60, 60), y: 40, z: random.between(0, 90) })
  // The same title twice, once for each way of rastering, so that both must sort alike among the
  // other layers.
  for (const continuousRaster of [false, true]) {
    const id = continuousRaster ? 'sharp' : 'plain'
    const members = { continuousRaster, labelColor: toCssRgba(TITLE_LABELS[id]) }
    const title = testLayer('precomp', id, members, { compId: 'title' })
    setLayer3D(title, true)
    title.transform.position = staticProperty(on(TITLE.y))
    title.transform.orientation = staticProperty({ x: 0, y: random.between(-60, 60), z: 0 })
    layers.push(title)
  }
  // Reversing changes nothing for layers at different depths, but puts the back wall over the
  // poster in their common plane.
  return random.chance(0.5) ? layers : layers.toReversed()
}

function openStage(random: Random) {
  const camera = testLayer('camera', 'camera')
  const at = (): Vec3 => ({ x: random.between(200, 800), y: random.between(200, 800), z: random.between(-1600, -900) })
  const key = (time: number) => ({ id: `${time}`, time, value: at(), easing: 'linear' as const })
  // TIME lies midway between the keys, so the camera is seen in motion and not at a key.
  camera.transform.position = { value: at(), keyframes: [key(0), key(2)] }
  camera.transform.orientation = staticProperty({ x: random.between(-15, 10), y: random.between(-15, 15), z: 0 })
  if (camera.props.type === 'camera' && random.chance(0.25)) camera.props.camera.projection = 'orthographic'
  // The first layer of a composition is the highest, whereas randomStage lists the lowest first
  // unless it has reversed them.
  openTestComp([camera, ...randomStage(random).toReversed()], { bgColor: { r: 0, g: 0, b: 0, a: 1 } })
  const back = card('back', { x: 200, y: 100 }, { size: TITLE, color: TITLE_COLORS[0] })
  // Covers 50 to 150 both across and down in the title. Measured from the title's middle at 200,
  // 100, that is x from -150 to -50 and y from -50 to 50, the test that colorAt makes.
  const badge = card('badge', { x: 100, y: 100 }, { size: { x: 100, y: 100 }, color: TITLE_COLORS[1] })
  changeDocumentWithoutUndo(({ project }) => {
    const size = { width: TITLE.x, height: TITLE.y }
    // A copy of the open composition brings along the settings that a composition needs. The badge
    // comes first, and so lies on the back.
    project.compositions.push({ ...structuredClone(activeComp()), ...size, id: 'title', layers: [badge, back] })
  })
  actions.setTime(TIME)
}

interface Seen {
  id: string
  color: Color
}

/** What lies nearest behind a point of the screen, of several in one plane the highest. */
function reckoning(camera: CameraView): (point: Vec2) => Seen | null {
  const comp = activeComp()
  const planes = comp.layers.flatMap((layer) => {
    const { props } = layer
    const size = props.type === 'shape' ? props.shape.size.value : props.type === 'precomp' ? TITLE : null
    // The camera has no plane and drops out here.
    if (!size) return []
    const world = layerWorldMatrix(comp, layer, TIME, null, true)
    const toLayer = layerPlaneUnprojector(world, camera)
    const colorAt = ({ x, y }: Vec2): Color => {
      // Returns the stored object itself and no copy, because plainPoints compares colours by
      // identity.
      if (props.type === 'shape') return props.shape.fill.value as Color
      return TITLE_COLORS[Math.abs(x + 100) < 50 && Math.abs(y) < 50 ? 1 : 0]
    }
    return { layer, size, world, toLayer, colorAt }
  })
  return (point) => {
    let nearest: (Seen & { depth: number }) | null = null
    for (const { layer, size, world, toLayer, colorAt } of planes) {
      const place = toLayer(point)
      if (!place || Math.abs(place.x) > size.x / 2 || Math.abs(place.y) > size.y / 2) continue
      const { depth } = projectLayerPoint(world, camera, place)!
      // Layers come highest first, so one that is at most 0.01 nearer than an earlier one counts
      // as in its plane and stays hidden.
      if (nearest && depth > nearest.depth - 0.01) continue
      nearest = { id: layer.id, color: colorAt(place), depth }
    }
    return nearest
  }
}

const middleOf = ({ x, y }: Vec2): Vec2 => ({ x: x + 0.5, y: y + 0.5 })

const STEP = 8
/** Pixels round a point that must show the same, or it lies on a smoothed edge. */
const EDGE = 2

/** The points of a picture, as large as the canvas, that lie within one colour. */
interface SeenPoint {
  point: Vec2
  seen: Seen
}

function plainPoints(seenAt: (point: Vec2) => Seen | null): SeenPoint[] {
  const points: SeenPoint[] = []
  for (let y = 3; y < CANVAS_SIDE; y += STEP) {
    for (let x = 3; x < CANVAS_SIDE; x += STEP) {
      const seen = seenAt({ x: x + 0.5, y: y + 0.5 })
      // Nine samples, up to 2 pixels away each way. Starting at 3 keeps the first of them inside
      // the picture. Comparing colours as well as ids also drops the rim of the badge within a
      // title.
      const isPlain = [-EDGE, 0, EDGE].every((across) =>
        [-EDGE, 0, EDGE].every((down) => {
          const near = seenAt({ x: x + 0.5 + across, y: y + 0.5 + down })
          return near?.id === seen?.id && near?.color === seen?.color
        }),
      )
      if (seen && isPlain) points.push({ point: { x, y }, seen })
    }
  }
  return points
}

type Rgb = Omit<Color, 'a'>

/** How many of the points a picture shows in another hue. The 3D view draws its hatches darker. */
function countWrong(
  bytesOf: (point: Vec2) => ArrayLike<number>,
  points: readonly SeenPoint[],
  colorOf: (seen: Seen) => Rgb,
) {
  return points.filter(({ point, seen }) => {
    const found = Array.from(bytesOf(point)).slice(0, 3)
    const { r, g, b } = colorOf(seen)
    // Divided by the strongest channel, a darker shade still matches: bytes of 100, 60, 60 become
    // 1, 0.6, 0.6, the colour of the badge.
    return [r, g, b].some((value, channel) => Math.abs(found[channel]! / Math.max(...found) - value) > 0.06)
  }).length
}

function drawnBytes(canvas: HTMLCanvasElement) {
  const copy = new OffscreenCanvas(CANVAS_SIDE, CANVAS_SIDE).getContext('2d', { willReadFrequently: true })!
  copy.drawImage(canvas, 0, 0)
  const { data } = copy.getImageData(0, 0, CANVAS_SIDE, CANVAS_SIDE)
  return ({ x, y }: Vec2) => {
    const start = 4 * (y * CANVAS_SIDE + x)
    return data.subarray(start, start + 3)
  }
}

it.each(documentSeeds(3))('random stage %i shows what is nearest in each pixel, and clicks mean that', async (seed) => {
  const random = createRandom(seed)
  openStage(random)
  const comp = activeComp()
  const { project } = editorStore.getState()
  const scale = comp.width / CANVAS_SIDE
  const inComp = ({ x, y }: Vec2) => ({ x: scale * x, y: scale * y })
  const seenInComp = reckoning(compCameraView(comp, TIME))
  // Points are stepped in canvas pixels and only then taken into the composition, so STEP and EDGE
  // mean pixels of the picture.
  const points = plainPoints((point) => seenInComp(inComp(point)))
  // With few or no points, the comparisons below would pass without proving much.
  expect(points.length).toBeGreaterThan(200)
  const { compositions } = project
  const picture = await renderScene(comp, { compositions, time: TIME, width: CANVAS_SIDE, height: CANVAS_SIDE })
  expect(
    countWrong(
      ({ x, y }) => bytesAt(picture, x, y),
      points,
      ({ color }) => color,
    ),
  ).toBe(0)
  const idsOf = (at: typeof points) => at.map(({ seen }) => seen.id)
  // More than 200 points give at least nine clicks.
  const clicks = points.filter((_, index) => index % 25 === 0)
  expect(clicks.map(({ point }) => hitTestLayers(comp, project, inComp(middleOf(point)), TIME)?.id)).toEqual(
    idsOf(clicks),
  )

  dockView()
  document.body.append(container)
  // Kept in the outer variable too, so that afterEach disposes of the view even when a check
  // fails.
  const opened = (view = View3D.open(container)!)
  opened.setDisplay({ overlays: false, mode: 'solid' })
  for (const isCameraView of [true, false]) {
    // Toggles, so the order of the loop matters: the first pass enters the camera's view and the
    // second leaves it, before the orbit.
    toggleCameraView(opened)
    if (!isCameraView) opened.navigator.orbit(random.between(-200, 200), random.between(-60, 60), null)
    await redrawn()
    opened.draw(performance.now())
    // This camera already works in canvas pixels, so points need no scaling here.
    const inView = plainPoints(reckoning(opened.viewed!.cam))
    // Solid mode shows a title in its label colour, badge included; shapes have no entry and keep
    // their fill.
    const labelOf = ({ id, color }: Seen) => TITLE_LABELS[id as 'plain'] ?? color
    // The flag stands on both sides only to name the failing view.
    expect([isCameraView, countWrong(drawnBytes(opened.canvas), inView, labelOf)]).toEqual([isCameraView, 0])
    const picks = inView.filter((_, index) => index % 25 === 0)
    expect(picks.map(({ point }) => opened.scene.pick(opened.viewed!, middleOf(point)))).toEqual(idsOf(picks))
  }
})
