import { bench, describe } from 'vitest'
import { evaluateProperty } from '../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../document/evaluation/evaluation-context.ts'
import { createComposition, createLayer } from '../document/layers/layer-factory.ts'
import { installSpatialEvaluation } from '../document/layers/spatial-evaluation.ts'
import type { Composition } from '../document/records/document-types.ts'
import { installFormulas } from './install-formulas.ts'

installSpatialEvaluation()
installFormulas()

/** 300 layers with a formula on their position, each with a text of its own. */
function composition(formula: (index: number) => string, hasParents = false): Composition {
  const comp = createComposition()
  const layers = Array.from({ length: 300 }, (_, index) => {
    const made = createLayer('solid', comp, { name: `Layer ${index}` })
    const modifiers = [{ id: `m${index}`, type: 'formula' as const, expression: formula(index) }]
    const position = { ...made.transform.position, modifiers }
    const parentId = hasParents && index > 0 ? 'L0' : null
    return { ...made, id: `L${index}`, parentId, transform: { ...made.transform, position } }
  })
  return { ...comp, layers }
}

const FORMULAS: [name: string, formula: (index: number) => string, hasParents?: boolean][] = [
  ['an oscillation', (index) => `value + [Math.sin(time * 2 + ${index}) * 50, 0]`],
  ['wiggle', (index) => `wiggle(2, ${index})`],
  ['another layer', (index) => `thisComp.layer("Layer ${(index + 7) % 300}").rotation + [${index}, 5]`],
  ['a loop', (index) => `let sum = 0; for (let i = 0; i < 20; i++) { sum += i * ${index} } [sum, value.y]`],
  ['a parent', (index) => `value + [${index}, 0]`, true],
]

describe('300 formulas in a frame', () => {
  for (const [name, formula, hasParents] of FORMULAS) {
    const comp = composition(formula, hasParents)
    let t = 0
    bench(name, () => {
      t += 1 / 30
      const context = makeEvaluationContext(comp)
      for (const layer of comp.layers) evaluateProperty(layer.transform.position, t, context)
    })
  }
})
