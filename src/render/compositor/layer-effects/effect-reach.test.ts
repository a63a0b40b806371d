import { describe, expect, it } from 'vitest'
import { invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, growBounds, mapBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { shownThroughEffects } from './effect-reach.ts'

installEffectCatalogue()

const content: Bounds = { minX: 100, minY: 200, maxX: 200, maxY: 250 }
const visible: Bounds = { minX: 0, minY: 0, maxX: 640, maxY: 360 }
/** The layer's origin in the middle of its content. */
const placed: Affine2D = [1, 0, 0, 1, 150, 225]
const effect = (effectId: string, params: EvaluatedParams = {}) => ({ effectId, instanceId: effectId, params })

function through(effects: EvaluatedEffect[], { matrix = placed, ends = visible } = {}): Bounds {
  const local = mapBounds(invertAffine2D(matrix)!, content)
  return shownThroughEffects(content, { matrix, scale: 1, content: local, effects }, ends)
}

function grown(effectId: string, params: EvaluatedParams, matrix = placed): number[] {
  const { minX, minY, maxX, maxY } = through([effect(effectId, params)], { matrix })
  return [content.minX - minX, content.minY - minY, maxX - content.maxX, maxY - content.maxY].map(
    (value) => Math.round(value * 100) / 100,
  )
}

describe('how far an effect carries a layer beyond its content', () => {
  it.each<[string, EvaluatedParams, number[]]>([
    ['invert', {}, [0, 0, 0, 0]],
    ['gaussian-blur', { radius: 10 }, [15, 15, 15, 15]],
    ['gaussian-blur', { radius: 10, repeatEdge: 1 }, [0, 0, 0, 0]],
    ['directional-blur', { length: 10, direction: 90 }, [15, 0, 15, 0]],
    ['fast-box-blur', { radius: 24, dimensions: 2 }, [0, 48, 0, 48]],
    ['channel-blur', { redBlur: 20, alphaBlur: 10 }, [30, 30, 30, 30]],
    ['glow', { radius: 10 }, [100, 200, 320, 110]],
    ['drop-shadow', { direction: 90, distance: 20, softness: 8 }, [10, 10, 30, 10]],
    ['fill', {}, [0, 0, 0, 0]],
    ['fill', { invert: 1 }, [100, 200, 440, 110]],
    ['minimax', { radius: 20, direction: 1 }, [20, 0, 20, 0]],
    ['pixelize', { size: 8 }, [8, 8, 8, 8]],
    ['sand', { size: 10, shapeSize: 100, randPosition: { x: 300, y: 0 } }, [50, 50, 50, 50]],
    ['wrap', { offset: { x: 50, y: 0 } }, [0, 0, 0, 0]],
    ['cc-scale-wipe', { completion: 10 }, [100, 200, 440, 110]],
    ['cc-scale-wipe', {}, [0, 0, 0, 0]],
    ['transform-fx', { position: { x: 30, y: 0 } }, [0, 0, 30, 0]],
    ['transform-fx', { rotation: 90 }, [0, 25, 0, 25]],
    ['radial-blur', { type: 1, amount: 50 }, [50, 25, 50, 25]],
    ['radial-blur', { amount: 360 }, [5.9, 30.9, 5.9, 30.9]],
    ['mirror', { center: { x: 50, y: 0 } }, [0, 0, 100, 0]],
    ['warp', { style: 3, bend: 50 }, [0, 12.5, 0, 0]],
    ['corner-pin', { upperLeft: { x: -10, y: 0 }, lowerRight: { x: 20, y: 30 } }, [10, 0, 20, 30]],
    ['polar-coords', { interpolation: 50 }, [100, 200, 440, 110]],
  ])('%s %o', (effectId, params, expected) => {
    expect(grown(effectId, params)).toEqual(expected)
  })

  it('is counted in the layer, for effects that are part of it', () => {
    expect(grown('ripple', { height: 10, conversion: 0 }, [2, 0, 0, 1, 150, 225])).toEqual([20, 10, 20, 10])
  })

  it('adds up, and keeps what lies between', () => {
    const blur = effect('gaussian-blur', { radius: 10 })
    expect(through([blur, blur])).toEqual(growBounds(content, 30, 30))
    const back = effect('transform-fx', { position: { x: -500, y: 0 } })
    const away = effect('transform-fx', { position: { x: 500, y: 0 } })
    expect(through([away, back]).maxX).toBe(700)
    expect(through([blur, effect('fractal-noise')])).toEqual(growBounds(content, 15, 15))
  })

  it('bends a layer round a full circle', () => {
    const { minX, maxX, minY, maxY } = through([effect('bend', { bend: 90 })], { ends: content })
    expect([minX <= 100, maxX >= 200, minY <= 200, maxY >= 250]).toEqual([true, true, true, true])
    expect(maxX - minX).toBeLessThan(400)
  })
})
