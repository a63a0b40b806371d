import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { isColor } from '../../../document/records/value-predicates.ts'
import type { Color, Gradient, PropertyValue, Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { intersectPixels } from '../../gpu/pixel-rect.ts'
import type { OcioTransform } from '../color/ocio-gpu-processor.ts'
import type { EngineContext, FrameTargets } from './engine-context.ts'

type Conversion = (color: Color) => Color

/** A picture in other colours, in place of the one given. */
export function convertPicture(
  engine: EngineContext,
  own: FrameTargets,
  picture: RenderTarget,
  transform: OcioTransform,
  region: Rect | null = picture.drawn,
): RenderTarget {
  const converted = own.acquire(picture.width, picture.height)
  engine.parts.color.runInput(transform, picture.drawnTexture, converted, region)
  converted.opaque = intersectPixels(picture.opaque, region)
  return own.replace(picture, converted)
}

/** Takes a picture that is read as numbers or as shades, which colour-managed frames have to convert. */
export function asDisplayColors(engine: EngineContext, own: FrameTargets, picture: RenderTarget): RenderTarget {
  const { displayColors } = engine.parts.color
  own.take(picture)
  return displayColors ? convertPicture(engine, own, picture, displayColors.to) : picture
}

/** The effect with its colours as the picture has them that it gets; the effect itself when it has none. */
export function effectWithColors(effect: EvaluatedEffect, convert: Conversion): EvaluatedEffect {
  const definitions = EffectRegistry.get(effect.effectId)?.params ?? []
  let params: EvaluatedParams | null = null
  for (const { id, type } of definitions) {
    const value = effect.params[id]
    const converted = value === undefined ? undefined : convertValue(type, value, convert)
    if (converted === undefined) continue
    params ??= { ...effect.params }
    params[id] = converted
  }
  return params ? { ...effect, params } : effect
}

function convertValue(type: string, value: PropertyValue, convert: Conversion): PropertyValue | undefined {
  if (type === 'color' && isColor(value)) return convert(value)
  if (type !== 'gradient' || !Array.isArray(value)) return undefined
  return (value as Gradient).map((stop) => (isColor(stop.color) ? { ...stop, color: convert(stop.color) } : stop))
}
