export type JsonType = 'string' | 'number' | 'integer' | 'boolean' | 'array' | 'object' | 'null'

/** The members of JSON Schema that `checkToolArguments` enforces. */
export interface ArgumentSchema {
  readonly type?: JsonType | readonly JsonType[]
  readonly enum?: readonly string[]
  readonly minimum?: number
  readonly maximum?: number
  readonly minItems?: number
  /** Texts must say something, unless this is 0. */
  readonly minLength?: 0
  readonly items?: { readonly type: 'string' }
  readonly description: string
}

interface ValueOfType {
  string: string
  number: number
  integer: number
  boolean: boolean
  array: readonly string[]
  object: Readonly<Record<string, unknown>>
  null: null
}
type TypeOf<Schema> = Schema extends { readonly type: readonly (infer Type)[] | (infer Type) } ? Type & JsonType : never

/** What an argument is once it fits its schema. */
type Argument<Schema> = Schema extends { readonly enum: readonly (infer Option)[] }
  ? Option
  : Schema extends { readonly type: unknown }
    ? ValueOfType[TypeOf<Schema>]
    : unknown

type Schemas = Readonly<Record<string, ArgumentSchema>>

/** The arguments of a tool with these schemas, of which some are required. */
export type ArgumentsOf<Properties extends Schemas, Required extends keyof Properties = never> = {
  readonly [Name in Required]: Argument<Properties[Name]>
} & { readonly [Name in Exclude<keyof Properties, Required>]?: Argument<Properties[Name]> }

export type ToolArguments = Readonly<Record<string, unknown>>

export interface McpTool {
  readonly name: string
  readonly title: string
  /** All that the model knows of the tool. */
  readonly description: string
  readonly properties?: Readonly<Record<string, ArgumentSchema>>
  readonly required?: readonly string[]
  /** Changes neither the document nor the editor's state. Only these tools may answer with a promise. */
  readonly readOnly?: true
  /** Moves in the history, so it runs outside any undo step. */
  readonly ownsHistory?: true
  /** Gets arguments that fit the schema, and refuses before it changes anything. */
  readonly run: (args: ToolArguments) => unknown
}

export interface McpToolResult {
  readonly content: readonly ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  readonly isError?: true
}

interface ToolDefinition<Properties extends Schemas, Required extends keyof Properties & string> extends Omit<
  McpTool,
  'run' | 'properties' | 'required'
> {
  readonly properties?: Properties
  readonly required?: readonly Required[]
  readonly run: (args: ArgumentsOf<Properties, Required>) => unknown
}

/** Gives `run` the arguments that the schemas describe. */
export function mcpTool<const Properties extends Schemas, const Required extends keyof Properties & string = never>(
  tool: ToolDefinition<Properties, Required>,
): McpTool {
  return tool as McpTool
}

/** A refusal; the client reads its message as it stands. */
export class McpToolError extends Error {}

/** A finished result, where JSON text would not do. */
export class McpRawResult {
  readonly result: McpToolResult

  constructor(result: McpToolResult) {
    this.result = result
  }
}
