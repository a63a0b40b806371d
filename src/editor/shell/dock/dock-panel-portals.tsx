import { memo, Suspense, useMemo } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from '../../kit/use-store.ts'
import { activeDockTabs, layoutPanelIds, type DockLayout } from '../../state/dock/dock-layout.ts'
import {
  ALL_DOCK_PANELS,
  inspectorSectionOfPanel,
  isInspectorSectionPanel,
  type DockPanelId,
} from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import styles from './dock.module.css'
import { PANEL_CONTENTS } from './panel-contents.ts'
import { PanelErrorBoundary } from './panel-error-boundary.tsx'
import { panelHost } from './panel-hosts.ts'
import { PanelRegistry } from './panel-registry.ts'

/** Every panel that is shown, and those that live on while another tab covers them. */
function mountedPanels(layout: DockLayout): DockPanelId[] {
  const docked = layoutPanelIds(layout)
  const active = activeDockTabs(layout)
  return ALL_DOCK_PANELS.filter((panel) => (PanelRegistry[panel].keepAlive ? docked : active).includes(panel))
}

export function DockPanelPortals() {
  // As text, so that a resize of the layout redraws nothing.
  const mounted = useStore(DockStore, ({ layout }) => mountedPanels(layout).join())
  const panels = useMemo(() => ALL_DOCK_PANELS.filter((panel) => mounted.split(',').includes(panel)), [mounted])
  return panels.map((panel) => createPortal(<DockPanelContent panel={panel} />, panelHost(panel), panel))
}

const DockPanelContent = memo(function DockPanelContent({ panel }: { panel: DockPanelId }) {
  const { label, tabbed } = PanelRegistry[panel]
  return (
    <PanelErrorBoundary label={label}>
      <Suspense fallback={null}>
        {isInspectorSectionPanel(panel) ? (
          <SectionContent panel={panel} />
        ) : tabbed ? (
          <div role="tabpanel" aria-label={panel === 'layer' ? 'Layer properties' : label} className={styles.content}>
            <MainContent panel={panel} />
          </div>
        ) : (
          <MainContent panel={panel} />
        )}
      </Suspense>
    </PanelErrorBoundary>
  )
})

function MainContent({ panel }: { panel: Exclude<DockPanelId, `insp:${string}`> }) {
  const Content = PANEL_CONTENTS[panel]
  return <Content />
}

function SectionContent({ panel }: { panel: Extract<DockPanelId, `insp:${string}`> }) {
  const Content = PANEL_CONTENTS.inspectorSection
  return <Content id={inspectorSectionOfPanel(panel)} />
}
