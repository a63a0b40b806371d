import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import {
  isLayerTrackPointPath,
  isTrackPointPath,
  trackerForPath,
  videoTrackingOf,
} from '../../../document/records/property-paths.ts'
import type { PropertySource } from '../../../document/records/property-types.ts'
import { parseEffectPath } from '../../state/properties/property-paths.ts'

/** "strokeWidth" as "Stroke Width". */
function toWords(name: string): string {
  const spaced = name.replace(/([a-z\d])([A-Z])/g, '$1 $2')
  return spaced.charAt(0).toUpperCase() + spaced.slice(1)
}

const lastPart = (path: string) => path.slice(path.lastIndexOf('.') + 1)

function trackPointLabel(layer: Layer, path: string): string | null {
  if (isLayerTrackPointPath(path)) return videoTrackingOf(layer) ? 'Layer (stabilized)' : null
  const tracker = trackerForPath(layer, path)
  return tracker && `Track: ${tracker.name}`
}

function effectLabel(layer: Layer, path: string): string | null {
  const parsed = parseEffectPath(path)
  if (!parsed) return null
  const effect = layer.effects.find(({ id }) => id === parsed.fxId)
  const definition = effect && getEffectDefinition(effect)
  const param = definition?.params.find(({ id }) => id === parsed.paramId)
  const setting = parsed.modifier ? ` → ${toWords(parsed.modifier.param)}` : ''
  return `${effect ? effectDisplayName(effect) : 'Effect'} → ${param?.name ?? toWords(parsed.paramId)}${setting}`
}

/** What a link follows, in words. */
export function linkSourceLabel(layers: readonly Layer[], source: PropertySource | null): string {
  if (!source) return 'None'
  const layer = layers.find(({ id }) => id === source.layerId)
  if (!layer) return '(missing)'
  const { path } = source
  const property = isTrackPointPath(path)
    ? trackPointLabel(layer, path)
    : (effectLabel(layer, path) ?? toWords(lastPart(path)))
  return property === null ? '(missing)' : `${layer.name} › ${property}`
}
