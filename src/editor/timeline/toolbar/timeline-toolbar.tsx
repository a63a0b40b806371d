/*
 * Lays out the timeline's toolbar in three groups: time and linking, playback, and view, work area
 * and zoom. `useToolbarFit` watches the bar through its ref, and its answer decides which controls
 * shrink or disappear. The link mode belongs to the parent and only passes through.
 */
import { memo, useRef } from 'react'
import type { LinkMode } from '../layer-row-types.ts'
import type { TimelineView } from '../timeline-view.ts'
import { CurrentTimeField } from './current-time-field.tsx'
import styles from './toolbar.module.css'
import { TransportControls } from './transport-controls.tsx'
import { useToolbarFit } from './use-toolbar-fit.ts'
import { LinkSwitch, MarkerLockButton, ViewSwitch } from './view-switches.tsx'
import { WorkAreaMenu } from './work-area-menu.tsx'
import { ZoomControls } from './zoom-controls.tsx'

interface TimelineToolbarProps {
  /**
   * Zoom and scroll changes travel through the view's own store, so this prop stays the same
   * object meanwhile.
   */
  view: TimelineView
  linkMode: LinkMode
  onLinkModeChange: (linkMode: LinkMode) => void
  /** How many properties the graph editor would plot. */
  plotted: number
  compId: string
  fps: number
  hasWorkArea: boolean
}

/**
 * `memo` compares props shallowly: a new `onLinkModeChange` function on each parent render would
 * undo its effect.
 */
export const TimelineToolbar = memo(function TimelineToolbar(props: TimelineToolbarProps) {
  const { view, linkMode, onLinkModeChange, plotted, compId, fps, hasWorkArea } = props
  const barRef = useRef<HTMLDivElement>(null)
  const fit = useToolbarFit(barRef)
  return (
    <div className={styles.frame}>
      <div ref={barRef} role="toolbar" aria-label="Timeline" className={styles.toolbar}>
        <div className={styles.group}>
          <CurrentTimeField showFrame={fit.frameCounter} />
          <LinkSwitch linkMode={linkMode} onChange={onLinkModeChange} segmented={fit.segmentedMode} />
          <MarkerLockButton />
        </div>
        <div className={styles.group}>
          <TransportControls compact={fit.compactPlayback} />
        </div>
        <div className={styles.group}>
          <ViewSwitch plotted={plotted} segmented={fit.segmentedMode} />
          <WorkAreaMenu compId={compId} fps={fps} hasWorkArea={hasWorkArea} />
          {fit.zoomButtons && <ZoomControls view={view} sliderWidth={fit.sliderWidth} />}
        </div>
      </div>
    </div>
  )
})
