/**
 * How one plain value became another. Branches that are the same object are left out. Within a list, an element may
 * have been at another place before: then only that place is named.
 */
export type StructuralPatch =
  | { kind: 'replace'; value: unknown }
  | { kind: 'array'; length: number; entries: [index: number, patch: StructuralPatch][] }
  | { kind: 'object'; entries: [key: string, patch: StructuralPatch][]; removed: string[] }
  | { kind: 'moved'; from: number }
