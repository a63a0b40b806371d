import { isSameValue } from '../../base/same-value.ts'
import { normalizeCompCamera } from '../../document/geometry/comp-camera.ts'
import type { Composition } from '../../document/records/document-types.ts'
import { findComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'
import { applyUpdater, getState, setState } from './store-state.ts'
import { isSameDocument, recordUndoSnapshot } from './undo-history.ts'

/**
 * Makes the changed state the next one: each composition keeps one camera, on top and over its whole length,
 * and the document's version grows.
 */
function commitDocChange(before: EditorStoreState, changed: EditorStoreState): EditorStoreState {
  const known = new Set(before.project.compositions)
  const compositions = changed.project.compositions.map((comp) => (known.has(comp) ? comp : withOneCamera(comp)))
  const isNormal = compositions.every((comp, index) => comp === changed.project.compositions[index])
  const project = isNormal ? changed.project : { ...changed.project, compositions }
  return { ...changed, project, guides: guidesWithContent(before, changed), docVersion: before.docVersion + 1 }
}

/** Guides stay beside what a composition shows when that moves in its frame. */
function guidesWithContent(
  before: EditorStoreState,
  { project, guides }: EditorStoreState,
): EditorStoreState['guides'] {
  let moved = guides
  for (const [compId, lines] of Object.entries(guides)) {
    const [from, to] = [findComp(before.project, compId), findComp(project, compId)]
    if (!from || !to || from.contentShift === to.contentShift) continue
    const shift = (axis: 'x' | 'y') => (to.contentShift?.[axis] ?? 0) - (from.contentShift?.[axis] ?? 0)
    moved = { ...moved, [compId]: lines.map((guide) => ({ ...guide, pos: guide.pos + shift(guide.axis) })) }
  }
  return moved
}

function withOneCamera(comp: Composition): Composition {
  // On the finished record: a working copy of every layer would be made just to look for cameras.
  const normal = { ...comp }
  normalizeCompCamera(normal)
  return normal.layers === comp.layers ? comp : normal
}

function commit(before: EditorStoreState, changed: EditorStoreState, isUndoable: boolean) {
  if (isSameDocument(before, changed)) return setState(changed)
  if (isUndoable) recordUndoSnapshot(before)
  setState(commitDocChange(before, changed))
}

/** An edit that wrote only what was there is none. Records that are the same object aren't looked into. */
function withoutEqualCopies(before: EditorStoreState, changed: EditorStoreState): EditorStoreState {
  if (changed.project === before.project || !isSameValue(changed.project, before.project)) return changed
  return { ...changed, project: before.project }
}

function applyAndCommit<Result>(updater: (draft: EditorStoreState) => Result, isUndoable: boolean): Result {
  const before = getState()
  let result: Result | undefined
  const changed = applyUpdater(before, (draft) => {
    result = updater(draft)
  })
  commit(before, isUndoable ? withoutEqualCopies(before, changed) : changed, isUndoable)
  return result as Result
}

/**
 * How every action changes the document. The updater gets a working copy of the state and changes its records in
 * place; all others stay the same objects. An undo step is recorded only when something changed, and when it
 * throws, nothing happened. Answers what the updater answers: an id or a flag, never a record of the working copy.
 */
export function changeDocument<Result = void>(updater: (draft: EditorStoreState) => Result): Result {
  return applyAndCommit(updater, true)
}

/** For changes that undo leaves alone or takes back with another step. */
export function changeDocumentWithoutUndo<Result = void>(updater: (draft: EditorStoreState) => Result): Result {
  return applyAndCommit(updater, false)
}

interface Replacement {
  /** Fits the rest of the state to the new records. */
  adjust?: (draft: EditorStoreState) => void
  isUndoable?: boolean
}

/**
 * Puts finished records in place of those of the state, such as another project. An updater can't both do that and go
 * on: what it puts into its working copy is no copy, and further changes would reach the record.
 */
export function replaceDocument(records: Partial<EditorStoreState>, { adjust, isUndoable = false }: Replacement = {}) {
  const before = getState()
  const replaced = { ...before, ...records }
  commit(before, adjust ? applyUpdater(replaced, adjust) : replaced, isUndoable)
}
