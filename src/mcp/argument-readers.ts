/*
 * Reads single arguments out of a tool's loosely typed record and returns them with a precise
 * type, or throws an McpToolError that names the key. The optional readers for texts, numbers and
 * enums answer undefined for a missing or null argument and otherwise leave the check to their
 * required counterpart, so the rules stand in one place.
 */
import { McpToolError, type ToolArguments } from './mcp-tool.ts'

// They give checked arguments their types, and refuse what a schema lets pass, such as a blank text.

const isAbsent = (value: unknown) => value === undefined || value === null

export function requireStringArg(args: ToolArguments, key: string): string {
  const value = args[key]
  // Trimmed for the test alone; the caller gets the text with its outer spaces.
  if (typeof value !== 'string' || value.trim() === '') throw new McpToolError(`"${key}" must be a non-empty string.`)
  return value
}

export function optionalStringArg(args: ToolArguments, key: string): string | undefined {
  return isAbsent(args[key]) ? undefined : requireStringArg(args, key)
}

export function requireNumberArg(args: ToolArguments, key: string, min = -Infinity, max = Infinity): number {
  const value = args[key]
  if (typeof value !== 'number') throw new McpToolError(`"${key}" must be a number.`)
  // Both bounds are included: with 0 and 100, 100 passes and 100.5 is refused.
  if (value < min || value > max) throw new McpToolError(`"${key}" must be between ${min} and ${max}.`)
  return value
}

export function optionalNumberArg(args: ToolArguments, key: string, min?: number, max?: number): number | undefined {
  // An undefined bound falls back to the infinite default there, so it sets no limit.
  return isAbsent(args[key]) ? undefined : requireNumberArg(args, key, min, max)
}

export function optionalBooleanArg(args: ToolArguments, key: string): boolean | undefined {
  // Turns null into undefined, so that both count as absent.
  const value = args[key] ?? undefined
  if (value !== undefined && typeof value !== 'boolean') throw new McpToolError(`"${key}" must be true or false.`)
  return value
}

/** Each id once, in the order given. */
export function requireIdListArg(args: ToolArguments, key: string): string[] {
  const value = args[key]
  if (!Array.isArray(value) || !value.every((id) => typeof id === 'string')) {
    throw new McpToolError(`"${key}" must be a non-empty array of ids.`)
  }
  // A set keeps the order of first insertion: b, a, b gives b, a.
  return [...new Set(value)]
}

export function requireEnumArg<Option extends string>(args: ToolArguments, key: string, options: readonly Option[]) {
  // Returns the listed option, not the argument, which gives the narrow type without a cast.
  const found = options.find((option) => option === args[key])
  if (found === undefined) throw new McpToolError(`"${key}" must be one of: ${options.join(', ')}.`)
  return found
}

export function optionalEnumArg<Option extends string>(args: ToolArguments, key: string, options: readonly Option[]) {
  return isAbsent(args[key]) ? undefined : requireEnumArg(args, key, options)
}
