import type { Layer } from '../records/layer-types.ts'
import { isShapeLike } from '../records/value-predicates.ts'
import {
  BLEND_MODES,
  blendModeLabel,
  groupBlendModeOptions,
  isBlendModeLabel,
  type MenuOption,
} from './blend-mode-menus.ts'
import type { EffectParamDefinition } from './effect-types.ts'
import { findEffectParam } from './parameter-rules.ts'

/** The menu of a property that steps between options. */
export interface DiscreteOptions {
  kind: 'enum' | 'checkbox'
  /** The stored values are numbers. */
  numeric: boolean
  /** The stored values are booleans. */
  boolean?: boolean
  options: readonly MenuOption[]
  /** From a value that earlier projects stored to today's. */
  aliases?: Readonly<Record<string, string>>
}

/** The same for formulas, in the order of the definition. */
export interface EnumDescriptor {
  kind: 'enum' | 'checkbox'
  numeric: boolean
  boolean?: boolean
  values?: readonly string[]
  labels?: readonly string[]
  aliases?: Readonly<Record<string, string>>
}

function optionList(...pairs: readonly (readonly [value: string, label: string])[]): MenuOption[] {
  return pairs.map(([value, label]) => ({ value, label }))
}

const SWITCH: DiscreteOptions = { kind: 'checkbox', numeric: false, options: [] }
const NUMERIC_SWITCH: DiscreteOptions = { kind: 'checkbox', numeric: true, options: [] }

const VIDEO_OPTIONS: ReadonlyMap<string, DiscreteOptions> = new Map([
  ['props.video.opticalFlow.enabled', NUMERIC_SWITCH],
  ['props.video.opticalFlow.motionBlur', NUMERIC_SWITCH],
  [
    'props.video.opticalFlow.blurQuality',
    {
      kind: 'enum',
      numeric: true,
      options: optionList(['4', 'Low'], ['8', 'Medium'], ['16', 'High'], ['32', 'Ultra']),
    },
  ],
  [
    'props.video.opticalFlow.engine',
    {
      kind: 'enum',
      numeric: true,
      options: optionList(['2', 'Frame Blending'], ['1', 'Fast'], ['0', 'Quality (RIFE)']),
    },
  ],
])

const SHAPE_OPTIONS: ReadonlyMap<string, DiscreteOptions> = new Map([
  [
    'props.shape.strokeCap',
    {
      kind: 'enum',
      numeric: false,
      options: optionList(['round', 'Round'], ['butt', 'Sharp']),
      aliases: { square: 'butt' },
    },
  ],
  [
    'props.shape.strokeJoin',
    { kind: 'enum', numeric: false, options: optionList(['round', 'Round'], ['miter', 'Sharp']) },
  ],
  [
    'props.shape.strokePosition',
    {
      kind: 'enum',
      numeric: false,
      options: optionList(['inside', 'Inside'], ['center', 'Center'], ['outside', 'Outside']),
    },
  ],
  [
    'props.shape.fillOverStroke',
    {
      kind: 'enum',
      numeric: false,
      boolean: true,
      options: optionList(['false', 'Stroke over Fill'], ['true', 'Fill over Stroke']),
    },
  ],
])

const BLEND_MODE_OPTIONS: MenuOption[] = BLEND_MODES.map((mode) => ({ value: mode, label: blendModeLabel(mode) }))
const BLEND_MODE_MENU: DiscreteOptions = {
  kind: 'enum',
  numeric: false,
  options: groupBlendModeOptions(BLEND_MODE_OPTIONS) ?? BLEND_MODE_OPTIONS,
}

function paramOptions(param: EffectParamDefinition | undefined): MenuOption[] | null {
  if (param?.type !== 'enum' || !param.options) return null
  return param.options.map((label, index) => ({ value: String(param.optionValues?.[index] ?? index), label }))
}

function effectParamOptions(param: EffectParamDefinition | undefined): DiscreteOptions | undefined {
  if (param?.type === 'checkbox') return NUMERIC_SWITCH
  const options = paramOptions(param)
  if (!options || !param) return undefined
  const grouped = isBlendModeLabel(param.name) ? groupBlendModeOptions(options) : null
  return { kind: 'enum', numeric: true, options: grouped ?? options }
}

/** The menu of a layer's property; undefined for properties without one. */
export function discretePropertyOptions(layer: Layer | null | undefined, path: string): DiscreteOptions | undefined {
  if (!layer) return undefined
  if (path === 'blendMode') return BLEND_MODE_MENU
  if (layer.type === 'video' && VIDEO_OPTIONS.has(path)) return VIDEO_OPTIONS.get(path)
  if (isShapeLike(layer)) {
    if (path === 'props.shape.closed' && layer.type === 'connector') return SWITCH
    if (path === 'props.shape.respectArrays' && layer.type === 'convexHull') return SWITCH
    if (SHAPE_OPTIONS.has(path)) return SHAPE_OPTIONS.get(path)
  }
  return effectParamOptions(findEffectParam(layer, path)?.param)
}

function describe(kind: Pick<DiscreteOptions, 'numeric' | 'boolean' | 'aliases'>, options: readonly MenuOption[]) {
  const descriptor: EnumDescriptor = {
    kind: 'enum',
    numeric: kind.numeric,
    boolean: kind.boolean === true,
    values: options.map(({ value }) => value),
    labels: options.map(({ label }) => label),
  }
  return kind.aliases ? { ...descriptor, aliases: kind.aliases } : descriptor
}

/** What formulas need to turn a result into a stored option. */
export function enumDescriptorForPath(layer: Layer | null | undefined, path: string): EnumDescriptor | undefined {
  if (path === 'blendMode') return describe({ numeric: false }, BLEND_MODE_OPTIONS)
  const ofParam = layer && paramOptions(findEffectParam(layer, path)?.param)
  if (ofParam) return describe({ numeric: true }, ofParam)
  const menu = discretePropertyOptions(layer, path)
  if (!menu) return undefined
  return menu.kind === 'checkbox' ? { kind: 'checkbox', numeric: menu.numeric } : describe(menu, menu.options)
}

function withoutAlias(aliases: Readonly<Record<string, string>> | undefined, value: string): string {
  return aliases && Object.hasOwn(aliases, value) ? (aliases[value] ?? value) : value
}

/** The option value, as menus name it, that stands for a stored value. */
export function canonicalEnumValue(menu: DiscreteOptions, value: unknown): string {
  if (!menu.numeric) return withoutAlias(menu.aliases, String(value))
  const number = Number(value)
  const exact = menu.options.find((option) => Number(option.value) === number)
  return withoutAlias(menu.aliases, exact?.value ?? String(Math.round(number)))
}

export function enumValueLabel(menu: DiscreteOptions, value: unknown): string {
  const canonical = canonicalEnumValue(menu, value)
  return menu.options.find((option) => option.value === canonical)?.label ?? canonical
}

export function enumValueIndex(descriptor: EnumDescriptor, value: unknown): number {
  const values = descriptor.values ?? []
  if (descriptor.numeric) return values.findIndex((option) => Number(option) === Number(value))
  return values.indexOf(withoutAlias(descriptor.aliases, String(value)))
}
