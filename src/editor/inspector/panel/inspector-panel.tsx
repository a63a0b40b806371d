/*
 * Lays out the inspector's sections, either stacked in one panel or docked one by one. The stored
 * order, less the hidden and docked sections, decides what the panel shows, and a separate list
 * decides which of those are open. Dragging a header changes the order in state and in storage,
 * while clicking it changes only the open list. Both layouts take their bodies from the same table
 * and their lock from the same hook, so a section behaves alike in either place.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { Suspense, useRef, useState, type PointerEvent, type ReactNode } from 'react'
import { TaskList } from '../../../base/task-list.ts'
import { classNames } from '../../kit/class-names.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { InspectorMultipleStore } from '../../services/preferences/inspector-multiple-store.ts'
import { layoutPanelIds } from '../../state/dock/dock-layout.ts'
import {
  INSPECTOR_SECTION_LABELS,
  inspectorSectionPanelId,
  type InspectorSectionId,
} from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { InspectorHiddenStore } from '../../state/dock/inspector-hidden-store.ts'
import styles from './inspector-panel.module.css'
import { moveSection, readSectionOrder, storeSectionOrder, toggleSection } from './section-order.ts'
import { INSPECTOR_SECTION_TABLE } from './section-table.tsx'
import { useSectionDrag } from './use-section-drag.ts'

/** Whether sections take no input, and which of them are dimmed: sound levels are read while something plays. */
function useSectionLock() {
  const isPlaying = useEditor((state) => state.isPlaying)
  const isBlocked = useStore(TaskList, ({ tasks }) => tasks.some(({ blocking }) => blocking))
  // During plain playback every section is locked, yet 'audio' keeps its full look while 'color'
  // is dimmed. A blocking task dims them all.
  return {
    isLocked: isPlaying || isBlocked,
    isDimmed: (id: InspectorSectionId) => isBlocked || (isPlaying && id !== 'audio'),
  }
}

function useShownSections(order: readonly InspectorSectionId[]): InspectorSectionId[] {
  const hidden = useStore(InspectorHiddenStore, (state) => state.hidden)
  const layout = useStore(DockStore, (state) => state.layout)
  const docked = layoutPanelIds(layout)
  // Only the view is filtered. The full order keeps the place of a hidden or docked section, so it
  // comes back where it was.
  return order.filter((id) => !hidden.includes(id) && !docked.includes(inspectorSectionPanelId(id)))
}

/** The tool sections, which the user orders, hides and docks elsewhere. */
export function InspectorPanel() {
  const panelRef = useRef<HTMLDivElement>(null)
  // Passed as a function, not called, so that storage is read on the first render only.
  const [order, setOrder] = useState<readonly InspectorSectionId[]>(readSectionOrder)
  // Kept in the order of opening, with the latest last, which the single mode depends on. It isn't
  // stored, so a newly mounted panel starts with the effects open.
  const [open, setOpen] = useState<readonly InspectorSectionId[]>(['effects'])
  const isMultiple = useStore(InspectorMultipleStore, (state) => state.multiple)
  const shown = useShownSections(order)
  const { isLocked, isDimmed } = useSectionLock()
  const { drag, press, isDragClick } = useSectionDrag(panelRef, (id, target) => {
    const next = moveSection(order, id, target)
    // Dropping a section on itself returns the same array, so nothing is set or stored. This needs
    // moveSection to keep handing back its input in that case.
    if (next === order) return
    setOrder(next)
    storeSectionOrder(next)
  })
  // In single mode only the section opened last shows: of 'effects' and 'color', just 'color'. The
  // list itself isn't cut, so both show again if multiple mode returns before a click replaces it.
  const openShown = isMultiple ? open : open.slice(-1)
  return (
    <div
      ref={panelRef}
      role="region"
      aria-label="Inspector"
      aria-disabled={isLocked || undefined}
      inert={isLocked}
      className={classNames(styles.panel, 'editor-scroll', drag && styles.reordering)}
      data-select-scope="layers"
      data-scope-neutral=""
    >
      {shown.map((id) => {
        const Body = INSPECTOR_SECTION_TABLE[id]
        return (
          <InspectorSection
            key={id}
            id={id}
            title={INSPECTOR_SECTION_LABELS[id]}
            open={openShown.includes(id)}
            dragging={drag?.id === id}
            dropTarget={drag?.target === id}
            dimmed={isDimmed(id)}
            onToggle={() => {
              // The header is also the drag handle, so a click that belongs to a drag must not
              // open or close the section.
              if (!isDragClick()) setOpen(toggleSection(open, id, isMultiple))
            }}
            onHandlePointerDown={(event) => press(event, id)}
          >
            <Suspense>
              <Body docked={false} />
            </Suspense>
          </InspectorSection>
        )
      })}
      <div className={classNames(styles.filler, drag?.target === '__end' && styles.dropTarget)} />
    </div>
  )
}

interface InspectorSectionProps {
  id: InspectorSectionId
  title: string
  /**
   * The children are mounted only while this is true, so a body loses its component state on
   * closing. What should last must be kept elsewhere.
   */
  open: boolean
  dragging: boolean
  /** The dragged section would land before this one. */
  dropTarget: boolean
  /**
   * Changes the look only; input is stopped by the panel around the sections.
   */
  dimmed: boolean
  onToggle: () => void
  /**
   * Sits on the same button as onToggle, so every press may become either a drag or a click.
   */
  onHandlePointerDown: (event: PointerEvent) => void
  children: ReactNode
}

function InspectorSection(props: InspectorSectionProps) {
  const { id, title, open, dragging, dropTarget, dimmed, children } = props
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <section
      data-panel-id={id}
      className={classNames(
        styles.section,
        dropTarget && styles.dropTarget,
        dragging && styles.dragging,
        dimmed && styles.dimmed,
      )}
    >
      <button
        type="button"
        className={classNames(styles.header, open && styles.open)}
        aria-expanded={open}
        title="Drag to reorder, or drag out of the Inspector to dock it as a panel"
        onPointerDown={props.onHandlePointerDown}
        onClick={props.onToggle}
      >
        <Chevron aria-hidden />
        <span>{title}</span>
      </button>
      {open && <div className={styles.body}>{children}</div>}
    </section>
  )
}

/** A section that the user has docked as a panel of its own. */
export function DockedInspectorSection({ id }: { id: InspectorSectionId }) {
  // Taken separately for each docked section, as these stand outside the inert inspector panel.
  const { isLocked, isDimmed } = useSectionLock()
  const Body = INSPECTOR_SECTION_TABLE[id]
  return (
    <div
      role="tabpanel"
      aria-label={INSPECTOR_SECTION_LABELS[id]}
      aria-disabled={isLocked || undefined}
      inert={isLocked}
      className={classNames(styles.docked, id !== 'audio' && 'editor-scroll', isDimmed(id) && styles.dimmed)}
    >
      <Suspense>
        <Body docked />
      </Suspense>
    </div>
  )
}
