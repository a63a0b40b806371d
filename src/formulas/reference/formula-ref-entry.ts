/** What is told of one function or method. */
export interface FormulaRefEntry {
  /** With the types of the documentation: optional arguments end with "?". */
  readonly signature: string
  readonly returns: string
  readonly description: string
  readonly example: string
}

export function formulaRefEntry(
  signature: string,
  returns: string,
  description: string,
  example: string,
): FormulaRefEntry {
  return { signature, returns, description, example }
}
