import { ArrowLeftToLine, ArrowRightToLine, Eraser, Scissors, UnfoldHorizontal } from 'lucide-react'
import { useCallback, useRef, useState } from 'react'
import { ContextMenuItemList } from '../../kit/context-menu/context-menu-item-list.tsx'
import type { ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { type Overrides, shortcutLabel, useShortcutOverrides } from '../../commands/shortcuts.ts'
import { editorStore } from '../../state/editor-store.ts'
import { frameEndTime, roundToFrame } from '../../state/time-functions.ts'
import { ToolbarPopup } from './toolbar-popup.tsx'
import styles from './toolbar.module.css'

interface WorkAreaMenuProps {
  compId: string
  fps: number
  hasWorkArea: boolean
}

function workAreaItems({ compId, fps, hasWorkArea }: WorkAreaMenuProps, overrides: Overrides): ContextMenuItem[] {
  const actions = editorStore.getState()
  const playhead = () => roundToFrame(editorStore.getState().currentTime, fps)
  return [
    {
      label: 'Set start at playhead',
      icon: <ArrowLeftToLine />,
      shortcut: shortcutLabel('timeline.workStart', overrides),
      onSelect: () => actions.setWorkAreaStart(compId, playhead()),
    },
    {
      label: 'Set end at playhead',
      icon: <ArrowRightToLine />,
      shortcut: shortcutLabel('timeline.workEnd', overrides),
      onSelect: () => actions.setWorkAreaEnd(compId, frameEndTime(playhead(), fps)),
    },
    {
      label: 'Trim comp to work area',
      icon: <Scissors />,
      shortcut: shortcutLabel('timeline.trimComp', overrides),
      disabled: !hasWorkArea,
      onSelect: () => actions.trimCompToWorkArea(compId),
    },
    {
      label: 'Clear work area',
      icon: <Eraser />,
      shortcut: shortcutLabel('timeline.workClear', overrides),
      disabled: !hasWorkArea,
      onSelect: () => actions.setWorkArea(compId, null),
    },
  ]
}

/** Sets the part of the composition that is played and rendered. */
export function WorkAreaMenu(props: WorkAreaMenuProps) {
  const overrides = useShortcutOverrides()
  const [isOpen, setIsOpen] = useState(false)
  const buttonRef = useRef<HTMLButtonElement>(null)
  const close = useCallback(() => setIsOpen(false), [])
  return (
    <>
      <button
        ref={buttonRef}
        type="button"
        className={styles.textButton}
        aria-label="Work area"
        title="Work area, set or clear the preview range (B/N set ends at the playhead)"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <UnfoldHorizontal aria-hidden />
        <span className={styles.buttonText}>Work Area</span>
      </button>
      {isOpen && (
        <ToolbarPopup
          label="Work area"
          openerRef={buttonRef}
          align="end"
          className={styles.workAreaPopup}
          onClose={close}
        >
          <ContextMenuItemList items={workAreaItems(props, overrides)} hide={close} />
        </ToolbarPopup>
      )}
    </>
  )
}
