import { evaluateProperty } from '../document/evaluation/evaluate-property.ts'
import { interpolateKeyframes, interpolateKeyframesForPath } from '../document/evaluation/keyframe-interpolation.ts'
import { applyLoopModifier, loopViewTime } from '../document/evaluation/modifiers/loop.ts'
import { modifierSeed } from '../document/evaluation/modifiers/smooth-noise.ts'
import { resolvePropertyPath } from '../document/evaluation/resolve-property.ts'
import { isVector } from '../document/geometry/vectors.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe, LoopType } from '../document/records/property-types.ts'
import { hasReached } from '../document/records/time-reached.ts'
import { isLayer3D } from '../document/records/three-d-switch.ts'
import type { PropertyValue } from '../document/records/value-types.ts'
import { bakedTransformKey } from './baked-properties.ts'
import { bakeToCompSpace } from './coordinate-spaces.ts'
import { presentValue } from './document-values.ts'
import { type FormulaSite, pieceReadAt } from './formula-site.ts'
import {
  type FormulaArray,
  type FormulaValue,
  type HostObject,
  isFormulaArray,
  makeHostFunction,
  makeHostObject,
  toFormulaInteger,
  toFormulaNumber,
  toFormulaNumbers,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'
import { projectPosition } from './layer-conversions.ts'
import { formulaWiggle } from './noise-and-random.ts'
import { noteSource } from './read-sources.ts'

const FORBIDDEN_PATH_PARTS: ReadonlySet<string> = new Set(['constructor', 'prototype', '__proto__'])
const LOOP_TYPES: readonly LoopType[] = ['cycle', 'pingpong', 'offset', 'continue']
/** Salts that keep the wiggles of a formula apart. */
const OWN_WIGGLE_SALT = 10
const PATH_SALT = 3
/** Per second. What is slower only seems to move, as times are rounded. */
const REST_SPEED = 1e-3

function sampleAt(site: FormulaSite, layer: Layer, path: string, property: AnimatedProperty, t: number): PropertyValue {
  if (!site.context.comp) return interpolateKeyframesForPath(property, t, path)
  // This also keeps properties apart whose formulas are running: they give their keyframes.
  return evaluateProperty(property, t, { ...site.context, targetLayer: layer, targetPath: path })
}

/** In the space of the composition. A flat layer sees where the camera shows a position in space. */
function bakedSample(site: FormulaSite, layer: Layer, path: string, sample: PropertyValue, t: number): PropertyValue {
  const key = bakedTransformKey(path)
  if (!key) return sample
  const isSeenFlat = key === 'position' && isLayer3D(layer) && !(site.layer && isLayer3D(site.layer))
  if (isSeenFlat && isVector(sample)) return projectPosition(site, layer, sample, t)
  return bakeToCompSpace(site.context, layer, key, sample, t)
}

function changePerSecond(now: FormulaValue, before: FormulaValue, step: number): number | number[] {
  if (!isFormulaArray(now)) return (toFormulaNumber(now) - toFormulaNumber(before)) / step
  const earlier = toFormulaNumbers(before)
  return toFormulaNumbers(now).map((number, index) => (number - (earlier[index] ?? 0)) / step)
}

/**
 * Per second, over the quarter of a frame before; over the one after where nothing has moved yet: at the first
 * keyframe, also at that of a parent or of what this follows.
 */
function velocity(
  site: FormulaSite,
  { keyframes }: AnimatedProperty,
  valueAt: (t: number) => FormulaValue,
): FormulaValue {
  const step = 1 / (4 * site.fps)
  const start = keyframes[0]?.time
  const isFirstKey = start !== undefined && hasReached(site.t, start) && !hasReached(site.t - step, start)
  const now = unwrapHostValue(valueAt(site.t))
  if (!isFirstKey) {
    const speed = changePerSecond(now, unwrapHostValue(valueAt(site.t - step)), step)
    if ([speed].flat().some((part) => Math.abs(part) > REST_SPEED)) return speed
  }
  return changePerSecond(unwrapHostValue(valueAt(site.t + step)), now, step)
}

function keyObject(keyframe: Keyframe | undefined, number: number, present: (value: PropertyValue) => FormulaValue) {
  if (!keyframe) throw new FormulaError(`Key ${number} does not exist`)
  const toValue = () => present(keyframe.value)
  return makeHostObject(
    (name) => {
      if (name === 'time') return keyframe.time
      if (name === 'value') return toValue()
      throw new FormulaError(`"${name}" is not available on a key`)
    },
    { toValue },
  )
}

/** The effects of pieces have ids of their own. */
function pathOnPiece(layer: Layer, path: string, piece: Layer): string {
  const index = layer.effects.findIndex(({ id }) => path.startsWith(`effects.${id}.`))
  const [effect, other] = [layer.effects[index], piece.effects[index]]
  return effect && other?.effectId === effect.effectId ? path.replace(effect.id, other.id) : path
}

/** A property of any layer, as its modifiers make it. */
export function propertyObject(site: FormulaSite, layer: Layer, path: string, property: AnimatedProperty): HostObject {
  noteSource(site, layer.id, path)
  const present = (value: PropertyValue) => presentValue(layer, path, value)
  const valueOn = (piece: Layer, ownPath: string, own: AnimatedProperty, t: number) =>
    present(bakedSample(site, piece, ownPath, sampleAt(site, piece, ownPath, own, t), t))
  const valueAt = (t: number) => valueOn(layer, path, property, t)
  const toValue = () => valueAt(site.t)
  const get = (name: string): FormulaValue => {
    switch (name) {
      case 'value':
        return toValue()
      case 'localValue':
        return present(sampleAt(site, layer, path, property, site.t))
      case 'valueAtTime':
        return makeHostFunction(([time]) => {
          const t = toFormulaNumber(time, 'time')
          const piece = pieceReadAt(site, layer, t)
          if (piece === layer) return valueAt(t)
          const ownPath = pathOnPiece(layer, path, piece)
          const own = resolvePropertyPath(piece, ownPath)
          return own ? valueOn(piece, ownPath, own, t) : valueAt(t)
        })
      case 'velocity':
        return velocity(site, property, valueAt)
      case 'numKeys':
        return property.keyframes.length
      case 'key':
        return makeHostFunction(([index]) => {
          const number = toFormulaNumber(index, 'key index')
          return keyObject(property.keyframes[number - 1], number, present)
        })
      case 'wiggle':
        return makeHostFunction((args) =>
          formulaWiggle(site, toValue(), args, modifierSeed(`${layer.shakesAs ?? layer.id}.${path}`, PATH_SALT)),
        )
      default:
        throw new FormulaError(`"${name}" is not available on a property`)
    }
  }
  return makeHostObject(get, { toValue })
}

export function propertyObjectAt(site: FormulaSite, layer: Layer, path: string): HostObject {
  if (path.split('.').some((part) => FORBIDDEN_PATH_PARTS.has(part))) {
    throw new FormulaError('Prototype paths are not available in formulas')
  }
  if (path.includes('.mod.')) throw new FormulaError("Modifier settings can't be referenced")
  const property = resolvePropertyPath(layer, path)
  if (!property) throw new FormulaError(`"${path}" was not found on layer "${layer.name}"`)
  return propertyObject(site, layer, path, property)
}

function presentOwn({ layer, path }: FormulaSite, value: PropertyValue): FormulaValue {
  return presentValue(layer, path, value)
}

function bakeOwn(site: FormulaSite, value: PropertyValue, t: number): FormulaValue {
  const key = bakedTransformKey(site.path)
  const baked = key && site.layer ? bakeToCompSpace(site.context, site.layer, key, value, t) : value
  return presentOwn(site, baked)
}

function ownValueAt(site: FormulaSite, t: number): FormulaValue {
  return bakeOwn(site, interpolateKeyframes(site.property, t), t)
}

function ownLoop(site: FormulaSite, direction: 'in' | 'out', [type = 'cycle']: FormulaArray): FormulaValue {
  const wanted = unwrapHostValue(type)
  const loopType = LOOP_TYPES.find((each) => each === wanted)
  if (!loopType) throw new FormulaError(`Loop type must be one of ${LOOP_TYPES.map((each) => `"${each}"`).join(', ')}`)
  const loop = { id: site.modifier.id, type: 'loop', loopType, direction } as const
  const time = loopViewTime(site.property, loop, site.t)
  const looped = applyLoopModifier(site.property, time, loop, site.path ?? undefined)
  return looped === null ? undefined : bakeOwn(site, looped, site.t)
}

/** What enters the formula. */
export function incomingValue(site: FormulaSite): FormulaValue {
  return presentOwn(site, site.bakedValue)
}

/** A member of the formula's own property, whose other modifiers only count in `value`. */
export function ownPropertyMember(site: FormulaSite, name: string): FormulaValue {
  const { keyframes } = site.property
  switch (name) {
    case 'value':
      return incomingValue(site)
    case 'localValue':
      return presentOwn(site, site.localValue)
    case 'valueAtTime':
      return makeHostFunction(([time]) => ownValueAt(site, toFormulaNumber(time, 'time')))
    case 'velocity':
      return velocity(site, site.property, (t) => ownValueAt(site, t))
    case 'numKeys':
      return keyframes.length
    case 'key':
      return makeHostFunction(([index]) => {
        const number = toFormulaInteger(index, 'key index')
        return keyObject(keyframes[number - 1], number, (value) => presentOwn(site, value))
      })
    case 'loopOut':
      return makeHostFunction((args) => ownLoop(site, 'out', args))
    case 'loopIn':
      return makeHostFunction((args) => ownLoop(site, 'in', args))
    case 'wiggle':
      return makeHostFunction((args) => formulaWiggle(site, incomingValue(site), args, OWN_WIGGLE_SALT))
    default:
      throw new FormulaError(`"${name}" is not available on thisProperty`)
  }
}

export function ownPropertyObject(site: FormulaSite): HostObject {
  return makeHostObject((name) => ownPropertyMember(site, name), { toValue: () => incomingValue(site) })
}
