import { CompositionTabs } from './composition-tabs.tsx'
import styles from './timeline-dock-panel.module.css'
import { TimelinePanel } from './timeline-panel.tsx'

/** What the dock shows as its timeline. */
export function TimelineDockPanel() {
  return (
    <div className={styles.dockPanel}>
      <CompositionTabs />
      <TimelinePanel />
    </div>
  )
}
