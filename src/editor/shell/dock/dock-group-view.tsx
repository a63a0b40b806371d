import { useEffect, useLayoutEffect, useRef } from 'react'
import { isReducedMotion } from '../../kit/reduced-motion.ts'
import { useStore } from '../../kit/use-store.ts'
import type { DockGroup } from '../../state/dock/dock-layout.ts'
import type { DockPanelId } from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { DockTabBar } from './dock-tab-bar.tsx'
import styles from './dock.module.css'
import { attachPanelHost } from './panel-hosts.ts'
import { PanelMoveHandle } from './panel-move-handle.tsx'
import { groupShowsTabBar } from './tab-bar-rule.ts'
import { usePanelLabel } from './use-panel-label.ts'

/** A framed set of panels, one of which is shown. */
export function DockGroupView({ group }: { group: DockGroup }) {
  const frameRef = useRef<HTMLElement>(null)
  const label = usePanelLabel(group.active)
  const hasTabBar = groupShowsTabBar(group)
  return (
    <section ref={frameRef} className={styles.group} aria-label={`${label} panel`} data-dock-group={group.id}>
      {hasTabBar && <DockTabBar group={group} />}
      <DockPanelSlot panel={group.active} />
      {!hasTabBar && <PanelMoveHandle key={group.active} frameRef={frameRef} panel={group.active} />}
      <DockFlash tabs={group.tabs} />
    </section>
  )
}

function DockPanelSlot({ panel }: { panel: DockPanelId }) {
  const slotRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => attachPanelHost(panel, slotRef.current!), [panel])
  return <div ref={slotRef} className={styles.slot} />
}

/** A group that moves is a new element: without this it would flash again for what it has shown before. */
let lastFlash = 0

/** Marks the group that just received a panel. */
function DockFlash({ tabs }: { tabs: readonly DockPanelId[] }) {
  const highlightRef = useRef<HTMLDivElement>(null)
  const flash = useStore(DockStore, (state) => state.flash)
  const request = flash && tabs.includes(flash.panel) ? flash.n : 0
  useEffect(() => {
    if (request === 0 || request === lastFlash) return
    lastFlash = request
    if (isReducedMotion()) return
    highlightRef.current!.animate([{ opacity: 0 }, { opacity: 1, offset: 0.2 }, { opacity: 0 }], { duration: 700 })
  }, [request])
  return <div ref={highlightRef} className={styles.flash} aria-hidden />
}
