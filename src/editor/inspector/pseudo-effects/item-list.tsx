import { ChevronDown, ChevronRight } from 'lucide-react'
import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { ICON_BUTTON_CLASS } from '../../kit/button-classes.ts'
import { ControlTypeIcon } from './control-type-icon.tsx'
import {
  deleteSelection,
  moveItem,
  selectItem,
  toggleSubpanel,
  type EditDraft,
  type PseudoDraft,
} from './editor-draft.ts'
import {
  controlRef,
  isSameRef,
  pseudoNavigationOrder,
  refOfItem,
  stepMoveTarget,
  type PseudoItemRef,
  type PseudoSubpanel,
} from './editor-items.ts'
import type { PseudoIssues } from './editor-validation.ts'
import styles from './item-list.module.css'
import { focusSelectedRow, useItemDrag, type ItemDrag } from './use-item-drag.ts'

interface ItemListProps {
  draft: PseudoDraft
  edit: EditDraft
  issues: PseudoIssues
  locked: boolean
}

interface ListContext extends ItemListProps {
  drag: ItemDrag | null
  press: (event: PointerEvent, item: PseudoItemRef) => void
}

/** What a key makes of the draft; null for keys that mean nothing here. */
function afterKey(draft: PseudoDraft, selection: PseudoItemRef, { key, altKey }: KeyboardEvent): PseudoDraft | null {
  if (key === 'Delete' || key === 'Backspace') return deleteSelection(draft)
  if (key !== 'ArrowUp' && key !== 'ArrowDown') return null
  const isUp = key === 'ArrowUp'
  if (altKey) {
    const target = stepMoveTarget(draft.items, selection, isUp ? 'up' : 'down')
    return target ? moveItem(draft, selection, target) : draft
  }
  // The selection itself may lie in a collapsed subpanel.
  const order = pseudoNavigationOrder(draft.items)
  const at = order.findIndex((ref) => isSameRef(selection, ref))
  const shown = pseudoNavigationOrder(draft.items, draft.collapsed)
  const ahead = isUp ? order.slice(0, at).toReversed() : order.slice(at + 1)
  const next = ahead.find((ref) => shown.some((each) => isSameRef(each, ref)))
  return next ? selectItem(draft, next) : draft
}

function dropMark(drag: ItemDrag | null, container: string | null, index: number, count: number) {
  const drop = drag?.drop
  if (drop?.container !== container) return undefined
  if (drop.index === index) return 'above'
  return drop.index === count && index === count - 1 ? 'below' : undefined
}

/** The controls and subpanels in their order, which the pointer and the keys change. */
export function ItemList(props: ItemListProps) {
  const { draft, edit, locked } = props
  const listRef = useRef<HTMLDivElement>(null)
  const { drag, press } = useItemDrag(listRef, draft, edit)
  const list: ListContext = { ...props, drag, press: locked ? () => {} : press }

  function takeKey(event: KeyboardEvent) {
    const next = draft.selection && !locked && !drag ? afterKey(draft, draft.selection, event) : null
    if (!next) return
    event.preventDefault()
    edit(() => next)
    focusSelectedRow(listRef.current!)
  }

  return (
    <div
      ref={listRef}
      role="list"
      aria-label="Property list"
      tabIndex={-1}
      className={styles.list}
      data-dragging={drag ? '' : undefined}
      onKeyDown={takeKey}
    >
      {draft.items.length === 0 && <p className={styles.empty}>No properties yet. Add one above.</p>}
      {draft.items.map((item, index) => (
        <div
          key={refOfItem(item).id}
          role="listitem"
          className={styles.entry}
          data-top-index={index}
          data-drop={dropMark(drag, null, index, draft.items.length)}
          data-dragged={isSameRef(drag?.item ?? null, refOfItem(item)) || undefined}
        >
          {item.kind === 'param' ? (
            <ControlRow list={list} control={item.param} />
          ) : (
            <Subpanel list={list} subpanel={item} />
          )}
        </div>
      ))}
    </div>
  )
}

function rowButton({ draft, edit, press }: ListContext, ref: PseudoItemRef) {
  return {
    className: styles.row,
    'aria-current': isSameRef(draft.selection, ref),
    onClick: () => edit((present) => selectItem(present, ref)),
    onPointerDown: (event: PointerEvent) => press(event, ref),
  }
}

function ProblemDot() {
  return <span role="img" aria-label="Has a problem" className={styles.problem} />
}

function ControlRow({ list, control }: { list: ListContext; control: PseudoControl }) {
  return (
    <button type="button" {...rowButton(list, controlRef(control))}>
      <ControlTypeIcon type={control.type} />
      <span className={styles.name}>{control.name || 'Untitled'}</span>
      {list.issues.has(control.id) && <ProblemDot />}
    </button>
  )
}

function Subpanel({ list, subpanel }: { list: ListContext; subpanel: PseudoSubpanel }) {
  const { draft, edit, issues, drag } = list
  const { id, name, params } = subpanel
  const isOpen = !draft.collapsed.has(id)
  const isTarget = drag?.drop?.container === id
  const hasProblem = issues.has(id) || (!isOpen && params.some((control) => issues.has(control.id)))
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <>
      <div
        className={styles.header}
        data-part="header"
        data-target={(isTarget && (!isOpen || params.length === 0)) || undefined}
      >
        <button
          type="button"
          className={ICON_BUTTON_CLASS}
          aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${name}`}
          aria-expanded={isOpen}
          onClick={() => edit((present) => toggleSubpanel(present, id))}
        >
          <Chevron aria-hidden />
        </button>
        <button type="button" {...rowButton(list, refOfItem(subpanel))}>
          <span className={styles.name}>{name.trim() || 'UNTITLED'}</span>
          {hasProblem && <ProblemDot />}
        </button>
      </div>
      {isOpen && <SubpanelControls list={list} subpanel={subpanel} />}
    </>
  )
}

function SubpanelControls({ list, subpanel: { id, name, params } }: { list: ListContext; subpanel: PseudoSubpanel }) {
  const { drag } = list
  return (
    <div role="list" aria-label={`${name} properties`} className={styles.inner}>
      {params.length === 0 && (
        <div className={styles.slot} data-part="slot" data-target={drag?.drop?.container === id || undefined} />
      )}
      {params.map((control, index) => (
        <div
          key={control.id}
          role="listitem"
          className={styles.entry}
          data-part="row"
          data-index={index}
          data-drop={dropMark(drag, id, index, params.length)}
          data-dragged={isSameRef(drag?.item ?? null, controlRef(control)) || undefined}
        >
          <ControlRow list={list} control={control} />
        </div>
      ))}
    </div>
  )
}
