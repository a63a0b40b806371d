import { registerEffectDefinitions } from '../../document/effects/effect-registry.ts'
import type { EffectDefinition, EffectPass } from '../../document/effects/effect-types.ts'
import { staticProperty } from '../../document/layers/layer-factory.ts'
import type { EvaluatedParams } from '../../document/records/evaluated-types.ts'
import type { EffectInstance } from '../../document/records/layer-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { BUILTIN_EFFECTS, installEffectCatalogue } from '../effects/catalogue/builtin-effects.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms } from '../effects/shaders/pass-conventions.ts'

// Effects on the layers of small scenes, and simple passes in place of their own.

/** Its id is that of the effect. */
export function effect(effectId: string, params: Record<string, PropertyValue> = {}): EffectInstance {
  const properties = Object.entries(params).map(([id, value]) => [id, staticProperty(value)])
  return { id: effectId, effectId, enabled: true, params: Object.fromEntries(properties) }
}

interface TestPass extends Partial<EffectPass> {
  /** What stands in the shader's main function. */
  main: string
  slots?: (params: EvaluatedParams) => Record<number, number>
}

function completePass(effectId: string, index: number, { main, slots, ...pass }: TestPass): EffectPass {
  const uniforms = (params: EvaluatedParams) =>
    packUniforms((block) => {
      for (const [slot, value] of Object.entries(slots?.(params) ?? {})) block[Number(slot)] = value
    })
  const samplers = 'uniform sampler2D uTex1;\nuniform sampler2D uTex2;\n'
  const glsl = `${EFFECT_PRELUDE_GLSL}${samplers}void main() { ${main} }`
  return { key: `test-${effectId}-${index}-${main.length}`, glsl, uniforms, ...pass }
}

/** Gives effects other passes until the returned function is called. */
export function replacePasses(passes: Record<string, readonly TestPass[]>): () => void {
  const replaced = BUILTIN_EFFECTS.flatMap((definition): EffectDefinition[] => {
    const own = passes[definition.id]
    return own ? [{ ...definition, passes: own.map((pass, index) => completePass(definition.id, index, pass)) }] : []
  })
  installEffectCatalogue()
  registerEffectDefinitions(replaced)
  return installEffectCatalogue
}
