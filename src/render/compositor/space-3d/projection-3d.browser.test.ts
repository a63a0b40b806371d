import { describe, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { registerBuiltinFonts } from '../../content/fonts/builtin-fonts.ts'
import { effect } from '../../testing/layer-effects.ts'
import { measureFrame } from '../../testing/frame-costs.ts'
import { bytesAt, passBench, type Picture } from '../../testing/pass-bench.ts'
import {
  box,
  type BoxOptions,
  inSpace,
  lensCamera,
  type PlaceInSpace,
  ramp,
  renderScene,
  scene,
  sharedEngine,
  textLayer,
  transformed,
} from '../../testing/scene-bench.ts'

registerBuiltinFonts()
await document.fonts.ready

const size = { width: 36, height: 36 }
/** Of the composition's own camera, which stands as far before the composition. */
const ZOOM = 50
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }

/** A square in space, whose middle lies at the place. */
function square(side: number, place: PlaceInSpace & { x?: number }, changes: Partial<BoxOptions> = {}): Layer {
  const at = { x: (place.x ?? 18) - side / 2, y: 18 - side / 2 }
  return inSpace(box(size, { at, size: { x: side, y: side }, color: red, ...changes }), place)
}

function alphas(image: Picture, y = 18): number[] {
  return Array.from({ length: image.width }, (_unused, x) => bytesAt(image, x, y)[3]!)
}

/** Where a row is opaque: its first and last pixel. */
function extent(row: number[]): [number, number] {
  return [row.findIndex((alpha) => alpha > 127), row.findLastIndex((alpha) => alpha > 127)]
}

it('the selection of a text lies in its plane, also when the text has effects', async () => {
  const engine = sharedEngine(passBench().gl)
  const selected = async (effects: EffectInstance[]) => {
    const title = inSpace({ ...textLayer(size, 'HHH', 12), effects }, { yRotation: 50 })
    engine.getTextSelection = null
    const plain = alphas(await renderScene(scene(36, 36, [title])), 13)
    engine.getTextSelection = () => ({ start: 0, end: 3 })
    const marked = alphas(await renderScene(scene(36, 36, [title])), 13)
    return extent(marked.map((alpha, x) => 4 * (alpha - plain[x]!)))
  }
  try {
    expect([await selected([]), await selected([effect('gaussian-blur', { radius: 1 })])]).toEqual([
      [11, 28],
      [11, 28],
    ])
  } finally {
    engine.getTextSelection = null
  }
})

it('layers in space are seen smaller the further away they are, at every size of the picture', async () => {
  const flat = alphas(await renderScene(scene(36, 36, [square(12, { z: 0 })])))
  expect([extent(flat), new Set(flat)]).toEqual([[12, 23], new Set([0, 255])])
  expect(extent(alphas(await renderScene(scene(36, 36, [square(12, { z: ZOOM })]))))).toEqual([15, 20])
  expect(extent(alphas(await renderScene(scene(36, 36, [square(12, { z: -ZOOM / 2 })]))))).toEqual([6, 29])
  const half = await renderScene(scene(36, 36, [square(12, { z: -ZOOM / 2 })]), { width: 18, height: 18 })
  expect(extent(alphas(half, 9))).toEqual([3, 14])
  expect(alphas(await renderScene(scene(36, 36, [square(12, { z: -ZOOM - 1 })])))).toEqual(Array(36).fill(0))
})

it('a turned layer is seen in perspective, its nearer side larger, with smooth borders', async () => {
  const angle = Math.PI / 3
  const image = await renderScene(scene(36, 36, [square(20, { yRotation: 60 })]))
  const edgeAt = (side: number) => 18 + (ZOOM * side * 10 * Math.cos(angle)) / (ZOOM - side * 10 * Math.sin(angle))
  const row = alphas(image)
  const [left, right] = [edgeAt(-1), edgeAt(1)]
  const covered = row.reduce((sum, alpha) => sum + alpha / 255, 0)
  expect(covered).toBeCloseTo(right - left, 0)
  expect(extent(row)).toEqual([Math.round(left), Math.round(right) - 1])
  const heightAt = (x: number) => {
    const column = Array.from({ length: 36 }, (_unused, y) => bytesAt(image, x, y)[3]! / 255)
    return column.reduce((sum, alpha) => sum + alpha, 0)
  }
  expect(heightAt(Math.round(right) - 2)).toBeGreaterThan(heightAt(Math.round(left) + 1) + 3)
  expect(alphas(await renderScene(scene(36, 36, [square(20, { yRotation: 90 })])))).toEqual(Array(36).fill(0))
})

it.each(['lens-distortion', 'polar-coords'])('a layer that is turned far keeps showing under %s', async (id) => {
  const turned = (effects: EffectInstance[]) =>
    renderScene(scene(36, 36, [square(20, { yRotation: 80 }, { effects })])).then((image) => extent(alphas(image)))
  expect(await turned([effect(id, { fov: 0, interpolation: 0 })])).toEqual(await turned([]))
})

it('an inverted fill reaches all borders of the frame round a turned layer', async () => {
  const filled = square(12, { yRotation: 60 }, { effects: [effect('fill', { invert: 1 })] })
  const image = await renderScene(scene(36, 36, [filled]))
  const alphaAt = (x: number, y: number) => bytesAt(image, x, y)[3]
  expect([alphaAt(0, 0), alphaAt(35, 35), alphaAt(0, 18), alphaAt(35, 18), alphaAt(18, 18)]).toEqual([
    255, 255, 255, 255, 0,
  ])
})

it('farther layers lie behind nearer ones, whatever their order in the stack', async () => {
  const comp = scene(36, 36, [square(30, { z: 20 }, { color: blue }), square(12, { z: 0 })])
  const image = await renderScene(comp)
  expect([bytesAt(image, 18, 18), bytesAt(image, 9, 18)]).toEqual([
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ])
})

it('copies lie in front of what is farther away than they are', async () => {
  // The wall runs away from the camera to the right, where the copy stands.
  const wall = square(16, { x: 26, yRotation: -45 })
  const effects = [effect('linear-array', { copies: 2, offset: { x: 25, y: 0 } })]
  const post = square(5, { x: 4, z: 0.5 }, { color: blue, effects })
  const image = await renderScene(scene(36, 36, [wall, post]))
  expect([24, 28].map((x) => bytesAt(image, x, 18))).toEqual([
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ])
})

/** Draws a layer with motion blur, which must look like the mean of its moments. Answers how many passes it takes. */
async function passesOfMean(card: Layer, ...others: Layer[]): Promise<number> {
  const samples = 8
  const mean = Array(size.width).fill(0)
  for (let k = 0; k < samples; k++) {
    const time = 0.04 + 0.04 * ((k + 0.5) / samples - 0.5)
    const moment = alphas(await renderScene(scene(36, 36, [...others, card]), { time }))
    for (const [x, alpha] of moment.entries()) mean[x] += alpha / samples
  }
  const motionBlur = { enabled: true, shutterAngle: 360, shutterPhase: 0, samples }
  const blurred = scene(36, 36, [...others, { ...card, motionBlur: true }], { motionBlur })
  let image: Picture
  const { passes } = await measureFrame(
    passBench().gl,
    async () => void (image = await renderScene(blurred, { time: 0.04 })),
  )
  for (const [x, alpha] of alphas(image!).entries()) expect(Math.abs(alpha - mean[x]!)).toBeLessThan(8)
  return passes
}

it('the effects of a layer that flies past are drawn once, unless it turns under its shadow', async () => {
  const shadow = effect('drop-shadow', { distance: 8, softness: 4, opacity: 100 })
  const card = square(8, { yRotation: 30 }, { effects: [shadow] })
  const flight = ramp({ x: 2, y: 16, z: 10 }, { x: 30, y: 16, z: -10 }, 0.08) as never
  const flying = await passesOfMean(transformed(card, { position: flight }))
  const turning = await passesOfMean(transformed(card, { position: flight, rotation: ramp(0, 90, 0.08) }))
  expect(flying).toBeLessThan(turning / 2)
})

describe('a camera with depth of field', () => {
  /** So wide open that the radius is 2 pixels at twice the focus distance. */
  const fStop = staticProperty((2500 * (36 / 1920)) / (2 * 2 * 2 * ZOOM))

  it('shows what is in focus as it is, and spreads what is not over the shape of its aperture', async () => {
    const sharp = await renderScene(
      scene(36, 36, [lensCamera(size, { focusDistance: staticProperty(ZOOM), fStop }), square(12, {})]),
    )
    expect(new Set(alphas(sharp))).toEqual(new Set([0, 255]))
    const far = square(24, { z: ZOOM })
    const blurred = alphas(
      await renderScene(scene(36, 36, [lensCamera(size, { focusDistance: staticProperty(ZOOM), fStop }), far])),
    )
    // A disc of radius 2 over the border of a half plane: half of it at the border, nothing beyond the radius.
    const under = (distance: number) => {
      const t = Math.min(1, Math.max(-1, distance / 2))
      return 0.5 + (t * Math.sqrt(1 - t * t) + Math.asin(t)) / Math.PI
    }
    for (const x of [10, 11, 12, 13])
      expect([x, blurred[x]! / 255]).toEqual([x, expect.closeTo(under(x + 0.5 - 12), 1)])
    expect([blurred[9], blurred[14], blurred[18]]).toEqual([0, 255, 255])
  })

  it('begins to blur before the aperture reaches another pixel', async () => {
    const narrow = staticProperty(4 * fStop.value)
    const camera = lensCamera(size, { focusDistance: staticProperty(ZOOM), fStop: narrow })
    const row = alphas(await renderScene(scene(36, 36, [camera, square(24, { z: ZOOM })])))
    // A quarter of what a disc of radius 1 lets through there.
    expect(row.slice(10, 14)).toEqual([0, expect.closeTo(12.5, -0.5), expect.closeTo(242.5, -0.5), 255])
  })

  it('blurs a moving layer once, as it would each of its moments, unless these are seen differently', async () => {
    const camera = lensCamera(size, { focusDistance: staticProperty(ZOOM), fStop })
    const passes: number[] = []
    for (const depthAfter of [ZOOM, -ZOOM / 2]) {
      const flying = { from: { x: 2, y: 18, z: ZOOM }, to: { x: 34, y: 18, z: depthAfter } }
      const card = transformed(square(16, {}), { position: ramp(flying.from, flying.to, 0.08) as never })
      passes.push(await passesOfMean(card, camera))
    }
    expect(passes[0]).toBeLessThan(passes[1]! / 2)
  })

  it('blurs into the frame what lies outside of it', async () => {
    const outside = square(24, { x: 18 - 48, z: ZOOM })
    const camera = lensCamera(size, { focusDistance: staticProperty(ZOOM), fStop })
    const row = alphas(await renderScene(scene(36, 36, [camera, outside])))
    expect(row[0]).toBeGreaterThan(60)
    expect(row[2]).toBe(0)
  })
})

it('an orthographic camera cuts what it stands in along a smooth line', async () => {
  const camera = lensCamera(size, { projection: 'orthographic', orthoScale: staticProperty(36) })
  const upright = square(200, { z: -ZOOM, yRotation: 50 })
  const wall = { ...upright, transform: { ...upright.transform, xRotation: staticProperty(20) } }
  const image = await renderScene(scene(36, 36, [camera, wall]))
  const covered = Array.from({ length: 36 }, (_unused, y) =>
    alphas(image, y).reduce((sum, alpha) => sum + alpha / 255, 0),
  )
  const slopes = covered.slice(1).map((width, y) => width - covered[y]!)
  expect(Math.abs(slopes[0]!)).toBeGreaterThan(0.2)
  for (const slope of slopes) expect(slope).toBeCloseTo(slopes[0]!, 1)
})

describe('layers that cut through each other', () => {
  const cross = [square(24, { yRotation: -45 }, { color: blue }), square(24, { yRotation: 45 })]

  it('are each in front where they are nearer', async () => {
    for (const layers of [cross, cross.toReversed()]) {
      const image = await renderScene(scene(36, 36, layers))
      const row = [12, 15, 16, 19, 20, 23].map((x) => bytesAt(image, x, 18))
      expect(row).toEqual([...Array(3).fill(bytesAt(image, 11, 18)), ...Array(3).fill(bytesAt(image, 24, 18))])
      expect([bytesAt(image, 11, 18), bytesAt(image, 24, 18)]).toEqual([
        [0, 0, 255, 255],
        [255, 0, 0, 255],
      ])
      // No seam shows where they meet.
      for (const x of [17, 18]) expect(bytesAt(image, x, 18)[3]).toBe(255)
    }
  })

  it('show through each other when they are translucent, once each', async () => {
    const translucent = cross.map((layer) => ({
      ...layer,
      transform: { ...layer.transform, opacity: staticProperty(50) },
    }))
    const image = await renderScene(scene(36, 36, translucent))
    expect(bytesAt(image, 12, 18)).toEqual([64, 0, 128, 191].map((value) => expect.closeTo(value, -0.5)))
    expect(bytesAt(image, 23, 18)).toEqual([128, 0, 64, 191].map((value) => expect.closeTo(value, -0.5)))
  })

  it('have no seams where nothing else lies between their pieces', async () => {
    const low = { at: { x: 8.3, y: 2 }, size: { x: 20, y: 6 }, color: blue }
    const turned = inSpace(box(size, low), { yRotation: 60 })
    for (const opacity of [50, 100]) {
      const cut = inSpace(box(size, { size: { x: 36, y: 36 }, color: red, opacity }), {})
      const row = alphas(await renderScene(scene(36, 36, [cut, turned])), 28)
      for (const alpha of row) expect(Math.abs(alpha - 2.55 * opacity)).toBeLessThan(2)
    }
  })

  it.each(['add', 'color-dodge', 'screen', 'color-burn', 'linear-burn', 'multiply', 'hard-light'] as const)(
    'nor when they mix with %s',
    async (blendMode) => {
      const low = { at: { x: 8.3, y: 2 }, size: { x: 20, y: 6 }, color: blue }
      const turned = inSpace(box(size, low), { yRotation: 60 })
      const whole = { size: { x: 36, y: 36 } }
      const ground = box(size, { ...whole, color: { r: 0.3, g: 0.3, b: 0.3, a: 1 } })
      for (const opacity of [50, 100]) {
        const cut = inSpace(box(size, { ...whole, color: { r: 0.9, g: 0.5, b: 0.1, a: 1 }, opacity, blendMode }), {})
        const image = await renderScene(scene(36, 36, [cut, turned, ground]))
        const colors = Array.from({ length: 36 }, (_unused, x) => bytesAt(image, x, 28))
        for (const color of colors) expect(color).toEqual(colors[0]!.map((value) => expect.closeTo(value, -0.5)))
      }
    },
  )
})
