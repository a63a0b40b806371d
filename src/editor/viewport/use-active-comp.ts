import type { Composition } from '../../document/records/document-types.ts'
import { useEditor } from '../kit/use-editor.ts'
import { getActiveComp } from '../state/document-lookups.ts'

/**
 * A plain value or record of the active composition. Components select the values that they show, not the whole
 * composition, which every edit replaces. Only for where there is a composition.
 */
export function useActiveComp<Selected>(select: (comp: Composition) => Selected): Selected {
  return useEditor(({ project }) => select(getActiveComp(project)!))
}
