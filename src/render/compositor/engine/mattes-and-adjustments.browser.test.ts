import { afterEach, describe, expect, it } from 'vitest'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { bytesAt, passBench } from '../../testing/pass-bench.ts'
import { box, drawFrame, nested, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from './create-engine-context.ts'
import { withTargets } from './engine-context.ts'
import type { EffectStack } from './engine-parts.ts'

const size = { width: 8, height: 8 }
const whole = { size: { x: 8, y: 8 } }
const left = { size: { x: 4, y: 8 } }
const white = { r: 1, g: 1, b: 1, a: 1 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const CLEAR = [0, 0, 0, 0]

const engine = createEngineContext(passBench().gl)
const parts = { ...engine.parts }
afterEach(() => void Object.assign(engine.parts, parts))

describe('a track matte', () => {
  const matte = (changes: object) => box(size, { ...left, color: white, id: 'matte', visible: false, ...changes })
  const matted = (changes: object = {}) => box(size, { ...whole, color: red, matteLayerId: 'matte', ...changes })

  it('lets a layer show where another one is, or where it is not', () => {
    const image = drawFrame(engine, scene(8, 8, [matte({}), matted()]))
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([[255, 0, 0, 255], CLEAR])
    const inverted = drawFrame(engine, scene(8, 8, [matte({ opacity: 20 }), matted({ matteInverted: true })]))
    expect([bytesAt(inverted, 1, 1), bytesAt(inverted, 6, 1)]).toEqual([
      [255, 0, 0, 204],
      [255, 0, 0, 255],
    ])
  })

  it('by luminance counts how bright the other one is', () => {
    const image = drawFrame(engine, scene(8, 8, [matte({ color: blue }), matted({ matteSource: 'luma' })]))
    expect(bytesAt(image, 1, 1)[3]).toBe(Math.round(0.0722 * 255))
  })

  it('that is missing hides the layer, unless it is inverted', () => {
    const image = drawFrame(engine, scene(8, 8, [matted()]))
    expect(bytesAt(image, 1, 1)).toEqual(CLEAR)
    const inverted = drawFrame(engine, scene(8, 8, [matted({ matteInverted: true })]))
    expect(bytesAt(inverted, 1, 1)).toEqual([255, 0, 0, 255])
  })

  it('goes on with the piece that was cut from it, also within a collapsed composition', () => {
    const pieces = [matte({ cutGroup: 'cut', outPoint: 1 }), matte({ id: 'later', cutGroup: 'cut', inPoint: 1 })]
    const child = scene(8, 8, [...pieces, matted()])
    const comp = scene(8, 8, [nested(size, child, { continuousRaster: true })])
    for (const shown of [child, comp]) {
      const image = drawFrame(engine, shown, { compositions: [comp, child], time: 2 })
      expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([[255, 0, 0, 255], CLEAR])
    }
  })

  it('that the layer was cut from hides it once it has ended, and is not the layer itself', () => {
    const before = matte({ cutGroup: 'cut', outPoint: 1, visible: true })
    const image = drawFrame(engine, scene(8, 8, [before, matted({ cutGroup: 'cut' })]), { time: 2 })
    expect(bytesAt(image, 1, 1)).toEqual(CLEAR)
  })

  it('has its own opacity, without that of collapsed compositions around', () => {
    const child = scene(8, 8, [matte({ opacity: 40 }), matted()])
    const layer = nested(size, child, { continuousRaster: true })
    layer.transform = { ...layer.transform, opacity: { value: 50, keyframes: [] } }
    const comp = scene(8, 8, [layer])
    const image = drawFrame(engine, comp, { compositions: [comp, child] })
    expect(bytesAt(image, 1, 1)).toEqual([255, 0, 0, 51])
  })

  it('belongs to its own copy of a collapsed composition', () => {
    const child = scene(8, 8, [matte({ ...whole }), matted()])
    const copyAt = (x: number) => {
      const layer = nested(size, child, { id: `copy-${x}`, continuousRaster: true })
      layer.transform = { ...layer.transform, position: { value: { x, y: 4 }, keyframes: [] } }
      return layer
    }
    const comp = scene(16, 8, [copyAt(4), copyAt(12)])
    const image = drawFrame(engine, comp, { compositions: [comp, child] })
    expect([bytesAt(image, 2, 2), bytesAt(image, 13, 2)]).toEqual([
      [255, 0, 0, 255],
      [255, 0, 0, 255],
    ])
  })

  it('can be a collapsed composition that is seen itself', () => {
    const child = scene(8, 8, [box(size, { ...left, color: white })])
    const shown = nested(size, child, { id: 'matte', continuousRaster: true })
    const comp = scene(8, 8, [matted(), shown])
    const image = drawFrame(engine, comp, { compositions: [comp, child] })
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([[255, 0, 0, 255], CLEAR])
  })
})

it('a composition that is drawn in the buffer of another one lands where its layer is', () => {
  const child = scene(4, 4, [box({ width: 4, height: 4 }, { size: { x: 2, y: 4 }, color: white })])
  const matte = nested(size, child, { id: 'matte', visible: false, continuousRaster: true })
  matte.transform = { ...matte.transform, scale: { value: { x: 200, y: 200 }, keyframes: [] } }
  const comp = scene(8, 8, [matte, box(size, { ...whole, color: red, matteLayerId: 'matte' })])
  const image = drawFrame(engine, comp, { compositions: [comp, child] })
  expect([bytesAt(image, 3, 7)[3], bytesAt(image, 4, 7)[3]]).toEqual([255, 0])
})

const INVERT_FRAG = `${PASS_HEAD_GLSL}
void main() {
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  outColor = vec4(1.0 - c.rgb, c.a);
}
`

/** Stands for any effect. */
const inverting: EffectStack = {
  run: (input) =>
    withTargets(engine, function* (own) {
      yield
      const output = own.next()
      const region = input.drawn
      engine.pass(output, 'test-invert', INVERT_FRAG, new Float32Array(32), [input.texture], { region })
      return output
    }),
  *renderSource() {
    yield
    return null
  },
}

describe('an adjustment layer', () => {
  const effect = (effectId: string, params = {}): EffectInstance => ({ id: effectId, effectId, enabled: true, params })
  const invert = effect('invert')
  const adjusting = (changes: object) =>
    box(size, { ...left, color: white, adjustment: true, effects: [invert], ...changes })

  it('changes what lies below it where it is, as far as it is opaque', () => {
    Object.assign(engine.parts, { effects: inverting })
    const below = box(size, { size: { x: 8, y: 4 }, color: red })
    const image = drawFrame(engine, scene(8, 8, [adjusting({ opacity: 40 }), below]))
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1), bytesAt(image, 1, 6)]).toEqual([
      [153, 102, 102, 255],
      [255, 0, 0, 255],
      CLEAR,
    ])
    const above = box(size, { ...whole, color: blue })
    const covered = drawFrame(engine, scene(8, 8, [above, adjusting({}), below]))
    expect(bytesAt(covered, 1, 1)).toEqual([0, 0, 255, 255])
  })

  it('with only masks changes nothing', () => {
    Object.assign(engine.parts, { effects: inverting })
    const comp = scene(8, 8, [adjusting({ effects: [effect('mask')] }), box(size, { ...whole, color: red })])
    expect(bytesAt(drawFrame(engine, comp), 1, 1)).toEqual([255, 0, 0, 255])
  })

  it('with echoes shows what lay below it at other times, mattes included', () => {
    const key = (id: string, time: number, x: number) => ({ id, time, value: { x, y: 4 }, easing: 'hold' as const })
    const moving = box(size, { ...whole, color: red, matteLayerId: 'matte' })
    moving.transform = {
      ...moving.transform,
      position: { value: { x: 4, y: 4 }, keyframes: [key('a', 0, 0), key('b', 1, 8)] },
    }
    const matte = box(size, { ...whole, color: white, id: 'matte', visible: false })
    const number = (value: number) => ({ value, keyframes: [] })
    const ghosts = effect('ghosts', { echoTime: number(-1000), numEchoes: number(1), decay: number(1) })
    const comp = scene(8, 8, [adjusting({ ...whole, effects: [ghosts] }), matte, moving])
    const image = drawFrame(engine, comp, { time: 1 })
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([
      [255, 0, 0, 255],
      [255, 0, 0, 255],
    ])
  })
})
