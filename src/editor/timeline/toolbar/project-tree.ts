import type { Composition } from '../../../document/records/document-types.ts'

/** A composition with those that show it. */
export interface ProjectTreeNode {
  comp: Composition
  /** How many of its layers show the composition below it. */
  instances: number
  parents: ProjectTreeNode[]
}

/** Two levels are listed, and the third says whether there are more. The ways up can double with every level. */
const LEVELS = 3

/** Circles end where they close. */
export function parentsInTree(
  compositions: readonly Composition[],
  compId: string,
  path: readonly string[] = [],
): ProjectTreeNode[] {
  if (path.length >= LEVELS || path.includes(compId)) return []
  return compositions.flatMap((comp) => {
    const shows = ({ props }: Composition['layers'][number]) =>
      props.type === 'precomp' && props.precomp.compId === compId
    const instances = comp.id === compId ? 0 : comp.layers.filter(shows).length
    return instances > 0 ? { comp, instances, parents: parentsInTree(compositions, comp.id, [...path, compId]) } : []
  })
}
