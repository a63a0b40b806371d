/*
 * Creates, deletes and duplicates compositions, each in one change of the document. New ones and
 * copies take the same path: they are built outside the draft, then inserted, opened and shown
 * together. Before another composition is shown, the time of the present one is put away, so that
 * it can be restored later. Deleting also clears the layers that show the composition and, when it
 * was the active one, falls back to another.
 */
import { generateId } from '../../../base/ids.ts'
import { createComposition, type NewCompositionSettings } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { mirrorWorkAreas, rememberCompTime, restoredCompTime } from '../comp-times.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { copyLayersAsNew } from '../layers/layer-copies.ts'
import { deselectLayers, removeLayersFrom } from '../layers/layer-removal.ts'
import { nextCopyName } from '../names.ts'
import { copyScaleLinks } from '../scale-links.ts'
import { getState } from '../store-state.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { showComp } from './playback.ts'

interface CompItemActions {
  /** Makes a composition and shows it; answers its id. */
  createComp: (settings?: NewCompositionSettings) => string
  /** Also removes the layers that show it. The last composition stays. */
  deleteComp: (compId: string) => void
  /** With its guides and work area. Answers the copy's id, or "" when there is no such composition. */
  duplicateComp: (compId: string) => string
}

/** Puts a new composition into the working copy, at the end or behind another, and shows it. */
export function insertAndShowComp(draft: EditorStoreState, comp: Composition, behind?: string): void {
  const { compositions } = draft.project
  // Comes before `showComp`, while the current time still belongs to the composition being left.
  rememberCompTime(draft)
  // Compositions A, B, C with `behind` A become A, new, B, C; without a match the new one goes
  // last.
  const index = compositions.findIndex(({ id }) => id === behind)
  compositions.splice(index < 0 ? compositions.length : index + 1, 0, comp)
  draft.openCompIds.push(comp.id)
  showComp(draft, comp.id)
}

export function createComp(settings: NewCompositionSettings = {}): string {
  // With two compositions in the project, the next is named `Comp 3` unless the settings name it.
  const name = settings.name ?? `Comp ${getState().project.compositions.length + 1}`
  const comp = createComposition({ ...settings, name })
  changeDocument((draft) => insertAndShowComp(draft, comp))
  return comp.id
}

/** Removes layers wherever they are; their children stay where they are at each composition's own time. */
export function removeLayersEverywhere(draft: EditorStoreState, isMeant: Parameters<typeof removeLayersFrom>[1]): void {
  const { project, currentTime } = draft
  for (const comp of project.compositions) {
    const isActive = comp.id === project.activeCompId
    // `currentTime` belongs to the active composition alone; the others need the time that was put
    // away for them.
    const time = isActive ? currentTime : restoredCompTime(draft, comp)
    const removed = removeLayersFrom(comp, isMeant, time)
    if (isActive && removed.length > 0) deselectLayers(draft, removed)
  }
}

export function deleteComp(compId: string): void {
  changeDocument((draft) => {
    const { project } = draft
    const index = project.compositions.findIndex(({ id }) => id === compId)
    if (index < 0 || project.compositions.length === 1) return
    rememberCompTime(draft)
    project.compositions.splice(index, 1)
    removeLayersEverywhere(draft, ({ props }) => props.type === 'precomp' && props.precomp.compId === compId)
    const open = draft.openCompIds.filter((id) => id !== compId)
    // The open list must not become empty, since its first entry is shown when the active
    // composition goes.
    draft.openCompIds = open.length > 0 ? open : [project.compositions[0]!.id]
    if (project.activeCompId === compId) showComp(draft, draft.openCompIds[0]!)
  })
}

function duplicateComp(compId: string): string {
  const { project } = getState()
  const source = findComp(project, compId)
  if (!source) return ''
  // Layers are copied apart, with new ids, and the copy doesn't take over `importedId`.
  const { layers, importedId: _, ...settings } = source
  const copies = copyLayersAsNew(plainRecord(layers))
  const copy: Composition = {
    ...copyRecord(settings),
    id: generateId('comp'),
    name: nextCopyName(
      source.name,
      project.compositions.map(({ name }) => name),
    ),
    layers: copies.layers,
  }
  changeDocument((draft) => {
    insertAndShowComp(draft, copy, compId)
    copyScaleLinks(draft, copies.newIds)
    const { guides, workAreas } = draft
    if (guides[compId]) guides[copy.id] = copyRecord(guides[compId])
    if (workAreas[compId]) workAreas[copy.id] = copyRecord(workAreas[compId])
    // Runs last, as the copy is shown by now and its work area was written after that.
    mirrorWorkAreas(draft)
  })
  return copy.id
}

export const compItemActions: CompItemActions = { createComp, deleteComp, duplicateComp }
