import { beforeAll, expect, it } from 'vitest'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { BlendMode, EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { passProgram } from '../../effects/shaders/pass-conventions.ts'
import { ProgramCache } from '../../gpu/program-cache.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { largestDifference, passBench } from '../../testing/pass-bench.ts'
import { box, centered, paintedImage, scene, transformed } from '../../testing/scene-bench.ts'
import { mixedProgram } from '../passes/composite-pass.ts'

const SIZE = { width: 64, height: 36 }
const draw = createFrameTrials()
const assets: Asset[] = []

beforeAll(async () => {
  for (const [hue, size] of [
    [20, SIZE],
    [200, SIZE],
    [90, { width: 30, height: 18 }],
  ] as const) {
    const photo = await paintedImage(`photo-${hue}`, size, (context) => {
      const gradient = context.createLinearGradient(0, 0, SIZE.width, SIZE.height)
      for (const stop of [0, 0.4, 1]) gradient.addColorStop(stop, `hsl(${hue + 200 * stop} 70% ${20 + 60 * stop}%)`)
      context.fillStyle = gradient
      context.fillRect(0, 0, SIZE.width, SIZE.height)
      context.fillStyle = '#fff'
      context.fillRect(8, 20, 30, 9)
    })
    assets.push(photo)
  }
})

const number = <Value extends number | Vec2>(value: Value) => ({ value, keyframes: [] })
const photo = (index: number, opacity = 100): Layer =>
  transformed(centered('image', SIZE, { assetId: assets[index]!.id }), { opacity: number(opacity) })

const BELOW: Readonly<Record<string, () => Layer[]>> = {
  'a photo': () => [photo(0)],
  'two photos that fade': () => [photo(1, 40), photo(0)],
  'a small photo': () => [photo(2)],
  'a photo beyond the border': () => [transformed(photo(0), { position: number({ x: 20, y: 18 }) })],
  'a photo under a box': () => [box(SIZE, { at: { x: 9, y: 5 }, size: { x: 20, y: 20 }, color: RED }), photo(0)],
  'a solid under a box': () => [
    box(SIZE, { at: { x: 9, y: 5 }, size: { x: 20, y: 20 }, color: RED }),
    box(SIZE, { size: { x: SIZE.width, y: SIZE.height }, color: { r: 0.2, g: 0.3, b: 0.1, a: 1 } }),
  ],
  'a box alone': () => [box(SIZE, { at: { x: 9, y: 5 }, size: { x: 20, y: 20 }, color: RED })],
}
const RED = { r: 0.9, g: 0.2, b: 0.1, a: 1 }

const effect = (effectId: string, params: Record<string, number> = {}): EffectInstance => ({
  id: effectId,
  effectId,
  enabled: true,
  params: Object.fromEntries(Object.entries(params).map(([name, value]) => [name, number(value)])),
})
const EFFECTS: readonly EffectInstance[][] = [
  [effect('gaussian-blur', { radius: 6, repeatEdge: 1 })],
  [effect('gaussian-blur', { radius: 6 })],
  [effect('exposure', { exposure: 1 })],
  [effect('invert'), effect('transform-fx', { rotation: 20 })],
  [effect('transform-fx', { rotation: 20 })],
]
const AREAS = [
  { size: { x: SIZE.width, y: SIZE.height } },
  { at: { x: 20, y: 6 }, size: { x: 30.5, y: 20 }, cornerRadius: 4 },
]

it.each(Object.keys(BELOW))('an adjustment of %s looks the same in one pass as in two', async (below) => {
  const differences: Record<string, number> = {}
  for (const effects of EFFECTS) {
    for (const [index, area] of AREAS.entries()) {
      for (const blendMode of ['normal', 'add', 'color', 'dissolve'] satisfies BlendMode[]) {
        const adjusting = box(SIZE, { ...area, color: RED, opacity: 60, adjustment: true, effects, blendMode })
        // What lies above needs targets of its own.
        const above = { ...photo(2, 50), blendMode: 'screen' } as const
        const comp = scene(SIZE.width, SIZE.height, [above, adjusting, ...BELOW[below]!()])
        const frame = { comp, time: 0, assets }
        const difference = largestDifference(await draw(frame), await draw(frame, 'withoutShortcuts'))
        if (difference > 1)
          differences[[...effects.map((used) => used.effectId), index, blendMode].join(' ')] = difference
      }
    }
  }
  expect(differences).toEqual({})
})

it('a photo with effects looks the same whether it is copied before or not', async () => {
  for (const effects of [...EFFECTS, [effect('gaussian-blur', { radius: 0 })]]) {
    for (const index of [0, 2]) {
      const frame = { comp: scene(SIZE.width, SIZE.height, [{ ...photo(index), effects }]), time: 0, assets }
      const difference = largestDifference(await draw(frame), await draw(frame, 'withoutShortcuts'))
      expect([effects[0]!.effectId, index, difference <= 1]).toEqual([effects[0]!.effectId, index, true])
    }
  }
})

it('every effect can end with the mix of an adjustment', () => {
  const programs = new ProgramCache(passBench().gl)
  for (const { passes } of EffectRegistry.values()) {
    const last = passes.at(-1)
    if (!last || last.blendCode) continue
    const kind = { mode: 'color', hasCoverage: true, isFloat: false, isOpaque: false } as const
    const { key, glsl } = mixedProgram(passProgram(last, false), kind)
    expect(() => programs.get(key, glsl)).not.toThrow()
  }
  programs.destroy()
})
