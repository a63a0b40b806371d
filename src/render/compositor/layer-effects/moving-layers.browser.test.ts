import { describe, expect, it } from 'vitest'
import { defaultCameraZoom } from '../../../document/geometry/camera-projection.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../../../document/records/property-types.ts'
import type { VideoTracking } from '../../../document/records/tracking-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'
import { installFormulas } from '../../../formulas/install-formulas.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, centered, drawFrame, inSpace, nested, scene, textLayer, transformed } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

installEffectCatalogue()
installFormulas()

const size = { width: 16, height: 4 }
const white = { r: 1, g: 1, b: 1, a: 1 }
const engine = createEngineContext(passBench().gl)

/** Moves 25 pixels a second, one each frame. */
const position: AnimatedProperty = {
  value: { x: 0, y: 2 },
  keyframes: [
    { id: 'a', time: 0, value: { x: 2, y: 2 }, easing: 'linear' },
    { id: 'b', time: 2, value: { x: 52, y: 2 }, easing: 'linear' },
  ],
}

function moving(changes: Partial<Layer> = {}, speed = position): Layer {
  const layer = box(size, { size: { x: 4, y: 4 }, color: white, ...changes })
  return { ...layer, transform: { ...layer.transform, position: speed as Layer['transform']['position'] } }
}

const blurred = (changes: Partial<Composition['motionBlur']> = {}): Partial<Composition> => ({
  motionBlur: { enabled: true, shutterAngle: 720, shutterPhase: 0, samples: 16, ...changes },
})
const alphas = (image: Picture) => Array.from({ length: image.width }, (_unused, x) => bytesAt(image, x, 1)[3]!)
const draw = (layers: Layer[], changes: Partial<Composition> = {}, time = 0.08) =>
  alphas(drawFrame(engine, scene(16, 4, layers, changes), { time }))

describe('motion blur', () => {
  it('smears a layer over the way that it goes while the shutter is open', () => {
    // From 2 to 6 in the middle of two frames: a pixel to each side.
    expect(draw([moving({ motionBlur: true })], blurred())).toEqual([
      0,
      64,
      191,
      255,
      255,
      191,
      64,
      ...Array(9).fill(0),
    ])
    expect(draw([moving()], blurred())[1]).toBe(0)
    expect(draw([moving({ motionBlur: true })], blurred({ shutterAngle: 0 }))).toEqual([
      ...[0, 0, 255, 255, 255, 255],
      ...Array(10).fill(0),
    ])
  })

  it('also at the border of the frame, and with effects', () => {
    const leaving = moving({ motionBlur: true, effects: [effect('invert')] })
    expect(draw([leaving], blurred(), 0.56).slice(12)).toEqual([0, 64, 191, 255])
  })

  it('moves a nested composition as a still', () => {
    const child = scene(4, 4, [moving({}, staticProperty({ x: 2, y: 2 }))])
    const layer = nested(size, child, { motionBlur: true })
    layer.transform = { ...layer.transform, position: position as Layer['transform']['position'] }
    const comp = scene(16, 4, [layer], blurred())
    const image = drawFrame(engine, comp, { compositions: [comp, child], time: 0.08 })
    expect(alphas(image).slice(0, 7)).toEqual([0, 64, 191, 255, 255, 191, 64])
  })

  it('follows a layer in space as the camera sees it', () => {
    // Twice as far away as the composition's plane, it looks half as large and half as fast.
    const depth = defaultCameraZoom(16)
    const far = (x: number) => ({ x: 8 + 2 * (x - 8), y: 2, z: depth })
    const key = (id: string, time: number, x: number) => ({ id, time, value: far(x), easing: 'linear' as const })
    const path = { value: far(2), keyframes: [key('a', 0, 2), key('b', 2, 52)] }
    const layer = { ...box(size, { size: { x: 8, y: 16 }, color: white }), threeD: true, motionBlur: true }
    const moved = { ...layer, transform: { ...layer.transform, position: path as Layer['transform']['position'] } }
    const smeared = [0, 64, 191, 255, 255, 191, 64]
    expect(draw([moved], blurred()).slice(0, 7)).toEqual(smeared)
    expect(draw([{ ...moved, effects: [effect('invert')] }], blurred()).slice(0, 7)).toEqual(smeared)
    const ghosts = effect('ghosts', { echoTime: -320, numEchoes: 1 })
    const echoed = draw([{ ...moved, effects: [ghosts] }], blurred(), 0.4)
    expect(echoed).toEqual([...smeared, 0, ...smeared, 0])
  })

  it('moves evenly with a point that is tracked in a film, or past a camera that follows it', () => {
    const samples = Array.from({ length: 20 }, (_, frame) => [frame, { x: frame, y: 0, ok: true }])
    const tracking = { fps: 25, trackers: [{ id: 'point', samples: Object.fromEntries(samples) }] }
    const film = { ...centered('video', size), id: 'film', visible: false }
    if (film.props.type === 'video') film.props.video.tracking = tracking as unknown as VideoTracking
    const follow = { parentId: 'film', parentTrackerId: 'point' }
    const at = (x: number, y: number) => ({ position: staticProperty({ x, y }) })
    const follower = transformed(
      box(size, { size: { x: 4, y: 4 }, color: white, motionBlur: true, ...follow }),
      at(-6, 0),
    )
    const smeared = [0, 64, 191, 255, 255, 191, 64]
    expect(draw([follower, film], blurred()).slice(0, 7)).toEqual(smeared)

    const rig = { ...transformed(centered('shape', size, { nullLayer: true }), at(-10, 0)), id: 'rig', ...follow }
    const position = staticProperty({ x: 8, y: 2, z: -defaultCameraZoom(16) })
    const camera = { ...transformed(centered('camera', size), { position }), parentId: 'rig' }
    const card = inSpace(box(size, { at: { x: 2, y: 0 }, size: { x: 4, y: 4 }, color: white, motionBlur: true }), {})
    expect(draw([camera, card, rig, film], blurred()).slice(0, 7)).toEqual(smeared)
  })

  it('blurs the borders of a moving adjustment layer', () => {
    const below = box(size, { size: { x: 16, y: 4 }, color: white })
    const adjustment = moving({ motionBlur: true, adjustment: true, effects: [effect('invert')] })
    const image = drawFrame(engine, scene(16, 4, [adjustment, below], blurred()), { time: 0.08 })
    expect([0, 1, 2, 3].map((x) => bytesAt(image, x, 1)[0])).toEqual([255, 191, 64, 0])
  })
})

describe('with motion blur, a view that comes at once', () => {
  const jumpAt = 0.4
  /** Stays, and is elsewhere from then on. */
  const jump = <Value extends Vector>(from: Value, to: Value): AnimatedProperty<Value> => ({
    value: from,
    keyframes: [
      { id: 'a', time: 0, value: from, easing: 'hold' },
      { id: 'b', time: jumpAt, value: to, easing: 'hold' },
    ],
  })
  const still = (changes: Partial<Layer> = {}) =>
    box(size, { at: { x: 2, y: 0 }, size: { x: 4, y: 4 }, color: white, motionBlur: true, ...changes })
  const card = (changes: Partial<Layer> = {}) => inSpace(still(changes), {})
  const aside = jump({ x: 8, y: 2 }, { x: 13, y: 2 })
  const ahead = jump({ x: 0, y: 0 }, { x: 5, y: 0 })
  const camera = (changes: Partial<Layer['transform']> = {}, others: Partial<Layer> = {}) => ({
    ...transformed(centered('camera', size), { position: staticProperty({ x: 4, y: 2, z: -20 }), ...changes }),
    ...others,
  })
  const rig = (place: AnimatedProperty<Vector>) => ({
    ...transformed(centered('shape', size, { nullLayer: true }), { position: place }),
    id: 'rig',
  })
  const inGroup = (changes: Partial<Layer>, child: Layer[], place = staticProperty<Vector>({ x: 8, y: 2 })) => {
    const group = scene(16, 4, child, blurred())
    return { layers: [transformed(nested(size, group, changes), { position: place })], group }
  }
  const moved = transformed(still(), { position: jump({ x: 4, y: 2 }, { x: 9, y: 2 }) })
  const ownCamera = [camera(), card()]
  const byFormula = (places: string) => {
    const formula = { id: 'formula', type: 'formula', expression: `time < ${jumpAt} ? ${places}` }
    return { ...staticProperty<Vector>({ x: 4, y: 2, z: 0 }), modifiers: [formula] } as AnimatedProperty<Vector>
  }
  const film = (id: string, inPoint: number, outPoint: number, place: AnimatedProperty<Vector>) => ({
    ...transformed(centered('video', size), { position: place }),
    ...{ id, inPoint, outPoint, visible: false, cutGroup: 'film' },
  })
  const otherPlace = { ...rig(staticProperty<Vector>({ x: 9, y: 2, z: -9 })), name: 'rig', threeD: true }

  it.each<[string, { layers: Layer[]; group?: Composition }]>([
    ['the first frame of a camera', { layers: ownCamera }],
    ['the first frame of a nested composition with a camera', inGroup({ inPoint: 0 }, ownCamera)],
    ['a layer that jumps', { layers: [moved] }],
    ['a parent that jumps', { layers: [still({ parentId: 'rig' }), rig(ahead)] }],
    [
      'a cut of the camera',
      { layers: [camera({ position: jump({ x: 4, y: 2, z: -20 }, { x: 9, y: 2, z: -9 }) }), card()] },
    ],
    [
      'a cut to another framing of the film that is followed',
      {
        layers: [
          still({ parentId: 'start', parentStabilized: true }),
          film('start', 0, jumpAt, staticProperty({ x: 0, y: 0 })),
          film('rest', jumpAt, 9, staticProperty({ x: 5, y: 0 })),
        ],
      },
    ],
    ['a cut of what carries the camera', { layers: [camera({}, { parentId: 'rig' }), card(), rig(ahead)] }],
    [
      'a layer that a formula puts elsewhere',
      { layers: [transformed(still(), { position: byFormula('[4, 2] : [9, 2]') })] },
    ],
    [
      'a cut to another place that the camera follows',
      { layers: [camera({ position: byFormula('[4, 2, -20] : thisComp.layer("rig").position') }), card(), otherPlace] },
    ],
    ['a jump in a nested composition', inGroup({}, [moved])],
    ['a jump in a composition drawn as part of this one', inGroup({ continuousRaster: true }, [moved])],
    ['a jump of such a composition', inGroup({ continuousRaster: true, motionBlur: true }, [still()], aside)],
  ])('is the only one that is seen: %s', (_name, { layers, group }) => {
    const comp = scene(16, 4, layers, blurred())
    const compositions = group ? [comp, group] : [comp]
    const at = (time: number) => alphas(drawFrame(engine, comp, { compositions, time }))
    expect(at(0)).toEqual(at(0.2))
    expect(at(jumpAt - 0.04)).toEqual(at(0.2))
    expect(at(jumpAt)).toEqual(at(0.6))
    expect(at(0.6).some((alpha) => alpha > 0)).toBe(true)
  })
})

describe('with motion blur, what moves on every other frame', () => {
  /** Shown for two frames each, from the left to the right. */
  const PLACES = [2, 6, 10]
  const twos = PLACES.map((x, index) => ({
    id: `${x}`,
    time: index * 0.08,
    value: { x, y: 2 },
    easing: 'hold' as const,
  }))
  const back = { id: 'back', time: 0.24, value: { x: 2, y: 2 }, easing: 'hold' as const }
  const glide = position.keyframes
  const modified = (keyframes: AnimatedProperty['keyframes'], ...modifiers: object[]) =>
    ({ value: { x: 2, y: 2 }, keyframes, modifiers }) as AnimatedProperty
  const frameDrop = { id: 'drop', type: 'framedrop', frameRate: staticProperty(12.5) }
  const posterize = { id: 'formula', type: 'formula', expression: 'posterizeTime(12.5); value' }
  const loop = { id: 'loop', type: 'loop', loopType: 'cycle' }

  /** Is another value from the frame at 0.08 s on. */
  const held = (before: number, then: number): AnimatedProperty<number> => ({
    value: before,
    keyframes: [before, then].map((value, index) => ({ id: `${value}`, time: index * 0.08, value, easing: 'hold' })),
  })

  it.each<[string, AnimatedProperty]>([
    ['by a loop of held keyframes', modified([...twos, back], loop)],
    ['by a formula that loops them', modified([...twos, back], { ...posterize, expression: 'loopOut("cycle")' })],
    ['by a frame drop', modified(glide, frameDrop)],
    ['by a formula', modified(glide, posterize)],
  ])('is seen in one place at a time: %s', (_name, speed) => {
    const sharp = (time: number) => draw([moving({}, speed)], {}, time)
    for (const frame of [1, 2, 3, 6, 7, 8, 10]) {
      const time = frame / 25
      expect(draw([moving({ motionBlur: true }, speed)], blurred({ shutterAngle: 180 }), time)).toEqual(sharp(time))
    }
    expect(sharp(0.32)).not.toEqual(sharp(0.28))
  })

  const counting = (settings: object) => {
    const label = textLayer({ width: 64, height: 32 }, '<n>', 30)
    const variable = { id: 'n', type: 'textvar', varName: 'n', ...settings } as unknown as Modifier
    if (label.props.type === 'text') label.props.text.content.modifiers = [variable]
    return label
  }
  const count = { value: 0, keyframes: position.keyframes.map((key, index) => ({ ...key, value: 999 * index })) }
  const decoding = effect('text-decode', { completion: 50, offset: 6, rate: 15, charset: 0 })

  it.each([
    ['a clock', counting({ mode: 'time', timeFormat: 'ss' })],
    ['a counter', counting({ mode: 'counter', counterValue: count })],
    ['a scrambled word', { ...textLayer({ width: 64, height: 32 }, 'word', 30), effects: [decoding] }],
  ])('shows one text at a time, not several over each other: %s', (_name, label) => {
    const at = (time: number, motionBlur: boolean) => {
      const comp = scene(64, 32, [{ ...label, motionBlur }], blurred({ shutterAngle: 180 }))
      return drawFrame(engine, comp, { time }).data.filter((_, index) => index % 4 === 3)
    }
    const largestChange = (a: Float32Array, b: Float32Array) =>
      Math.max(...a.map((alpha, index) => Math.abs(alpha - b[index]!)))
    expect(largestChange(at(1, true), at(1, false))).toBeLessThan(0.01)
    expect(largestChange(at(1, true), at(0.96, true))).toBeGreaterThan(0.5)
  })

  it('keeps to its frames in a slower composition that is drawn as part of this one', () => {
    const child = { ...scene(16, 4, [moving({ motionBlur: true })], blurred({ shutterAngle: 90 })), fps: 12.5 }
    const layers = [
      transformed(nested(size, child, { continuousRaster: true }), { position: staticProperty({ x: 8, y: 2 }) }),
    ]
    const comp = scene(16, 4, layers, blurred({ shutterAngle: 180 }))
    const at = (time: number) => alphas(drawFrame(engine, comp, { compositions: [comp, child], time }))
    expect(at(0.12)).toEqual(at(0.08))
    expect(at(0.16)).not.toEqual(at(0.12))
  })

  it.each<[string, Partial<Layer['transform']>]>([
    ['takes another pose', { rotation: held(0, 90) }],
    ['appears', { opacity: held(0, 100) }],
  ])('glides on with what carries it when it %s', (_name, changes) => {
    const carrier = transformed(centered('shape', size, { nullLayer: true }), {
      position: position as AnimatedProperty<Vector>,
    })
    const limb = transformed(box(size, { size: { x: 4, y: 4 }, color: white, motionBlur: true, parentId: 'carrier' }), {
      position: staticProperty({ x: 0, y: 0 }),
      ...changes,
    })
    expect(draw([limb, { ...carrier, id: 'carrier' }], blurred()).slice(0, 7)).toEqual([0, 64, 191, 255, 255, 191, 64])
  })

  it('glides evenly while it is held at another picture', () => {
    const child = scene(4, 4, [box({ width: 4, height: 4 }, { size: { x: 4, y: 4 }, color: white })])
    const layer = transformed(nested(size, child, { motionBlur: true }), {
      position: position as AnimatedProperty<Vector>,
    })
    const held = [0, 0.08].map((time) => ({ id: `${time}`, time, value: time, easing: 'hold' as const }))
    if (layer.props.type === 'precomp') layer.props.precomp.timeRemap = { value: 0, keyframes: held }
    const image = drawFrame(engine, scene(16, 4, [layer], blurred()), { compositions: [child], time: 0.08 })
    expect(alphas(image).slice(0, 7)).toEqual([0, 64, 191, 255, 255, 191, 64])
  })

  it('does not break the blur of what comes round evenly', () => {
    const turn = modified(
      [0, 360].map((value, index) => ({ id: `${index}`, time: index * 0.16, value, easing: 'linear' as const })),
      loop,
    )
    const wheel = transformed(box(size, { at: { x: 6, y: 0 }, size: { x: 4, y: 2 }, color: white, motionBlur: true }), {
      rotation: turn as AnimatedProperty<number>,
    })
    expect(draw([wheel], blurred({ shutterAngle: 180 }), 0.32)).toEqual(
      draw([wheel], blurred({ shutterAngle: 180 }), 0.48),
    )
  })
})

describe('time effects', () => {
  it('show a layer where it was before', () => {
    const ghosts = effect('ghosts', { echoTime: -320, numEchoes: 1, decay: 0.5 })
    expect(draw([moving({ effects: [ghosts] })], {}, 0.4)).toEqual([
      ...[0, 0, 128, 128, 128, 128, 0, 0],
      ...[0, 0, 255, 255, 255, 255, 0, 0],
    ])
  })

  it('hold a layer for several frames', () => {
    const held = moving({ effects: [effect('stutter', { frameRate: 5 })] })
    expect(draw([held], {}, 0.36)).toEqual(draw([moving()], {}, 0.2))
  })

  it('hold the first frame of a layer that begins between two steps', () => {
    const child = scene(16, 4, [moving()])
    const effects = [effect('stutter', { frameRate: 5 })]
    const layer = nested(size, child, { inPoint: 0.28, effects })
    // The adjustment layer holds what lies below it, which begins with it.
    const adjustment = box(size, { size: { x: 16, y: 4 }, color: white, adjustment: true, inPoint: 0.28, effects })
    for (const layers of [[layer], [adjustment, { ...layer, effects: [] }]]) {
      const comp = scene(16, 4, layers)
      const at = (time: number) => alphas(drawFrame(engine, comp, { compositions: [comp, child], time })).slice(0, 8)
      expect(at(0.36)).toEqual([255, 255, 255, 255, 0, 0, 0, 0])
      expect(at(0.44)).toEqual([0, 0, 0, 255, 255, 255, 255, 0])
    }
  })

  it('go on across a cut, with echoes of the earlier piece where it was', () => {
    const still = (x: number) => staticProperty<Vector>({ x, y: 2 })
    const pieces = (id: string, params: Record<string, number>, later?: AnimatedProperty) => [
      { ...moving({ cutGroup: 'cut', inPoint: 0.28, effects: [effect(id, params)] }, later), id: 'later' },
      moving({ cutGroup: 'cut', outPoint: 0.28, effects: [effect(id, params)] }),
    ]
    const echoed = { echoTime: -200, numEchoes: 1 }
    const [before, after] = [draw([moving()], {}, 0.08), draw([moving({}, still(13))])]
    expect(draw(pieces('ghosts', echoed, still(13)), {}, 0.28)).toEqual(before.map((alpha, x) => alpha || after[x]))
    // Also from before the whole layer began.
    const [first, later] = [draw([moving()], {}, 0), draw([moving({}, still(13))])]
    expect(draw(pieces('ghosts', { ...echoed, echoTime: -400 }, still(13)), {}, 0.28)).toEqual(
      first.map((alpha, x) => alpha || later[x]),
    )
    const held = { frameRate: 5 }
    expect(draw(pieces('stutter', held), {}, 0.32)).toEqual(draw([moving()], {}, 0.2))
  })

  it('hold or echo below an adjustment layer also what was there before a cut', () => {
    const part = (x: number, changes: Partial<Layer>) =>
      box(size, { at: { x, y: 0 }, size: { x: 2, y: 4 }, color: white, ...changes })
    const cut = [part(0, { outPoint: 0.28 }), part(4, { inPoint: 0.28 }), part(8, {})]
    const collapsed = (layers: Layer[]) => {
      const child = scene(16, 4, layers)
      return { layers: [nested(size, child, { continuousRaster: true })], child }
    }
    const shown = (layers: Layer[], child: Composition | undefined, time: number) => {
      const comp = scene(16, 4, layers)
      const image = drawFrame(engine, comp, { compositions: child ? [comp, child] : [comp], time })
      return [0, 4, 8].filter((x) => bytesAt(image, x, 1)[3] === 255)
    }
    const trials = [
      [effect('stutter', { frameRate: 5 }), { 0.24: [0, 8], 0.36: [0, 8], 0.44: [4, 8] }],
      [effect('ghosts', { echoTime: -80, numEchoes: 1 }), { 0.24: [0, 8], 0.32: [0, 4, 8], 0.44: [4, 8] }],
    ] as const
    for (const [timeEffect, expected] of trials) {
      const adjustment = box(size, { size: { x: 16, y: 4 }, color: white, adjustment: true, effects: [timeEffect] })
      const { layers: below, child } = collapsed(cut)
      const whole = collapsed([adjustment, ...cut])
      for (const [time, places] of Object.entries(expected)) {
        expect(shown([adjustment, ...cut], undefined, Number(time))).toEqual(places)
        expect(shown([adjustment, ...below], child, Number(time))).toEqual(places)
        expect(shown(whole.layers, whole.child, Number(time))).toEqual(places)
      }
    }
  })

  it('come with motion blur', () => {
    const ghosts = effect('ghosts', { echoTime: -320, numEchoes: 1 })
    const echoed = draw([moving({ effects: [ghosts], motionBlur: true })], blurred(), 0.4)
    expect(echoed).toEqual([0, 64, 191, 255, 255, 191, 64, 0, 0, 64, 191, 255, 255, 191, 64, 0])
  })
})
