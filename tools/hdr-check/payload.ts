import type { EffectPass } from '../../src/document/effects/effect-types.ts'
import { BUILTIN_EFFECTS } from '../../src/render/effects/catalogue/builtin-effects.ts'
import { VERTEX_GLSL } from '../../src/render/gpu/pass-glsl.ts'
import { hdrCheckCases, SOURCE_DRAWING } from './cases.ts'
import type { HdrCheckPayload } from './check-types.ts'

const PASS_KEYS = [
  'black-white',
  'brightness-contrast',
  'color-correction-basic',
  'color-correction-mix-hs',
  'color-correction-mix-lum',
  'color-correction-wheels',
  'gradient-map',
  'curves',
  'exposure',
  'hue-saturation',
  'invert',
  'leave-color',
  'levels',
  'levels-individual',
  'colorize',
  'swap-hsv',
  'shift-channels',
  'threshold',
  'cc-toner',
]

/** The very texts that the application compiles, and what they are tried with. */
export function hdrCheckPayload(): HdrCheckPayload {
  const passes = BUILTIN_EFFECTS.flatMap((effect) => effect.passes)
  const shaders = PASS_KEYS.flatMap((key) =>
    shadersOf(
      key,
      passes.find((pass) => pass.key === key),
    ),
  )
  return {
    vertex: VERTEX_GLSL,
    vertexShaders: { source: SOURCE_DRAWING.vertexSource! },
    shaders: Object.fromEntries([...shaders, ['source', SOURCE_DRAWING.source]]),
    cases: hdrCheckCases(new Set(PASS_KEYS)),
  }
}

function shadersOf(key: string, pass: EffectPass | undefined) {
  if (!pass?.hdrGlsl) throw new Error(`No colour pass "${key}" for float frames`)
  return [
    [key, pass.glsl],
    [`${key}-hdr`, pass.hdrGlsl],
  ] as const
}
