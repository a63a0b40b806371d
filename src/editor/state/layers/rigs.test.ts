import { expect, it } from 'vitest'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import type { Transform } from '../../../document/records/layer-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'
import { addNamed, installEvaluation, modify } from '../testing/picture-trial.ts'
import { actions, activeComp, openTestComp } from '../testing/test-store.ts'

installEvaluation()

const COPIES = 59
const TIME = 8

/** As a user makes it: a leader that turns by 10° a second, a layer with a formula, and copies of that on top. */
function makeRig(key: keyof Transform, expression: string, isParented: boolean) {
  openTestComp([])
  const leader = addNamed('Leader')
  for (const time of [0, 10]) actions.addOrUpdateKeyframe(leader, 'transform.rotation', time, time * 10)
  actions.setPropertyValue(leader, 'transform.position', { x: 10, y: 20 })
  modify(addNamed('Follower'), `transform.${key}`, 'formula', { expression })
  for (let copies = 0; copies < COPIES; copies++) actions.duplicateLayers([activeComp().layers[0]!.id])
  const { layers } = activeComp()
  if (isParented)
    for (const [index, { id }] of layers.slice(0, -1).entries()) actions.setLayerParent(id, layers[index + 1]!.id)
}

const next = 'thisComp.layer(index + 1)'
const late = 'valueAtTime(time - 0.08)'
const degrees = (matrix: readonly number[]) => (Math.atan2(matrix[1]!, matrix[0]!) * 180) / Math.PI

it.each<[key: 'position' | 'opacity' | 'rotation', expression: string, nth: (steps: number) => number]>([
  ['position', `${next}.position + [22, 0]`, (steps) => 10 + 22 * steps],
  ['position', `${next}.position`, () => 10],
  ['opacity', `${next}.opacity * 0.9`, (steps) => 100 * 0.9 ** steps],
  ['rotation', `${next}.rotation.${late}`, (steps) => 80 - 0.8 * steps],
  ['rotation', `for (let i = 0; i < 900; i++); ${next}.rotation + 1`, (steps) => 80 + steps],
  ['rotation', `const f = n => n ? f(n - 1) : ${next}.rotation + 1; f(25)`, (steps) => 80 + steps],
])('60 layers follow each other: %s = %s', (key, expression, nth) => {
  makeRig(key, expression, false)
  const comp = activeComp()
  const values = comp.layers.map((layer) => {
    const context = makeEvaluationContext(comp, layer, `transform.${key}`)
    const value = evaluateProperty<number | Vector>(layer.transform[key], TIME, context)
    return typeof value === 'number' ? value : value.x
  })
  expect(values).toEqual(values.map((_, index) => expect.closeTo(nth(COPIES + 1 - index), 6)))
})

it('60 joints follow their parents late', () => {
  makeRig('rotation', `thisLayer.parent.rotation.${late}`, true)
  const comp = activeComp()
  const angles = comp.layers.map((layer) => degrees(composeLayerMatrix2D(comp, layer, TIME, null, true)))
  expect(angles).toEqual(angles.map((_, index) => expect.closeTo(80 - 0.8 * (COPIES + 1 - index), 6)))
})
