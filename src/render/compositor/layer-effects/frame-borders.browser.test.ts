import { expect, it } from 'vitest'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { largestDifference } from '../../testing/pass-bench.ts'
import { box, ramp, scene, textLayer, transformed } from '../../testing/scene-bench.ts'

const SIZE = { width: 160, height: 90 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

const motionBlur = { enabled: true, shutterAngle: 180, shutterPhase: 0, samples: 4 }

const draw = createFrameTrials()

const card = (x: number, y: number, changes: Partial<Layer>) =>
  box(SIZE, { at: { x, y }, size: { x: 64, y: 14 }, color: WHITE, ...changes })

const moved = effect('transform-fx', { position: { x: 60, y: 0 }, rotation: 20, scale: { x: 100, y: 100 } })
const matte = card(-50, 30, { id: 'matte', visible: false, effects: [moved] })

const adjusting = (...effects: EffectInstance[]) =>
  box(SIZE, { size: { x: SIZE.width, y: SIZE.height }, color: WHITE, adjustment: true, effects })
const smaller = adjusting(effect('transform-fx', { position: { x: 60, y: 0 }, scale: { x: 40, y: 40 } }))
const shine = effect('cc-light-sweep', { width: 900, edgeIntensity: 100, edgeThickness: 4 })
const blurred = card(-110, 30, { motionBlur: true })

it.each([
  ['an inverted fill', [card(-300, 30, { effects: [effect('fill', { invert: 1, color: WHITE })] })]],
  ['a strong glow', [card(48, 36, { effects: [effect('glow', { radius: 8, exposure: 9 })] })]],
  ['a matte', [card(20, 30, { matteLayerId: matte.id }), matte]],
  ['the edges that light finds in noise', [adjusting(effect('fractal-noise'), shine)]],
  ['what an adjustment below a title moves in', [textLayer(SIZE, 'A', 9), smaller, blurred]],
  [
    'what moves under an adjustment',
    [smaller, transformed(blurred, { position: ramp({ x: -110, y: 40 }, { x: 90, y: 40 }, 1) })],
  ],
])('the border of the frame changes nothing of %s', async (_name, layers) => {
  const frame = { comp: scene(SIZE.width, SIZE.height, layers, { motionBlur }), time: 0 }
  const image = await draw(frame)
  expect(Math.max(...image.data)).toBeGreaterThan(0)
  expect(largestDifference(image, await draw(frame, 'withRoom'))).toBeLessThanOrEqual(2)
})
