import type { PointerEvent } from 'react'
import { useChoiceKeys } from '../../kit/choice-keys.ts'
import { classNames } from '../../kit/class-names.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { useStore } from '../../kit/use-store.ts'
import { DockDragStore } from '../../state/dock/dock-drag-store.ts'
import type { DockGroup } from '../../state/dock/dock-layout.ts'
import { isClosablePanel, type DockPanelId } from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { beginPanelDockDrag } from '../../services/docking/dock-drag.ts'
import styles from './dock.module.css'
import { PanelRegistry } from './panel-registry.ts'
import { usePanelLabel } from './use-panel-label.ts'

export function DockTabBar({ group }: { group: DockGroup }) {
  return (
    <div role="tablist" aria-label="Panel tabs" className={styles.tabBar} data-dock-tabbar {...useChoiceKeys()}>
      {group.tabs.map((panel) => (
        <DockTab key={panel} group={group} panel={panel} />
      ))}
    </div>
  )
}

/** Drags the panel when the press moves. */
export function startPanelDrag(panel: DockPanelId) {
  return (event: PointerEvent) => {
    if (event.button === 0) beginPanelDockDrag(panel, event.clientX, event.clientY, false)
  }
}

/** What closes a panel: its context menu, and the middle button. Nothing for panels that stay. */
export function closingProps(panel: DockPanelId) {
  if (!isClosablePanel(panel)) return {}
  const onSelect = () => DockStore.closePanel(panel)
  return {
    onAuxClick: (event: React.MouseEvent) => event.button === 1 && onSelect(),
    onContextMenu: (event: React.MouseEvent) => openContextMenu(event.nativeEvent, [{ label: 'Close', onSelect }]),
  }
}

function DockTab({ group, panel }: { group: DockGroup; panel: DockPanelId }) {
  const label = usePanelLabel(panel)
  const isDragged = useStore(DockDragStore, (drag) => drag.panel === panel)
  const isActive = group.active === panel
  const { icon: Icon } = PanelRegistry[panel]
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      title={`${label} — drag to move`}
      className={classNames(styles.tab, isActive && styles.activeTab, isDragged && styles.draggedTab)}
      data-dock-tab={panel}
      onPointerDown={startPanelDrag(panel)}
      onClick={() => DockStore.activate(group.id, panel)}
      {...closingProps(panel)}
    >
      <Icon aria-hidden />
      <span className={styles.tabLabel}>{label}</span>
    </button>
  )
}
