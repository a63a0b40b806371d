import type { Project } from '../../document/records/document-types.ts'
import { getState, setState } from './store-state.ts'

/** The project as it is written. While it is open its guides lie beside it, as undo leaves them alone. */
export function projectWithGuides(project: Project): Project {
  const { guides } = getState()
  const { guides: earlier, ...uiState } = project.uiState ?? {}
  const own = project.compositions.flatMap(({ id }) => (guides[id]?.length ? [[id, guides[id]] as const] : []))
  if (own.length === 0 && !earlier) return project
  return { ...project, uiState: { ...uiState, ...(own.length > 0 && { guides: Object.fromEntries(own) }) } }
}

/** After the project was opened. It may have compositions in common with an earlier one, whose guides aren't its own. */
export function restoreGuides({ compositions, uiState }: Project): void {
  const own = compositions.map(({ id }) => [id, uiState?.guides?.[id] ?? []] as const)
  setState({ guides: { ...getState().guides, ...Object.fromEntries(own) } })
}
