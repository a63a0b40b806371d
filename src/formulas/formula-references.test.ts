import { expect, it } from 'vitest'
import { mapFormulaReferences } from './formula-references.ts'

/** What the formula finds, with each key replaced by its number in the list. */
function read(source: string) {
  const found: string[] = []
  const mapped = mapFormulaReferences(source, (reference) => {
    found.push(JSON.stringify(Object.values(reference)))
    return `#${found.length}`
  })
  return [mapped, ...found]
}

it.each([
  [`thisComp.layer("A").rotation + 'A'`, [`thisComp.layer("#1").rotation + 'A'`, '["layer","A"]']],
  [
    `effect('Rig')("Speed") * thisLayer.effect("Rig").param('Pace')`,
    [
      `effect('#1')("#2") * thisLayer.effect("#3").param('#4')`,
      '["effect",null,"Rig"]',
      '["parameter",null,"Rig","Speed"]',
      '["effect",null,"Rig"]',
      '["parameter",null,"Rig","Pace"]',
    ],
  ],
  [
    'const c = thisComp, l = c.layer( 2 ) // layer("B")\nl.prop("effects.x.y")',
    ['const c = thisComp, l = c.layer( "#1" ) // layer("B")\nl.prop("#2")', '["layer",2]', '["path",2,"effects.x.y"]'],
  ],
  ['thisComp.layer("A" + index).layer("B") + layer("C")', ['thisComp.layer("A" + index).layer("B") + layer("C")']],
  ['thisComp.layer("half', ['thisComp.layer("half']],
])('finds the names in %s', (source, expected) => {
  expect(read(source)).toEqual(expected)
})
