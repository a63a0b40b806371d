import { clamp } from '../../base/clamp.ts'
import type { PseudoColorKind, PseudoControl, PseudoControlType } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { Color, Gradient, PropertyValue, Vec2 } from '../records/value-types.ts'
import type { EffectDefinition, EffectParamDefinition } from './effect-types.ts'

export const PSEUDO_EFFECT_ID = 'pseudo-effect'

/** Holds values for formulas and draws nothing; each instance brings its own controls. */
export const PSEUDO_EFFECT_DEFINITION: EffectDefinition = {
  id: PSEUDO_EFFECT_ID,
  name: 'Pseudo Effect',
  category: 'Misc',
  aliases: ['Pseudo Effect Maker', 'Custom Controls', 'Expression Controls'],
  params: [],
  passes: [],
}

/** In the order of the menu that adds a control. */
export const PSEUDO_CONTROL_TYPES: readonly { type: PseudoControlType; label: string }[] = [
  { type: 'number', label: 'Number' },
  { type: 'angle', label: 'Angle' },
  { type: 'checkbox', label: 'Checkbox' },
  { type: 'color', label: 'Color' },
  { type: 'point', label: 'Point' },
  { type: 'popup', label: 'Popup' },
  { type: 'layer', label: 'Layer' },
]

export const PSEUDO_CONTROL_LABELS: ReadonlyMap<PseudoControlType, string> = new Map(
  PSEUDO_CONTROL_TYPES.map(({ type, label }) => [type, label]),
)

/** The index is what the control's kind parameter stores. */
export const PSEUDO_COLOR_KINDS: readonly { kind: PseudoColorKind; label: string; index: number }[] = [
  { kind: 'none', label: 'None', index: 0 },
  { kind: 'solid', label: 'Solid', index: 1 },
  { kind: 'linear', label: 'Linear', index: 2 },
  { kind: 'radial', label: 'Radial', index: 3 },
]

const PSEUDO_CONTROL_TOOLTIPS: Readonly<Record<PseudoControlType, string>> = {
  number: 'Sets a custom numeric value for linked formulas. This control does not change the image on its own.',
  angle: 'Sets a custom angle in degrees for linked formulas. This control does not rotate the image on its own.',
  checkbox:
    'Switches a custom value between off and on for linked formulas. This control does not change the image on its own.',
  color: 'Sets a custom color for linked formulas. This control does not recolor the image on its own.',
  point: 'Sets a custom coordinate value for linked formulas. This control does not move the image on its own.',
  popup: 'Selects a custom option for linked formulas. This control does not change the image on its own.',
  layer:
    'Selects a layer reference for linked formulas. This control does not composite the selected layer on its own.',
}

const PSEUDO_DEFAULT_STOPS: Readonly<Gradient> = [
  { pos: 0, color: { r: 1, g: 1, b: 1, a: 1 } },
  { pos: 1, color: { r: 0, g: 0, b: 0, a: 1 } },
]

export const PSEUDO_DEFAULT_COLOR: Readonly<Color> = { r: 1, g: 0, b: 0, a: 1 }

/** Earlier projects call numbers "slider". */
function currentType(type: string): PseudoControlType {
  if (type === 'slider') return 'number'
  return Object.hasOwn(PSEUDO_CONTROL_TOOLTIPS, type) ? (type as PseudoControlType) : 'layer'
}

export function pseudoControlRange(control: PseudoControl): { min: number; max: number } {
  const isAngle = control.type === 'angle'
  const min = control.min ?? (isAngle ? -360 : 0)
  return { min, max: Math.max(min, control.max ?? (isAngle ? 360 : 100)) }
}

export function pseudoColorKinds(control: PseudoControl): PseudoColorKind[] {
  const offered = control.colorKinds?.length ? control.colorKinds : ['solid']
  return PSEUDO_COLOR_KINDS.map(({ kind }) => kind).filter((kind) => offered.includes(kind))
}

export function defaultPseudoColorKind(control: PseudoControl): PseudoColorKind {
  const kinds = pseudoColorKinds(control)
  const wanted = control.defaultColorKind
  if (wanted && kinds.includes(wanted)) return wanted
  return kinds.includes('solid') ? 'solid' : (kinds[0] ?? 'solid')
}

/** Whether the user picks among kinds of paint, not just a colour. */
function hasPseudoPaintKinds(control: PseudoControl): boolean {
  const kinds = pseudoColorKinds(control)
  return kinds.length !== 1 || kinds[0] !== 'solid'
}

function hasGradientKind(control: PseudoControl): boolean {
  return pseudoColorKinds(control).some((kind) => kind === 'linear' || kind === 'radial')
}

export function pseudoKindParamId(controlId: string): string {
  return `${controlId}_kind`
}

export function pseudoStopsParamId(controlId: string): string {
  return `${controlId}_stops`
}

/** The names that a colour control's companions take, which no other control may have. */
export function pseudoAuxParamNames(control: PseudoControl): string[] {
  if (control.type !== 'color' || !hasPseudoPaintKinds(control)) return []
  const name = control.name.trim()
  return hasGradientKind(control) ? [`${name} Type`, `${name} Gradient`] : [`${name} Type`]
}

type TypedFields = Pick<EffectParamDefinition, 'type' | 'default'> & Partial<EffectParamDefinition>

const MAIN_PARAM_FIELDS: Record<PseudoControlType, (control: PseudoControl) => TypedFields> = {
  number: (control) => {
    const { min, max } = pseudoControlRange(control)
    return {
      type: 'number',
      min,
      max,
      ...(control.integer && { integer: true }),
      ...(control.percent && { unit: '%' }),
      rotation: false,
      default: clamp(control.defaultNumber ?? 0, min, max),
    }
  },
  angle: (control) => {
    const angle = control.defaultNumber ?? 0
    const dial = { type: 'number', unit: '°', perPixel: 1, rotation: true } as const
    if (!control.limitRange) return { ...dial, default: angle }
    const { min, max } = pseudoControlRange(control)
    return { ...dial, min, max, default: clamp(angle, min, max) }
  },
  checkbox: (control) => ({ type: 'checkbox', default: control.defaultNumber ? 1 : 0 }),
  color: (control) => ({
    type: 'color',
    colorAlpha: control.colorAlpha !== false,
    default: control.defaultColor ?? PSEUDO_DEFAULT_COLOR,
  }),
  point: (control) => ({
    type: 'vec2',
    ...(control.percent && { unit: '%' }),
    default: control.defaultPoint ?? { x: 0, y: 0 },
  }),
  popup: (control) => {
    const options = control.options?.length ? control.options : ['Option 1']
    return { type: 'enum', options, default: clamp(Math.round(control.defaultNumber ?? 0), 0, options.length - 1) }
  },
  layer: (control) => ({
    type: 'layer',
    ...(control.layerTypes?.length && { layerTypes: control.layerTypes }),
    default: '',
  }),
}

function sharedFields(control: PseudoControl): Partial<EffectParamDefinition> {
  const group = control.group?.trim()
  return { ...(group && { group }), ...(control.static && { static: true }) }
}

export function pseudoControlToParam(control: PseudoControl): EffectParamDefinition {
  const type = currentType(control.type)
  return {
    id: control.id,
    name: control.name,
    ...sharedFields(control),
    tooltip: control.tooltip?.trim() || PSEUDO_CONTROL_TOOLTIPS[type],
    ...MAIN_PARAM_FIELDS[type](control),
  }
}

/** The kind and gradient that belong to a colour control and are edited inside it. */
export function pseudoCompanionParams(control: PseudoControl): EffectParamDefinition[] {
  const [kindName, gradientName] = pseudoAuxParamNames(control)
  if (!kindName) return []
  const shared = { auxOf: control.id, ...sharedFields(control) }
  const offered = new Set(pseudoColorKinds(control))
  const kinds = PSEUDO_COLOR_KINDS.filter(({ kind }) => offered.has(kind))
  const defaultKind = defaultPseudoColorKind(control)
  const kindParam: EffectParamDefinition = {
    id: pseudoKindParamId(control.id),
    name: kindName,
    tooltip: 'Selects the paint type supplied by this custom color control to linked formulas.',
    type: 'enum',
    ...shared,
    options: kinds.map(({ label }) => label),
    optionValues: kinds.map(({ index }) => index),
    default: PSEUDO_COLOR_KINDS.find(({ kind }) => kind === defaultKind)?.index ?? 1,
  }
  if (!gradientName) return [kindParam]
  const stops: EffectParamDefinition = {
    id: pseudoStopsParamId(control.id),
    name: gradientName,
    tooltip: 'Sets gradient colors and stop positions supplied by this custom color control to linked formulas.',
    type: 'gradient',
    ...shared,
    default: control.defaultStops ?? [...PSEUDO_DEFAULT_STOPS],
  }
  return [kindParam, stops]
}

/** The companions stand after all controls, so that formulas can count the controls. */
export function pseudoControlsToParams(controls: readonly PseudoControl[]): EffectParamDefinition[] {
  return [...controls.map(pseudoControlToParam), ...controls.flatMap(pseudoCompanionParams)]
}

function isPoint(value: PropertyValue): value is Vec2 {
  return typeof value === 'object' && 'x' in value
}

/** Fits a value to its control after the control was edited; values of another form stay as they are. */
export function clampPseudoValue(control: PseudoControl, value: PropertyValue): PropertyValue {
  const type = currentType(control.type)
  if (type === 'popup') {
    if (typeof value !== 'number') return value
    return clamp(Math.round(value), 0, Math.max(0, (control.options?.length ?? 1) - 1))
  }
  if (type !== 'number' && !(type === 'angle' && control.limitRange)) return value
  const { min, max } = pseudoControlRange(control)
  const fit = (component: number) => {
    const clamped = clamp(component, min, max)
    return type === 'number' && control.integer ? Math.round(clamped) : clamped
  }
  if (typeof value === 'number') return fit(value)
  if (!isPoint(value)) return value
  const z = 'z' in value && typeof value.z === 'number' ? { z: fit(value.z) } : null
  return { ...value, x: fit(value.x), y: fit(value.y), ...z }
}

/** The record that an instance gets for a parameter: its own copy of the default. */
export function initialParamState(param: EffectParamDefinition): AnimatedProperty {
  const state: AnimatedProperty = { value: structuredClone(param.default), keyframes: [] }
  return param.type === 'enum' || param.type === 'checkbox' ? { ...state, holdOnly: true } : state
}

export function pseudoControlInitialState(control: PseudoControl): AnimatedProperty {
  return initialParamState(pseudoControlToParam(control))
}

/** The initial records of a control and its companions, by parameter id. */
export function pseudoControlParamsState(control: PseudoControl): Record<string, AnimatedProperty> {
  return Object.fromEntries(
    [pseudoControlToParam(control), ...pseudoCompanionParams(control)].map((param) => [
      param.id,
      initialParamState(param),
    ]),
  )
}

/**
 * An id that none of the controls has. Pass deleted controls too while their values are still stored,
 * or a new control inherits the value of the old one.
 */
export function nextPseudoControlId(controls: readonly PseudoControl[]): string {
  const taken = new Set(controls.map(({ id }) => id))
  let number = controls.length + 1
  while (taken.has(`p${number}`)) number++
  return `p${number}`
}

export function uniquePseudoControlName(name: string, controls: readonly PseudoControl[], exceptId?: string): string {
  const taken = new Set(controls.filter(({ id }) => id !== exceptId).map((control) => control.name.toLowerCase()))
  let candidate = name
  for (let number = 2; taken.has(candidate.toLowerCase()); number++) candidate = `${name} ${number}`
  return candidate
}

const NEW_CONTROL_FIELDS: Record<PseudoControlType, () => Partial<PseudoControl>> = {
  number: () => ({ min: 0, max: 100, defaultNumber: 0 }),
  angle: () => ({ defaultNumber: 0 }),
  checkbox: () => ({ defaultNumber: 0 }),
  color: () => ({ defaultColor: { ...PSEUDO_DEFAULT_COLOR } }),
  point: () => ({ defaultPoint: { x: 0, y: 0 } }),
  popup: () => ({ options: ['Option 1', 'Option 2', 'Option 3'], defaultNumber: 0 }),
  layer: () => ({}),
}

export function createPseudoControl(type: PseudoControlType, existing: readonly PseudoControl[]): PseudoControl {
  return {
    id: nextPseudoControlId(existing),
    name: uniquePseudoControlName(PSEUDO_CONTROL_LABELS.get(type) ?? type, existing),
    type,
    ...NEW_CONTROL_FIELDS[type](),
  }
}

/** Controls of equal value types can carry each other's values and keyframes. */
export function pseudoControlValueType(type: PseudoControlType): PseudoControlType {
  const current = currentType(type)
  return current === 'angle' ? 'number' : current
}

/** Brings the controls of an earlier project up to date; returns the same list when nothing changes. */
export function migratePseudoControls(controls: PseudoControl[]): PseudoControl[] {
  const isOutdated = (control: PseudoControl) => currentType(control.type) !== control.type
  if (!controls.some(isOutdated)) return controls
  return controls.map((control) => (isOutdated(control) ? { ...control, type: currentType(control.type) } : control))
}
