import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { EffectDefinition, EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { effectiveParamMin, isParamVisible } from '../../../document/effects/parameter-rules.ts'
import { isMeshWarpEdited, isMeshWarpParamId, parseMeshRect } from '../../../document/paths/mesh-warp-grid.ts'
import { heldValueAt } from '../../../document/records/discrete-properties.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { SECTION_LABELS } from '../color-correction/correction-layout.ts'

// Which parameters of an effect its card shows, as plain data: the card is only redrawn when this changes.

export interface ParameterPlan {
  definition: EffectDefinition
  shown: readonly ShownParameter[]
  /** The pins of a puppet, which have a group of their own. */
  pins: readonly EffectParamDefinition[]
}

export interface ShownParameter {
  param: EffectParamDefinition
  min: number | undefined
  /** The density of a mesh stays while its points are moved. */
  isFrozen: boolean
}

const PIN_HELP =
  'Sets the position of this puppet pin in layer coordinates. Moving the pin deforms the surrounding mesh.'

const pinNumber = (id: string) => Number(/^pin_(\d+)$/.exec(id)?.[1] ?? Number.NaN)

export function puppetPinIds({ params }: EffectInstance): string[] {
  return Object.keys(params)
    .filter((id) => !Number.isNaN(pinNumber(id)))
    .toSorted((a, b) => pinNumber(a) - pinNumber(b))
}

const pinsByIds = new Map<string, EffectParamDefinition>()

/** The same record for the same pin, so that cards notice when nothing has changed. */
function pinParam(id: string): EffectParamDefinition {
  const known = pinsByIds.get(id)
  if (known) return known
  const name = `Pin ${pinNumber(id)}`
  const param: EffectParamDefinition = { id, name, type: 'vec2', default: { x: 0, y: 0 }, tooltip: PIN_HELP }
  pinsByIds.set(id, param)
  return param
}

/** Everything that a card can show, whatever the present settings hide. */
function cardParams(effect: EffectInstance, definition: EffectDefinition): readonly EffectParamDefinition[] {
  const params = definition.params.filter(({ id }) => id !== 'meshData')
  return effect.effectId === 'puppet' ? [...params, ...puppetPinIds(effect).map(pinParam)] : params
}

const EDGES_IN_ONE_ROW = /^collide(Top|Right|Bottom)$/

/** What a search finds a parameter's row by. The row of the left edge holds all four. */
export function searchLabelsOf(param: EffectParamDefinition, { params }: EffectDefinition): string[] {
  if (param.id !== 'collideLeft') return [param.name]
  return ['Edges', param.name, ...params.filter(({ id }) => EDGES_IN_ONE_ROW.test(id)).map(({ name }) => name)]
}

/** What a search finds a card by. */
export function cardSearchLabels(effect: EffectInstance, definition: EffectDefinition): string[] {
  if (effect.effectId === 'color-correction') return Object.values(SECTION_LABELS).flat()
  return cardParams(effect, definition).flatMap((param) => searchLabelsOf(param, definition))
}

/** Whether there is anything to open a card for. */
export function hasParameters(effect: EffectInstance, definition: EffectDefinition): boolean {
  return (
    definition.params.some(({ id }) => id !== 'meshData') ||
    Object.keys(effect.params).some((id) => isMeshWarpParamId(id) || !Number.isNaN(pinNumber(id)))
  )
}

interface Settings {
  /** Rounded, without interpolation or modifiers, at the panel's time. */
  heldAt: (paramId: string) => number
  /** The same, but without keyframes: menus that only choose what is shown. */
  fixed: (paramId: string) => number
}

const CHANNEL_PREFIXES = ['rgb', 'red', 'green', 'blue', 'alpha']
const channelPrefix = (index: number) => CHANNEL_PREFIXES[index] ?? 'rgb'
const LAYER_PARTICLE = 6

/** What single effects hide besides the conditions in their definition. Answers whether the parameter stays. */
const SHOWN_BY_EFFECT: ReadonlyMap<string, (param: EffectParamDefinition, settings: Settings) => boolean> = new Map([
  // The button between the fields of the scale does this one.
  ['transform-fx', ({ id }) => id !== 'uniformScale'],
  [
    'particle-emitter',
    ({ id, group }, { heldAt }) =>
      !EDGES_IN_ONE_ROW.test(id) && (group !== 'Color' || heldAt('shape') !== LAYER_PARTICLE),
  ],
  // These are edited on the canvas.
  ['fill', ({ id }) => id !== 'stops' && id !== 'start' && id !== 'end'],
  ['lens-blur', ({ id, type }) => type !== 'vec2' && id !== 'innerScale'],
  [
    'exposure',
    ({ id }, { heldAt }) => id === 'channels' || /^(red|green|blue)/.test(id) === (heldAt('channels') === 1),
  ],
  [
    'cc-toner',
    ({ id }, { heldAt }) => {
      if (id === 'midtones') return heldAt('tones') >= 1
      return (id !== 'brights' && id !== 'darktones') || heldAt('tones') >= 2
    },
  ],
  ['levels-rgba', ({ id }, { fixed }) => id === 'channel' || id.startsWith(channelPrefix(fixed('channel')))],
  ['curves', ({ id, type }, { fixed }) => type !== 'curve' || id === `${channelPrefix(fixed('channel'))}Curve`],
  ['audio-spectrum', ({ id }, { heldAt }) => id !== 'thickness' || heldAt('displayStyle') !== 1],
])

function settingsOf({ params }: EffectInstance, definition: EffectDefinition, time: number): Settings {
  const read = (paramId: string, at: number | null) => {
    const record = Object.hasOwn(params, paramId) ? params[paramId] : undefined
    const value = record && at !== null ? heldValueAt(record, at) : record?.value
    return Math.round(Number(value ?? definition.params.find(({ id }) => id === paramId)?.default ?? 0))
  }
  return { heldAt: (paramId) => read(paramId, time), fixed: (paramId) => read(paramId, null) }
}

function isMeshEdited({ params }: EffectInstance): boolean {
  if (!Object.keys(params).some(isMeshWarpParamId)) return false
  const rect = parseMeshRect(params['meshData']?.value)
  if (!rect) return true
  const count = (id: string) => Math.round(Number(params[id]?.value ?? 3))
  return isMeshWarpEdited({ ...rect, rows: count('rows'), cols: count('columns') }, (id) => params[id]?.value)
}

/** Null for effects that the catalogue doesn't know. */
export function planParameters(effect: EffectInstance, time: number, query: string): ParameterPlan | null {
  const definition = getEffectDefinition(effect)
  if (!definition) return null
  const { params } = definition
  const isShown = SHOWN_BY_EFFECT.get(effect.effectId) ?? (() => true)
  const settings = settingsOf(effect, definition, time)
  const isMeshFrozen = effect.effectId === 'mesh-warp' && isMeshEdited(effect)
  const visible = cardParams(effect, definition).filter(
    (param) =>
      (query === '' || searchLabelsOf(param, definition).some((label) => label.toLowerCase().includes(query))) &&
      param.auxOf === undefined &&
      isShown(param, settings) &&
      isParamVisible(param, effect, params, time),
  )
  return {
    definition,
    pins: visible.filter(({ id }) => pinsByIds.has(id)),
    shown: visible
      .filter(({ id }) => !pinsByIds.has(id))
      .map((param) => ({
        param,
        min: effectiveParamMin(param, effect, params, time),
        isFrozen: isMeshFrozen && (param.id === 'rows' || param.id === 'columns'),
      })),
  }
}
