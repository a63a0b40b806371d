import { beforeAll, describe, expect, it } from 'vitest'
import {
  evaluationStatus,
  setAudioAnalysis,
  setEvaluationAssets,
} from '../../../document/evaluation/evaluation-context.ts'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer, ShapeProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { Paint, PathValue, PropertyValue } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { buildParticleColliders, colliderPolylines } from './colliders.ts'
import { emitterDependencySignature } from './dependency-signature.ts'
import { earlierEmitters } from './earlier-emitters.ts'
import { buildEmitterSource, emitterSourcePath } from './emitter-source.ts'
import { ParticleWaitError } from './particle-types.ts'

beforeAll(installEffectCatalogue)

const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const emitter = (params: Record<string, PropertyValue> = {}) => effect('particle-emitter', params)

/** A red rectangle of 100 by 40 in the middle of a composition of 400 by 200. */
function shape(id: string, changes: Partial<Layer> = {}, members: Partial<ShapeProps> = {}): Layer {
  const comp = createComposition({ width: 400, height: 200, duration: 4, fps: 25 })
  const layer = createLayer('shape', comp, { shapeSize: { x: 100, y: 40 }, defaultFill: red, defaultStrokeWidth: 0 })
  if (layer.props.type !== 'shape') throw new TypeError(layer.type)
  const props = { type: 'shape' as const, shape: { ...layer.props.shape, kind: 'rectangle' as const, ...members } }
  return { ...layer, id, name: id, inPoint: 0, outPoint: 4, props, ...changes }
}

const comp = (...layers: Layer[]): Composition => ({
  ...createComposition({ width: 400, height: 200, duration: 4, fps: 25 }),
  layers,
})

function placed(layer: Layer, position: { x: number; y: number; z?: number }, scale = { x: 100, y: 100 }): Layer {
  const transform = { ...layer.transform, position: staticProperty(position), scale: staticProperty(scale) }
  return { ...layer, transform }
}

const polygon = (...points: [x: number, y: number][]): PathValue => ({
  closed: true,
  vertices: points.map(([x, y]) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })),
})

const sourceOf = (layer: Layer, others: Layer[] = []) =>
  buildEmitterSource(comp(layer, ...others), layer, 'particle-emitter', 0)

describe('an emitter', () => {
  const layer = shape('emitter', { effects: [emitter({ rate: 7 })] })

  it('emits from all along its outline, outwards', () => {
    const source = sourceOf(placed(layer, { x: 200, y: 100 }))
    expect(source.params).toMatchObject({ rate: 7, lifetime: 60 })
    for (let u = 0; u < 1; u += 0.01) {
      const { x, y, nx, ny, color } = source.pointAt(u)!
      expect(color).toEqual(red)
      expect(Math.max(Math.abs(x - 200) - 50, Math.abs(y - 100) - 20)).toBeCloseTo(0)
      expect((x - 200) * nx! + (y - 100) * ny!).toBeGreaterThan(19)
    }
  })

  it('emits from a circle in all directions, not in that of straight pieces', () => {
    const members = { kind: 'ellipse' as const, size: staticProperty({ x: 80, y: 80 }) }
    const source = sourceOf(placed(shape('emitter', { effects: [emitter()] }, members), { x: 200, y: 100 }))
    for (let u = 0.001; u < 1; u += 0.013) {
      const { x, y, nx, ny, tx, ty } = source.pointAt(u)!
      const away = Math.atan2(y - 100, x - 200)
      expect(Math.sin(Math.atan2(ny!, nx!) - away)).toBeCloseTo(0, 2)
      expect(Math.cos(Math.atan2(ty, tx) - away)).toBeCloseTo(0, 2)
    }
  })

  it('has its outside outside whatever way it is drawn or mirrored', () => {
    const corners: [number, number][] = [
      [-50, -20],
      [50, -20],
      [50, 20],
      [-50, 20],
    ]
    for (const points of [corners, corners.toReversed()]) {
      for (const x of [100, -100]) {
        const members = { kind: 'path' as const, path: staticProperty(polygon(...points)) }
        const drawn = placed(shape('emitter', { effects: [emitter()] }, members), { x: 0, y: 0 }, { x, y: 100 })
        const source = sourceOf(drawn)
        for (const u of [0.1, 0.4, 0.6, 0.9]) {
          const point = source.pointAt(u)!
          expect(point.x * point.nx! + point.y * point.ny!).toBeGreaterThan(19)
        }
      }
    }
  })

  it('fills its shape without the holes', () => {
    const ring = {
      ...polygon([-50, -50], [50, -50], [50, 50], [-50, 50]),
      subpaths: [polygon([-9, -9], [9, -9], [0, 9])],
    }
    const members = { kind: 'path' as const, path: staticProperty(ring) }
    const source = sourceOf(placed(shape('emitter', { effects: [emitter()] }, members), { x: 200, y: 100 }))
    expect(source.fillPointAt!(0.5, 0.5)).toBeNull()
    expect(source.fillPointAt!(0.5, 0.5, false)).toMatchObject({ x: 200, y: 100, tx: 0, ty: -1 })
    expect(source.fillPointAt!(1, 0.5, false)).toMatchObject({ x: 250, y: 100, tx: 1, ty: 0 })
    expect(source.fillPointAt!(0.1, 0.1)).toMatchObject({ x: 160, y: 60 })
  })

  it('is coloured as it is painted', () => {
    const ramp: Paint = {
      type: 'path',
      stops: [
        { pos: 0, color: red },
        { pos: 1, color: blue },
      ],
    }
    const stroked = (strokeWidth: number, offset = 0) =>
      sourceOf(
        shape(
          'emitter',
          { effects: [emitter()] },
          { strokeWidth: staticProperty(strokeWidth), strokePaint: ramp, gradientOffset: staticProperty(offset) },
        ),
      ).pointAt(0)!.color
    expect(stroked(0.005)).toEqual(red)
    expect(stroked(2)).toEqual(red)
    expect(stroked(2, 90)).toEqual({ r: 0.25, g: 0, b: 0.75, a: 1 })
    const across: Paint = { type: 'linear', start: { x: 0, y: 0 }, end: { x: 1, y: 0 }, stops: ramp.stops! }
    const filled = sourceOf(shape('emitter', { effects: [emitter()] }, { fillPaint: across }))
    expect(filled.fillPointAt!(0.25, 0.5)!.color).toEqual({ r: 0.75, g: 0, b: 0.25, a: 1 })
    const triangle = { kind: 'polygon' as const, points: staticProperty(3), size: staticProperty({ x: 80, y: 80 }) }
    const down = { ...across, end: { x: 0, y: 1 } }
    const foot = sourceOf(shape('emitter', { effects: [emitter()] }, { ...triangle, fillPaint: down }))
    expect(foot.fillPointAt!(0.5, 1, false)!.color.b).toBeCloseTo(0.75)
  })

  it('sees the path effects that come before it', () => {
    const grow = effect('offset-path', { amount: 10 })
    const width = (effects: Layer['effects']) => {
      const own = shape('emitter', { effects })
      const path = emitterSourcePath(comp(own), evaluateLayerRenderState(comp(own), own, 0), 'particle-emitter')!
      return Math.max(...path.vertices.map(({ p }) => p.x))
    }
    expect([width([grow, emitter()]), width([emitter(), grow])]).toEqual([60, 50])
  })

  it('waits for the audio that moves it', () => {
    const sound = { ...createLayer('audio', comp(), { assetId: 'sound' }), id: 'sound', inPoint: 0, outPoint: 4 }
    const level = { id: 'm', type: 'audio', additive: false, layerId: 'sound', freqLow: 20, freqHigh: 200 }
    const one = staticProperty(1)
    const modifiers = [
      { ...level, multiplier: one, multiplierY: one, averageTime: one },
    ] as AnimatedProperty['modifiers']
    const rate: AnimatedProperty = { value: 5, keyframes: [], ...(modifiers && { modifiers }) }
    const own = shape('emitter', { effects: [{ ...emitter(), params: { rate } }] })
    let isBandReady = false
    setAudioAnalysis({ averagedBandLevel: () => 0.5, isBandReady: () => isBandReady })
    setEvaluationAssets([{ id: 'sound', name: 'sound', type: 'audio' }])
    try {
      for (const withOutline of [true, false]) {
        const build = () => buildEmitterSource(comp(own, sound), own, 'particle-emitter', 0, withOutline)
        isBandReady = false
        expect(build).toThrow(ParticleWaitError)
        expect(evaluationStatus.pendingAudio).toBe(true)
        isBandReady = true
        expect(build().params['rate']).toBe(5.5)
      }
    } finally {
      evaluationStatus.pendingAudio = false
      setAudioAnalysis(null)
      setEvaluationAssets(undefined)
    }
  })
})

describe('obstacles', () => {
  const wall = placed(shape('wall', { inPoint: 1, outPoint: 2 }), { x: 100, y: 100 })

  it('are where their layers are, as long as these are active', () => {
    const collidersAt = (time: number) => colliderPolylines(comp(wall), wall, ['wall', 'nothing'], time)
    expect(collidersAt(0)).toEqual([])
    expect(collidersAt(1)).toMatchObject([
      { id: 'wall:0', closed: true, outlineOnly: false, minX: 50, minY: 80, maxX: 150, maxY: 120 },
    ])
    expect(collidersAt(2)).toEqual([])
  })

  it('in space are where the camera shows them', () => {
    // Twice as far away as the plane on which a unit covers a pixel.
    const far = (z: number) => ({ ...placed(wall, { x: 200, y: 100, z }), threeD: true })
    const [{ minX, maxX } = { minX: 0, maxX: 0 }] = colliderPolylines(comp(far(0)), wall, ['wall'], 1)
    const [smaller] = colliderPolylines(comp(far(1e4)), wall, ['wall'], 1)
    expect([minX, maxX]).toEqual([150, 250])
    expect(smaller!.maxX - smaller!.minX).toBeLessThan(20)
    expect((smaller!.maxX + smaller!.minX) / 2).toBeCloseTo(200)
  })

  it('are laid onto the plane of an emitter in space', () => {
    const flat = placed(shape('wall'), { x: 200, y: 100 })
    const params = { collisionLayer: 'wall', emitterCollision: 1 }
    const own = {
      ...placed(shape('emitter', { effects: [emitter(params)] }), { x: 200, y: 100, z: 1e4 }),
      threeD: true,
    }
    const [obstacle, outline] = buildParticleColliders(comp(own, flat), own, 'particle-emitter')!(0)
    expect(outline).toMatchObject({ id: 'emitter:0', outlineOnly: true, minX: 150, maxX: 250 })
    // What the camera shows as large as the wall is many times as large out there.
    expect(obstacle!.maxX - obstacle!.minX).toBeGreaterThan(1000)
    expect(buildParticleColliders(comp(own), shape('a', { effects: [emitter()] }), 'particle-emitter')).toBeNull()
  })
})

describe('what a simulation depends on', () => {
  const params = { rate: 5, collisionLayer: 'wall', colorMode: 1, size: 5 }
  const own = shape('emitter', { effects: [emitter(params)], parentId: 'parent' })
  const all = { emitter: own, wall: shape('wall'), parent: shape('parent'), other: shape('other') }
  type Changes = Partial<Record<keyof typeof all, (layer: Layer) => Layer>>

  function signature(changes: Changes = {}, settings: Partial<Composition> = {}): string {
    const layers = Object.entries(all).map(([id, layer]) => changes[id as keyof typeof all]?.(layer) ?? layer)
    return emitterDependencySignature({ ...comp(...layers), ...settings }, layers[0]!, 'particle-emitter')
  }

  const withParam = (id: string, value: PropertyValue) => (layer: Layer) => ({
    ...layer,
    effects: layer.effects.map((one) => ({ ...one, params: { ...one.params, [id]: staticProperty(value) } })),
  })
  const moved = (layer: Layer) => placed(layer, { x: 1, y: 2 })
  const faded = (layer: Layer) => ({ ...layer, transform: { ...layer.transform, opacity: staticProperty(50) } })
  const blurred = (layer: Layer) => ({ ...layer, effects: [...layer.effects, effect('gaussian-blur')] })
  const recolored = (layer: Layer) => shape(layer.id, {}, { fill: staticProperty(blue) })
  const resized = (layer: Layer) => shape(layer.id, {}, { size: staticProperty({ x: 9, y: 9 }) })
  const collide = withParam('selfCollision', 1)

  it.each<[string, Changes, Partial<Composition>?]>([
    ['the look of particles', { emitter: (layer) => withParam('size', 9)(withParam('colorMode', 2)(layer)) }],
    ['names and locks', { emitter: (layer) => ({ ...layer, name: 'New', locked: true }), wall: faded }],
    ['later effects', { emitter: blurred }],
    ['the colour of obstacles', { wall: recolored }],
    ['the form of a parent', { parent: resized }],
    ['other layers', { other: moved }],
    ['the background', {}, { bgColor: red }],
  ])('is not %s', (_what, changes, settings) => {
    expect(signature(changes, settings)).toBe(signature())
  })

  it.each<[string, Changes, Partial<Composition>?]>([
    ['the rate', { emitter: withParam('rate', 6) }],
    ['the place of the emitter', { emitter: moved }],
    ['the place of its parent', { parent: moved }],
    ['the form of obstacles', { wall: resized }],
    ['the frame rate', {}, { fps: 30 }],
  ])('is %s', (_what, changes, settings) => {
    expect(signature(changes, settings)).not.toBe(signature())
  })

  it('is where the camera shows layers in space, but not what it has in focus', () => {
    const inSpace = (layer: Layer) => ({ ...layer, threeD: true })
    const camera = (zoom: number, fStop: number) => (): Layer => {
      const made = createLayer('camera', createComposition())
      if (made.props.type !== 'camera') throw new TypeError(made.type)
      const lens = { zoom: staticProperty(zoom), fStop: staticProperty(fStop), focusLayerId: 'other' }
      return { ...made, id: 'parent', props: { type: 'camera', camera: { ...made.props.camera, ...lens } } }
    }
    const seen = (zoom: number, fStop: number, other: (layer: Layer) => Layer) =>
      signature({ emitter: inSpace, parent: camera(zoom, fStop), other })
    const before = seen(500, 2, faded)
    expect(seen(500, 8, recolored)).toBe(before)
    expect(seen(600, 2, faded)).not.toBe(before)
  })

  it('is the size of particles that collide with each other', () => {
    const small = signature({ emitter: collide })
    expect(signature({ emitter: (layer) => withParam('size', 9)(collide(layer)) })).not.toBe(small)
  })

  const modified = (modifier: object) => (layer: Layer) => {
    const rate = { value: 5, keyframes: [], modifiers: [modifier] } as never
    return { ...layer, effects: layer.effects.map((one) => ({ ...one, params: { ...one.params, rate } })) }
  }

  it('is what links and formulas read', () => {
    const link = modified({ id: 'm', type: 'parent', source: { layerId: 'other', path: 'transform.opacity' } })
    const formula = modified({ id: 'm', type: 'formula', expression: 'thisComp.layer("other").opacity' })
    for (const linked of [link, formula]) {
      expect(signature({ emitter: linked, other: faded })).not.toBe(signature({ emitter: linked }))
    }
    const follower = modified({ id: 'm', type: 'formula', expression: 'thisComp.activeCamera.position[0]' })
    const camera = (): Layer => ({ ...createLayer('camera', createComposition()), id: 'other' })
    const following = (other: () => Layer) => signature({ emitter: follower, other })
    expect(following(() => moved(camera()))).not.toBe(following(camera))
  })

  it('is the pieces that the layers within a hull were cut into', () => {
    const hull = (layer: Layer): Layer => {
      const made = createLayer('convexHull', createComposition())
      if (made.props.type !== 'convexHull') throw new TypeError(made.type)
      const props = { ...made.props, shape: { ...made.props.shape, layerIds: ['other'] } }
      return { ...made, id: layer.id, effects: layer.effects, props }
    }
    const piece = (change: (layer: Layer) => Layer) => (layer: Layer) => ({ ...change(layer), cutGroup: 'cut' })
    const same = (layer: Layer) => layer
    const changes = { emitter: hull, other: piece(same), parent: piece(same) }
    expect(signature({ ...changes, parent: piece(moved) })).not.toBe(signature(changes))
  })

  it('is the piece before a cut, whose particles live on', () => {
    const later = (layer: Layer): Layer => ({ ...layer, inPoint: 1, cutGroup: 'cut' })
    const earlier = (rate: number) => (layer: Layer) => {
      return { ...layer, inPoint: 0, cutGroup: 'cut', effects: [effect('particle-emitter', { rate })] }
    }
    const changes = { emitter: later, other: earlier(5) }
    expect(signature({ ...changes, other: earlier(6) })).not.toBe(signature(changes))
  })

  it('is no piece before a cut that nothing was changed at', () => {
    const earlier = shape('earlier', { outPoint: 2, cutGroup: 'cut', effects: [emitter()] })
    const pieceBefore = (params: Record<string, PropertyValue>) => {
      const later: Layer = { ...earlier, id: 'later', inPoint: 2, outPoint: 4, effects: [emitter(params)] }
      return earlierEmitters(comp(later, earlier), later, 'particle-emitter').map(({ layer }) => layer)
    }
    expect(pieceBefore({ preRoll: 2 })).toEqual([])
    expect(pieceBefore({ preRoll: 2, speed: 9 })).toEqual([earlier])
  })

  it('is how long the layers last that a line joins', () => {
    const line = (layer: Layer): Layer => {
      const made = createLayer('connector', createComposition())
      if (made.props.type !== 'connector') throw new TypeError(made.type)
      const props = { ...made.props, shape: { ...made.props.shape, layerIds: ['other', 'wall'] } }
      return { ...made, id: layer.id, effects: layer.effects, props }
    }
    const shorter = (layer: Layer) => ({ ...layer, outPoint: 2 })
    expect(signature({ emitter: line, other: shorter })).not.toBe(signature({ emitter: line }))
  })

  it('is the sound that is heard: its file, and the pieces that it was cut into', () => {
    const sound = createLayer('audio', createComposition(), { assetId: 'song' })
    const piece = (id: string, inPoint: number) => () => ({ ...sound, id, inPoint, cutGroup: 'cut' })
    const follower = modified({ id: 'm', type: 'audio', layerId: 'other' })
    const heard = (objectUrl: string, inPoint: number) => {
      setEvaluationAssets([{ id: 'song', name: 'Song', type: 'audio', objectUrl }])
      return signature({ emitter: follower, other: piece('other', 0), parent: piece('parent', inPoint) })
    }
    const before = heard('blob:song', 1)
    expect(heard('blob:song', 1)).toBe(before)
    expect(heard('blob:cover', 1)).not.toBe(before)
    expect(heard('blob:song', 2)).not.toBe(before)
    setEvaluationAssets(undefined)
  })
})
