import { useLayoutEffect, useRef } from 'react'
import { useStore } from '../../kit/use-store.ts'
import { DOCK_GUTTER } from '../../state/dock/dock-layout.ts'
import { DockStore, setTabHeaderPredicate } from '../../state/dock/dock-store.ts'
import { DockDragGhostHost } from './dock-drag-ghost.tsx'
import { DockNodeView } from './dock-split-view.tsx'
import { DockPanelPortals } from './dock-panel-portals.tsx'
import styles from './dock.module.css'
import { openParkingArea } from './panel-hosts.ts'
import { groupShowsTabBar } from './tab-bar-rule.ts'

/** All panels, between title bar and status bar. */
export function DockWorkspace() {
  const workspaceRef = useRef<HTMLElement>(null)
  const root = useStore(DockStore, (state) => state.layout)
  useLayoutEffect(() => {
    setTabHeaderPredicate(groupShowsTabBar)
    return reportSize(workspaceRef.current!)
  }, [])
  return (
    <main ref={workspaceRef} className={styles.workspace} aria-label="Workspace" data-dock-root>
      <DockNodeView key={root.id} node={root} />
      <DockPanelPortals />
      <DockParkingArea />
      <DockDragGhostHost />
    </main>
  )
}

function reportSize(workspace: HTMLElement): () => void {
  const report = () => {
    const { clientWidth, clientHeight } = workspace
    DockStore.setRootSize(clientWidth - 2 * DOCK_GUTTER, clientHeight - 2 * DOCK_GUTTER)
  }
  const observer = new ResizeObserver(report)
  report()
  observer.observe(workspace)
  return () => observer.disconnect()
}

function DockParkingArea() {
  const areaRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => openParkingArea(areaRef.current!), [])
  return <div ref={areaRef} className={styles.parkingArea} aria-hidden inert />
}
