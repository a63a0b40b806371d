import { afterAll, describe, expect, it } from 'vitest'
import { boxOfReach, readsAnywhere } from '../../effects/shaders/pass-reach.ts'
import { effect, replacePasses } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const engine = createEngineContext(passBench().gl)

afterAll(
  replacePasses({
    // The mean of three neighbours, whose edge texels repeat.
    'gaussian-blur': [
      {
        reads: () => boxOfReach(1),
        main: `vec4 sum = vec4(0.0);
               for (float x = -1.0; x < 2.0; x++) sum += samplePremultiplied(uTex0, gl_FragCoord.xy + vec2(x, 0.0));
               fragColor = straight(sum / 3.0);`,
      },
    ],
    // Shows what lies five pixels further to the left.
    'lens-distortion': [
      { reads: () => boxOfReach(5), main: 'fragColor = sampleStraight(uTex0, gl_FragCoord.xy - vec2(5.0, 0.0));' },
    ],
    // Moves the layer, which may have been drawn elsewhere.
    'transform-fx': [
      {
        main: `vec2 source = U_COLOR1.z > 0.5 ? U_COLOR1.xy : U_M1.xy;
               fragColor = sampleStraight(uTex0, toLocal(gl_FragCoord.xy) - vec2(U_PARAMS0.x, 0.0) - source);`,
        slots: ({ position }) => ({ 20: (position as { x: number }).x }),
        reads: readsAnywhere,
        isNeutral: ({ position }) => (position as { x: number }).x === 0,
      },
    ],
  }),
)

const alphas = (image: Picture, y = 4) => Array.from({ length: image.width }, (_unused, x) => bytesAt(image, x, y)[3])

describe('a layer whose effects reach beyond the frame', () => {
  it('fades at the border of the frame as it does anywhere', () => {
    const layer = box(size, { size: { x: 8, y: 8 }, color: red, effects: [effect('gaussian-blur', { radius: 1 })] })
    expect(alphas(drawFrame(engine, scene(8, 8, [layer])))).toEqual([170, 255, 255, 255, 255, 255, 255, 170])
  })

  it('brings in what lies outside', () => {
    const outside = { at: { x: -4, y: 0 }, size: { x: 3, y: 8 }, color: red }
    const near = box(size, { ...outside, effects: [effect('lens-distortion')] })
    expect(alphas(drawFrame(engine, scene(8, 8, [near])))).toEqual([0, 255, 255, 255, 0, 0, 0, 0])
    const farAway = { ...outside, at: { x: -60, y: 0 } }
    const far = (x: number) => box(size, { ...farAway, effects: [effect('transform-fx', { position: { x, y: 0 } })] })
    expect(alphas(drawFrame(engine, scene(8, 8, [far(61)])))).toEqual([0, 255, 255, 255, 0, 0, 0, 0])
    expect(alphas(drawFrame(engine, scene(8, 8, [far(0)])))).toEqual([0, 0, 0, 0, 0, 0, 0, 0])
  })

  it('as an adjustment layer does the same to what lies below it', () => {
    const below = box(size, { at: { x: -3, y: 0 }, size: { x: 2, y: 8 }, color: red })
    const whole = { size: { x: 8, y: 8 }, color: red, adjustment: true }
    const adjustment = box(size, { ...whole, effects: [effect('lens-distortion')] })
    expect(alphas(drawFrame(engine, scene(8, 8, [adjustment, below])))).toEqual([0, 0, 255, 255, 0, 0, 0, 0])
    const far = box(size, { at: { x: -14, y: 0 }, size: { x: 2, y: 8 }, color: red })
    const moving = box(size, { ...whole, effects: [effect('transform-fx', { position: { x: 16, y: 0 } })] })
    expect(alphas(drawFrame(engine, scene(8, 8, [moving, far])))).toEqual([0, 0, 255, 255, 0, 0, 0, 0])
  })
})
