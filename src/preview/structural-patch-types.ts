/** How one plain value became another. Branches that are the same object are left out. */
export type StructuralPatch =
  | { kind: 'replace'; value: unknown }
  | { kind: 'array'; length: number; entries: [index: number, patch: StructuralPatch][] }
  | { kind: 'object'; entries: [key: string, patch: StructuralPatch][]; removed: string[] }
