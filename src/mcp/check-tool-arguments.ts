/*
 * Checks a client's arguments in two passes before a tool sees them. The first walks the whole
 * value and limits size, depth and kinds of content, whatever the tool; the second compares the
 * top-level arguments with the tool's schema. The first failure throws an McpToolError, and
 * arguments that pass are returned as the same object, unchanged.
 */
import { isPlainObject } from '../base/is-plain-object.ts'
import { type ArgumentSchema, type JsonType, type McpTool, McpToolError, type ToolArguments } from './mcp-tool.ts'

export const UNSAFE_OBJECT_KEYS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor'])

/** Checks one value, and answers those inside it. */
function checkedMembers(value: unknown): readonly unknown[] {
  // The negated comparison also catches NaN, which `> 1e9` would let through. Exactly 1e9 passes.
  if (typeof value === 'number' && !(Math.abs(value) <= 1e9)) {
    throw new McpToolError('Numbers must be finite and within ±1 billion.')
  }
  if (typeof value === 'string' && value.length > 65_536) {
    throw new McpToolError('Strings must not exceed 65536 characters.')
  }
  if (value === null || ['number', 'string', 'boolean'].includes(typeof value)) return []
  if (Array.isArray(value)) {
    if (value.length > 1024) throw new McpToolError('Arrays must not exceed 1024 items.')
    return value
  }
  if (typeof value !== 'object') throw new McpToolError('Arguments must contain only JSON values.')
  if (!isPlainObject(value)) throw new McpToolError('Arguments must contain plain JSON objects.')
  // JSON.parse creates "__proto__" as an ordinary own key, so it shows up in this list and can be
  // refused before code copies it onto another object.
  const unsafe = Object.keys(value).find((key) => UNSAFE_OBJECT_KEYS.has(key))
  if (unsafe) throw new McpToolError(`Unsafe object key "${unsafe}".`)
  return Object.values(value)
}

function checkJson(args: ToolArguments) {
  // An explicit stack instead of recursion, so deep nesting meets the depth limit and not the end
  // of the call stack.
  const stack: { value: unknown; depth: number }[] = [{ value: args, depth: 0 }]
  let count = 0
  for (let next = stack.pop(); next; next = stack.pop()) {
    // The arguments object itself is the first value, at depth 0, so a plain argument stands at
    // depth 1. Containers count as values too.
    if (++count > 10_000 || next.depth > 16) {
      throw new McpToolError('Arguments are too complex (maximum depth 16 and 10000 values).')
    }
    for (const value of checkedMembers(next.value)) stack.push({ value, depth: next.depth + 1 })
  }
}

function hasType(value: unknown, type: JsonType): boolean {
  if (type === 'null') return value === null
  // Goes by the value, not the notation: 3.0 is an integer, 2.5 isn't.
  if (type === 'integer') return Number.isInteger(value)
  if (type === 'array') return Array.isArray(value)
  return type === 'object' ? isPlainObject(value) : typeof value === type
}

/** The end of a sentence that begins with the argument's name; null when the value fits. */
function complaintAbout(value: unknown, schema: ArgumentSchema): string | null {
  const { minimum = -Infinity, maximum = Infinity, minItems = 0 } = schema
  // A single type, a list of types and none at all become one list; an empty list means that the
  // type isn't checked.
  const types = [schema.type ?? []].flat()
  if (types.length > 0 && !types.some((type) => hasType(value, type))) return `must be ${types.join(' or ')}`
  // The enum is compared strictly, so upper and lower case matter.
  if (schema.enum && !schema.enum.some((member) => member === value)) return `must be one of: ${schema.enum.join(', ')}`
  if (typeof value === 'number' && (value < minimum || value > maximum)) {
    return 'is outside its permitted range'
  }
  // What may be of any type is a property's value, and texts and layer parameters can be emptied.
  const mayBeEmpty = types.length === 0 || schema.minLength === 0
  if (typeof value === 'string' && value.trim() === '' && !mayBeEmpty) return 'must be a non-empty string'
  if (!Array.isArray(value)) return null
  if (value.length < minItems) return `needs at least ${minItems} item(s)`
  const isId = (item: unknown) => typeof item === 'string' && item.trim() !== ''
  // Where a schema describes items, they are ids: ["a", " "] is refused for its blank second item.
  return schema.items && !value.every(isId) ? 'must contain non-empty string ids' : null
}

/** Lets only modest, plain JSON through that fits the tool's schema. */
export function checkToolArguments({ name, properties = {}, required = [] }: McpTool, args: unknown): ToolArguments {
  if (!isPlainObject(args)) throw new McpToolError('Tool arguments must be an object.')
  checkJson(args)
  // Asks for the key, not for a value: a required argument given as null gets past this line and
  // is then judged by its schema's types.
  const missing = required.find((key) => !Object.hasOwn(args, key))
  if (missing) throw new McpToolError(`"${missing}" is required.`)
  for (const [key, value] of Object.entries(args)) {
    // Own keys only, so that a name inherited from Object, such as "toString", doesn't pass for a
    // declared argument.
    if (!Object.hasOwn(properties, key)) throw new McpToolError(`Unknown argument "${key}" for ${name}.`)
    const complaint = complaintAbout(value, properties[key]!)
    if (complaint) throw new McpToolError(`"${key}" ${complaint}.`)
  }
  return args
}
