import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../../../document/records/property-types.ts'
import { MODIFIER_LABELS } from '../../kit/modifier-labels.ts'
import { PropertyCatalog } from '../../properties/property-catalog.ts'
import { animatedPropertiesOf } from '../../state/properties/animated-properties.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'

/** An animated setting of a modifier, or a property with those of its modifiers. */
interface ListedProperty {
  path: string
  label: string
  prop: AnimatedProperty
}
interface ListedPropertyWithSettings extends ListedProperty {
  settings: readonly ListedProperty[]
}

const animated = new WeakMap<Layer, boolean>()

/** Whether anything in the layer, its effects and masks included, has keyframes or modifiers. */
export function isAnimatedAnywhere(layer: Layer): boolean {
  let answer = animated.get(layer)
  if (answer === undefined) {
    answer = [...animatedPropertiesOf(layer)].some(({ property }) => hasAnimation(property))
    animated.set(layer, answer)
  }
  return answer
}

function hasAnimation({ keyframes, modifiers }: AnimatedProperty): boolean {
  return keyframes.length > 0 || !!modifiers?.length
}

const MODIFIER_PARAM_LABELS: ReadonlyMap<string, string> = new Map([
  ['frequency', 'Frequency'],
  ['amplitude', 'Amplitude'],
  ['phase', 'Phase'],
  ['decay', 'Decay'],
  ['maxBounces', 'Max Bounces'],
  ['multiplier', 'Multiplier'],
  ['multiplierY', 'Multiplier Y'],
  ['multiplierZ', 'Multiplier Z'],
  ['shift', 'Shift'],
  ['shiftY', 'Shift Y'],
  ['shiftZ', 'Shift Z'],
  ['averageTime', 'Average Time'],
  ['timeOffset', 'Time Offset'],
  ['counterValue', 'Counter Value'],
  ['frameOffset', 'Frame Offset'],
  ['frameRate', 'Frame Rate'],
])

/** What the time modifier multiplies with is no setting that is keyed in the timeline. */
function isHiddenSetting({ type }: Modifier, setting: string): boolean {
  return type === 'time' && setting.startsWith('multiplier')
}

function modifierLabel(modifier: Modifier): string {
  if (modifier.type === 'textvar') return `<${modifier.varName}>`
  return modifier.name || MODIFIER_LABELS[modifier.type]
}

function keyedSettings(path: string, { modifiers = [] }: AnimatedProperty): ListedProperty[] {
  return modifiers.flatMap((modifier) =>
    Object.entries(modifier).flatMap(([setting, prop]: [string, unknown]) => {
      if (!isAnimatedProperty(prop) || prop.keyframes.length === 0 || isHiddenSetting(modifier, setting)) return []
      const label = `${modifierLabel(modifier)} · ${MODIFIER_PARAM_LABELS.get(setting) ?? setting}`
      return { path: `${path}.mod.${modifier.id}.${setting}`, label, prop }
    }),
  )
}

const NO_FILTERS: readonly string[] = []

interface KnownList {
  producesAudio: boolean
  filters: readonly string[]
  list: readonly ListedPropertyWithSettings[]
}
const lists = new WeakMap<Layer, KnownList>()

/** The properties that an expanded layer shows: the animated ones, or those that its filters reveal. */
export function listLayerProperties(
  layer: Layer,
  producesAudio: boolean,
  filters: readonly string[] = NO_FILTERS,
): readonly ListedPropertyWithSettings[] {
  const known = lists.get(layer)
  if (known?.producesAudio === producesAudio && known.filters === filters) return known.list
  const isRevealed = (path: string) => filters.some((filter) => path.startsWith(filter))
  const list = PropertyCatalog(layer, { producesAudio }).flatMap(({ items }) =>
    items.flatMap(({ path, rowLabel }) => {
      const prop = getPropertyAtPath(layer, path)
      if (!prop || !(filters.length ? isRevealed(path) : hasAnimation(prop))) return []
      return { path, label: rowLabel, prop, settings: keyedSettings(path, prop) }
    }),
  )
  lists.set(layer, { producesAudio, filters, list })
  return list
}
