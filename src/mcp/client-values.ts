/*
 * Converts what a client sends into a value for one property, using the property's current value
 * as the pattern. `toPropertyValue` sorts out the special cases first: options, meshes, switches,
 * gradients, layer references and text content. What remains is clamped to the property's range.
 * `coerceMcpValue` does the matching of shapes and calls itself through `toItems` and `toRecord`
 * for nested values, with colors and points read more leniently than other records. Whatever
 * doesn't fit is refused with an McpToolError.
 */
import { clamp } from '../base/clamp.ts'
import { isPlainObject } from '../base/is-plain-object.ts'
import { type EnumDescriptor, enumDescriptorForPath, enumValueIndex } from '../document/effects/discrete-options.ts'
import type { EffectParamDefinition } from '../document/effects/effect-types.ts'
import { findEffectParam } from '../document/effects/parameter-rules.ts'
import { clampValueToRange, propertyRange } from '../document/effects/property-ranges.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { isShapeLike } from '../document/records/value-predicates.ts'
import type { Color, Gradient, PropertyValue, Vector } from '../document/records/value-types.ts'
import { withPlainBreaks } from '../editor/state/typing.ts'
import { McpToolError } from './mcp-tool.ts'
import { requireActiveLayer } from './tool-targets.ts'

/**
 * Number.isFinite converts nothing, so "5" fails here as NaN and Infinity do.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value)

/**
 * Answers three or four channels for a good color. Unreadable input yields an empty list or
 * members that aren't numbers, and `parseMcpColor` does the refusing.
 */
function colorChannels(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return value
  if (isPlainObject(value)) return [value['r'], value['g'], value['b'], isNumber(value['a']) ? value['a'] : 1]
  const digits = typeof value === 'string' ? value.trim().replace(/^#/, '') : ''
  // Short notations are doubled digit by digit: "#f80" becomes "ff8800", and a fourth digit
  // becomes the alpha pair.
  const wide = digits.length <= 4 ? digits.replace(/./g, '$&$&') : digits
  return /^([\da-f]{2}){3,4}$/i.test(wide) ? wide.match(/../g)!.map((pair) => parseInt(pair, 16) / 255) : []
}

/** A channel above 1 means that all three count to 255. */
export function parseMcpColor(value: unknown): Color {
  const [r, g, b, a = 1] = colorChannels(value)
  if (!isNumber(r) || !isNumber(g) || !isNumber(b) || !isNumber(a)) {
    throw new McpToolError('Colors must be "#rrggbb", [r, g, b, a] or { r, g, b, a } with components in 0..1.')
  }
  // { r: 255, g: 128, b: 0, a: 0.5 } gives 1, about 0.5, 0 and alpha 0.5. Alpha isn't divided, as
  // it counts to 1 on either scale.
  const white = Math.max(r, g, b) > 1 ? 255 : 1
  return { r: clamp(r / white, 0, 1), g: clamp(g / white, 0, 1), b: clamp(b / white, 0, 1), a: clamp(a, 0, 1) }
}

/** Without a depth it keeps the one that it has. */
function toPoint(given: unknown, { z: depth }: { readonly z?: unknown }): Vector {
  // A lone number becomes a list of one, which lacks y and is refused below.
  const members: unknown[] = isPlainObject(given) ? [given['x'], given['y'], given['z']] : [given].flat()
  const [x, y, z] = members
  if (!isNumber(x) || !isNumber(y)) throw new McpToolError('Points must be [x, y] or { x, y } (add z for 3D layers).')
  // The current value decides whether there is a depth: [10, 20] for a point with z 5 gives z 5,
  // while a z sent for a flat point is dropped.
  return isNumber(depth) ? { x, y, z: isNumber(z) ? z : depth } : { x, y }
}

function toItems(current: readonly unknown[], given: readonly unknown[]): unknown[] {
  if (current.length === 0 && given.length > 0) {
    throw new McpToolError('This empty structured property cannot infer its item shape. Edit it in the editor instead.')
  }
  // Items beyond the current length take the first item as their pattern, so a list of two can
  // grow to three. A shorter list is accepted as well.
  return given.map((item, index) => coerceMcpValue(current[index] ?? current[0], item))
}

function toRecord(current: Record<string, unknown>, given: Record<string, unknown>) {
  const keys = Object.keys(current)
  // The same number of keys, and each current key present, together mean the same set of keys.
  if (keys.length !== Object.keys(given).length || !keys.every((key) => Object.hasOwn(given, key))) {
    throw new McpToolError('Structured property values must match the existing shape.')
  }
  return Object.fromEntries(keys.map((key) => [key, coerceMcpValue(current[key], given[key])]))
}

const TAKES: Readonly<Record<string, string>> = { number: 'a number', boolean: 'true or false', string: 'a string' }

/** `given` in the shape of `current`. */
function coerceMcpValue(current: unknown, given: unknown): unknown {
  // A client may send true or false where the property stores 1 or 0.
  if (typeof current === 'number' && typeof given === 'boolean') return Number(given)
  const takes = TAKES[typeof current]
  if (takes && typeof given !== typeof current) throw new McpToolError(`This property takes ${takes}.`)
  if (takes || (current === null && given === null)) return given
  if (Array.isArray(current) && Array.isArray(given)) return toItems(current, given)
  if (isPlainObject(current)) {
    // Colors and points come before the record check, because they may arrive as texts or arrays,
    // which `toRecord` couldn't compare key by key.
    if ('r' in current && 'g' in current && 'b' in current) return parseMcpColor(given)
    if ('x' in current && 'y' in current) return toPoint(given, current)
    if (isPlainObject(given)) return toRecord(current, given)
  }
  throw new McpToolError("Value does not match the property's type. Call get_layer to inspect it.")
}

/** By its label, or by what is stored for it. */
function toOption(descriptor: EnumDescriptor, current: PropertyValue, given: unknown): PropertyValue {
  const { labels = [], values = [], numeric, boolean } = descriptor
  const isText = typeof given === 'string'
  const byLabel = isText ? labels.findIndex((label) => label.toLowerCase() === given.toLowerCase()) : -1
  const stored = isText ? given.toLowerCase() : coerceMcpValue(current, given)
  // Labels and values share their index. A text for a numeric option counts as a label only;
  // without a match the index is -1, the option is undefined and the next line refuses it.
  const option = values[byLabel >= 0 || (isText && numeric) ? byLabel : enumValueIndex(descriptor, stored)]
  if (option === undefined) throw new McpToolError(`Unknown option "${String(given)}". Options: ${labels.join(', ')}.`)
  // Options are listed as texts, so they are turned back into the kind that the property stores.
  if (boolean) return option === 'true'
  return numeric ? Number(option) : option
}

function toGradient(stops: Gradient): Gradient {
  if (stops.length < 2) throw new McpToolError('A gradient needs at least two stops.')
  // Sorting works on the mapped copy, so the given list keeps its order. A stop at 1.4 moves to 1,
  // and stops at equal positions keep their sequence.
  return stops.map((stop) => ({ ...stop, pos: clamp(stop.pos, 0, 1) })).sort((a, b) => a.pos - b.pos)
}

function checkNamedLayer({ name, layerFilter, layerTypes }: EffectParamDefinition, owner: Layer, layerId: string) {
  const { layer } = requireActiveLayer(layerId)
  // A filter that the parameter doesn't define excludes nothing; where both are defined, the layer
  // must satisfy both.
  const isOfKind = (layerFilter !== 'path' || isShapeLike(layer)) && (layerTypes?.includes(layer.type) ?? true)
  if (layer === owner || !isOfKind) throw new McpToolError(`Layer "${layer.name}" cannot be chosen for "${name}".`)
}

interface Target {
  readonly layer: Layer
  readonly path: string
  readonly current: PropertyValue
  readonly time: number
}

/**
 * What a client sent as a value that the property can hold. The store takes any value, so this is all that stands
 * between a client and a star with a billion points.
 */
export function toPropertyValue({ layer, path, current, time }: Target, given: unknown) {
  const descriptor = enumDescriptorForPath(layer, path)
  // Must come before `coerceMcpValue`, which would refuse a label sent for an option that is
  // stored as a number.
  if (descriptor?.kind === 'enum') return { value: toOption(descriptor, current, given) }
  const { paramId, param } = findEffectParam(layer, path) ?? {}
  // Its members point at each other by index.
  if (paramId === 'meshData') throw new McpToolError('A mesh cannot be set over MCP. Edit it in the editor instead.')
  const asked = coerceMcpValue(current, given) as PropertyValue
  // Descriptors of another kind are switches: in numeric ones 5 and true both become 1.
  if (descriptor) return { value: descriptor.numeric ? Number(asked !== 0) : asked }
  if (param?.type === 'gradient') return { value: toGradient(asked as Gradient) }
  if (param?.type === 'layer' && typeof asked === 'string' && asked !== '') checkNamedLayer(param, layer, asked)
  if (path === 'props.text.content' && typeof asked === 'string') return { value: withPlainBreaks(asked) }
  const value = clampValueToRange(asked, propertyRange(layer, path, time))
  // Compared as JSON because a value may be a vector or color, where identity says nothing. With a
  // ceiling of 100, a request for 150 returns 100 and isClamped true, so the caller can report the
  // difference.
  return { value, isClamped: JSON.stringify(value) !== JSON.stringify(asked) }
}
