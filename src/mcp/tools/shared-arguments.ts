/*
 * Holds the argument schemas and the time limit that several tools share, so that clients see the
 * same argument described alike.
 */
import type { ArgumentSchema } from '../mcp-tool.ts'

/** The longest composition, in seconds. */
export const MAX_DURATION = 86_400

export const LAYER_ID_ARG = { type: 'string', description: 'A layer id from get_composition.' } as const

export const PROPERTY_PATH_ARG = {
  type: 'string',
  description: 'A property path from get_layer, for example "transform.position" or "effects.<instanceId>.<paramId>".',
} as const

export const NAME_ARG = { type: 'string', description: 'The name; it is cut to 25 characters.' } as const

/**
 * When `minItems` is omitted its key stays undefined, which JSON leaves out.
 */
export function idListArg(description: string, minItems?: number) {
  return { type: 'array', items: { type: 'string' }, minItems, description } as const satisfies ArgumentSchema
}
