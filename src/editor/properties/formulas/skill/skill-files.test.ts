import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { defaultEffectParams } from '../../../../document/effects/effect-definitions.ts'
import { registerEffectDefinitions } from '../../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../../document/effects/effect-types.ts'
import { validateFormula } from '../../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext, setFormulaLanguage } from '../../../../document/evaluation/evaluation-context.ts'
import { resolvePropertyPath } from '../../../../document/evaluation/resolve-property.ts'
import { createComposition, createLayer } from '../../../../document/layers/layer-factory.ts'
import { installSpatialEvaluation } from '../../../../document/layers/spatial-evaluation.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { FORMULA_BUILTINS } from '../../../../formulas/built-ins.ts'
import { type FormulaValue, makeHostFunction } from '../../../../formulas/formula-values.ts'
import { installFormulas } from '../../../../formulas/install-formulas.ts'
import {
  type BuildingBlock,
  type BuildingBlockGroup,
  FORMULA_BUILDING_BLOCKS,
} from '../../../../formulas/reference/building-blocks.ts'
import { withBuildingBlock } from '../../../../formulas/reference/insert-building-block.ts'
import { BUILTIN_EFFECTS } from '../../../../render/effects/catalogue/builtin-effects.ts'
import { buildFormulaPropertyCatalog } from './formula-property-catalog.ts'
import { FormulaSkillExport } from './skill-files.ts'

beforeAll(() => {
  installSpatialEvaluation()
  installFormulas()
})
afterAll(() => setFormulaLanguage(null))
registerEffectDefinitions(BUILTIN_EFFECTS)

const instanceOf = (definition: EffectDefinition) => ({
  id: definition.id,
  effectId: definition.id,
  enabled: true,
  params: defaultEffectParams(definition),
})

const empty = createComposition()
const logo = createLayer('shape', empty, { name: 'Logo' })
// The examples speak of a "Blur" with a radius.
const blur = BUILTIN_EFFECTS.find(({ params }) => params.some(({ name }) => name === 'Radius'))!
logo.effects = [{ ...instanceOf(blur), name: 'Blur' }]
logo.transform.rotation.keyframes = [0, 1].map((time) => ({ id: `k${time}`, time, value: 0.5, easing: 'linear' }))
const camera = createLayer('camera', empty)
const comp = { ...empty, layers: [logo, camera] }
const files = FormulaSkillExport(comp)

const TARGETS: Record<string, [Layer, string]> = {
  number: [logo, 'transform.rotation'],
  vec2: [logo, 'transform.position'],
  vec3: [camera, 'transform.position'],
  color: [logo, 'props.shape.fill'],
  enum: [logo, 'props.shape.strokeCap'],
  checkbox: [logo, 'props.shape.fillOverStroke'],
}

function issueOf(expression: string, target = 'number', within = comp): string | null {
  const [layer, path] = TARGETS[target]!
  const modifier = { id: 'formula', type: 'formula', expression } as const
  return validateFormula(resolvePropertyPath(layer, path)!, modifier, 2, makeEvaluationContext(within, layer))
}

/** Runs it all, whatever kind of value it comes to. */
const forAnyResult = (code: string) => `(() => { ${code}\n})(); 0`

const blocksOf = (items: BuildingBlockGroup['items']): BuildingBlock[] =>
  items.flatMap((item) => ('items' in item ? blocksOf(item.items) : item))

/** What a user would have selected for the blocks of a group. */
const SELECTIONS: Record<string, string> = {
  Vectors: '[1, 2, 3]',
  Colors: '[1, 0, 0, 1]',
  'Arrays & Objects': '[3, 1]',
  'Text & Conversion': '"12"',
}

function insertedBlock(group: string, block: BuildingBlock): string {
  const { code, fallback } = block
  if (/^(break|continue)/.test(code)) return `for (const item of [1]) { ${code} }`
  const special = code.startsWith('Object.') ? '{ a: 1 }' : code.includes('toFixed') ? '1.5' : undefined
  const selected = special ?? (fallback ? undefined : SELECTIONS[group]) ?? 'value'
  return withBuildingBlock(selected, { start: 0, end: selected.length }, block).text
}

const found = (path: string, pattern: RegExp) => [...files.get(path)!.matchAll(pattern)].map((match) => match.slice(1))

describe('what is shown as an example', () => {
  const sources: [name: string, least: number, examples: [code: string, target?: string][]][] = [
    [
      'the reference tables',
      113,
      found('references/api.md', /^Example: `(.*)`$/gm).map(([code]) => [forAnyResult(code!)]),
    ],
    [
      'the building blocks',
      162,
      FORMULA_BUILDING_BLOCKS.flatMap(({ label, items }) =>
        blocksOf(items).map((block): [string] => [forAnyResult(insertedBlock(label, block))]),
      ),
    ],
    [
      "the guide's examples",
      11,
      found('SKILL.md', /Target: (\w+)\n\n```js\n(.*)\n```/g).map(([target, code]) => [code!, target]),
    ],
    ["the guide's prose", 10, found('SKILL.md', /`([^`\n]+)`/g).map(([code]) => [code!])],
  ]
  it.each(sources)('in %s compiles and runs', (_, least, examples) => {
    expect(examples.length).toBeGreaterThanOrEqual(least)
    expect(examples.map(([code, target]) => [code, issueOf(code, target)]).filter(([, issue]) => issue)).toEqual([])
  })
})

describe('the exported skill', () => {
  it('lists references that read every property, whatever the layers are called', () => {
    const odd = ['Half \ud83d', 'Return\r', 'a "b" \\ \n\t', 'Twin', 'Twin'].map((name) =>
      createLayer('text', empty, { name }),
    )
    const loaded = { ...createLayer('solid', empty), effects: BUILTIN_EFFECTS.map(instanceOf) }
    const within = { ...comp, layers: [...comp.layers, ...odd, loaded] }
    const references = buildFormulaPropertyCatalog(within).flatMap(({ properties }) =>
      properties.map(({ reference }) => reference),
    )
    expect(references.length).toBeGreaterThan(500)
    expect(
      references.map((code) => [code, issueOf(`String(${code}); 0`, 'vec3', within)]).filter(([, issue]) => issue),
    ).toEqual([])
  })

  it('tells the types that formulas see', () => {
    const { properties } = JSON.parse(files.get('references/properties.json')!).layers[0]
    expect(properties).toContainEqual(
      expect.objectContaining({ path: 'props.shape.fill', formulaType: 'number[4] (RGBA 0..1)', acceptsFormula: true }),
    )
    expect(properties).toContainEqual(
      expect.objectContaining({
        path: 'blendMode',
        formulaType: 'number (0-based option index)',
        options: expect.arrayContaining([{ index: 0, label: 'Normal', storedValue: 'normal' }]),
      }),
    )
    expect(JSON.parse(files.get('references/builtin-properties.json')!).templates).not.toEqual([])
    expect(files.get('references/api.md')).not.toMatch(/^- `(in|new)`/m)
  })

  it('is refused while a function is undocumented', () => {
    const builtins = FORMULA_BUILTINS as Map<string, FormulaValue>
    builtins.set(
      'secret',
      makeHostFunction(() => 0),
    )
    expect(() => FormulaSkillExport(comp)).toThrow('Missing formula documentation: secret')
    builtins.delete('secret')
  })
})
