import { describe, expect, it, vi } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import type { Vec3 } from '../../../document/records/value-types.ts'
import { defaultValues, effectDefinition } from '../../testing/effect-bench.ts'
import { measureFrame } from '../../testing/frame-costs.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, largestDifference, passBench, type Picture } from '../../testing/pass-bench.ts'
import {
  box,
  type BoxOptions,
  centered,
  inSpace,
  lensCamera,
  nested,
  paintedImage,
  ramp,
  renderScene,
  scene,
  sharedEngine,
  textLayer,
  transformed,
} from '../../testing/scene-bench.ts'
import type { RenderJob } from './render-engine.ts'

// What the compositor leaves out must change no picture.

const size = { width: 48, height: 32 }
const whole = { size: { x: 48, y: 32 } }
const white = { r: 1, g: 1, b: 1, a: 1 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const { signal } = new AbortController()
const blur = effect('gaussian-blur', { radius: 4 })
const square = (changes: Partial<Layer> = {}) =>
  box(size, { at: { x: 8, y: 8 }, size: { x: 12, y: 12 }, color: red, ...changes })
const frameOf = (layers: Layer[]) => scene(size.width, size.height, layers)

async function measured(comp: Composition, job: Partial<RenderJob> = {}) {
  let image: Picture | undefined
  const { passes } = await measureFrame(passBench().gl, async () => {
    image = await renderScene(comp, { mode: 'export', signal, ...job })
  })
  return { image: image!, passes }
}

function imageAsset(id: string, hasHole: boolean): Promise<Asset> {
  return paintedImage(id, size, (context) => {
    context.fillStyle = '#00f'
    context.fillRect(0, 0, 48, 32)
    if (hasHole) context.clearRect(10, 10, 1, 1)
  })
}

/** One frame long, with a tracker that goes on to the right, by two pixels a frame. */
function trackedFootage(step = 2): Layer {
  const footage = transformed(centered('video', size), { position: staticProperty({ x: 0, y: 0 }) })
  const samples = Object.fromEntries([0, 1, 2, 3, 4, 5].map((frame) => [frame, { x: step * frame, y: 0, ok: true }]))
  const tracker = { id: 'right', point: { x: 0, y: 0 }, samples } as Tracker
  if (footage.props.type === 'video') footage.props.video.tracking = { fps: 25, trackers: [tracker] }
  return { ...footage, outPoint: 0.04 }
}

describe('layers under one that fills the frame', () => {
  const image = (id: string) => centered('image', size, { assetId: id })
  const solid = box(size, { ...whole, color: blue })
  it.each([
    ['an opaque image', image('opaque'), 1, [0, 0, 255, 255]],
    ['a solid', solid, 1, [0, 0, 255, 255]],
    ['an image with one transparent pixel', image('hole'), 2, [255, 0, 0, 255]],
    ['a solid that shines through', transformed(solid, { opacity: staticProperty(80) }), 2, [51, 0, 204, 255]],
  ])('are drawn only if they show: %s', async (_name, cover, expectedPasses, color) => {
    const assets = await Promise.all([imageAsset('opaque', false), imageAsset('hole', true)])
    // A render has its images in its very first frame.
    const drawn = await measured(frameOf([cover, square()]), { assets })
    expect([drawn.passes, bytesAt(drawn.image, 10, 10)]).toEqual([expectedPasses, color])
  })

  it('still reach an adjustment from beyond the frame', async () => {
    const outside = box(size, { at: { x: -20, y: 0 }, size: { x: 20, y: 32 }, color: red })
    const { image: blurred } = await measured(
      frameOf([{ ...solid, id: 'blur', adjustment: true, effects: [blur] }, solid, outside]),
    )
    expect(bytesAt(blurred, 0, 16)[0]).toBeGreaterThan(60)
  })
})

it('paints a title in space once that hangs on a stabilised film', async () => {
  const footage = { ...trackedFootage(0.7), outPoint: 10, visible: false }
  const stabilize = { enabled: true, type: 'position', positionTrackerId: 'right', referenceFrame: 0 }
  if (footage.props.type === 'video') Object.assign(footage.props.video.tracking!, { stabilize })
  const title = inSpace(textLayer(size, 'Title', 12), { yRotation: 20 })
  const comp = frameOf([{ ...title, parentId: footage.id, parentStabilized: true }, footage])
  const uploads: number[] = []
  for (const time of [0.04, 0.08, 0.12]) {
    const costs = await measureFrame(passBench().gl, async () => {
      await renderScene(comp, { time })
    })
    uploads.push(costs.uploads)
  }
  expect(uploads).toEqual([1, 0, 0])
})

it('draws a composition once for all layers that show the same time of it', async () => {
  const moving = transformed(box(size, { size: { x: 8, y: 32 }, color: red }), {
    position: ramp({ x: 4, y: 16 }, { x: 44, y: 16 }, 1),
  })
  const faint = transformed(square(), { opacity: staticProperty(50) })
  const child = frameOf([moving, faint, faint, faint])
  const copy = (y: number, inPoint = 0) =>
    transformed(nested(size, child, { inPoint }), { position: staticProperty({ x: 24, y }) })
  const draw = (layers: Layer[]) => measured(frameOf(layers), { compositions: [child], time: 1 })
  expect((await draw([copy(-8), copy(16), copy(40)])).passes).toBe(3 + 3 + 1)
  const { image } = await draw([copy(-8), copy(40, 1)])
  const shown = [4, 44].flatMap((x) => [2, 30].map((y) => bytesAt(image, x, y)[3]))
  expect(shown).toEqual([0, 255, 255, 0])
})

it.each(['normal', 'add'] as const)('needs no coverage for an adjustment over everything: %s', async (blendMode) => {
  const adjustment = box(size, { ...whole, color: white, adjustment: true, effects: [blur], blendMode })
  const draw = (top: Layer) => measured(frameOf([top, square(), box(size, { size: { x: 12, y: 32 }, color: blue })]))
  // Turned by a hair, it takes the way of any other shape.
  const [fast, plain] = [
    await draw(adjustment),
    await draw(transformed(adjustment, { rotation: staticProperty(1e-5) })),
  ]
  expect(largestDifference(fast.image, plain.image)).toBeLessThanOrEqual(1)
  expect(fast.passes).toBeLessThan(plain.passes)
})

it.each([
  ['small', size, 2],
  // Its colors are looked up in a table, which takes two passes on a single row.
  ['large', { width: 160, height: 96 }, 4],
])('draws right onto an opaque picture after an adjustment of its colors: %s', async (_name, frame, expectedPasses) => {
  const all = { size: { x: frame.width, y: frame.height }, color: blue }
  const adjustment = box(frame, { ...all, adjustment: true, effects: [effect('exposure', { exposure: 1, gamma: 1 })] })
  const { passes } = await measured(scene(frame.width, frame.height, [square(), adjustment, box(frame, all)]))
  expect(passes).toBe(expectedPasses)
})

describe('a layer that stands still', () => {
  const still = square({ effects: [blur] })
  async function thirdFrame(comp: Composition, compositions: Composition[] = []) {
    const first = await measured(comp, { compositions })
    await measured(comp, { compositions, time: 0.2 })
    const third = await measured(comp, { compositions, time: 0.4 })
    expect(largestDifference(third.image, first.image)).toBeLessThanOrEqual(1)
    return third
  }

  it('runs its effects in two frames only, until it is changed', async () => {
    const kept = await thirdFrame(frameOf([still]))
    expect(kept.passes).toBe(2)
    const changed = await measured(frameOf([{ ...still, effects: [effect('gaussian-blur', { radius: 12 })] }]))
    expect(largestDifference(changed.image, kept.image)).toBeGreaterThan(20)
  })

  it('may move if it is soft, as long as the frame cuts nothing off', async () => {
    const frame = { width: 160, height: 60 }
    const draw = (id: string, time: number) => {
      const layer = box(frame, {
        id,
        size: { x: 12, y: 12 },
        color: red,
        effects: [effect('gaussian-blur', { radius: 10 })],
      })
      const position = ramp({ x: 50, y: 30 }, { x: 171, y: 31 }, 1)
      return measured(scene(frame.width, frame.height, [transformed(layer, { position })]), { time })
    }
    const saved: boolean[] = []
    for (const time of [0, 0.1, 0.24, 0.31, 0.9, 0.96]) {
      const [moved, anew] = [await draw('moved', time), await draw(`at ${time}`, time)]
      expect.soft(largestDifference(moved.image, anew.image), `at ${time}`).toBeLessThanOrEqual(2)
      saved.push(moved.passes < anew.passes)
    }
    expect(saved).toEqual([false, false, true, true, true, true])
  })

  it('in space is drawn flat once while the camera passes', async () => {
    const frame = { width: 160, height: 60 }
    const draw = (id: string, time: number) => {
      const sign = box(frame, {
        id,
        size: { x: 40, y: 20 },
        color: red,
        effects: [effect('drop-shadow', { softness: 6 })],
      })
      const still = lensCamera(frame, { depthOfField: false })
      const from = still.transform.position.value as Vec3
      const camera = transformed(still, { position: ramp(from, { ...from, x: from.x + 30 }, 1) })
      return measured(scene(frame.width, frame.height, [camera, inSpace(sign, { z: -10, yRotation: 20 })]), { time })
    }
    const saved: number[] = []
    for (const time of [0, 0.1, 0.2, 0.3]) {
      const [kept, anew] = [await draw('kept', time), await draw(`at ${time}`, time)]
      expect.soft(largestDifference(kept.image, anew.image), `at ${time}`).toBeLessThanOrEqual(2)
      saved.push(anew.passes - kept.passes)
    }
    // The second frame also keeps it.
    expect(saved.map(Math.sign)).toEqual([0, -1, 1, 1])
  })

  it('may be a composition, until a layer of that comes, goes or is changed', async () => {
    const late = box(size, { at: { x: 30, y: 8 }, size: { x: 8, y: 8 }, color: blue, inPoint: 1 })
    const child = frameOf([late, still, square()])
    const comp = frameOf([nested(size, child)])
    expect((await thirdFrame(comp, [child])).passes).toBe(2)
    const edited = await measured(comp, { compositions: [{ ...child, layers: [late] }] })
    expect(bytesAt(edited.image, 12, 12)[3]).toBe(0)
    await thirdFrame(comp, [child])
    expect(bytesAt((await measured(comp, { compositions: [child], time: 1 })).image, 32, 12)).toEqual([0, 0, 255, 255])
  })

  it('is not kept while a layer in it follows the tracker of footage that has ended', async () => {
    const footage = trackedFootage()
    const child = frameOf([square({ parentId: footage.id, parentTrackerId: 'right' }), footage])
    const comp = frameOf([nested(size, child)])
    const at = (time: number) => renderScene(comp, { compositions: [child], time })
    const [, second, third] = [await at(0.08), await at(0.12), await at(0.16)]
    expect(largestDifference(second, third)).toBe(255)
  })

  it.each([false, true])('follows a formula that starts to count late; nested: %s', async (isNested) => {
    const modifiers = [{ id: 'late', type: 'formula', enabled: true, expression: 'time < 1 ? 4 : 16' } as const]
    const spreading = { ...blur, params: { ...blur.params, radius: { ...staticProperty(4), modifiers } } }
    const child = frameOf([square({ effects: [spreading] })])
    const comp = isNested ? frameOf([nested(size, child)]) : child
    const kept = await thirdFrame(comp, [child])
    const late = await measured(comp, { compositions: [child], time: 2 })
    expect(largestDifference(late.image, kept.image)).toBeGreaterThan(20)
  })

  it('is not kept while its image loads', async () => {
    const assets = [await imageAsset('late', false)]
    const child = frameOf([centered('image', size, { assetId: 'late' }), square()])
    const comp = frameOf([nested(size, child)])
    const draw = () => renderScene(comp, { assets, compositions: [child] })
    await Promise.all([draw(), draw(), draw()])
    await vi.waitFor(async () => expect(bytesAt(await draw(), 12, 12)).toEqual([0, 0, 255, 255]))
  })

  it.each([false, true])('has other grain in every frame; nested: %s', async (isNested) => {
    const grain = effect('grain', defaultValues(effectDefinition('grain')))
    const child = frameOf([box(size, { ...whole, color: { r: 0.5, g: 0.5, b: 0.5, a: 1 }, effects: [grain] })])
    const comp = isNested ? frameOf([nested(size, child)]) : child
    const at = (time: number) => renderScene(comp, { compositions: [child], time })
    const [, second, third] = [await at(0), await at(0.2), await at(0.4)]
    expect(largestDifference(second, third)).toBeGreaterThan(3)
  })
})

it('keeps images only as long as the document has their assets', async () => {
  const engine = sharedEngine(passBench().gl)
  const comp = frameOf([centered('image', size, { assetId: 'removed' })])
  const assets = [await imageAsset('removed', false)]
  await vi.waitFor(async () => {
    await renderScene(comp, { assets })
    expect(engine.mediaTextureBytes()).toBeGreaterThan(0)
  }, 10_000)
  await renderScene(comp)
  expect(engine.mediaTextureBytes()).toBe(0)
})

describe('layers that stand still below a moving one', () => {
  const moving = transformed(square(), { position: ramp({ x: 4, y: 16 }, { x: 44, y: 16 }, 1) })
  const all = (changes: Partial<BoxOptions>) => box(size, { ...whole, color: blue, ...changes })
  const photo = all({ id: 'photo' })
  const faint = transformed(square({ id: 'faint' }), { opacity: staticProperty(60) })
  const blurring = all({ id: 'blur', adjustment: true, effects: [blur] })
  const matte = square({ id: 'matte', visible: false })
  const turning = (layer: Layer) => transformed(layer, { rotation: ramp(0, 90, 1) })
  const later = { inPoint: 0.28 }

  /** The fourth frame after three others, and the same drawn anew. */
  async function fourthFrame(layers: Layer[], edited = layers) {
    const comp = frameOf([moving, ...layers])
    for (const time of [0, 0.1, 0.2]) await renderScene(comp, { time })
    const kept = await measured({ ...comp, layers: [moving, ...edited] }, { time: 0.3 })
    const named = (id: string | null | undefined) => id && `${id} anew`
    const others = edited.map((layer) => ({ ...layer, id: named(layer.id)!, matteLayerId: named(layer.matteLayerId) }))
    const anew = await measured(frameOf([moving, ...(others as Layer[])]), { time: 0.3 })
    return { saved: anew.passes - kept.passes, difference: largestDifference(kept.image, anew.image) }
  }

  it.each<[string, Layer[]]>([
    ['an adjustment', [blurring, photo]],
    ['an adjustment of what is transparent', [blurring, faint]],
    ['a blend mode', [all({ id: 'top', blendMode: 'screen', color: red }), faint, photo]],
    ['a matte', [blurring, { ...photo, matteLayerId: matte.id }, matte]],
    [
      'an adjustment below another that moves',
      [turning(all({ id: 'turning', adjustment: true, effects: [blur] })), blurring, photo],
    ],
  ])('are drawn once, to the bit: %s', async (_name, layers) => {
    const { saved, difference } = await fourthFrame(layers)
    expect(difference).toBe(0)
    expect(saved).toBeGreaterThan(0)
  })

  const grain = effect('grain', defaultValues(effectDefinition('grain')))
  const turningMatte = { ...matte, ...turning(matte) }
  it.each<[string, Layer[], Layer[]?]>([
    ['one appears', [blurring, { ...faint, ...later }, photo]],
    ['the adjustment appears', [{ ...blurring, ...later }, faint, photo]],
    ['their matte turns', [blurring, { ...photo, matteLayerId: 'matte' }, turningMatte]],
    [
      'there is grain',
      [all({ id: 'grain', adjustment: true, effects: [grain] }), all({ color: { r: 0.5, g: 0.5, b: 0.5, a: 1 } })],
    ],
    ['one fades', [blurring, transformed(faint, { opacity: ramp(100, 0, 1) }), photo]],
    ['their order changes', [blurring, faint, photo], [blurring, photo, faint]],
    ['one is deleted', [blurring, faint, photo], [blurring, photo]],
    [
      'the matte is inverted',
      [blurring, { ...photo, matteLayerId: 'matte' }, matte],
      [blurring, { ...photo, matteLayerId: 'matte', matteInverted: true }, matte],
    ],
  ])('are drawn anew when %s', async (_name, layers, edited) => {
    expect((await fourthFrame(layers, edited)).difference).toBe(0)
  })
})

describe('motion blur of a layer that slides', () => {
  const shadow = effect('drop-shadow', { ...defaultValues(effectDefinition('drop-shadow')), distance: 5, softness: 4 })
  const lights = ['cc-light-rays', 'cc-light-sweep', 'long-shadow'].map((id) =>
    effect(id, defaultValues(effectDefinition(id))),
  )
  const cases: [string, EffectInstance[], { x: number; y: number }][] = [
    ['slowly across, with a shadow', [shadow], { x: 9.3, y: 0 }],
    ['across, with light and its long shadow', lights, { x: 11.6, y: 0 }],
    ['fast into the frame, in other colours', [effect('invert')], { x: 61.7, y: 0 }],
    ['upwards, blurred', [blur, shadow], { x: 0, y: -23.1 }],
  ]
  it.each(cases)('runs its effects less often for the same picture: %s', async (_name, effects, way) => {
    const layer = box(size, { size: { x: 13, y: 9 }, color: blue, motionBlur: true, effects })
    const draw = (aside: number) => {
      const from = { x: 6.2 - way.x, y: 15.4 - way.y }
      const to = { x: 6.2 + way.x + aside, y: 15.4 + way.y + aside }
      const comp = frameOf([transformed(layer, { position: ramp(from, to, 0.08) })])
      return measured(
        { ...comp, motionBlur: { enabled: true, shutterAngle: 180, shutterPhase: 0, samples: 16 } },
        { time: 0.04 },
      )
    }
    const [fast, plain] = [await draw(0), await draw(0.002)]
    expect(largestDifference(fast.image, plain.image)).toBeLessThanOrEqual(3)
    expect(fast.passes).toBeLessThan(plain.passes)
  })
})

it('blurs a layer that stands still where its stencil moves', async () => {
  const stencil = transformed(square({ visible: false, motionBlur: true }), {
    position: ramp({ x: 24, y: 16 }, { x: 424, y: 16 }, 1),
  })
  const effects = [effect('stencil', { stencilLayer: stencil.id })]
  const { image } = await measured(frameOf([stencil, box(size, { ...whole, color: red, motionBlur: true, effects })]))
  expect(bytesAt(image, 30, 16)[3]).toBeGreaterThan(80)
})
