/**
 * How one plain value became another. Branches that are the same object are left out. Within a list, an element may
 * have been at another place before: then only that place is named.
 */
export type StructuralPatch =
  | { kind: 'replace'; value: unknown }
  | { kind: 'array'; length: number; entries: [index: number, patch: StructuralPatch][] }
  | { kind: 'object'; entries: [key: string, patch: StructuralPatch][]; removed: string[] }
  /** A list of records that differ only in one number each, as keyframes do that were moved in time. */
  | { kind: 'column'; key: string; values: Float64Array }
  /** A list of records whose times all grew by these amounts. Added one by one, they round alike on both sides. */
  | { kind: 'shift'; seconds: number[] }
  | { kind: 'moved'; from: number }
