import { AudioLines, Spline, Type, WandSparkles, type LucideIcon } from 'lucide-react'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'

/** For lists of effects: marks those that need sound, text or a path. */
export function effectCategoryIcon(
  effect: Pick<EffectDefinition, 'category' | 'audioOnly' | 'textOnly' | 'pathOnly'>,
): LucideIcon {
  if (effect.audioOnly || effect.category === 'Audio') return AudioLines
  if (effect.textOnly || effect.category === 'Text') return Type
  if (effect.pathOnly || effect.category === 'Paths') return Spline
  return WandSparkles
}
