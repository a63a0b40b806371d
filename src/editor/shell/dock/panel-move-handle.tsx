import { X } from 'lucide-react'
import { useEffect, useState, type RefObject } from 'react'
import { useStore } from '../../kit/use-store.ts'
import { DockDragStore } from '../../state/dock/dock-drag-store.ts'
import { isClosablePanel, type DockPanelId } from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { closingProps, startPanelDrag } from './dock-tab-bar.tsx'
import styles from './dock.module.css'
import { watchHandleArea } from './handle-timers.ts'
import { PanelRegistry } from './panel-registry.ts'
import { usePanelLabel } from './use-panel-label.ts'

interface Properties {
  frameRef: RefObject<HTMLElement | null>
  panel: DockPanelId
}

/** Hangs from the top edge of a group without tabs once the pointer rests there. */
export function PanelMoveHandle({ frameRef, panel }: Properties) {
  const label = usePanelLabel(panel)
  const [isNear, setNear] = useState(false)
  const isDragged = useStore(DockDragStore, (drag) => drag.panel === panel)
  const isShown = isNear || isDragged
  const { icon: Icon } = PanelRegistry[panel]
  useEffect(() => watchHandleArea(frameRef.current!, setNear), [frameRef])
  return (
    <div className={styles.handle} data-shown={isShown} data-dock-handle inert={!isShown} {...closingProps(panel)}>
      <button
        type="button"
        className={styles.handleGrip}
        aria-label={`Move ${label} panel`}
        title="Drag to move"
        onPointerDown={startPanelDrag(panel)}
      >
        <Icon aria-hidden />
        {label}
      </button>
      {isClosablePanel(panel) && (
        <button
          type="button"
          className={styles.handleClose}
          aria-label={`Close ${label} panel`}
          title={`Close ${label}`}
          onClick={() => DockStore.closePanel(panel)}
        >
          <X aria-hidden />
        </button>
      )}
    </div>
  )
}
