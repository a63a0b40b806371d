import { expect, it } from 'vitest'
import { staticProperty } from '../document/layers/layer-factory.ts'
import { resolveFrameFields } from './force-fields.ts'
import { fieldNull, scene, withTransform } from './testing/test-scenes.ts'
import { valueNoise3 } from './value-noise.ts'

type Case = [name: string, field: object, at: [number, number], expected: number[]]
const wind = (members: object) => ({ type: 'wind', wind: members })
const magnet = (members: object) => ({ type: 'magnet', magnet: members })

// At the default intensity of 50 %: ax, ay, damping, torque.
it.each<Case>([
  ['wind without a limit, behind the null', wind({ reach: 0, angle: 90, drag: 50 }), [0, -9000], [0, 4000, 3, 0]],
  ['wind half way out', wind({ falloff: 100 }), [200, 0], [2000, 0, 0, 0]],
  ['wind beyond its reach', wind({}), [401, 0], [0, 0, 0, 0]],
  ['wind outside its cone', wind({ spread: 30 }), [100, 60], [0, 0, 0, 0]],
  ['wind on the soft edge of its cone', wind({ spread: 90 }), [10, Math.sqrt(6300)], [2000, 0, 0, 0]],
  ['wind in the lull of a gust', wind({ gust: 100 }), [50 * Math.PI, 0], [0, 0, 0, 0]],
  ['vortex', { type: 'vortex' }, [200, 0], [-560, 2800, 0, 6.72]],
  ['vortex at its centre', { type: 'vortex', vortex: { spin: -1 } }, [0, 0], [0, 0, 0, -9.6]],
  ['linear magnet that repels', magnet({ polarity: 'repel', falloff: 'linear' }), [220, 0], [2000, 0, 0, 0]],
  ['inverse square magnet', magnet({ falloff: 'inverseSquare' }), [0, 80], [0, (-4000 * 0.24) / 0.99, 0, 0]],
  ['magnet within its core', magnet({}), [10, 0], [-4000, 0, 1.8, 0]],
])('%s', (_name, settings, [x, y], expected) => {
  const [field] = resolveFrameFields(scene([fieldNull('field', [500, 300], settings)]).comp, 0)
  const { ax, ay, damping, torque } = field!.sample({ x: 500 + x, y: 300 + y }, 0)
  expect([ax, ay, damping, torque]).toEqual(expected.map((value) => expect.closeTo(value, 4)))
})

it('follows the opacity and rotation of nulls that are there', () => {
  const blowing = fieldNull('blowing', [0, 0], wind({}))
  const turned = withTransform(blowing, { rotation: staticProperty(180), opacity: staticProperty(25) })
  const { comp } = scene([
    turned,
    { ...blowing, visible: false },
    { ...blowing, inPoint: 1 },
    fieldNull('none', [0, 0]),
  ])
  expect(resolveFrameFields(comp, 0).map((field) => field.sample({ x: 0, y: 0 }, 0).ax)).toEqual([-1000])
})

it('blows and whirls the other way round in a mirrored parent', () => {
  const mirror = withTransform(fieldNull('mirror', [500, 0]), { scale: staticProperty({ x: -100, y: 100 }) })
  const fields = [wind({ reach: 0, angle: 90 }), { type: 'vortex', vortex: { pull: 0 } }].map((settings, index) => ({
    ...fieldNull(`field ${index}`, [0, 0], settings),
    parentId: 'mirror',
  }))
  const [blowing, whirling] = resolveFrameFields(scene([mirror, ...fields]).comp, 0)
  expect(blowing!.sample({ x: 500, y: 100 }, 0).ay).toBeGreaterThan(0)
  expect(whirling!.sample({ x: 600, y: 0 }, 0).ay).toBeLessThan(0)
})

it('hashes the corners of the noise exactly, also far out and below zero', () => {
  for (const [i, j, k] of [
    [1, 2, 3],
    [-70001, 90001, 12345678],
  ] as const) {
    let hash = BigInt.asUintN(32, BigInt(i) * 374761393n + BigInt(j) * 668265263n + BigInt(k) * 2147483647n)
    hash = BigInt.asUintN(32, (hash ^ (hash >> 13n)) * 1274126177n)
    expect(valueNoise3(i, j, k, 1)).toBeCloseTo((2 * Number(hash ^ (hash >> 16n))) / 4294967295 - 1, 12)
  }
})
