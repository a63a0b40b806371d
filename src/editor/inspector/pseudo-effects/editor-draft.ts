import {
  createPseudoControl,
  nextPseudoControlId,
  PSEUDO_CONTROL_LABELS,
  uniquePseudoControlName,
} from '../../../document/effects/pseudo-effects.ts'
import type { PseudoControl, PseudoControlType } from '../../../document/records/layer-types.ts'
import {
  allPseudoControls,
  controlItem,
  controlRef,
  findPseudoControl,
  insertPseudoControl,
  isSameRef,
  locatePseudoItem,
  movePseudoItem,
  pseudoItemsFromControls,
  pseudoNavigationOrder,
  pseudoSubpanels,
  removePseudoControl,
  subpanelIndex,
  uniqueSubpanelName,
  updatePseudoControl,
  type PseudoDropPosition,
  type PseudoItemRef,
  type PseudoItems,
} from './editor-items.ts'

/** What is being edited. Nothing of it reaches the document before it is applied. */
export interface PseudoDraft {
  items: PseudoItems
  selection: PseudoItemRef | null
  /** Ids of subpanels. */
  collapsed: ReadonlySet<string>
  /** The selected subpanel has just been added, and waits for its name. */
  isNaming: boolean
  isPickingColor: boolean
  subpanelsMade: number
  /** Also the deleted ones: their ids stay taken, as the effect still holds their values and keyframes. */
  everyControl: readonly PseudoControl[]
}

export type EditDraft = (edit: (draft: PseudoDraft) => PseudoDraft) => void

const subpanelId = (number: number) => `subpanel-${number}`

export function openDraft(controls: readonly PseudoControl[]): PseudoDraft {
  let subpanelsMade = 0
  const items = pseudoItemsFromControls(controls, () => subpanelId(++subpanelsMade))
  const selection = pseudoNavigationOrder(items)[0] ?? null
  const flags = { isNaming: false, isPickingColor: false }
  return { items, selection, collapsed: new Set(), ...flags, subpanelsMade, everyControl: controls }
}

export function selectItem(draft: PseudoDraft, selection: PseudoItemRef | null): PseudoDraft {
  if (selection && isSameRef(draft.selection, selection)) return draft
  return { ...draft, selection, isNaming: false, isPickingColor: false }
}

export function toggleSubpanel(draft: PseudoDraft, id: string): PseudoDraft {
  const collapsed = new Set(draft.collapsed)
  if (!collapsed.delete(id)) collapsed.add(id)
  return { ...draft, collapsed }
}

const expand = (draft: PseudoDraft, id: string | null) =>
  id !== null && draft.collapsed.has(id) ? toggleSubpanel(draft, id) : draft

export function selectedControl({ items, selection }: PseudoDraft): PseudoControl | undefined {
  return selection?.kind === 'param' ? findPseudoControl(items, selection.id) : undefined
}

export function addSubpanel(draft: PseudoDraft): PseudoDraft {
  const { items, selection } = draft
  const at = selection && locatePseudoItem(items, selection)
  const index = at ? 1 + (at.container === null ? at.index : subpanelIndex(items, at.container)) : items.length
  const subpanelsMade = draft.subpanelsMade + 1
  const id = subpanelId(subpanelsMade)
  const names = pseudoSubpanels(items).map(({ name }) => name)
  const added = items.toSpliced(index, 0, { kind: 'group', id, name: uniqueSubpanelName('', names), params: [] })
  return { ...selectItem(draft, { kind: 'group', id }), items: added, subpanelsMade, isNaming: true }
}

function placeForNewControl({ items, selection }: PseudoDraft): PseudoDropPosition {
  if (selection?.kind === 'group') return { container: selection.id, index: Infinity }
  const at = selection && locatePseudoItem(items, selection)
  return at ? { ...at, index: at.index + 1 } : { container: null, index: items.length }
}

function withNewControl(draft: PseudoDraft, model: PseudoControl): PseudoDraft {
  const control = { ...model, id: nextPseudoControlId(draft.everyControl) }
  const position = placeForNewControl(draft)
  return {
    ...selectItem(expand(draft, position.container), controlRef(control)),
    items: insertPseudoControl(draft.items, control, position),
    everyControl: [...draft.everyControl, control],
  }
}

export function addControl(draft: PseudoDraft, type: PseudoControlType): PseudoDraft {
  return withNewControl(draft, createPseudoControl(type, allPseudoControls(draft.items)))
}

export function duplicateControl(draft: PseudoDraft): PseudoDraft {
  const source = selectedControl(draft)
  if (!source) return draft
  const name = uniquePseudoControlName(source.name, allPseudoControls(draft.items))
  return withNewControl(draft, { ...structuredClone(source), name })
}

/** A subpanel leaves its controls behind. */
export function deleteSelection(draft: PseudoDraft): PseudoDraft {
  const { items, selection } = draft
  if (!selection) return draft
  const order = pseudoNavigationOrder(items)
  const at = order.findIndex((ref) => isSameRef(selection, ref))
  const left =
    selection.kind === 'param'
      ? removePseudoControl(items, selection.id)
      : items.flatMap((item) =>
          item.kind === 'group' && item.id === selection.id ? item.params.map(controlItem) : item,
        )
  return { ...selectItem(draft, order[at + 1] ?? order[at - 1] ?? null), items: left }
}

/** A name that the user has given stays; all else starts anew. */
export function changeControlType(draft: PseudoDraft, id: string, type: PseudoControlType): PseudoDraft {
  if (findPseudoControl(draft.items, id)?.type === type) return draft
  const others = allPseudoControls(draft.items).filter((control) => control.id !== id)
  const items = updatePseudoControl(draft.items, id, (old) => {
    const isNamedByType = old.name.startsWith(PSEUDO_CONTROL_LABELS.get(old.type) ?? old.type)
    return { ...createPseudoControl(type, others), id, ...(!isNamedByType && { name: old.name }) }
  })
  return { ...draft, items, isPickingColor: false }
}

export function moveItem(draft: PseudoDraft, ref: PseudoItemRef, target: PseudoDropPosition): PseudoDraft {
  return { ...expand(draft, target.container), items: movePseudoItem(draft.items, ref, target) }
}

/** To the end of a subpanel, or with null just behind the one that holds the control. */
export function assignToSubpanel(draft: PseudoDraft, id: string, container: string | null): PseudoDraft {
  const ref: PseudoItemRef = { kind: 'param', id }
  const from = locatePseudoItem(draft.items, ref)
  if (!from || from.container === container) return draft
  const index = container === null ? subpanelIndex(draft.items, from.container!) + 1 : Infinity
  return moveItem(draft, ref, { container, index })
}
