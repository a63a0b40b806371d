import { APP_VERSION as version } from '../../../../bridge/app-config.ts'
import type { EffectDefinition, EffectParamDefinition } from '../../../../document/effects/effect-types.ts'
import { isAnimatableParam, paramModifierKinds } from '../../../../document/effects/parameter-rules.ts'
import { createComposition, createLayer } from '../../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../../document/records/document-types.ts'
import { quoteFormulaText } from '../../../../formulas/quote-formula-text.ts'
import { formulaApiReference } from '../../../../formulas/reference/api-reference.ts'
import { FORMULA_BUILDING_BLOCKS } from '../../../../formulas/reference/building-blocks.ts'
import { formulaGuide } from '../../../../formulas/reference/formula-guide.ts'
import { BUILTIN_EFFECTS } from '../../../../render/effects/catalogue/builtin-effects.ts'
import { buildFormulaPropertyCatalog } from './formula-property-catalog.ts'

const SHAPE_KINDS = ['rectangle', 'ellipse', 'polygon', 'star', 'path'] as const
const LAYER_TYPES = [
  'connector',
  'convexHull',
  'solid',
  'text',
  'image',
  'video',
  'precomp',
  'audio',
  'camera',
] as const

function layerTemplates() {
  const comp = createComposition({ name: 'Reference templates', width: 1920, height: 1080 })
  const layers = [
    ...SHAPE_KINDS.map((shapeKind) => createLayer('shape', comp, { name: `shape:${shapeKind}`, shapeKind })),
    ...LAYER_TYPES.map((type) => createLayer(type, comp, { name: type })),
  ]
  return buildFormulaPropertyCatalog({ ...comp, layers }).map(({ type, name, properties }) => ({
    type,
    variant: name,
    properties: properties.map(({ path, formulaType, acceptsFormula, options }) => ({
      path,
      formulaType,
      acceptsFormula,
      options,
    })),
  }))
}

function describeParam(effect: EffectDefinition, param: EffectParamDefinition) {
  const { id, name, aliases = [], type, min, max } = param
  // A name that several parameters share would read the first of them.
  const isOnlyOne = effect.params.every((other) => other === param || other.name !== name)
  return {
    id,
    name,
    aliases,
    type,
    animatable: isAnimatableParam(param),
    acceptsFormula: paramModifierKinds(param).includes('formula'),
    referenceTemplate: `effect(${quoteFormulaText(effect.name)})(${quoteFormulaText(isOnlyOne ? name : id)})`,
    options: param.options?.map((label, index) => ({
      index,
      label,
      storedValue: param.optionValues?.[index] ?? index,
    })),
    min,
    max,
    description: param.tooltip,
  }
}

const json = (content: unknown) => JSON.stringify(content, null, 2)

/** The texts of the skill by their relative paths. Throws while a built-in function isn't documented. */
export function FormulaSkillExport(comp: Composition): ReadonlyMap<string, string> {
  const api = formulaApiReference()
  const { id, name, width, height, fps, duration } = comp
  const composition = { id, name, width, height, fps, duration }
  const effects = BUILTIN_EFFECTS.map((effect) => ({
    id: effect.id,
    name: effect.name,
    parameters: effect.params.map((param) => describeParam(effect, param)),
  }))
  return new Map([
    ['SKILL.md', formulaGuide()],
    ['references/api.md', api],
    ['references/properties.json', json({ version, composition, layers: buildFormulaPropertyCatalog(comp) })],
    ['references/builtin-properties.json', json({ version, templates: layerTemplates() })],
    ['references/effects.json', json({ version, effects })],
    ['references/snippets.json', json(FORMULA_BUILDING_BLOCKS)],
  ])
}
