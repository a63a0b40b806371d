export type JsonType = 'string' | 'number' | 'integer' | 'boolean' | 'array' | 'object' | 'null'

/** The members of JSON Schema that `checkToolArguments` enforces. */
export interface ArgumentSchema {
  readonly type?: JsonType | readonly JsonType[]
  readonly enum?: readonly string[]
  readonly minimum?: number
  readonly maximum?: number
  readonly exclusiveMinimum?: number
  readonly minItems?: number
  readonly items?: { readonly type: 'string' }
  readonly description: string
}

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

/** A refusal; the client reads its message as it stands. */
export class McpToolError extends Error {}

/** A finished result, where JSON text would not do. */
export class McpRawResult {
  readonly result: McpToolResult

  constructor(result: McpToolResult) {
    this.result = result
  }
}
