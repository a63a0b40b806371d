import type { ArgumentSchema } from '../mcp-tool.ts'

/** The longest composition, in seconds. */
export const MAX_DURATION = 86_400

export const LAYER_ID_ARG: ArgumentSchema = { type: 'string', description: 'A layer id from get_composition.' }

export const PROPERTY_PATH_ARG: ArgumentSchema = {
  type: 'string',
  description: 'A property path from get_layer, for example "transform.position" or "effects.<instanceId>.<paramId>".',
}

export const NAME_ARG: ArgumentSchema = { type: 'string', description: 'The name; it is cut to 25 characters.' }

export function idListArg(description: string, minItems?: number): ArgumentSchema {
  return { type: 'array', items: { type: 'string' }, minItems, description }
}
