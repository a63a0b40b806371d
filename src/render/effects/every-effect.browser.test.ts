import { beforeAll, describe, expect, it } from 'vitest'
import { createLayer, staticProperty, vec2 } from '../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { createFrameTrials, type TrialFrame } from '../testing/frame-trials.ts'
import { differentPixels, type Picture } from '../testing/pass-bench.ts'
import { box, nested, scene } from '../testing/scene-bench.ts'
import { TELLING_EFFECTS, tellingEffect } from '../testing/telling-settings.ts'

const SIZE = { width: 480, height: 270 }
/** Smaller than the composition, as previews are. */
const FRAME = { width: 240, time: 1.1 }
/** A composition that shows it, even hidden, has float frames. */
const EXR: Asset = { id: 'light', name: 'light.exr', type: 'image', hdr: { format: 'exr' } }

const color = (r: number, g: number, b: number, a = 1) => ({ r, g, b, a })

/** Patches of all hues and greys, some of them half transparent, with nothing around them. */
const patches = scene(
  SIZE.width,
  SIZE.height,
  Array.from({ length: 60 }, (_unused, i) => {
    const wave = (shift: number) => 0.5 + 0.45 * Math.sin(i * 1.3 + shift)
    const at = { x: 50 + (i % 10) * 38, y: 40 + Math.floor(i / 10) * 32 }
    const fill = i % 7 === 0 ? color(i / 60, i / 60, i / 60) : color(wave(0), wave(2.1), wave(4.2), i % 5 ? 1 : 0.6)
    return box(SIZE, { at, size: { x: 38, y: 32 }, color: i === 33 ? color(0.1, 0.75, 0.2) : fill })
  }),
)

function moving(layer: Layer): Layer {
  const keyAt = (time: number, value: Vec2) => ({ id: `k${time}`, time, value, easing: 'linear' as const })
  const position = { ...layer.transform.position, keyframes: [keyAt(0, vec2(120, 90)), keyAt(2, vec2(360, 180))] }
  return { ...layer, transform: { ...layer.transform, position } }
}

function subjectOf(category: string): Layer {
  const comp = scene(SIZE.width, SIZE.height, [])
  if (category === 'Paths') {
    const size = { shapeSize: vec2(260, 200), defaultFill: color(1, 0.5, 0) }
    return createLayer('shape', comp, { shapeKind: 'star', ...size })
  }
  if (category === 'Text') {
    const text = createLayer('text', comp, { defaultTextStyle: { fontSize: 60 }, defaultFill: color(1, 0.5, 0) })
    if (text.props.type === 'text') text.props.text.content = staticProperty('Quick fox')
    return text
  }
  const layer = nested(SIZE, patches)
  layer.transform.scale = staticProperty(vec2(70))
  layer.transform.position = staticProperty(vec2(100, 60))
  return category === 'Time' ? moving(layer) : layer
}

function guide(comp: Composition): Layer {
  const layer = createLayer('shape', comp, { shapeKind: 'path' })
  if (layer.props.type !== 'shape') throw new TypeError(layer.type)
  const vertices = [-150, 150].map((x) => ({ p: vec2(x, x / 3), in: vec2(0, -60), out: vec2(0, 60) }))
  const shape = { ...layer.props.shape, path: staticProperty({ closed: false, vertices }) }
  const transform = { ...layer.transform, anchor: staticProperty(vec2(0)), position: staticProperty(vec2(240, 135)) }
  return { ...layer, id: 'path', transform, props: { ...layer.props, shape } }
}

const draw = createFrameTrials()

function frameWith(category: string, effects: EffectInstance[], isFloat: boolean): TrialFrame {
  const comp = scene(SIZE.width, SIZE.height, [])
  const map = box(SIZE, { at: vec2(120, 70), size: vec2(200, 100), color: color(1, 0.9, 0.3), id: 'map' })
  const others = [map, guide(comp), ...(isFloat ? [createLayer('image', comp, { assetId: EXR.id })] : [])]
  comp.layers = [
    { ...subjectOf(category), effects, inPoint: 0, outPoint: 10 },
    ...others.map((layer) => ({ ...layer, visible: false, inPoint: 0, outPoint: 10 })),
  ]
  return { comp, ...FRAME, compositions: [comp, patches], assets: [EXR] }
}

describe.each([
  ['standard', false],
  ['float', true],
])('in %s frames', (_name, isFloat) => {
  const plain = new Map<string, Picture>()
  beforeAll(async () => {
    for (const category of new Set(TELLING_EFFECTS.map((effect) => effect.category))) {
      plain.set(category, await draw(frameWith(category, [], isFloat)))
    }
  })

  it.each(TELLING_EFFECTS.map((effect) => [effect.id, effect] as const))(
    '%s changes the picture, and the border of the frame nothing of that',
    async (_id, effect) => {
      const frame = frameWith(effect.category, [tellingEffect(effect)], isFloat)
      const image = await draw(frame)
      expect(differentPixels(image, plain.get(effect.category)!, 5)).toBeGreaterThan(60)
      // The motion that temporal blur finds isn't exact.
      const tolerance = effect.id === 'temporal-blur' ? 40 : 6
      // Single pixels may fall on the other side of a hard step.
      expect(differentPixels(image, await draw(frame, 'withRoom'), tolerance)).toBeLessThan(10)
    },
  )
})
