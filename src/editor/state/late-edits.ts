import { batchChanges } from '../../base/observable-store.ts'
import type { Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { findComp } from './document-lookups.ts'
import { endLayerStylePreview, endTextStylePreview } from './previews.ts'
import { getState } from './store-state.ts'
import { addToHistory, type HistoryPlace, markHistory, withoutRecording } from './undo-history.ts'

interface Item {
  id: string
}

function addedTo<Kind extends Item>(before: readonly Kind[] = [], after: readonly Kind[] = []): Kind[] {
  const known = new Set(before.map(({ id }) => id))
  return after.filter(({ id }) => !known.has(id))
}

/** Each new layer comes above what it lies above in `after`. */
function withNewLayers(layers: readonly Layer[], before: readonly Layer[], after: readonly Layer[]): Layer[] {
  const joined = [...layers]
  for (const layer of addedTo(before, after).toReversed()) {
    const below = new Set(after.slice(after.indexOf(layer) + 1).map(({ id }) => id))
    const place = joined.findIndex(({ id }) => below.has(id))
    joined.splice(place < 0 ? joined.length : place, 0, layer)
  }
  return joined
}

function withAdditions(project: Project, before: Project, after: Project): Project {
  const compositions = project.compositions.map((comp) => {
    const [old, next] = [findComp(before, comp.id), findComp(after, comp.id)]
    return old && next && old !== next ? { ...comp, layers: withNewLayers(comp.layers, old.layers, next.layers) } : comp
  })
  const folders = addedTo(before.folders, after.folders)
  const lutFiles = addedTo(project.lutFiles, after.lutFiles)
  return {
    ...project,
    compositions: [...compositions, ...addedTo(before.compositions, after.compositions)],
    assets:
      project.assets === before.assets ? after.assets : [...project.assets, ...addedTo(before.assets, after.assets)],
    ...(folders.length > 0 && { folders: [...(project.folders ?? []), ...folders] }),
    ...(lutFiles.length > 0 && { lutFiles: [...(project.lutFiles ?? []), ...lutFiles] }),
  }
}

/**
 * One undo step for what arrives by itself, such as a film that was read for seconds. It is the newest, or lies where the
 * import began. `rewrite` makes the change in all that was done since or can be redone.
 */
export function changeLate<Result>(
  change: () => Result,
  rewrite: (project: Project, before: Project, after: Project) => Project,
  place = markHistory(),
): Result {
  // The step would lead back to what is only tried out, such as a font under the pointer.
  endTextStylePreview()
  endLayerStylePreview()
  const before = getState()
  const result = withoutRecording(() => batchChanges(change))
  const { project } = getState()
  if (project !== before.project) addToHistory(place, before, project, (step) => rewrite(step, before.project, project))
  return result
}

/** The same for what is only added. */
export const addLate = <Result>(add: () => Result, place?: HistoryPlace): Result =>
  changeLate(add, withAdditions, place)
