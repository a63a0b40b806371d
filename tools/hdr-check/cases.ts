import type { EffectPass } from '../../src/document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../src/document/records/evaluated-types.ts'
import { texturedDrawing } from '../../src/render/compositor/passes/textured-passes.ts'
import { BUILTIN_EFFECTS } from '../../src/render/effects/catalogue/builtin-effects.ts'
import { COLOR_CASES, type ColorCase } from '../../src/render/testing/color-cases.ts'
import type { HdrCheckCase } from './check-types.ts'

const VARIANTS = ['standard', 'float'] as const
type Variant = (typeof VARIANTS)[number]

/** Effects that change nothing at their defaults, in float frames not even beyond white and black. */
const NEUTRAL_EFFECTS = [
  'brightness-contrast',
  'color-correction',
  'curves',
  'exposure',
  'hue-saturation',
  'levels',
  'levels-rgba',
  'swap-channels',
  'swap-hsv',
]
const UNTOUCHED = {
  standard: [0, 0, 0, 1, 0.2, 0.4, 0.6, 0.5, 1, 1, 1, 0, 0.9, 0.1, 0.5, 1],
  float: [1e4, -2, 0.5, 1, -0.25, -0.5, -1, 0.5, 3, 2, 1, 0, 1e-6, 65_504, 0, 1],
}
const ALPHAS = [1, 0.6, 0.25, 0]

/** A premultiplied picture in linear light over the four pixels. */
export const SOURCE_DRAWING = texturedDrawing(
  {},
  {
    toLayer: [1, 0, 0, 1, -1, -1],
    width: 2,
    height: 2,
    region: { x: 0, y: 0, w: 2, h: 2 },
    isPremultiplied: true,
    isLinear: true,
  },
)
/** Halfway opaque. */
const SOURCE_CASE: HdrCheckCase = {
  name: 'source, linear light to display values',
  pixels: ALPHAS.flatMap(() => [0.25, -2, 0, 0.5]),
  passes: [{ shader: 'source', uniforms: [...SOURCE_DRAWING.uniforms] }],
  expected: ALPHAS.flatMap(() => [0.5 ** (1 / 2.2), -(4 ** (1 / 2.2)), 0, 0.5]),
}

/** The colours of the effects' own tests, and what holds for every colour. */
export function hdrCheckCases(passKeys: ReadonlySet<string>): HdrCheckCase[] {
  const isShipped = ({ key }: EffectPass) => passKeys.has(key)
  const active = COLOR_CASES.map((one) => ({ ...one, passes: activePasses(one) }))
  const shipped = active.filter(({ passes }) => passes.length > 0 && passes.every(isShipped))
  return [
    ...VARIANTS.flatMap((variant) => [
      { name: `untouched, ${variant}`, pixels: UNTOUCHED[variant], passes: [], expected: UNTOUCHED[variant] },
      ...NEUTRAL_EFFECTS.map((id) => neutralCase(id, variant, isShipped)),
      ...shipped.map((one) => colorCase(one, variant)),
    ]),
    ...shipped.filter(({ given, float }) => given[3] === float[3]).map(alphaCase),
    SOURCE_CASE,
  ]
}

interface ActiveCase extends ColorCase {
  passes: readonly EffectPass[]
}

function activePasses({ effect, params }: ColorCase): readonly EffectPass[] {
  const values = valuesOf(effect, params)
  return definitionOf(effect).passes.filter(({ isNeutral }) => !isNeutral?.(values))
}

function neutralCase(effect: string, variant: Variant, isShipped: (pass: EffectPass) => boolean): HdrCheckCase {
  const passes = definitionOf(effect).passes.filter(isShipped)
  return {
    name: `${effect} at its defaults, ${variant}`,
    pixels: UNTOUCHED[variant],
    passes: checkPasses(passes, valuesOf(effect, {}), variant),
    matches: `untouched, ${variant}`,
  }
}

function colorCase({ effect, name, params, given, passes, ...results }: ActiveCase, variant: Variant): HdrCheckCase {
  const expected = results[variant]
  // Standard frames hold nothing else.
  const pixel = variant === 'standard' ? given.map((value) => Math.min(1, Math.max(0, value))) : given
  return {
    name: `${effect}, ${name}, ${variant}`,
    pixels: ALPHAS.flatMap(() => pixel),
    passes: checkPasses(passes, valuesOf(effect, params), variant),
    expected: ALPHAS.flatMap(() => expected),
  }
}

/** The colour of a pixel doesn't depend on how opaque it is. */
function alphaCase({ effect, name, params, given: [r, g, b], passes }: ActiveCase): HdrCheckCase {
  return {
    name: `${effect}, ${name}, at every alpha`,
    pixels: ALPHAS.flatMap((alpha) => [r, g, b, alpha]),
    passes: checkPasses(passes, valuesOf(effect, params), 'float'),
    alphaInvariant: true,
  }
}

function checkPasses(passes: readonly EffectPass[], values: EvaluatedParams, variant: Variant): HdrCheckCase['passes'] {
  return passes.map(({ key, uniforms }) => {
    const block = uniforms(values, 2, 2, 0)
    block[11] = 1
    return { shader: variant === 'float' ? `${key}-hdr` : key, uniforms: [...block] }
  })
}

function definitionOf(effect: string) {
  const definition = BUILTIN_EFFECTS.find(({ id }) => id === effect)
  if (!definition) throw new Error(`There is no effect "${effect}"`)
  return definition
}

function valuesOf(effect: string, params: EvaluatedParams): EvaluatedParams {
  return { ...Object.fromEntries(definitionOf(effect).params.map((param) => [param.id, param.default])), ...params }
}
